import type { TokenUsageInfo } from '@opencode/client'
import type { MessageRecord } from '../../runtime/opencode/records'

/** `index`: of the message that tells. */
type MessageContext = { index: number } & ({ state: 'compacted' } | { state: 'measured'; totalTokens: number })

function countTokens(tokens: TokenUsageInfo | undefined): number {
  return tokens ? tokens.input + tokens.output + tokens.reasoning + tokens.cache.read + tokens.cache.write : 0
}

/** The newest answer whose tokens are known tells how long the conversation is, unless it was compacted since. */
export function measureMessageContext(messages: readonly MessageRecord[]): MessageContext | null {
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index]!
    if (message.role === 'compaction' && message.status === 'completed') return { state: 'compacted', index }
    const totalTokens = message.role === 'assistant' ? countTokens(message.tokens) : 0
    if (totalTokens > 0) return { state: 'measured', totalTokens, index }
  }
  return null
}
