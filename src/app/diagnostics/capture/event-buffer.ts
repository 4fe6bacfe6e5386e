import type { DiagnosticEvent } from '../../../contract/diagnostics'

// What happened in this window.

export const mostEvents = 1_500
const longestKept = 24 * 60 * 60 * 1000

let events: DiagnosticEvent[] = []
let dropped = 0

export function recordDiagnosticEvent(event: DiagnosticEvent): void {
  const last = events.at(-1)
  if (last && last.source === event.source && last.action === event.action && last.detail === event.detail) {
    // One thing that repeats itself must not push out what led to it.
    events[events.length - 1] = { ...last, count: (last.count ?? 1) + 1 }
    return
  }
  events.push(event)
  dropOldest()
}

function dropOldest(): void {
  const oldest = Date.now() - longestKept
  const firstKept = events.findIndex(({ at }) => at >= oldest)
  const outdated = firstKept < 0 ? events.length : firstKept
  const excess = Math.max(outdated, events.length - mostEvents)
  if (excess === 0) return
  events = events.slice(excess)
  dropped += excess
}

/** `since`: what happened before is not told in whole. */
export function readDiagnosticEvents(): { events: readonly DiagnosticEvent[]; dropped: number; since: number } {
  dropOldest()
  const begin = Math.max(performance.timeOrigin, Date.now() - longestKept)
  return { events: [...events], dropped, since: dropped > 0 ? (events[0]?.at ?? begin) : begin }
}

/** For tests. */
export function forgetDiagnosticEvents(): void {
  events = []
  dropped = 0
}
