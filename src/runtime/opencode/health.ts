import { longestHealthWait, openCodeHealth } from '../../contract/opencode'
import { runtimeFetch } from '../request'
import { recordStartupTrace } from '../startup-trace'
import type { ClientCore } from './client-core'

/** "unhealthy": OpenCode answers, but not as it should. "unreachable": server or OpenCode give no answer. */
export type HealthProbeResult = 'healthy' | 'unhealthy' | 'unreachable'

/** Longer than the server waits for OpenCode. */
const probeTime = 12_000
const healthUrl = '/api/opencode/health'

export function createHealthOperations({ getBaseUrl }: ClientCore) {
  /** `waitMs`: the server may hold its answer that long while OpenCode starts. Never fails. */
  async function probeHealth({ waitMs = 0 }: { waitMs?: number } = {}): Promise<HealthProbeResult> {
    const wait = Math.min(Math.max(0, Math.trunc(waitMs)), longestHealthWait)
    recordStartupTrace('opencodeClient.checkHealth:url', { baseUrl: getBaseUrl(), healthUrl })
    const signal = AbortSignal.timeout(probeTime + wait)
    let response: Response
    try {
      response = await runtimeFetch(healthUrl, { query: { wait: wait || undefined }, signal })
    } catch {
      return 'unreachable'
    }
    const { status, ok } = response
    recordStartupTrace('opencodeClient.checkHealth:response', { status })
    if (status === 502 || status === 504) return 'unreachable'
    if (!ok) return 'unhealthy'
    const answer = openCodeHealth.safeParse(await response.json().catch(() => null))
    const healthy = answer.data?.healthy === true
    recordStartupTrace('opencodeClient.checkHealth:result', { healthy })
    return healthy ? 'healthy' : 'unhealthy'
  }

  return {
    probeHealth,

    async checkHealth(): Promise<boolean> {
      return (await probeHealth()) === 'healthy'
    },
  }
}
