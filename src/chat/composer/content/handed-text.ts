import { setAgent } from '../../../config/choices/choose-agent'
import { rememberSessionChoice, type SendChoice } from '../../../config/choices/send-choice'
import { applyModelChoice } from '../../../kit/pickers/models/apply-model-choice'
import { readChatChoice } from '../../../kit/pickers/use-session-selection'
import { createMessageId } from '../../../lib/message-id'
import { changeRecords, readRecords } from '../../../runtime/draft-database'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { chatsProjectId, getChatDirectoryRoot } from '../../../sessions/directories/chat-directories'
import { followFolder } from '../../../sessions/drafts/commented-files'
import { type DraftIdentity, draftKey } from '../../../sessions/drafts/composer-drafts'
import { newAttachmentId, selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { type ContentPlace, findMainChat } from '../../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import { identityOfNewSession, setDraftPermissionMode, wishOfNewSession } from '../../../sessions/drafts/session-draft'
import { type PermissionMode, useSessionUiStore } from '../../../sessions/session-ui-store'
import type { InlineCommentDraft } from '../../../sync/comment-draft-storage'
import { changeComposerText, getComposerText, restoreComposerText, saveComposerTexts, writtenGoal, writtenText } from './composer-texts'
import type { GoalWish } from '../../sending/send-types'
import type { HiddenParts } from './hidden-parts'
import { dropRecalledFiles } from './recalled-files'
import { restoreAttachments } from './stored-attachments'

// What is written in two windows may be two texts, so that the words of one don't show in the other by themselves. When another
// window is to go on with one, they are handed over. A session has its attachments and comments in all windows, a new one has its own.

const owner = 'handed-text'

export type HandedText = {
  id: string
  runtimeKey: string
  directory: string
  sessionId: string | null
  text: string
  mentions: string[]
  inputMode: 'normal' | 'shell'
  hidden?: readonly HiddenParts[]
  goal?: GoalWish
  /** With what it would have gone out. */
  choice?: SendChoice | null
  /** Of the session that it begins. */
  permissionMode?: PermissionMode
  attachments?: readonly AttachedFile[]
  /** On files in `folder`. */
  comments?: readonly InlineCommentDraft[]
  folder?: string
}

/** Takes what is written there out of this window. Answers how to take it back; null where the browser keeps nothing: it stays here. */
export async function handOverText({ identity, contextTarget }: ContentPlace): Promise<(() => Promise<void>) | null> {
  const { sessionId } = identity
  const isNew = sessionId === null
  dropRecalledFiles(identity)
  const written = getComposerText(identity)
  const text = writtenText(written)
  const attachments = isNew ? selectAttachedFiles(useComposerInputStore.getState(), identity) : []
  const comments = isNew ? useContextDraftsStore.getState().getDrafts(contextTarget) : []
  if (!text && attachments.length + comments.length === 0) return async () => {}
  const { mentions, inputMode, hidden } = written
  const chosen = {
    choice: readChatChoice(sessionId),
    permissionMode: isNew ? useSessionUiStore.getState().newSessionDraft.permissionMode : undefined,
  }
  const beside = { attachments, comments, folder: contextTarget.directory }
  const words = { text, mentions: [...mentions], inputMode, hidden, goal: writtenGoal(written) }
  const handed: HandedText = { id: createMessageId('text'), ...identity, ...words, ...beside, ...chosen }
  if (!(await changeRecords(owner, [handed]))) return null
  changeComposerText(identity, { text: '', recall: null, goal: undefined })
  saveComposerTexts()
  if (attachments.length > 0) useComposerInputStore.getState().setAttachedFiles(identity, [])
  if (comments.length > 0) useContextDraftsStore.getState().clearDrafts(contextTarget)
  return () => goOnWith(handed)
}

/** What another window was writing last, and where. An earlier text may still wait for an answer of the user. */
export async function readHandedText(): Promise<HandedText | null> {
  return (await readRecords<HandedText>(owner)).at(-1) ?? null
}

/**
 * Puts it where it was meant to go, behind what is written here. Until then the browser keeps it, for the window may be closed while it
 * asks its user something. What another window has taken meanwhile is there.
 */
export async function goOnWith(handed: HandedText, { runtimeKey, directory, sessionId }: DraftIdentity = handed): Promise<void> {
  const { id, text, mentions, inputMode, hidden } = handed
  if (!(await readRecords<HandedText>(owner)).some((waiting) => waiting.id === id)) return
  restoreComposerText({ runtimeKey, directory, sessionId }, text, mentions, inputMode, hidden)
  if (handed.goal) changeComposerText({ runtimeKey, directory, sessionId }, { goal: handed.goal })
  takeOverBeside(handed, { runtimeKey, directory, sessionId })
  takeOverChoice(handed, { runtimeKey, directory, sessionId })
  await changeRecords(owner, [], [id])
}

/** Under new ids: the window that gave them away may still be taking the old ones out of what all windows keep. */
function takeOverBeside({ attachments = [], comments = [], folder = '' }: HandedText, identity: DraftIdentity): void {
  restoreAttachments(
    attachments.map((file) => ({ ...file, id: newAttachmentId() })),
    identity,
  )
  const shown = findMainChat()
  const directory = identity.directory === chatsProjectId ? (getChatDirectoryRoot() ?? folder) : identity.directory
  const isShown = draftKey(shown.identity) === draftKey(identity)
  const target = isShown ? shown.contextTarget : { runtimeKey: identity.runtimeKey, directory, sessionKey: identity.sessionId ?? 'draft' }
  for (const comment of followFolder(comments, folder, target.directory)) useContextDraftsStore.getState().addDraft(target, comment)
}

/** Whoever wrote it for an agent that only plans does not want it carried out. */
function takeOverChoice({ choice, permissionMode }: HandedText, identity: DraftIdentity): void {
  const { sessionId } = identity
  if (choice && sessionId) rememberSessionChoice(sessionId, choice, { isModelChosen: true })
  if (draftKey(findMainChat().identity) !== draftKey(identity)) return
  if (choice?.agent) setAgent(choice.agent, { keepModel: true })
  if (choice) applyModelChoice({ providerId: choice.providerID, modelId: choice.modelID }, choice.variant ?? null)
  if (!sessionId && permissionMode) setDraftPermissionMode(permissionMode)
}

/** For a window that did not go there: the text waits where its own next session is written. */
export function keepForNewSession(handed: HandedText): Promise<void> {
  const isOpen = useSessionUiStore.getState().newSessionDraft.open
  return goOnWith(handed, isOpen ? findMainChat().identity : identityOfNewSession(wishOfNewSession()))
}
