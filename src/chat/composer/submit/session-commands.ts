/*
 * Compacts and forks sessions for the slash commands, and words the failures of these two as well
 * as of undo and redo. `compactSession` and `forkSession` let their errors through to `runAction`,
 * which gives the composer's content back and then calls `tellCommandFailure`.
 */
import type { SendChoice } from '../../../config/choices/send-choice'
import type { TranslationKey } from '../../../i18n/translate'
import { translateNow } from '../../../i18n/translate-now'
import { normalizePath } from '../../../lib/paths'
import { opencodeClient } from '../../../runtime/opencode/client'
import { runtimeChangedError } from '../../../runtime/runtime-guard'
import { awaitOpenCodeConnection } from '../../../sessions/sending/await-connection'
import { readRevertMarker } from '../../../sessions/sending/revert-marker'
import { getSessionStatusType } from '../../../sync/sync-reads'
import { toast } from '../../../ui/toast'
import { postMessage } from '../../outbox/post-message'
import { toSessionTarget } from '../../outbox/outbox'
import { showActionFailure } from '../../sending/action-failure'
import type { ComposerTarget } from '../composer-types'
import type { ComposerContent } from '../content/composer-content'
import type { ActionCommand } from './composer-commands'

/**
 * The timeline is left out because `runAction` opens it before its `try`, so it needs no failure
 * text.
 */
type SessionCommand = Exclude<ActionCommand['name'], 'timeline'>

const failures: Record<SessionCommand, TranslationKey> = {
  undo: 'chat.chatInput.toast.undoFailed',
  redo: 'chat.chatInput.toast.redoFailed',
  compact: 'chat.chatInput.toast.compactFailed',
  fork: 'chat.chatInput.toast.forkFailed',
}

type Target = ComposerTarget & { sessionId: string }

export function tellCommandFailure(name: SessionCommand, error: unknown): void {
  // Recognised by name rather than by class; other errors get the text of their command.
  if (error instanceof Error && error.name === 'NothingToForkError') toast.error(translateNow('chat.chatInput.toast.forkNothingToFork'))
  else showActionFailure(failures[name], error)
}

export async function compactSession({ sessionId, directory }: Target): Promise<void> {
  await awaitOpenCodeConnection()
  // Read before the compaction is requested, so it tells whether something else was running. An
  // unknown status counts as idle.
  const isAtWork = (getSessionStatusType(sessionId) ?? 'idle') !== 'idle'
  // The summary would be hidden with what is taken back, and deleted with it by the next prompt.
  if (readRevertMarker(sessionId)) {
    await (await import('../../../sessions/sending/revert-and-fork')).cancelRevertedPrompts(sessionId)
    await opencodeClient.commitRevert(sessionId, directory)
  }
  await opencodeClient.compactSession(sessionId, directory)
  // The transcript shows it only when it begins.
  if (isAtWork) toast.info(translateNow('chat.chatInput.toast.compactWaits'))
}

/** The words behind the command are the fork's first message. */
export async function forkSession(target: Target, choice: SendChoice | null, content: ComposerContent): Promise<void> {
  const { forkSessionCommand } = await import('../../sending/fork')
  const fork = await forkSessionCommand(target.sessionId, choice)
  // Thrown so that `/fork` with words behind it gets them back in the composer.
  if (!fork) throw runtimeChangedError()
  // A bare `/fork` ends here, with an empty argument.
  if (!content.text) return
  // Not awaited: the fork exists by now, and a failure to post must not be reported as a failed
  // fork.
  void postMessage({
    road: 'agent',
    target: toSessionTarget(target, normalizePath(fork.directory), fork.id),
    content,
    choice,
    draft: null,
    command: null,
    answersRequests: false,
    wantsQueued: null,
  })
}
