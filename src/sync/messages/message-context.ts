import type { TokenUsageInfo } from '@opencode-ai/client'
import type { MessageRecord } from '../../runtime/opencode/records'

/** How much of the model's context a conversation fills. */
export type ContextUsage = {
  /** 0: not known. */
  contextLimit: number
  outputLimit?: number
  /** What counts as full. */
  thresholdLimit: number
  /** The message that tells. */
  lastMessageId: string
} & (
  /** The conversation was compacted, and the agent has not answered since. */
  | { state: 'compacted' }
  /** `percentage` is of the context limit, `normalizedOutput` the last answer's share of the output limit in percent. */
  | { state: 'measured'; totalTokens: number; percentage: number; normalizedOutput?: number }
)

export type MessageContext = { index: number } & ({ state: 'compacted' } | { state: 'measured'; totalTokens: number })

/** Of models whose limit is not known. */
const assumedLimit = 200_000

export function countTokens(tokens: TokenUsageInfo | undefined): number {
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

export function computeContextState(messages: readonly MessageRecord[], contextLimit = 0, outputLimit = 0): ContextUsage | null {
  const measured = measureMessageContext(messages)
  if (!measured) return null
  const message = messages[measured.index]!
  const limits = {
    contextLimit: Math.max(0, contextLimit),
    ...(outputLimit > 0 && { outputLimit }),
    thresholdLimit: contextLimit > 0 ? contextLimit : assumedLimit,
    lastMessageId: message.id,
  }
  if (measured.state === 'compacted') return { state: 'compacted', ...limits }
  const output = message.role === 'assistant' ? (message.tokens?.output ?? 0) : 0
  return {
    state: 'measured',
    ...limits,
    totalTokens: measured.totalTokens,
    percentage: contextLimit > 0 ? Math.round((measured.totalTokens / contextLimit) * 100) : 0,
    ...(outputLimit > 0 && { normalizedOutput: Math.round((output / outputLimit) * 100) }),
  }
}
