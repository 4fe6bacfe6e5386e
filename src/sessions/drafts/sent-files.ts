import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { FilePart, MessageRecord, PartRecord } from '../../runtime/opencode/records'
import { dataUrlByteSize } from '../attachments/data-url'
import { openChildStore } from '../lists/child-store-sessions'
import { readTypedPrompt } from '../sending/typed-prompt'
import type { HistoryAttachment, HistorySubmission } from './prompt-history'

/** How far back in a session that this window has not loaded. */
const searchedMessages = 100

type SentMessage = { info: MessageRecord; parts: readonly PartRecord[] }

/**
 * The files of an earlier prompt that lay nowhere but in its message: the session still has them. Answers at once what this
 * window holds, and else asks. Never rejects.
 */
export function findSentFiles(entry: HistorySubmission): FilePart[] | Promise<FilePart[]> {
  const { reference } = entry.attachments.find(({ source }) => source === 'sent') ?? {}
  if (!reference) return []
  const [runtimeKey, directory, sessionId] = JSON.parse(reference) as [string, string, string]
  if (runtimeKey !== getRuntimeKey()) return []
  const { message = {}, part = {} } = openChildStore(directory)?.getState() ?? {}
  const held = pickFiles(
    entry,
    (message[sessionId] ?? []).map((info) => ({ info, parts: part[info.id] ?? [] })),
  )
  if (held) return held
  return opencodeClient.getSessionMessages(sessionId, { limit: searchedMessages, partShells: true }, directory).then(
    ({ items }) => pickFiles(entry, items) ?? [],
    () => [],
  )
}

/**
 * All pasted pictures have the same name, so the files are taken from one message: the one in which they are as long as they were,
 * or else the one with the same words. Neither is sure, since OpenCode may shrink pictures, and a snippet goes out in other words.
 */
function pickFiles({ text, attachments, submittedAt }: HistorySubmission, messages: readonly SentMessage[]): FilePart[] | undefined {
  const wanted = attachments.filter(({ source }) => source === 'sent')
  const found = messages.flatMap(({ info, parts }) => {
    const files = info.role === 'user' ? takeFiles(wanted, parts) : []
    if (files.length < wanted.length) return []
    const isSameSize = files.every(({ url }, index) => dataUrlByteSize(url) === wanted[index]!.size)
    const isSameText = readTypedPrompt(info, parts).text === text.trim()
    const likeness = Number(isSameSize) * 2 + Number(isSameText)
    return likeness > 0 ? { files, likeness, distance: Math.abs(info.time.created - submittedAt) } : []
  })
  return found.sort((one, other) => other.likeness - one.likeness || one.distance - other.distance)[0]?.files
}

/** Each file once, also where several have the same name. */
function takeFiles(wanted: readonly HistoryAttachment[], parts: readonly PartRecord[]): FilePart[] {
  const left = parts.filter((part) => part.type === 'file')
  return wanted.flatMap(({ filename, size }) => {
    const named = left.filter((file) => (file.filename ?? '') === filename)
    const file = named.find(({ url }) => dataUrlByteSize(url) === size) ?? named[0]
    return file ? left.splice(left.indexOf(file), 1) : []
  })
}
