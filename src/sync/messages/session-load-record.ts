/*
 * Appends finished load traces to an event list on the window object, which is created with the
 * first kept trace. Operation, caller and outcome must be among the names listed here, and numbers
 * pass through the two valid functions, which leave out a bad field without losing the event.
 */
import type { TraceEnd, TraceStart } from './session-load-trace'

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

const outcomes = ['complete', 'error', 'stale', 'deduplicated', 'canceled']

const keptEvents = 1000

type TraceEvent = TraceStart & TraceEnd

/** Keeps a trace, unless nobody knows what it is about. */
export function recordLoad({ operation, caller, ...start }: TraceStart, { outcome, durationMs, at, ...counts }: TraceEnd): void {
  // A missing caller is fine, an unlisted one discards the whole trace. A new operation or caller
  // has to be added to the sets above to be recorded.
  if (!operations.has(operation) || (caller !== undefined && !callers.has(caller)) || !outcomes.includes(outcome)) return
  const page = window as { __morvalenSessionLoadPerformance?: { events: TraceEvent[] } }
  const { events } = (page.__morvalenSessionLoadPerformance ??= { events: [] })
  events.push({
    operation,
    ...(caller !== undefined && { caller }),
    ...validNumber('queuedMs', start.queuedMs),
    ...validCount('requestLimit', start.requestLimit),
    ...(start.cursorPresent !== undefined && { cursorPresent: start.cursorPresent }),
    outcome,
    durationMs,
    ...validCount('retryCount', counts.retryCount ?? start.retryCount),
    ...validCount('recordCount', counts.recordCount ?? start.recordCount),
    at,
  })
  // Removes the oldest events in place, so a reference to the array that someone already holds
  // stays current.
  if (events.length > keptEvents) events.splice(0, events.length - keptEvents)
}

/**
 * Spreading undefined adds no key, so NaN, infinite and negative values simply leave the field
 * out.
 */
function validNumber(name: string, value: number | undefined): object | undefined {
  return value !== undefined && Number.isFinite(value) && value >= 0 ? { [name]: value } : undefined
}

/**
 * 2.5 and undefined fail here, while -1 is an integer and is turned down by validNumber.
 */
function validCount(name: string, value: number | undefined): object | undefined {
  return Number.isInteger(value) ? validNumber(name, value) : undefined
}
