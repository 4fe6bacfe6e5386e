/*
 * Picks the user's messages of one session out of the store and derives the prompt texts from
 * them. The selector finds the session's revert point, cuts the message list there, pairs what the
 * user wrote with its parts, and compares these pairs with the previous answer before it builds
 * any text. That answer is kept by the caller, who has to pass it in again to get the same object
 * back.
 */
import type { MessageRecord, PartRecord } from '../../runtime/opencode/records'
import type { ChildStoreState } from '../directories/child-store'
import { findRevertPoint, sortedSearch } from './message-order'

export type UserMessageHistory = {
  sessionID: string
  revertMessageID?: string
  /** The user's messages before the revert point. */
  records: { message: MessageRecord; parts: PartRecord[] }[]
  history: { text: string; createdAt: number }[]
}

const noMessages: MessageRecord[] = []
/**
 * Shared on purpose: a new array for each message without parts would fail the identity comparison
 * in the selector.
 */
const noParts: PartRecord[] = []
const empty: UserMessageHistory = { sessionID: '', records: [], history: [] }

/** What the user wrote in the session. Answers the previous object while that is the same. */
export function selectUserMessageHistory(
  state: Pick<ChildStoreState, 'session' | 'message' | 'wholeHistories' | 'part'>,
  sessionID: string | null | undefined,
  previous: UserMessageHistory = empty,
): UserMessageHistory {
  if (!sessionID) return empty
  const { found, index } = sortedSearch(state.session, sessionID)
  const revertMessageID = found ? state.session[index]!.revert?.messageID : undefined
  const messages = visibleMessages(state, sessionID, revertMessageID)
  const records = messages
    .filter(({ role }) => role === 'user')
    .map((message) => ({ message, parts: state.part[message.id] ?? noParts }))
  // The records are new objects on every call, so their message and parts are compared by identity
  // instead.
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
    // A message whose text is blank stays in the records but gets no entry here, so the two lists
    // can differ in length.
    return text ? { text, createdAt: message.time.created } : []
  })
  return { sessionID, revertMessageID, records, history }
}

/** The session's messages before a revert point. */
export function visibleMessages(
  state: Pick<ChildStoreState, 'message' | 'wholeHistories'>,
  sessionID: string,
  revertMessageID: string | undefined,
): MessageRecord[] {
  const messages = state.message[sessionID] ?? noMessages
  // Without a revert point this is the store's own array, not a copy: callers must not change it.
  return revertMessageID ? messages.slice(0, findRevertPoint(state, sessionID, revertMessageID)) : messages
}

function promptText(parts: readonly PartRecord[]): string {
  return parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n').trim()
}
