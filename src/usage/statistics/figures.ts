import type { TokenCounts, UsageSum } from '../../contract/usage'

// What the sums of OpenCode's reports say. Null: nobody knows.

export const usageMetrics = ['tokens', 'cost', 'steps'] as const
export type UsageMetric = (typeof usageMetrics)[number]

export function countTokens({ input, output, reasoning, cacheRead, cacheWrite }: TokenCounts): number {
  return input + output + reasoning + cacheRead + cacheWrite
}

/** Null also where only some is known and that is nothing. */
export function valueOf(
  sum: Pick<UsageSum, 'steps' | 'tokens' | 'cost' | 'withoutTokens' | 'withoutCost'>,
  metric: UsageMetric,
): number | null {
  if (metric === 'steps') return sum.steps
  const [value, missing] = metric === 'cost' ? [sum.cost, sum.withoutCost] : [countTokens(sum.tokens), sum.withoutTokens]
  return value === 0 && missing > 0 ? null : value
}

export function addUsage(sums: readonly UsageSum[]): UsageSum {
  const add = (read: (sum: UsageSum) => number) => sums.reduce((total, sum) => total + read(sum), 0)
  return {
    steps: add((sum) => sum.steps),
    cost: add((sum) => sum.cost),
    withoutTokens: add((sum) => sum.withoutTokens),
    withoutCost: add((sum) => sum.withoutCost),
    tokens: {
      input: add((sum) => sum.tokens.input),
      output: add((sum) => sum.tokens.output),
      reasoning: add((sum) => sum.tokens.reasoning),
      cacheRead: add((sum) => sum.tokens.cacheRead),
      cacheWrite: add((sum) => sum.tokens.cacheWrite),
    },
  }
}

/** Null where there is nothing to divide by. */
export function ratio(part: number | null, whole: number | null): number | null {
  return part === null || whole === null || whole <= 0 ? null : part / whole
}

export const tokenKinds = ['input', 'output', 'cacheRead', 'cacheWrite'] as const
type TokenKind = (typeof tokenKinds)[number]

/** Reasoning is written, and paid for, like the answer. */
export function splitTokens({ input, output, reasoning, cacheRead, cacheWrite }: TokenCounts): Record<TokenKind, number> {
  return { input, output: output + reasoning, cacheRead, cacheWrite }
}
