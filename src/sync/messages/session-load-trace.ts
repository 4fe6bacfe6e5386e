// Records how long sessions take to load, for whoever looks for a slow start: localStorage.morvalen_session_load_perf = '1',
// then __morvalenSessionLoadPerformance.events in the console.

type Counts = { retryCount?: number; recordCount?: number }

/** `queuedMs`: how long the work waited for its turn. */
export type TraceStart = Counts & { operation: string; caller?: string; queuedMs?: number; requestLimit?: number; cursorPresent?: boolean }

type Outcome = 'complete' | 'error' | 'stale' | 'deduplicated' | 'canceled'

export type TraceEnd = Counts & { outcome: Outcome; durationMs: number; at: number }

type EndTrace = (outcome: Outcome, counts?: Counts) => void

const ignore: EndTrace = () => {}

function isSessionLoadTraceEnabled(): boolean {
  try {
    return typeof window !== 'undefined' && window.localStorage.getItem('morvalen_session_load_perf') === '1'
  } catch {
    return false
  }
}

/** Answers how to end the trace. */
export function startSessionLoadTrace(start: TraceStart): EndTrace {
  if (!isSessionLoadTraceEnabled()) return ignore
  const startedAt = performance.now()
  return (outcome, counts) => {
    const end = { ...counts, outcome, durationMs: performance.now() - startedAt, at: Date.now() }
    void import('./session-load-record').then(({ recordLoad }) => recordLoad(start, end))
  }
}

const shownSessions = new Set<string>()
const mostShownSessions = 1000
const visibleMark = 'morvalen.chat.first_message_visible'

/** Notes when the messages of a session show for the first time. Answers how to take that back before they do. */
export function traceFirstMessageVisible(sessionID: string, recordCount: number): (() => void) | undefined {
  if (!isSessionLoadTraceEnabled() || shownSessions.has(sessionID)) return undefined
  const endTrace = startSessionLoadTrace({ operation: 'session-messages.visible', caller: 'selected-session', recordCount })
  const frame = requestAnimationFrame(() => {
    shownSessions.add(sessionID)
    if (shownSessions.size > mostShownSessions) shownSessions.delete(shownSessions.values().next().value!)
    performance.mark(visibleMark)
    performance.clearMarks(visibleMark)
    endTrace('complete')
  })
  return () => cancelAnimationFrame(frame)
}
