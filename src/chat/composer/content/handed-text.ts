import { changeRecords, deleteRecords, readRecords } from '../../../runtime/draft-database'
import { getRuntimeKey } from '../../../runtime/endpoint'
import type { DraftIdentity } from '../../../sessions/drafts/composer-drafts'
import { changeComposerText, getComposerText, restoreComposerText, saveComposerTexts, writtenText } from './composer-texts'

// New sessions that are written in two windows are two, so that the words of one don't show in the other by themselves. When another
// window is to go on with one, they are handed over. Attachments are the same in all windows.

const owner = 'handed-text'

type HandedText = { id: string; directory: string; text: string; mentions: string[]; inputMode: 'normal' | 'shell' }

/** Takes what is written for a new session out of this window. Answers how to take it back. */
export async function handOverText(identity: DraftIdentity): Promise<() => Promise<void>> {
  const written = getComposerText(identity)
  const text = writtenText(written)
  if (!text) return async () => {}
  const handed: HandedText = { id: 'text', directory: identity.directory, text, mentions: [...written.mentions], inputMode: written.inputMode }
  // Where the browser keeps nothing, the words stay where they are.
  if (!(await changeRecords(owner, [handed]))) return async () => {}
  changeComposerText(identity, { text: '', recall: null })
  saveComposerTexts()
  return takeHandedText
}

/** Goes on with what another window was writing, behind what is written here. */
export async function takeHandedText(): Promise<void> {
  const [handed] = await readRecords<HandedText>(owner)
  if (!handed) return
  await deleteRecords(owner)
  const { directory, text, mentions, inputMode } = handed
  restoreComposerText({ runtimeKey: getRuntimeKey(), directory, sessionId: null }, text, mentions, inputMode)
}
