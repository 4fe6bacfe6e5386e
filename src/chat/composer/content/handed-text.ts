import { setAgent } from '../../../config/choices/choose-agent'
import { rememberSessionChoice, type SendChoice } from '../../../config/choices/send-choice'
import { applyModelChoice } from '../../../kit/pickers/models/apply-model-choice'
import { readChatChoice } from '../../../kit/pickers/use-session-selection'
import { createMessageId } from '../../../lib/message-id'
import { changeRecords, readRecords } from '../../../runtime/draft-database'
import { type DraftIdentity, draftKey } from '../../../sessions/drafts/composer-drafts'
import { findMainChat } from '../../../sessions/drafts/content-place'
import { identityOfNewSession, setDraftPermissionMode, wishOfNewSession } from '../../../sessions/drafts/session-draft'
import { type PermissionMode, useSessionUiStore } from '../../../sessions/session-ui-store'
import { changeComposerText, getComposerText, restoreComposerText, saveComposerTexts, writtenText } from './composer-texts'
import type { GoalWish } from '../../sending/send-types'
import type { HiddenParts } from './hidden-parts'

// What is written in two windows may be two texts, so that the words of one don't show in the other by themselves. When another
// window is to go on with one, they are handed over. Attachments are the same in all windows.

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
}

/** Takes what is written there out of this window. Answers how to take it back; null where the browser keeps nothing: it stays here. */
export async function handOverText(identity: DraftIdentity): Promise<(() => Promise<void>) | null> {
  const written = getComposerText(identity)
  const text = writtenText(written)
  if (!text) return async () => {}
  const { mentions, inputMode, hidden, goal } = written
  const { sessionId } = identity
  const chosen = {
    choice: readChatChoice(sessionId),
    permissionMode: sessionId === null ? useSessionUiStore.getState().newSessionDraft.permissionMode : undefined,
  }
  const handed: HandedText = { id: createMessageId('text'), ...identity, text, mentions: [...mentions], inputMode, hidden, goal, ...chosen }
  if (!(await changeRecords(owner, [handed]))) return null
  changeComposerText(identity, { text: '', recall: null, goal: undefined })
  saveComposerTexts()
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
  takeOverChoice(handed, { runtimeKey, directory, sessionId })
  await changeRecords(owner, [], [id])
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
