import { changeRecords, deleteRecords, readRecords } from '../../../runtime/draft-database'
import { normalizePath } from '../../../lib/paths'
import { getRuntimeKey } from '../../../runtime/endpoint'
import { chatsProjectId } from '../../../sessions/directories/chat-directories'
import type { DraftIdentity } from '../../../sessions/drafts/composer-drafts'
import { findDraftTarget, wishOfNewSession } from '../../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { changeComposerText, getComposerText, restoreComposerText, saveComposerTexts, writtenText } from './composer-texts'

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
}

/** Takes what is written there out of this window. Answers how to take it back; null where the browser keeps nothing: it stays here. */
export async function handOverText(identity: DraftIdentity): Promise<(() => Promise<void>) | null> {
  const written = getComposerText(identity)
  const text = writtenText(written)
  if (!text) return async () => {}
  const handed: HandedText = { id: 'text', ...identity, text, mentions: [...written.mentions], inputMode: written.inputMode }
  if (!(await changeRecords(owner, [handed]))) return null
  changeComposerText(identity, { text: '', recall: null })
  saveComposerTexts()
  return async () => {
    const taken = await takeHandedText()
    if (taken) goOnWith(taken)
  }
}

/** What another window was writing, and where. */
export async function readHandedText(): Promise<HandedText | null> {
  return (await readRecords<HandedText>(owner))[0] ?? null
}

/** From then on it stands nowhere else. */
export async function takeHandedText(): Promise<HandedText | null> {
  const handed = await readHandedText()
  if (handed) await deleteRecords(owner)
  return handed
}

/** Puts it where it was meant to go, behind what is written here. */
export function goOnWith({ runtimeKey, directory, sessionId, text, mentions, inputMode }: HandedText): void {
  restoreComposerText({ runtimeKey, directory, sessionId }, text, mentions, inputMode)
}

/** For a window that did not go there: the text waits where its own next session is written. */
export function keepForNewSession({ text, mentions, inputMode }: HandedText): void {
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  const { target, directory } = draft.open
    ? { target: draft.target, directory: draft.directoryOverride }
    : findDraftTarget(wishOfNewSession())
  const folder = target === 'chat' ? chatsProjectId : normalizePath(directory)
  restoreComposerText({ runtimeKey: getRuntimeKey(), directory: folder, sessionId: null }, text, mentions, inputMode)
}
