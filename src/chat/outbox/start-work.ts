import type { SendChoice } from '../../config/choices/send-choice'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { createDraftId } from '../../sessions/drafts/session-draft'
import { emptyDraft, type NewSessionDraft } from '../../sessions/session-ui-store'
import type { ComposerTarget } from '../composer/composer-types'
import { type ComposerContent, noContent } from '../composer/content/composer-content'
import { parseComposerCommand, type PromptCommand } from '../composer/submit/composer-commands'
import { type Outcome, putIntoOutbox } from './outbox'
import { deliver } from './post-message'

export type WorkPlace = {
  /** Where the session works. While its worktree is being made: the folder that this comes from. */
  directory: string
} & Partial<
  Pick<
    NewSessionDraft,
    | 'target'
    | 'sessionId'
    | 'selectedProjectId'
    | 'ownWorktree'
    | 'pendingWorktreeRequestId'
    | 'title'
    | 'permissionMode'
    | 'projectContextPins'
    | 'targetFolderId'
    | 'metadata'
  >
>

export type Work = { place: WorkPlace; choice: SendChoice | null; prompt: Partial<ComposerContent> }

export type StartedWork = {
  sessionId: string
  /** The session's folder once there is one; null when none could be made. */
  placed: Promise<string | null>
  /** How its first message has ended. */
  ended: Promise<Outcome>
}

/** A command of the composer at the beginning of a prompt, such as "/explore". */
function readPromptCommand(
  { text = '', inputMode = 'normal', isVerbatim }: Partial<ComposerContent>,
  directory: string,
): PromptCommand | null {
  const command = isVerbatim ? null : parseComposerCommand(text, inputMode, false, directory)
  return command?.kind === 'prompt' ? command : null
}

/**
 * Begins a session out of sight, whose first message this is. It goes the way of all messages: it waits for its worktree and for
 * OpenCode, survives a reload, and comes back into a composer when it fails, of which the user is told.
 */
export function startWork({ place: { directory: given, ...fields }, choice, prompt }: Work): StartedWork {
  const directory = normalizePath(given)
  const draft: NewSessionDraft = {
    ...emptyDraft,
    target: 'project',
    ...fields,
    draftId: createDraftId(),
    open: true,
    isUnseen: true,
    directoryOverride: directory,
    preserveDirectoryOverride: true,
  }
  const runtimeKey = getRuntimeKey()
  const target: ComposerTarget = {
    runtimeKey,
    directory,
    mentionDirectory: directory,
    sessionId: null,
    draftId: draft.draftId,
    identity: { runtimeKey, directory, sessionId: null },
    contextTarget: { directory, sessionKey: 'draft' },
    isPinned: false,
    queueTarget: null,
    side: null,
    isPromotedSide: false,
  }
  const entry = putIntoOutbox({
    road: 'agent',
    target,
    draft,
    choice,
    content: { ...noContent, ...prompt },
    command: readPromptCommand(prompt, directory),
    answersRequests: false,
    wantsQueued: null,
  })
  void deliver(entry)
  const { sessionId } = entry.message.draft!
  const placed = entry.placed.then(() => (entry.message.draft ? null : entry.message.target.identity.directory))
  return { sessionId: sessionId!, placed, ended: entry.ended }
}
