import { pause } from '../../lib/pause'
import { opencodeClient } from '../../runtime/opencode/client'
import type { HealthProbeResult } from '../../runtime/opencode/health'
import { captureRuntime } from '../../runtime/runtime-guard'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { recordStartupTrace, traceStartupStep } from '../../runtime/startup-trace'
import { useConfigStore, type ConfigState } from '../config-store'

const mostProbes = 5
const probePause = 400
/** In milliseconds: the server may hold its answer this long while OpenCode starts, so that a start is seen at once. */
const serverWait = 2_000

/** All tabs share the six connections that a browser opens to a server, so only the one that is looked at holds one. */
function waitAtServer(): number {
  return globalThis.document?.visibilityState === 'hidden' ? 0 : serverWait
}

type DisconnectReason = NonNullable<ConfigState['lastDisconnectReason']>

export function markConnected(): void {
  useConfigStore.setState({ isConnected: true, hasEverConnected: true, connectionPhase: 'connected' })
}

export function markDisconnected(reason?: DisconnectReason): void {
  useConfigStore.setState(({ hasEverConnected, lastDisconnectReason }) => ({
    isConnected: false,
    connectionPhase: hasEverConnected ? 'reconnecting' : 'connecting',
    lastDisconnectReason: reason ?? lastDisconnectReason,
  }))
}

/** Asks up to five times whether OpenCode is healthy. */
export async function checkConnection(): Promise<boolean> {
  const runtime = captureRuntime()
  recordStartupTrace('checkConnection:start')
  for (let attempt = 1; runtime.isCurrent(); attempt += 1) {
    const start = performance.now()
    const outcome = await probe(attempt)
    if (!runtime.isCurrent()) return false
    const isLast = attempt === mostProbes
    if (outcome.result === 'healthy') markConnected()
    else markDisconnected(isLast && outcome.result === 'unreachable' ? 'health_check_failed' : 'health_check_unhealthy')

    if (outcome.result === 'healthy' || isLast) {
      if ('error' in outcome) console.warn('[ConfigStore] Failed to reach OpenCode after retrying:', outcome.error)
      recordStartupTrace('checkConnection:end', { healthy: outcome.result === 'healthy', attempts: attempt })
      return outcome.result === 'healthy'
    }
    const spent = 'error' in outcome ? 0 : performance.now() - start
    await pause(Math.max(0, probePause * attempt - spent))
    // The window starts anew once somebody has signed in.
    if (SessionAuthState.getState().state !== 'ok') return false
  }
  return false
}

async function probe(attempt: number): Promise<{ result: HealthProbeResult; error?: unknown }> {
  recordStartupTrace('checkConnection:attempt', { attempt })
  try {
    const ask = () => opencodeClient.probeHealth({ waitMs: waitAtServer() })
    return { result: await traceStartupStep('checkConnection:health', ask, { attempt }) }
  } catch (error) {
    return { result: 'unreachable', error }
  }
}

/** Asks once, at most `timeoutMs` long. A healthy answer also tells the window that it is connected. */
export async function probeConnection({ timeoutMs }: { timeoutMs: number }): Promise<boolean> {
  const runtime = captureRuntime()
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), timeoutMs)
  })
  const probing = opencodeClient.probeHealth().then((result) => {
    const isHealthy = result === 'healthy' && runtime.isCurrent()
    // Also when nobody waits for it any more: an OpenCode at work may take its time.
    if (isHealthy) markConnected()
    return isHealthy
  })
  const isHealthy = await Promise.race([probing, timeout]).catch(() => false)
  clearTimeout(timer)
  return isHealthy === true
}
