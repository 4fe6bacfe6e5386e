// Counts what the views do while an answer streams, for whoever looks for a slow window:
// __morvalenStreamPerformance.setEnabled(true) in the console, later __morvalenStreamPerformance.getSnapshot().

type StreamMetric = { count: number; total: number; max: number; last: number }

type StreamPerfState = {
  counters: Map<string, StreamMetric>
  /** In ms since 1970. */
  startedAt: number
  lastUpdatedAt: number
}

export type StreamPerfSnapshot = {
  enabled: boolean
  startedAt: number | null
  lastUpdatedAt: number | null
  durationMs: number
  /** The costliest first. */
  entries: (StreamMetric & { metric: string; avg: number })[]
}

let isSwitchedOn = readSwitch()
/** Some view shows the counters. */
let isCaptured = false
/** Null while nothing is counted. */
let state: StreamPerfState | null = null
follow()

if (typeof window !== 'undefined') {
  const __morvalenStreamPerformance = {
    setEnabled: setStreamPerfEnabled,
    reset: resetStreamPerfCounters,
    getSnapshot: getStreamPerfSnapshot,
  }
  Object.assign(window, { __morvalenStreamPerformance })
}

/** Counts from the first paint on: localStorage.morvalen_stream_perf = '1'. */
function readSwitch(): boolean {
  try {
    return typeof window !== 'undefined' && window.localStorage.getItem('morvalen_stream_perf') === '1'
  } catch {
    return false
  }
}

function follow(): void {
  state = isSwitchedOn || isCaptured ? (state ?? { counters: new Map(), startedAt: Date.now(), lastUpdatedAt: Date.now() }) : null
  if (typeof window !== 'undefined') Object.assign(window, { __morvalenStreamPerfState: state ?? undefined })
}

function setStreamPerfEnabled(isEnabled: boolean): void {
  isSwitchedOn = isEnabled
  follow()
}

/** For as long as a view shows the counters. */
export function setStreamPerfCapture(isOn: boolean): void {
  isCaptured = isOn
  follow()
}

export function resetStreamPerfCounters(): void {
  state = null
  follow()
}

export function getStreamPerfSnapshot(): StreamPerfSnapshot {
  if (!state) return { enabled: false, startedAt: null, lastUpdatedAt: null, durationMs: 0, entries: [] }
  const { counters, startedAt, lastUpdatedAt } = state
  const round = (value: number) => Math.round(value * 1000) / 1000
  const entries = Array.from(counters, ([metric, { count, total, max, last }]) => {
    return { metric, count, avg: count && round(total / count), max: round(max), total: round(total), last: round(last) }
  }).sort((one, other) => other.total - one.total || other.count - one.count)
  return { enabled: true, startedAt, lastUpdatedAt, durationMs: Math.max(0, Date.now() - startedAt), entries }
}

export function countStreamMetric(name: string, amount = 1): void {
  if (!state) return
  const { count = 0, total = 0, max = 0 } = state.counters.get(name) ?? {}
  state.counters.set(name, { count: count + 1, total: total + amount, max: Math.max(max, amount), last: amount })
  state.lastUpdatedAt = Date.now()
}

/** Records the milliseconds that `work` takes. */
export function timeStreamMetric<Result>(name: string, work: () => Result): Result {
  if (!state) return work()
  const start = performance.now()
  const result = work()
  countStreamMetric(name, performance.now() - start)
  return result
}

/** Shows in the browser's performance recordings. */
export function markStreamPerf(name: string): void {
  if (state) performance.mark(`morvalen.${name}`)
}
