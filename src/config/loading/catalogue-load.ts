import { pause } from '../../lib/pause'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isDecided } from '../../runtime/opencode/errors'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { useConfigStore } from '../config-store'
import { directoryKeyOf } from '../directory-key'

// What the loads of providers and of agents have in common.

export type LoadOptions = {
  /** Left out: the active folder. */
  directory?: string | null
  /** Names the caller in the start-up trace. */
  source?: string
  /** Asks OpenCode even when the same load is under way: that one may not know of a change yet. */
  fresh?: boolean
}

/** One request for the catalogue of a folder. */
export type CatalogueRequest = {
  directoryKey: string
  source: string
  runtime: RuntimeGuard
  /** Server and folder: equal requests share a load. */
  requestKey: string
  trace(step: string, data?: Record<string, unknown>): void
  traceData: Record<string, unknown>
}

/** Null when the folder can't be told. */
export function describeRequest(name: 'loadProviders' | 'loadAgents', options: LoadOptions): CatalogueRequest | null {
  const { directory, source = 'unknown' } = options
  const requestedDirectory = directory ?? useConfigStore.getState().activeDirectoryKey
  const directoryKey = directoryKeyOf(requestedDirectory)
  if (!directoryKey) {
    recordStartupTrace(`${name}:skippedUnknownDirectory`, { requestedDirectory, source })
    return null
  }
  const runtime = captureRuntime()
  const traceData = { directoryKey, source, requestedDirectory, effectiveDirectory: directoryKey }
  const trace = (step: string, data?: Record<string, unknown>) => recordStartupTrace(`${name}:${step}`, { ...traceData, ...data })
  trace('called')
  return { directoryKey, source, runtime, requestKey: requestKeyOf(directoryKey), trace, traceData }
}

export function requestKeyOf(directoryKey: string): string {
  return JSON.stringify([getRuntimeKey(), directoryKey])
}

/** Joins the load that is under way for the same request, or begins one. `running` holds them by their request keys. */
export async function shareLoad<Result>(
  running: Map<string, Promise<Result>>,
  { requestKey, trace }: CatalogueRequest,
  { fresh }: LoadOptions,
  load: () => Promise<Result>,
): Promise<Result> {
  if (fresh) await running.get(requestKey)
  const shared = running.get(requestKey)
  if (shared) {
    trace('deduped')
    return shared
  }
  const run = load().finally(() => {
    if (running.get(requestKey) === run) running.delete(requestKey)
  })
  running.set(requestKey, run)
  return run
}

const mostAttempts = 3
const attemptPause = 200

/** Tries up to three times and fails with the last error. Stops, answering nothing, when the result is not wanted any more. */
export async function loadWithRetries<Result>(
  { trace }: CatalogueRequest,
  { isCurrent }: { isCurrent(): boolean },
  load: (attempt: number) => Promise<Result>,
): Promise<Result | undefined> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      const result = await load(attempt)
      return isCurrent() ? result : undefined
    } catch (error) {
      if (!isCurrent()) return undefined
      trace('attemptError', { attempt, error: String(error) })
      if (isDecided(error)) throw error
      await pause(attemptPause * attempt)
      if (!isCurrent()) return undefined
      if (attempt === mostAttempts) throw error
    }
  }
}
