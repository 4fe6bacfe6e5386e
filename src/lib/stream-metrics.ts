// Counts what the views do while an answer streams, for whoever looks for a slow window:
// __morvalenStreamPerformance.setEnabled(true) in the console, later __morvalenStreamPerformance.getSnapshot().

export type StreamMetric = { count: number; total: number; max: number; last: number }

/** Null while nothing is counted. */
let metrics: Map<string, StreamMetric> | null = isSwitchedOn() ? new Map() : null

if (typeof window !== 'undefined') {
  const getSnapshot = () => Object.fromEntries(metrics ?? [])
  Object.assign(window, { __morvalenStreamPerformance: { setEnabled: setStreamPerfEnabled, reset: () => metrics?.clear(), getSnapshot } })
}

/** Counts from the first paint on: localStorage.morvalen_stream_perf = '1'. */
function isSwitchedOn(): boolean {
  try {
    return typeof window !== 'undefined' && window.localStorage.getItem('morvalen_stream_perf') === '1'
  } catch {
    return false
  }
}

function setStreamPerfEnabled(isEnabled: boolean): void {
  metrics = isEnabled ? (metrics ?? new Map()) : null
}

export function countStreamMetric(name: string, amount = 1): void {
  if (!metrics) return
  const { count = 0, total = 0, max = 0 } = metrics.get(name) ?? {}
  metrics.set(name, { count: count + 1, total: total + amount, max: Math.max(max, amount), last: amount })
}

/** Records the milliseconds that `work` takes. */
export function timeStreamMetric<Result>(name: string, work: () => Result): Result {
  if (!metrics) return work()
  const start = performance.now()
  const result = work()
  countStreamMetric(name, performance.now() - start)
  return result
}

/** Shows in the browser's performance recordings. */
export function markStreamPerf(name: string): void {
  if (metrics) performance.mark(`morvalen.${name}`)
}
