import type { MessageRecord } from '../../runtime/opencode/records'

export type ContextFill =
  | { state: 'measured'; tokens: number }
  /** The next answer tells how much is left. */
  | { state: 'compacted' }

/** How much the model had in front of it at its last answer. Null before the first one. */
export function measureContext(messages: readonly MessageRecord[]): ContextFill | null {
  for (const message of messages.toReversed()) {
    if (message.role === 'compaction' && message.status === 'completed') return { state: 'compacted' }
    if (message.role !== 'assistant' || !message.tokens) continue
    const { input, output, reasoning, cache } = message.tokens
    const tokens = input + output + reasoning + cache.read + cache.write
    // A step that failed before the model said anything.
    if (tokens > 0) return { state: 'measured', tokens }
  }
  return null
}
