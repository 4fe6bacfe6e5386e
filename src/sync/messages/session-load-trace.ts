// Records how long sessions take to load, for whoever looks for a slow start: localStorage.morvalen_session_load_perf = '1',
// then __morvalenSessionLoadPerformance.events in the console.

const operations = new Set([
  'bootstrap.directory',
  'bootstrap.environment',
  'bootstrap.sessions.all',
  'bootstrap.sessions.archived',
  'bootstrap.sessions.roots',
  'global-sessions.active',
  'global-sessions.all',
  'global-sessions.archived',
  'session-messages.initial',
  'session-messages.older',
  'session-messages.page',
  'session-messages.refresh',
  'session-messages.visible',
  'session-prefetch',
])

const callers = new Set([
  'action-demand',
  'current-directory',
  'initial',
  'initial-page',
  'known-project',
  'known-worktree',
  'location-shutdown',
  'older',
  'pagination',
  'prefetch',
  'project-expanded',
  'refresh',
  'selected-session',
  'server-connected',
  'worktree-expanded',
])

const outcomes = ['complete', 'error', 'stale', 'deduplicated', 'canceled'] as const
type Outcome = (typeof outcomes)[number]

type Counts = { retryCount?: number; recordCount?: number }

/** `queuedMs`: how long the work waited for its turn. */
type TraceStart = Counts & { operation: string; caller?: string; queuedMs?: number; requestLimit?: number; cursorPresent?: boolean }

type TraceEvent = TraceStart & { outcome: Outcome; durationMs: number; at: number }

type EndTrace = (outcome: Outcome, counts?: Counts) => void

const keptEvents = 1000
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
  const { operation, caller } = start
  const isKnown = operations.has(operation) && (caller === undefined || callers.has(caller))
  if (!isKnown || !isSessionLoadTraceEnabled()) return ignore
  const startedAt = performance.now()
  return (outcome, counts) => {
    if (!outcomes.includes(outcome)) return
    record({
      operation,
      ...(caller !== undefined && { caller }),
      ...validNumber('queuedMs', start.queuedMs),
      ...validCount('requestLimit', start.requestLimit),
      ...(start.cursorPresent !== undefined && { cursorPresent: start.cursorPresent }),
      outcome,
      durationMs: Math.max(0, performance.now() - startedAt),
      ...validCount('retryCount', counts?.retryCount ?? start.retryCount),
      ...validCount('recordCount', counts?.recordCount ?? start.recordCount),
      at: Date.now(),
    })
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

function validNumber(name: string, value: number | undefined): object | undefined {
  return value !== undefined && Number.isFinite(value) && value >= 0 ? { [name]: value } : undefined
}

function validCount(name: string, value: number | undefined): object | undefined {
  return Number.isInteger(value) ? validNumber(name, value) : undefined
}

function record(event: TraceEvent): void {
  const page = window as { __morvalenSessionLoadPerformance?: { events: TraceEvent[] } }
  const { events } = (page.__morvalenSessionLoadPerformance ??= { events: [] })
  events.push(event)
  if (events.length > keptEvents) events.splice(0, events.length - keptEvents)
}
