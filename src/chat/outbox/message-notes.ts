/*
 * Keeps an outgoing message in browser storage, so that a later page can rebuild it. The JSON text
 * goes under the message's key, while its files, and a text that is too long, become database
 * records under the same key. The outbox calls the function from `keepNote` at every change and
 * finally with null, which clears both places. `readNote` joins the two halves again by file id.
 */
import { changeRecords, deleteRecords, readRecords } from '../../runtime/draft-database'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { readText, removeText, writeText } from '../../runtime/browser-storage'
import { useUIStore } from '../../shell/ui-store'
import { hasContent, noContent } from '../composer/content/composer-content'
import { fromStoredAttachments, type StoredAttachment, toStoredAttachments } from '../composer/content/stored-attachments'
import type { OutgoingMessage } from './outbox'
import { lastingKey } from '../../runtime/lasting-texts'

/** Where a crash brings back a message as it was before it left, the agent gets it twice. */
export const notePrefix = lastingKey('morvalen.unsent.', { isUrgent: true })
/** Longer ones go into the database, which takes a moment longer to have them. */
const longestNote = 100_000

type LongText = { id: 'message'; text: string }

/** The answered function writes the message down as it is now; null: there is no need any more. */
export function keepNote(key: string): (message: OutgoingMessage | null) => void {
  // What the database has been given so far: a file is stored once, however often the message
  // changes.
  const storedIds = new Set<string>()
  return (message) => {
    if (!message) {
      removeText(key)
      if (storedIds.size > 0) void deleteRecords(key)
      return
    }
    const isKeeping = useUIStore.getState().persistDraftMessages
    // Queued messages that were taken are noted even where drafts aren't kept, because their queue
    // has them no more.
    if (message.taken.length === 0 && !(isKeeping && hasContent(message.content))) return
    const files: AttachedFile[] = []
    // The replacer reaches every depth, so the attachments of `content`, `rest` and `taken` all
    // shrink to ids.
    const text = JSON.stringify(isKeeping ? message : { ...message, content: noContent, rest: undefined }, (name, value: unknown) => {
      if (name !== 'attachments' || !Array.isArray(value)) return value
      files.push(...(value as AttachedFile[]))
      return (value as AttachedFile[]).map(({ id }) => id)
    })
    const { target, attempt } = message
    const isLong = text.length > longestNote
    // At 100,001 characters only `target` and `attempt` stay here; at 100,000 the whole text does.
    writeText(key, isLong ? JSON.stringify({ target, attempt }) : text)
    const added = files.filter(({ id }) => !storedIds.has(id))
    const records = [...toStoredAttachments(added), ...(isLong ? [{ id: 'message', text } satisfies LongText] : [])]
    for (const { id } of records) storedIds.add(id)
    if (records.length > 0) void changeRecords(key, records)
  }
}

/** `isWhole`: none of its files is missing. */
export async function readNote(key: string): Promise<{ message: OutgoingMessage; isWhole: boolean } | null> {
  const text = readText(key)
  if (text === null) return null
  const records = await readRecords<StoredAttachment | LongText>(key)
  const files = new Map(fromStoredAttachments(records.filter((record) => 'filename' in record)).map((file) => [file.id, file]))
  let isWhole = true
  const revive = (name: string, value: unknown) => {
    if (name !== 'attachments' || !Array.isArray(value)) return value
    // One missing file makes the note incomplete, but the message still comes back with the
    // others.
    isWhole &&= value.every((id: string) => files.has(id))
    return value.flatMap((id: string) => files.get(id) ?? [])
  }
  const long = records.find((record) => 'text' in record)
  // Spread last, the stored text wins over the database record, which may be older.
  const note = { ...(long && JSON.parse(long.text, revive)), ...JSON.parse(text, revive) } as Partial<OutgoingMessage>
  // A long message whose record is absent has no `content`, and counts as unreadable.
  return note.target && note.content ? { message: note as OutgoingMessage, isWhole } : null
}
