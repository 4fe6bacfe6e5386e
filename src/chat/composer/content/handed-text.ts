import { createMessageId } from '../../../lib/message-id'
import { changeRecords, readRecords } from '../../../runtime/draft-database'
import type { DraftIdentity } from '../../../sessions/drafts/composer-drafts'
import { findMainChat } from '../../../sessions/drafts/content-place'
import { identityOfNewSession, wishOfNewSession } from '../../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { changeComposerText, getComposerText, restoreComposerText, saveComposerTexts, writtenText } from './composer-texts'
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
}

/** Takes what is written there out of this window. Answers how to take it back; null where the browser keeps nothing: it stays here. */
export async function handOverText(identity: DraftIdentity): Promise<(() => Promise<void>) | null> {
  const written = getComposerText(identity)
  const text = writtenText(written)
  if (!text) return async () => {}
  const { mentions, inputMode, hidden } = written
  const handed: HandedText = { id: createMessageId('text'), ...identity, text, mentions: [...mentions], inputMode, hidden }
  if (!(await changeRecords(owner, [handed]))) return null
  changeComposerText(identity, { text: '', recall: null })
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
  await changeRecords(owner, [], [id])
}

/** For a window that did not go there: the text waits where its own next session is written. */
export function keepForNewSession(handed: HandedText): Promise<void> {
  const isOpen = useSessionUiStore.getState().newSessionDraft.open
  return goOnWith(handed, isOpen ? findMainChat().identity : identityOfNewSession(wishOfNewSession()))
}
