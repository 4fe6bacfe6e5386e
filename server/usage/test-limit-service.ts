/*
 * Runs a local HTTP server that plays the usage endpoints of several providers. The path of a
 * request begins with the host it would have gone to and picks a fixed body, while the key in its
 * authorization header decides the status. Each request is noted before it is answered, and the
 * caller gets that live list along with the address and the reset time.
 */
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'

/** Takes "right" for the right key of every provider, and answers as they do. */
export async function startLimitService() {
  // One moment for all bodies, which give it as ISO text, milliseconds, whole seconds or a bare
  // date, so a test can compare them all with the returned value.
  const resetAt = Date.now() + 2 * 60 * 60_000
  const seen: { url: string; headers: IncomingHttpHeaders }[] = []
  const date = new Date(resetAt).toISOString()
  const answers: Record<string, unknown> = {
    '/api.anthropic.com/api/oauth/usage': {
      five_hour: { utilization: 34, resets_at: date },
      seven_day: { utilization: 81.5, resets_at: date },
      seven_day_opus: { utilization: 12, resets_at: date },
      extra_usage: { is_enabled: false, utilization: null },
    },
    '/chatgpt.com/backend-api/wham/usage': {
      plan_type: 'plus',
      rate_limit: {
        primary_window: { used_percent: 12, limit_window_seconds: 18_000, reset_at: Math.round(resetAt / 1000) },
        secondary_window: null,
      },
    },
    '/api.github.com/copilot_internal/user': {
      copilot_plan: 'individual',
      quota_reset_date: date.slice(0, 10),
      quota_snapshots: {
        chat: { unlimited: true, percent_remaining: 100 },
        premium_interactions: { unlimited: false, percent_remaining: 40 },
      },
    },
    '/api.kimi.com/coding/v1/usages': {
      usage: { limit: '100', used: '25', resetTime: date },
      limits: [{ window: { duration: 300, timeUnit: 'TIME_UNIT_MINUTE' }, detail: { limit: '50', remaining: '40', resetTime: date } }],
    },
    '/nano-gpt.com/api/subscription/v1/usage': { active: true, daily: { used: 30, remaining: 70, resetAt }, monthly: null },
    '/openrouter.ai/api/v1/key': { data: { limit: 20, limit_remaining: 5 } },
    '/api.z.ai/api/monitor/usage/quota/limit': {
      data: {
        level: 'pro',
        limits: [
          { type: 'TOKENS_LIMIT', unit: 3, number: 5, percentage: 7, nextResetTime: resetAt },
          { type: 'TIME_LIMIT', unit: 5 },
        ],
      },
    },
    '/open.bigmodel.cn/api/monitor/usage/quota/limit': { data: { limits: [] } },
    '/api.deepseek.com/user/balance': { is_available: true, balance_infos: [{ currency: 'CNY', total_balance: '110.50' }] },
  }
  const server = createServer(({ url = '', headers }, response) => {
    seen.push({ url, headers })
    // The last word of the header, so that "Bearer right" and a bare "right" are the same. A key
    // of "429" is answered with 429; a missing key or another word is not a number and gives 401.
    const key = headers.authorization?.split(' ').at(-1)
    // A key can name the status that it is to be answered with.
    const status = key === 'right' ? 200 : Number(key) || 401
    // The location matters only with a redirect status, such as a key of "302": a client that
    // follows it leaves this server.
    response.writeHead(status, { 'content-type': 'application/json', location: 'http://127.0.0.1:9/' })
    // The key is compared again because a key of "200" gets that status, too, but with the error
    // as its body. The right key on an unlisted path gets an empty body.
    response.end(JSON.stringify(status === 200 && key === 'right' ? answers[url] : { error: `wrong key ${key}` }))
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    resetAt,
    seen,
    async close() {
      // Closing alone would wait for connections that clients keep open, so these are ended as
      // well.
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}
