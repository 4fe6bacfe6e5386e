/*
 * Asks `/health` and turns the answer into diagnostic events that go to `record`. A probe belongs
 * to the runtime captured at its start: once that is no longer current, it ends with null and
 * notes nothing more. A valid answer is noted first as a probe, then as a snapshot of the process,
 * then as what the server remembers. That last step goes through a map shared by all probes, which
 * `forgetToldHistory` empties.
 */
import { type ServerHealth, serverHealth } from '../../../contract/access'
import type { DiagnosticEvent } from '../../../contract/diagnostics'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { runtimeFetch } from '../../../runtime/request'

const longestWait = 5_000

/** By the record's name, the time of the last one that was told. */
const told = new Map<string, string>()

export function forgetToldHistory(): void {
  told.clear()
}

/**
 * Asks the server how it and OpenCode are, and notes that with `record`. What the server remembers of earlier is noted once, or again
 * with `repeatHistory`. Null when it gave no answer that counts.
 */
export async function probeServerHealth(
  record: (event: DiagnosticEvent) => void,
  { repeatHistory, signal }: { repeatHistory: boolean; signal?: AbortSignal },
): Promise<ServerHealth | null> {
  const runtime = captureRuntime()
  const begin = Date.now()
  const note = (action: string, detail?: string) => record({ at: Date.now(), source: 'server', action, ...(detail && { detail }) })
  try {
    // The request gets one signal that fires on whichever comes first, the caller's abort or five
    // seconds.
    const limit = AbortSignal.timeout(longestWait)
    const headers = { Accept: 'application/json' }
    const response = await runtimeFetch('/health', { headers, signal: signal ? AbortSignal.any([signal, limit]) : limit })
    // The runtime can change during either wait, so it is checked after both. Otherwise the answer
    // of a former server would be noted as that of the present one.
    if (!runtime.isCurrent()) return null
    const asked = `http=${response.status} timeMs=${Date.now() - begin}`
    if (!response.ok) {
      note('health probe', asked)
      return null
    }
    const body: unknown = await response.json()
    if (!runtime.isCurrent()) return null
    const { data: health } = serverHealth.safeParse(body)
    if (!health) {
      note('health response invalid')
      return null
    }
    note('health probe', `${asked} ${describeHealth(health)}`)
    recordHistory(health, record, repeatHistory)
    return health
  } catch {
    // An abort by the caller is no failure of the server and goes unnoted. A timeout is noted,
    // since it fires `limit` and not `signal`; so is a body that is no JSON.
    if (runtime.isCurrent() && !signal?.aborted) note('health probe failed')
    return null
  }
}

function describeHealth(health: ServerHealth): string {
  const { openCodeRunning, isOpenCodeReady, openCodeSecureConnection, openCodePort, opencodeViaWsl } = health
  return [
    `running=${openCodeRunning}`,
    `ready=${isOpenCodeReady}`,
    `secure=${openCodeSecureConnection ?? 'unknown'}`,
    `port=${openCodePort ?? 'unknown'}`,
    `wsl=${opencodeViaWsl ?? 'unknown'}`,
  ].join(' ')
}

function recordHistory(health: ServerHealth, record: (event: DiagnosticEvent) => void, repeat: boolean): void {
  const source = 'OpenCode process'
  const recordOnce = (name: string, time: string, action: string, detail?: string) => {
    const at = Date.parse(time)
    // Only the last time for a name is held: the same time string is skipped, a different one is
    // told. A time that can't be parsed records nothing and isn't remembered.
    if (Number.isNaN(at) || (!repeat && told.get(name) === time)) return
    // A repeated telling leaves the map alone, so a later probe without `repeatHistory` still
    // tells what it hasn't told itself.
    if (!repeat) told.set(name, time)
    record({ at, source, action, ...(detail && { detail }) })
  }
  const {
    lastManagedOpenCodeProcess: process,
    lastOpenCodeHealthFailure: failure,
    lastOpenCodeLaunchDiagnostics: launch,
    lastOpenCodeRestartDiagnostics: restart,
  } = health
  // This is a present state and not a past happening, so it is recorded at every valid answer with
  // the current time. The others carry the server's own times.
  if (process) {
    const detail = `pid=${process.pid ?? 'none'} exit=${process.exitCode ?? 'running'} signal=${process.signalCode ?? 'none'}`
    record({ at: Date.now(), source, action: 'process snapshot', detail })
  }
  if (failure) recordOnce('failure', failure.at, `health failed: ${failure.class}`)
  if (launch) {
    const { launchedAt, hasShellEnv, pathEntryCount } = launch
    recordOnce('launch', launchedAt, 'managed launch', `shellEnv=${hasShellEnv ?? 'unknown'} pathEntries=${pathEntryCount ?? 'unknown'}`)
  }
  if (restart) recordOnce('restart', restart.at, 'managed restart', `busySessions=${restart.busySessionCount ?? 'unknown'}`)
}
