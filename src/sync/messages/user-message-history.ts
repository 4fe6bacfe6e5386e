import type { MessageRecord, PartRecord } from '../../runtime/opencode/records'
import type { ChildStoreState } from '../directories/child-store'
import { compareIds, findMessageIndex, sortedSearch } from './message-order'

export type UserMessageHistory = {
  sessionID: string
  revertMessageID?: string
  /** The user's messages before the revert point. */
  records: { message: MessageRecord; parts: PartRecord[] }[]
  history: { text: string; createdAt: number }[]
}

const noParts: PartRecord[] = []
const empty: UserMessageHistory = { sessionID: '', records: [], history: [] }

/** What the user wrote in the session. Answers the previous object while that is the same. */
export function selectUserMessageHistory(
  state: Pick<ChildStoreState, 'session' | 'message' | 'part'>,
  sessionID: string | null | undefined,
  previous: UserMessageHistory = empty,
): UserMessageHistory {
  if (!sessionID) return empty
  const { found, index } = sortedSearch(state.session, sessionID)
  const revertMessageID = found ? state.session[index]!.revert?.messageID : undefined
  const messages = visibleMessages(state.message[sessionID] ?? [], revertMessageID)
  const records = messages
    .filter(({ role }) => role === 'user')
    .map((message) => ({ message, parts: state.part[message.id] ?? noParts }))
  const isSame =
    previous.sessionID === sessionID &&
    previous.revertMessageID === revertMessageID &&
    previous.records.length === records.length &&
    records.every(({ message, parts }, place) => {
      const held = previous.records[place]!
      return held.message === message && held.parts === parts
    })
  if (isSame) return previous
  const history = records.flatMap(({ message, parts }) => {
    const text = promptText(parts)
    return text ? { text, createdAt: message.time.created } : []
  })
  return { sessionID, revertMessageID, records, history }
}

/**
 * The messages before a revert point. One that is older than all that are loaded leaves none. One that belongs among them and is
 * not there is no message of this session, and takes nothing back.
 */
export function visibleMessages(messages: MessageRecord[], revertMessageID: string | undefined): MessageRecord[] {
  if (!revertMessageID) return messages
  const index = findMessageIndex(messages, revertMessageID)
  if (index >= 0) return messages.slice(0, index)
  return messages[0] && compareIds(messages[0].id, revertMessageID) < 0 ? messages : []
}

function promptText(parts: readonly PartRecord[]): string {
  return parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n').trim()
}
