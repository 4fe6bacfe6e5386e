import type { ModelRef, SessionMessageInfo, TokenUsageInfo } from '@opencode/client'
import { demonstrationModels } from '../catalog/demonstration-models'
import { isSameModel } from '../catalog/models'

/** What instructions and tool descriptions take before a word is said. */
const basicContext = 3000

/** The agent has no tokeniser; four characters are what a token has on average. */
export function tokensIn(text: string): number {
  return Math.ceil(text.length / 4)
}

/** How much a model would have in front of it at the start of a run. */
export function contextSize(messages: SessionMessageInfo[]): number {
  const last = messages.findLast((message) => (message.type === 'assistant' && message.tokens) || message.type === 'compaction')
  if (last?.type !== 'assistant' || !last.tokens) return basicContext
  const { input, output, cache } = last.tokens
  return input + output + cache.read + cache.write
}

export function contextLimit(model: ModelRef): number {
  return demonstrationModels.find((candidate) => isSameModel(candidate, model))?.limit.context ?? 200_000
}

export function costOf(model: ModelRef, tokens: TokenUsageInfo): number {
  const prices = demonstrationModels.find((candidate) => isSameModel(candidate, model))?.cost ?? []
  const context = tokens.input + tokens.cache.read + tokens.cache.write
  const price = prices.findLast(({ tier }) => !tier || context > tier.size)
  if (!price) return 0
  const { cache } = price
  const total =
    tokens.input * price.input +
    (tokens.output + tokens.reasoning) * price.output +
    tokens.cache.read * cache.read +
    tokens.cache.write * cache.write
  return total / 1_000_000
}
