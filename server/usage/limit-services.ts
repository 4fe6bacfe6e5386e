import { z } from 'zod'
import type { ProviderLimit } from '../../src/contract/usage'

// How the limits of each provider are asked for, and what its answer says. A field that a provider leaves out is unknown, not 0.

/** What a provider is asked with. `account`: for those that want to know whose sign-in it is. */
export type Access = { token: string; account?: string }

export type LimitService = {
  id: string
  name: string
  url: string
  headers(access: Access): Record<string, string>
  /** Throws when the answer has another form than expected. */
  read(answer: unknown): { plan: string | null; limits: ProviderLimit[] }
} &
  /** The variable in which people keep the key. */
  ({ access: 'key'; variable: string } | { access: 'sign-in'; program: 'claude' | 'codex' })

const hour = 3600
const day = 24 * hour

const bearer = ({ token }: Access) => ({ authorization: `Bearer ${token}` })
/** Some write their numbers as texts. */
const amount = z.union([
  z.number(),
  z
    .string()
    .regex(/^-?\d+(\.\d+)?$/)
    .transform(Number),
])
const number = amount.nullish().catch(null)
const text = z.string().nullish().catch(null)

function limit(kind: ProviderLimit['kind'], facts: Partial<ProviderLimit>): ProviderLimit {
  return { kind, seconds: null, model: null, usedPercent: null, resetAt: null, left: null, ...facts }
}

function toTime(date: string | null | undefined): number | null {
  const time = Date.parse(date ?? '')
  return Number.isNaN(time) ? null : time
}

function toPercent(used: number | null | undefined, whole: number | null | undefined): number | null {
  return used == null || !whole ? null : (used / whole) * 100
}

// ---- answers

const claudeWindow = z.object({ utilization: z.number().nullish(), resets_at: text }).nullish()
const claudeAnswer = z
  .object({
    five_hour: claudeWindow,
    seven_day: claudeWindow,
    seven_day_opus: claudeWindow,
    seven_day_sonnet: claudeWindow,
    extra_usage: z.object({ is_enabled: z.boolean(), utilization: z.number().nullish() }).nullish(),
  })
  .refine((answer) => 'five_hour' in answer || 'seven_day' in answer)

const codexWindow = z
  .object({ used_percent: z.number(), limit_window_seconds: z.number().nullish(), reset_at: z.number().nullish() })
  .nullish()
const codexAnswer = z.object({
  plan_type: text,
  rate_limit: z.object({ primary_window: codexWindow, secondary_window: codexWindow }).nullable(),
})

const copilotKinds = { chat: 'chat', completions: 'completions', premium_interactions: 'premium' } as const
const copilotSnapshot = z.object({ unlimited: z.boolean().nullish(), percent_remaining: z.number().nullish() }).optional()
const copilotAnswer = z.object({
  copilot_plan: text,
  quota_reset_date: text,
  quota_snapshots: z.object({ chat: copilotSnapshot, completions: copilotSnapshot, premium_interactions: copilotSnapshot }),
})

const kimiCount = z.object({ limit: number, used: number, remaining: number, resetTime: text })
const kimiAnswer = z
  .object({
    usage: kimiCount.nullish(),
    limits: z.array(z.object({ window: z.object({ duration: z.number(), timeUnit: z.string() }), detail: kimiCount })).nullish(),
  })
  .refine(({ usage, limits }) => usage || limits)
const kimiUnits: Record<string, number> = { TIME_UNIT_MINUTE: 60, TIME_UNIT_HOUR: hour, TIME_UNIT_DAY: day }

const nanoCount = z.object({ used: z.number(), remaining: z.number(), resetAt: z.number().nullish() }).nullish()
const nanoAnswer = z.object({ active: z.boolean(), daily: nanoCount, monthly: nanoCount })

const openRouterAnswer = z.object({ data: z.object({ limit: z.number().nullable(), limit_remaining: z.number().nullable() }) })

const deepSeekAnswer = z.object({ balance_infos: z.array(z.object({ currency: z.string(), total_balance: amount })) })

const codingPlanAnswer = z.object({
  data: z.object({
    level: text,
    limits: z.array(
      z.object({
        type: z.string(),
        unit: z.number().nullish(),
        number: z.number().nullish(),
        percentage: z.number().nullish(),
        nextResetTime: z.number().nullish(),
      }),
    ),
  }),
})

function readKimiCount({ limit: whole, used, remaining, resetTime }: z.output<typeof kimiCount>, seconds: number | null): ProviderLimit {
  const spent = used ?? (whole != null && remaining != null ? whole - remaining : null)
  return limit('time', { seconds, usedPercent: toPercent(spent, whole), resetAt: toTime(resetTime) })
}

/** The same service under two names, for two parts of the world. */
function codingPlan(id: string, name: string, origin: string, variable: string): LimitService {
  return {
    id,
    name,
    variable,
    access: 'key',
    url: `${origin}/api/monitor/usage/quota/limit`,
    headers: ({ token }) => ({ authorization: token }),
    read(answer) {
      const { level, limits } = codingPlanAnswer.parse(answer).data
      return {
        plan: level ?? null,
        limits: limits.map(({ type, unit, number: count, percentage, nextResetTime }) => {
          const seconds = unit === 3 && count ? count * hour : null
          return limit(type === 'TOKENS_LIMIT' ? 'time' : 'tools', {
            seconds,
            usedPercent: percentage ?? null,
            resetAt: nextResetTime ?? null,
          })
        }),
      }
    },
  }
}

// ---- providers, in the order in which they show

export const limitServices: readonly LimitService[] = [
  {
    id: 'claude',
    name: 'Claude',
    access: 'sign-in',
    program: 'claude',
    url: 'https://api.anthropic.com/api/oauth/usage',
    headers: (access) => ({ ...bearer(access), 'anthropic-beta': 'oauth-2025-04-20' }),
    read(answer) {
      const { five_hour, seven_day, seven_day_opus, seven_day_sonnet, extra_usage } = claudeAnswer.parse(answer)
      const windows = [
        [five_hour, 5 * hour, null],
        [seven_day, 7 * day, null],
        [seven_day_opus, 7 * day, 'Opus'],
        [seven_day_sonnet, 7 * day, 'Sonnet'],
      ] as const
      const limits = windows.flatMap(([window, seconds, model]) => {
        return window ? limit('time', { seconds, model, usedPercent: window.utilization ?? null, resetAt: toTime(window.resets_at) }) : []
      })
      return {
        plan: null,
        limits: extra_usage?.is_enabled ? [...limits, limit('extra', { usedPercent: extra_usage.utilization ?? null })] : limits,
      }
    },
  },
  {
    id: 'codex',
    name: 'Codex',
    access: 'sign-in',
    program: 'codex',
    url: 'https://chatgpt.com/backend-api/wham/usage',
    headers: (access) => ({ ...bearer(access), ...(access.account && { 'chatgpt-account-id': access.account }) }),
    read(answer) {
      const { plan_type, rate_limit } = codexAnswer.parse(answer)
      const limits = [rate_limit?.primary_window, rate_limit?.secondary_window].flatMap((window) => {
        const resetAt = window?.reset_at ? window.reset_at * 1000 : null
        return window ? limit('time', { seconds: window.limit_window_seconds ?? null, usedPercent: window.used_percent, resetAt }) : []
      })
      return { plan: plan_type ?? null, limits }
    },
  },
  {
    id: 'github-copilot',
    name: 'GitHub Copilot',
    access: 'key',
    variable: 'GITHUB_TOKEN',
    url: 'https://api.github.com/copilot_internal/user',
    headers: ({ token }) => ({ authorization: `token ${token}` }),
    read(answer) {
      const { copilot_plan, quota_reset_date, quota_snapshots } = copilotAnswer.parse(answer)
      const limits = (['premium_interactions', 'chat', 'completions'] as const).flatMap((name) => {
        const snapshot = quota_snapshots[name]
        if (!snapshot || snapshot.unlimited) return []
        const usedPercent = snapshot.percent_remaining == null ? null : 100 - snapshot.percent_remaining
        return limit(copilotKinds[name], { usedPercent, resetAt: toTime(quota_reset_date) })
      })
      return { plan: copilot_plan ?? null, limits }
    },
  },
  {
    id: 'kimi-for-coding',
    name: 'Kimi for Coding',
    access: 'key',
    variable: 'KIMI_API_KEY',
    url: 'https://api.kimi.com/coding/v1/usages',
    headers: bearer,
    read(answer) {
      const { usage, limits } = kimiAnswer.parse(answer)
      const windows = (limits ?? []).map(({ window, detail }) => {
        const unit = kimiUnits[window.timeUnit]
        return readKimiCount(detail, unit ? window.duration * unit : null)
      })
      return { plan: null, limits: usage ? [...windows, readKimiCount(usage, 7 * day)] : windows }
    },
  },
  {
    id: 'nano-gpt',
    name: 'NanoGPT',
    access: 'key',
    variable: 'NANO_GPT_API_KEY',
    url: 'https://nano-gpt.com/api/subscription/v1/usage',
    headers: bearer,
    read(answer) {
      const { active, daily, monthly } = nanoAnswer.parse(answer)
      const limits = (
        [
          [daily, day],
          [monthly, 30 * day],
        ] as const
      ).flatMap(([count, seconds]) => {
        const usedPercent = count ? toPercent(count.used, count.used + count.remaining) : null
        return active && count ? limit('time', { seconds, usedPercent, resetAt: count.resetAt ?? null }) : []
      })
      return { plan: null, limits }
    },
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    access: 'key',
    variable: 'OPENROUTER_API_KEY',
    url: 'https://openrouter.ai/api/v1/key',
    headers: bearer,
    read(answer) {
      const { limit: whole, limit_remaining: left } = openRouterAnswer.parse(answer).data
      if (whole === null || left === null) return { plan: null, limits: [] }
      return {
        plan: null,
        limits: [limit('credits', { usedPercent: toPercent(whole - left, whole), left: { amount: left, currency: 'USD' } })],
      }
    },
  },
  codingPlan('zai-coding-plan', 'Z.AI Coding Plan', 'https://api.z.ai', 'ZAI_API_KEY'),
  codingPlan('zhipuai-coding-plan', 'Zhipu AI Coding Plan', 'https://open.bigmodel.cn', 'ZHIPU_API_KEY'),
  {
    id: 'deepseek',
    name: 'DeepSeek',
    access: 'key',
    variable: 'DEEPSEEK_API_KEY',
    url: 'https://api.deepseek.com/user/balance',
    headers: bearer,
    read(answer) {
      const { balance_infos } = deepSeekAnswer.parse(answer)
      return {
        plan: null,
        limits: balance_infos.map(({ currency, total_balance }) => limit('balance', { left: { amount: total_balance, currency } })),
      }
    },
  },
]
