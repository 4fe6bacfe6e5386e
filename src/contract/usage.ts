import { z } from 'zod'

// What tokens and money went into, and how much of their limits the providers leave.

// ---- statistics

const tokenCounts = z.object({
  input: z.number(),
  output: z.number(),
  reasoning: z.number(),
  cacheRead: z.number(),
  cacheWrite: z.number(),
})
export type TokenCounts = z.output<typeof tokenCounts>

/** The sum of what OpenCode reports of some steps of the agent. */
const usageSum = z.object({
  steps: z.number(),
  tokens: tokenCounts,
  /** US dollars. */
  cost: z.number(),
  /** Steps whose tokens or cost nobody knows: the sums lack them. */
  withoutTokens: z.number(),
  withoutCost: z.number(),
})
export type UsageSum = z.output<typeof usageSum>

const toolUsage = z.object({
  name: z.string(),
  calls: z.number(),
  succeeded: z.number(),
  failed: z.number(),
  /** Milliseconds. */
  medianDuration: z.number().nullable(),
})
export type ToolUsage = z.output<typeof toolUsage>

/**
 * GET /api/session/stats. Query: `from` and `to` in ms, `to` excluded; `timezone`, in whose days it counts; `directory`, any number
 * of them: only sessions that work below one; `except`, also any number: without those that work below one.
 */
export const usageStats = z.object({
  range: z.object({ from: z.number(), to: z.number() }),
  sessions: z.number(),
  subagents: z.number(),
  prompts: z.number(),
  total: usageSum,
  /** Days with steps up to today, or yesterday, without a gap. */
  streak: z.number(),
  /** Only those on which something was done, by "2024-03-05". */
  days: z.array(usageSum.extend({ date: z.string() })),
  /** Without a model: titles, summaries and what was undone, of which OpenCode only tells the session's sum. */
  models: z.array(
    usageSum.extend({ model: z.object({ providerID: z.string(), id: z.string(), variant: z.string().optional() }).nullable() }),
  ),
  folders: z.array(usageSum.extend({ directory: z.string() })),
  /** The most used ones first. */
  tools: z.array(toolUsage),
  /** Sessions that could not be read, so that the sums lack them. */
  unread: z.number(),
})
export type UsageStats = z.output<typeof usageStats>

/** Of a long history, the first answers tell how many of its sessions are read by then. The window asks again. */
export const usageAnswer = z.union([usageStats, z.object({ reading: z.object({ done: z.number(), total: z.number() }) })])
export type UsageAnswer = z.output<typeof usageAnswer>

// ---- limits of providers

/** What a limit counts. "time": everything that is used in a stretch of `seconds`. */
const limitKind = z.enum(['time', 'extra', 'credits', 'balance', 'chat', 'completions', 'premium', 'tools'])

const providerLimit = z.object({
  kind: limitKind,
  seconds: z.number().nullable(),
  /** The limit holds for this model only. */
  model: z.string().nullable(),
  /** Null: the provider doesn't tell. */
  usedPercent: z.number().nullable(),
  /** When it begins anew, in ms. */
  resetAt: z.number().nullable(),
  /** Money that is left. */
  left: z.object({ amount: z.number(), currency: z.string() }).nullable(),
})
export type ProviderLimit = z.output<typeof providerLimit>

const limitFailure = z.enum(['refused', 'expired', 'signed-out', 'busy', 'unreachable', 'unknown-answer'])
export type LimitFailure = z.output<typeof limitFailure>

/** GET /api/quota/{provider}. `fresh=true`: the user wants to know what holds now. */
export const providerLimits = z.discriminatedUnion('state', [
  z.object({ state: z.literal('read'), plan: z.string().nullable(), limits: z.array(providerLimit), fetchedAt: z.number() }),
  z.object({ state: z.literal('failed'), reason: limitFailure, fetchedAt: z.number() }),
  /** There is nothing to ask the provider with. */
  z.object({ state: z.literal('missing') }),
])
export type ProviderLimits = z.output<typeof providerLimits>

/** GET /api/quota, and the answer to every change of what is asked with. Keys are never answered. */
export const limitProviders = z.object({
  providers: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      /** "sign-in": that of the provider's own program on the server's machine, once the user allows it. */
      access: z.enum(['key', 'sign-in']),
      source: z.enum(['saved', 'environment', 'sign-in']).nullable(),
      /** The program that signs in, or the variable in which a key may lie. */
      place: z.string(),
    }),
  ),
})
export type LimitProvider = z.output<typeof limitProviders>['providers'][number]

/** PUT /api/quota/{provider}/access; DELETE forgets it. */
export const limitAccess = z.union([z.object({ key: z.string().trim().min(1).max(10_000) }), z.object({ signIn: z.literal(true) })])
