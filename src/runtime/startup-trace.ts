/*
 * Collects timed marks in a list on the host globals, and wraps asynchronous steps so that their
 * start and outcome leave marks there. The switch is read once and remembered by the module, while
 * the list and its time origin live outside it. With the switch off, marks are dropped and wrapped
 * steps still run.
 */
import { readHostGlobal, writeHostGlobal } from './host-globals'

// What happened, and when, between page load and the moment one can work. Switched on for a page with
// `localStorage['morvalen.startupTrace'] = 'on'`; printed with `console.table(__MORVALEN_STARTUP_TRACE__)`.

export type StartupTraceEntry = { t: number; name: string; data?: Record<string, unknown> }

const newestKept = 500

/**
 * Undefined until somebody first asks; a later change of the setting counts only once the module
 * is loaded anew.
 */
let enabled: boolean | undefined

export function isStartupTraceEnabled(): boolean {
  if (enabled === undefined) {
    try {
      enabled = typeof window !== 'undefined' && window.localStorage.getItem('morvalen.startupTrace') === 'on'
    } catch {
      enabled = false
    }
  }
  return enabled
}

function now(): number {
  return globalThis.performance ? performance.now() : Date.now()
}

function traceList(): StartupTraceEntry[] | undefined {
  return readHostGlobal('__MORVALEN_STARTUP_TRACE__') as StartupTraceEntry[] | undefined
}

export function recordStartupTrace(name: string, data?: Record<string, unknown>): void {
  if (!isStartupTraceEnabled()) return
  const time = now()
  // The first mark becomes the origin: marks taken at 1200 and 1350.6 get `t` 0 and 151.
  if (typeof readHostGlobal('__MORVALEN_STARTUP_TRACE_START__') !== 'number') {
    writeHostGlobal('__MORVALEN_STARTUP_TRACE_START__', time)
  }
  const origin = readHostGlobal('__MORVALEN_STARTUP_TRACE_START__') as number
  const entries = traceList() ?? []
  // Later marks are pushed into the array already held there, so only an empty one needs writing.
  if (entries.length === 0) writeHostGlobal('__MORVALEN_STARTUP_TRACE__', entries)
  entries.push({ t: Math.round(time - origin), name, ...(data && { data }) })
  if (entries.length > newestKept) entries.splice(0, entries.length - newestKept)
}

/** Runs a step between the marks "<name>:start" and "<name>:end" or "<name>:error". */
export async function traceStartupStep<Result>(name: string, step: () => Promise<Result>, data?: Record<string, unknown>): Promise<Result> {
  const start = now()
  recordStartupTrace(`${name}:start`, data)
  try {
    // Called inside the `try`, so a step that throws before it returns a promise leaves an error
    // mark too.
    const result = await step()
    recordStartupTrace(`${name}:end`, { durationMs: Math.round(now() - start) })
    return result
  } catch (error) {
    const text = error instanceof Error ? error.message : String(error)
    recordStartupTrace(`${name}:error`, { durationMs: Math.round(now() - start), error: text })
    throw error
  }
}
