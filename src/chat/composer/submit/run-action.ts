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
import { handleSlashRedo, handleSlashUndo } from '../../sending/take-backs'
import type { Composer } from '../composer-types'
import { clearText, noContent } from '../content/composer-content'
import { getComposerText, restoreComposerText } from '../content/composer-texts'
import type { ActionCommand, EnteredAction } from './composer-commands'

const failures: Record<Exclude<ActionCommand['name'], 'timeline'>, TranslationKey> = {
  undo: 'chat.chatInput.toast.undoFailed',
  redo: 'chat.chatInput.toast.redoFailed',
  compact: 'chat.chatInput.toast.compactFailed',
  fork: 'chat.chatInput.toast.forkFailed',
}

/**
 * Attachments and quotes stay in the composer. The text comes back when the action fails. `isPreset`: the command was chosen, and what is
 * written there is no part of it.
 */
export async function runAction(composer: Composer, command: ActionCommand | EnteredAction, isPreset = false): Promise<void> {
  const { sessionId, identity, directory } = composer.target
  if (sessionId === null && !('entered' in command && command.entered.worksInDraft))
    return void toast.info(translateNow('chat.chatInput.toast.notBegun', { command: `/${command.name}` }))
  const { text, mentions } = getComposerText(identity)
  if (!isPreset) clearText(identity)
  const giveBack = () => !isPreset && restoreComposerText(identity, text, mentions)
  if ('entered' in command) {
    const outcome = await command.entered.run({ sessionId, directory }, command.argument)
    if (outcome === false) giveBack()
    return
  }
  if (sessionId === null) return
  const { name, argument } = command
  if (name === 'timeline') return composer.openTimeline()
  // Not once it is done: by then the user may write elsewhere.
  composer.onSent()
  try {
    if (name === 'undo') await handleSlashUndo(sessionId)
    else if (name === 'redo') await handleSlashRedo(sessionId)
    else if (name === 'fork') await runForkCommand(composer, sessionId, argument)
    else {
      await awaitOpenCodeConnection()
      const isAtWork = (getSessionStatusType(sessionId) ?? 'idle') !== 'idle'
      // The summary would be hidden with what is taken back, and deleted with it by the next prompt.
      if (readRevertMarker(sessionId)) await opencodeClient.commitRevert(sessionId, directory)
      await opencodeClient.compactSession(sessionId, directory)
      // The transcript shows it only when it begins.
      if (isAtWork) toast.info(translateNow('chat.chatInput.toast.compactWaits'))
    }
  } catch (error) {
    giveBack()
    if (error instanceof Error && error.name === 'NothingToForkError') toast.error(translateNow('chat.chatInput.toast.forkNothingToFork'))
    else showActionFailure(failures[name], error)
  }
}

/** The words behind the command are the fork's first message. */
async function runForkCommand({ target, readChoice }: Composer, sourceId: string, text: string): Promise<void> {
  // Afterwards the window may show what the copy ran with last.
  const choice = readChoice()
  const { forkSessionCommand } = await import('../../sending/fork')
  const fork = await forkSessionCommand(sourceId, choice)
  if (!fork) throw runtimeChangedError()
  if (!text) return
  void postMessage({
    road: 'agent',
    target: toSessionTarget(target, normalizePath(fork.directory), fork.id),
    content: { ...noContent, text },
    choice,
    draft: null,
    command: null,
    answersRequests: false,
    wantsQueued: null,
  })
}
