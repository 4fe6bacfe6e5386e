/*
 * Fetches diagnostics from the programs on this device, first through the desktop shell and then
 * through the local server. Both answers go through the same check, which lets only well-formed
 * records pass. A server elsewhere is not asked at all.
 */
import {
  type DiagnosticCoverage,
  diagnosticCoverage,
  type DiagnosticEvent,
  diagnosticEvent,
  type LocalDiagnostics,
} from '../../../contract/diagnostics'
import { isRecord } from '../../../lib/is-record'
import { invokeDesktopCommand } from '../../../runtime/desktop-bridge'
import { isDesktopShell } from '../../../runtime/platform'
import { runtimeFetch } from '../../../runtime/request'
import { isServerOnThisDevice } from '../../../runtime/server-place'

const longestWait = 8_000

/** What the programs around this window remember. Null when nobody can be asked; never rejects. */
export async function collectLocalDiagnostics(signal: AbortSignal): Promise<LocalDiagnostics | null> {
  if (!isServerOnThisDevice()) return null
  try {
    if (isDesktopShell()) {
      // A refused command counts like an unusable answer: both become null and lead on to the
      // request below.
      const answer = sanitizeLocalDiagnostics(await invokeDesktopCommand('desktop_collect_local_diagnostics').catch(() => null))
      if (answer) return answer
    }
    const response = await runtimeFetch('/api/diagnostics/local-files', {
      signal: AbortSignal.any([signal, AbortSignal.timeout(longestWait)]),
    })
    return response.ok ? sanitizeLocalDiagnostics(await response.json()) : null
  } catch {
    // Also reached when the caller aborts the request or the 8 seconds run out.
    return null
  }
}

/** Leaves out what has another form, and says how much that was. */
export function sanitizeLocalDiagnostics(answer: unknown): LocalDiagnostics | null {
  if (!isRecord(answer) || !Array.isArray(answer.events) || !Array.isArray(answer.coverage)) return null
  // A record that fails its schema becomes an empty list and vanishes in the flattening.
  const events = answer.events.flatMap((event): DiagnosticEvent[] => [diagnosticEvent.safeParse(event).data ?? []].flat())
  const coverage = answer.coverage.flatMap((record): DiagnosticCoverage[] => [diagnosticCoverage.safeParse(record).data ?? []].flat())
  // Three events and two coverage records with one broken among them give 5 - 4 = 1. This has to
  // be counted before the extra record is pushed, which would make it one too few.
  const omitted = answer.events.length + answer.coverage.length - events.length - coverage.length
  if (omitted > 0) coverage.push({ source: 'diagnostic transport', status: 'invalid records omitted', omitted })
  return { events, coverage }
}
