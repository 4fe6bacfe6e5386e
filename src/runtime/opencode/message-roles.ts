import type { MessageRecord } from './records'

/** The roles of those who talk with each other; all other messages only tell of something. */
export function isConversationRole(role: MessageRecord['role']): boolean {
  return role === 'user' || role === 'assistant'
}

/** An answer is still being written. */
export function hasPendingReply(messages: readonly MessageRecord[]): boolean {
  const last = messages.findLast(({ role }) => isConversationRole(role))
  return last?.role === 'assistant' && last.time.completed === undefined
}
