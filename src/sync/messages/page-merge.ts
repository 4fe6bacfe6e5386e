import type { MessageRecord, MessageWithParts } from '../../runtime/opencode/records'
import type { ChildStoreState } from '../directories/child-store'
import { mergeReadParts, settleInterruptedTools } from './merge-parts'
import type { OptimisticMessage } from './message-history'
import { joinInOrder } from './message-order'
import { isSameContent, withoutKeys } from '../same-content'

type MessageState = Pick<ChildStoreState, 'message' | 'part' | 'streamedTexts'> & Partial<Pick<ChildStoreState, 'session_status'>>

type MergeOptions = {
  /** "prepend": an older page, which knows nothing newer of messages that are held already. */
  mode?: 'merge' | 'prepend'
  /** The messages as they were held when the page was asked for: any other object is newer than what the page says of it. */
  heldBefore?: ReadonlySet<MessageRecord>
  /** Events were missed since the page was asked for. */
  isOutdated?: boolean
}

export type MergedPage = MessageState & {
  /** The session's messages. */
  messages: MessageRecord[]
  messagesChanged: boolean
  partsChanged: boolean
}

/** Merges messages that were read, the oldest first, into what is held. Maps, lists and records that say the same stay the same objects. */
export function mergeMessagePage(
  state: MessageState,
  sessionID: string,
  records: readonly MessageWithParts[],
  { mode = 'merge', heldBefore, isOutdated = false }: MergeOptions = {},
): MergedPage {
  const read = new Map(records.flatMap((record) => (record.info.id ? [[record.info.id, record] as const] : [])))
  const held = state.message[sessionID]
  const isWorking = (state.session_status?.[sessionID]?.type ?? 'idle') !== 'idle'
  const messages = mergeMessages(held ?? [], read, isWorking, heldBefore)
  const messagesChanged = messages !== held

  let part = state.part
  let streamedTexts = state.streamedTexts
  for (const { info, parts } of read.values()) {
    const heldParts = state.part[info.id]
    if (mode === 'prepend' && heldParts) continue
    const isGrowing = info.role === 'assistant' && info.time.completed === undefined
    const isCutOff = info.role === 'assistant' && info.error !== undefined
    const merged = mergeReadParts(heldParts, { parts, isFinal: !isGrowing, isCutOff, isOutdated }, streamedTexts)
    streamedTexts = merged.texts
    const settled = settleInterruptedTools(info, merged.parts)
    const isNeeded = settled.length > 0 || info.role === 'assistant'
    if (settled === heldParts || (!isNeeded && !heldParts)) continue
    if (part === state.part) part = { ...part }
    if (isNeeded) part[info.id] = settled
    else delete part[info.id]
  }
  return {
    message: messagesChanged ? { ...state.message, [sessionID]: messages } : state.message,
    part,
    streamedTexts,
    messages,
    messagesChanged,
    partsChanged: part !== state.part,
  }
}

function mergeMessages(
  held: MessageRecord[],
  read: ReadonlyMap<string, MessageWithParts>,
  isWorking: boolean,
  heldBefore: ReadonlySet<MessageRecord> | undefined,
): MessageRecord[] {
  const heldById = new Map(held.map((message) => [message.id, message]))
  const page = [...read.values()].map(({ info }) => {
    const own = heldById.get(info.id)
    if (!own) return info
    // OpenCode has died over it, and will never end it.
    const isLeftOpen = own.role === 'assistant' && own.closedLocally === true && info.time.completed === undefined
    return isLeftOpen && !isWorking ? own : chooseMessage(own, info, heldBefore !== undefined && !heldBefore.has(own))
  })
  const merged = joinInOrder(held, page, heldBefore && new Set([...heldBefore].map(({ id }) => id)))
  return merged.length === held.length && merged.every((message, index) => message === held[index]) ? held : merged
}

function chooseMessage(held: MessageRecord, read: MessageRecord, isHeldNewer: boolean): MessageRecord {
  if (isSameContent(held, read)) return held
  const isHeldClosed = held.time.completed !== undefined && !(held.role === 'assistant' && held.closedLocally)
  const isReadClosed = read.time.completed !== undefined
  if (isHeldClosed !== isReadClosed) return isHeldClosed ? held : read
  return isHeldNewer ? held : read
}

/** Takes messages and their parts out of a session. */
export function removeMessages<State extends MessageState>(state: State, sessionID: string, ids: ReadonlySet<string>): State {
  const held = state.message[sessionID]
  if (!held || ids.size === 0) return state
  const kept = held.filter(({ id }) => !ids.has(id))
  if (kept.length === held.length) return state
  return { ...state, message: { ...state.message, [sessionID]: kept }, part: withoutKeys(state.part, ids) }
}

// ---- messages that this window shows before the server has them

/**
 * The page with the optimistic messages at its end that neither it nor the store holds, and the ids of those that it
 * holds as they were sent.
 */
export function addOptimisticMessages(
  records: readonly MessageWithParts[],
  optimistic: ReadonlyMap<string, OptimisticMessage>,
  held: readonly MessageRecord[],
): { records: MessageWithParts[]; confirmed: string[] } {
  const missing = new Map(optimistic)
  for (const { id } of held) missing.delete(id)
  const confirmed: string[] = []
  const completed = records.map((record) => {
    const sent = optimistic.get(record.info.id)
    missing.delete(record.info.id)
    if (!sent) return record
    const lost = sent.parts.filter(({ id }) => !record.parts.some((part) => part.id === id))
    if (lost.length === 0) confirmed.push(record.info.id)
    return lost.length === 0 ? record : { ...record, parts: [...record.parts, ...lost] }
  })
  const added = [...missing.values()].map(({ message, parts }) => ({ info: message, parts }))
  return { records: [...completed, ...added], confirmed }
}
