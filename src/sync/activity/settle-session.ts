import type { SessionStructuredError } from '@opencode/client'
import type { AssistantMessage, MessageRecord, PartRecord } from '../../runtime/opencode/records'
import type { ChildStore, ChildStoreState } from '../directories/child-store'
import { interruptTool, isOpenTool } from '../messages/merge-parts'
import { sortedSearch } from '../messages/message-order'
import { findRecordedSessionError } from './session-errors'

export type ClosedMessage = {
  messageID: string
  messages: MessageRecord[]
  /** Only when a tool was at work. */
  parts?: PartRecord[]
}

/** Ends the answer of a session that has gone idle without ending it itself. Nothing while the session may still go on. */
export function closeOpenAssistantMessage(
  state: ChildStoreState,
  sessionID: string,
  now: number,
  error: SessionStructuredError = { type: 'aborted', message: 'aborted' },
): ClosedMessage | null {
  const isWaiting = Boolean(state.form[sessionID]?.length || state.permission[sessionID]?.length)
  const messages = state.message[sessionID] ?? []
  const index = messages.findLastIndex(({ role }) => role === 'assistant' || role === 'user')
  const message = messages[index]
  if (isWaiting || isAtWork(state, sessionID) || message?.role !== 'assistant' || message.time.completed !== undefined) return null

  const closed: AssistantMessage = { ...message, time: { ...message.time, completed: now }, error, closedLocally: true }
  const parts = state.part[message.id]
  return {
    messageID: message.id,
    messages: messages.with(index, closed),
    ...(parts?.some(isOpenTool) && { parts: parts.map((part) => (isOpenTool(part) ? interruptTool(part, now) : part)) }),
  }
}

function isAtWork({ session_status: statuses, sessionStatusReady }: ChildStoreState, sessionID: string): boolean {
  const status = statuses[sessionID]
  // Before the statuses were read a session without one may well be at work.
  return status ? status.type !== 'idle' : !sessionStatusReady
}

/** Ends the newest answer when the session's record says that its last run did not end well. */
export function settleSessionFromOutcome(store: ChildStore, sessionID: string): void {
  const state = store.getState()
  const { found, index } = sortedSearch(state.session, sessionID)
  const outcome = found ? state.session[index]!.outcome : undefined
  if (outcome !== 'interrupted' && outcome !== 'failed') return
  // The answer itself says why its run failed, or OpenCode has told.
  const answer = outcome === 'failed' ? state.message[sessionID]?.findLast((message) => message.role === 'assistant') : undefined
  const error = answer && (answer.error ?? findRecordedSessionError(sessionID, answer.time.created))
  const closed = closeOpenAssistantMessage(state, sessionID, Date.now(), error)
  if (closed) store.setState(withClosedMessage(state, sessionID, closed))
}

export function withClosedMessage(
  state: Pick<ChildStoreState, 'message' | 'part'>,
  sessionID: string,
  { messageID, messages, parts }: ClosedMessage,
): Partial<ChildStoreState> {
  return { message: { ...state.message, [sessionID]: messages }, ...(parts && { part: { ...state.part, [messageID]: parts } }) }
}
