/*
 * Tracks, per session, which assistant message is still being written, and when it started, last
 * grew and ended. The two reconcile functions derive this from session statuses and messages: each
 * opens a StreamDraft over the store's current maps, passes sessions through follow and forget,
 * and ends with publish, which writes both maps in one update. Between those passes,
 * touchStreamingHeartbeat alone moves lastUpdateAt forward. Maps are replaced and not mutated, so
 * comparing references is enough to see a change.
 */
import { create } from 'zustand'
import { bumpSyncCounter } from '../../lib/sync-counters'
import type { AssistantMessage, MessageRecord } from '../../runtime/opencode/records'
import type { ChildStoreState } from '../directories/child-store'

export type MessageStreamState =
  | { phase: 'streaming'; startedAt: number; lastUpdateAt: number }
  | { phase: 'completed'; startedAt: number; lastUpdateAt: number; completedAt: number }

export type MessageStreams = {
  /** By session, the message that is being written; null after its end. */
  streamingMessageIds: Record<string, string | null>
  messageStreamStates: Record<string, MessageStreamState>
}

/** Which messages are being written in the folder on screen. */
export const MessageStreamStore = create<MessageStreams>()(() => ({ streamingMessageIds: {}, messageStreamStates: {} }))

export const useMessageStreamStore = MessageStreamStore

const heartbeatInterval = 1_000
/** Of messages that were written long ago nobody asks any more. */
const mostStates = 100

type StreamedState = Pick<ChildStoreState, 'session_status' | 'message'>

/** Looks at all sessions: for a folder that has just come on screen. */
export function reconcileStreamingState(state: StreamedState, now = Date.now()): void {
  bumpSyncCounter('streamingFullReconciliations')
  const { streamingMessageIds } = MessageStreamStore.getState()
  const busy = Object.keys(state.session_status).filter((id) => state.session_status[id]?.type === 'busy')
  // Sessions that stream no more leave the map, once their last message has been ended.
  const left = Object.keys(streamingMessageIds).filter((id) => streamingMessageIds[id] === null && !busy.includes(id))
  const draft = new StreamDraft(now)
  for (const id of left) draft.forget(id)
  // Sessions that are held but no longer busy are followed too, because follow is what ends their
  // message. They then stay as null until a later full pass finds them in `left`.
  for (const id of new Set([...busy, ...Object.keys(streamingMessageIds)])) if (!left.includes(id)) draft.follow(state, id)
  draft.publish()
}

/** Looks at the sessions whose status or messages changed. */
export function reconcileStreamingStateChange(next: StreamedState, previous: StreamedState, now = Date.now()): void {
  if (next.session_status === previous.session_status && next.message === previous.message) return
  bumpSyncCounter('streamingIncrementalReconciliations')
  const draft = new StreamDraft(now)
  for (const id of changedKeys(next.session_status, previous.session_status, next.message, previous.message)) {
    // Must run before forget: follow needs the held message id to mark its state completed.
    // Without the id that state would stay in the streaming phase, which pruning keeps.
    draft.follow(next, id)
    // Deleted, or out of memory.
    if (!(id in next.message)) draft.forget(id)
  }
  draft.publish()
}

/** Notes that the session's message still grows. */
export function touchStreamingHeartbeat(sessionID: string, now = Date.now()): void {
  bumpSyncCounter('streamingHeartbeatAttempts')
  const { streamingMessageIds, messageStreamStates } = MessageStreamStore.getState()
  const messageID = streamingMessageIds[sessionID]
  const stream = messageID ? messageStreamStates[messageID] : undefined
  // Limits store updates to one per second and message. After an update at 5000, calls at 5400 and
  // 5999 change nothing and one at 6000 is written, so lastUpdateAt can lag by just under a
  // second.
  if (!messageID || stream?.phase !== 'streaming' || now - stream.lastUpdateAt < heartbeatInterval) return
  bumpSyncCounter('streamingHeartbeatCommits')
  MessageStreamStore.setState({ messageStreamStates: { ...messageStreamStates, [messageID]: { ...stream, lastUpdateAt: now } } })
}

export function resetMessageStreams(): void {
  MessageStreamStore.setState({ streamingMessageIds: {}, messageStreamStates: {} })
}

class StreamDraft {
  readonly #now: number
  /**
   * Both maps are taken when the draft is made, and publish overwrites the store with them, so a
   * draft has to be filled and published without awaiting in between.
   */
  #ids = MessageStreamStore.getState().streamingMessageIds
  #states = MessageStreamStore.getState().messageStreamStates

  constructor(now: number) {
    this.#now = now
  }

  forget(sessionID: string): void {
    if (!(sessionID in this.#ids)) return
    const { [sessionID]: _ended, ...rest } = this.#ids
    this.#ids = rest
  }

  follow({ session_status: statuses, message }: StreamedState, sessionID: string): void {
    bumpSyncCounter('streamingSessionCandidatesVisited')
    const streaming = statuses[sessionID]?.type === 'busy' ? findGrowingMessage(message[sessionID]) : undefined
    const current = this.#ids[sessionID] ?? null
    // Covers a session that went idle, a message that got its end, and a newer answer taking over;
    // in the last case the lines below start the new one in the same draft.
    if (current !== null && current !== streaming?.id) this.#end(sessionID, current)
    if (!streaming) return
    if (this.#ids[sessionID] !== streaming.id) this.#ids = { ...this.#ids, [sessionID]: streaming.id }
    const held = this.#states[streaming.id]
    if (held?.phase === 'streaming') return
    // A completed message that grows again keeps its first startedAt and loses completedAt.
    const started = { phase: 'streaming', startedAt: held?.startedAt ?? this.#now, lastUpdateAt: this.#now } as const
    this.#states = { ...this.#states, [streaming.id]: started }
  }

  #end(sessionID: string, messageID: string): void {
    this.#ids = { ...this.#ids, [sessionID]: null }
    const stream = this.#states[messageID]
    if (stream?.phase !== 'streaming') return
    this.#states = { ...this.#states, [messageID]: { ...stream, phase: 'completed', completedAt: this.#now } }
  }

  publish(): void {
    const held = MessageStreamStore.getState()
    // Untouched maps are still the store's own objects, so a pass without changes notifies no
    // subscriber.
    if (this.#ids === held.streamingMessageIds && this.#states === held.messageStreamStates) return
    const states = Object.entries(this.#states)
    // Past the limit all completed states go, not just the oldest: 101 states with two streaming
    // shrink to two.
    if (states.length > mostStates) this.#states = Object.fromEntries(states.filter(([, { phase }]) => phase === 'streaming'))
    MessageStreamStore.setState({ streamingMessageIds: this.#ids, messageStreamStates: this.#states })
  }
}

/** The newest answer, while it has no end. */
function findGrowingMessage(messages: readonly MessageRecord[] | undefined): AssistantMessage | undefined {
  // Only the last assistant message counts; an earlier one without an end is ignored.
  const last = messages?.findLast((message) => message.role === 'assistant')
  return last && last.time.completed === undefined ? last : undefined
}

/** Keys whose values differ in one of the pairs of maps. */
function changedKeys(...maps: Record<string, unknown>[]): Set<string> {
  // Arguments come as next, previous, next, previous. With next {a: 1, b: 2} and previous {a: 1,
  // c: 3}, the result holds b and c.
  const changed = new Set<string>()
  for (let index = 0; index < maps.length; index += 2) {
    const [next, previous] = [maps[index]!, maps[index + 1]!]
    if (next === previous) continue
    for (const key in next) if (next[key] !== previous[key]) changed.add(key)
    for (const key in previous) if (!(key in next)) changed.add(key)
  }
  return changed
}
