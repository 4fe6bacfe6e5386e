/*
 * Turns the collected facts into the lines of an event record: first a list of what was and wasn't
 * read, then the events by time. `isLocalServer` picks one of two readers, and both give back the
 * same pair of events and coverage. The probe answers are made into events too and join before the
 * sort, so a reader may return its events in any order.
 */
import type { DiagnosticCoverage, DiagnosticEvent } from '../../../contract/diagnostics'
import { isDesktopShell } from '../../../runtime/platform'
import { isErrorName } from '../capture/describe-errors'
import { readDiagnosticEvents } from '../capture/event-buffer'
import { diagnosticLabel } from '../capture/labels'
import { probeTargets, type ProbeResult } from './probe-api-target'
import type { ReportFacts } from './report-facts'

// The second half of a report: what happened, in its order.

const unread = 'OpenCode log files and output: not read; the startup screen shows the last start error in full'

export function formatDiagnosticExport(facts: ReportFacts): string[] {
  const { events, coverage } = facts.isLocalServer ? readLocalRecord(facts) : readRemoteRecord(facts)
  // The sort compares `at` alone and is stable, so events of the same millisecond keep the
  // reader's order, with the probes after them.
  const lines = [...events, ...describeApiProbes(facts)].sort((one, other) => one.at - other.at).map(formatEvent)
  return ['Where this comes from:', ...coverage.map((line) => `- ${line}`), '', 'Events:', ...lines]
}

function formatEvent({ at, source, action, detail, count }: DiagnosticEvent): string {
  // Missing parts vanish together with their space: a count of 3 adds `(3 times)`, a count of 0 or
  // none adds nothing. `at` must be a valid time, as `toISOString` throws on any other.
  return [new Date(at).toISOString(), `[${source}]`, action, detail, count && `(${count} times)`].filter(Boolean).join(' ')
}

function readLocalRecord({ local, sessionErrors, rejectedSends }: ReportFacts) {
  const { events, dropped, since } = readDiagnosticEvents()
  const label = (directory: string | null) => (directory ? diagnosticLabel('directory', directory) : 'unavailable')
  const failures = sessionErrors.map(({ at, sessionId, directory, error }): DiagnosticEvent => {
    const detail = `session=${diagnosticLabel('session', sessionId)} directory=${label(directory)}`
    // The error's name gets in only when `isErrorName` accepts it. Its message is left out in both
    // cases.
    return { at, source: 'session.error', action: 'turn failed', detail: isErrorName(error.name) ? `${detail} type=${error.name}` : detail }
  })
  const sends = rejectedSends.map(({ at, sessionId, messageId, directory, status, ambiguous, confirmationChecked }): DiagnosticEvent => {
    // Null or undefined as status is written as `transport`; a 0 would stay 0.
    const detail =
      `session=${diagnosticLabel('session', sessionId)} message=${diagnosticLabel('message', messageId)} directory=${label(directory)} ` +
      `status=${status ?? 'transport'} ambiguous=${ambiguous} confirmationChecked=${confirmationChecked}`
    return { at, source: 'send', action: 'rejected', detail }
  })
  const coverage = [
    ...(local ? local.coverage.map(formatCoverage) : ['Local file/SSH diagnostics: unavailable (route or IPC failed)']),
    ...(isDesktopShell() ? [] : ['Local SSH manager: unavailable outside desktop']),
    'Remote SSH host logs and containers: not read',
    unread,
    'Renderer console and errors: captured after app mount; raw arguments are discarded, known error messages use fixed templates',
    'Session, directory and message labels: local to this runtime and reset on a runtime switch; names, IDs and paths are not in these events',
    'Dedicated mobile debug buffer and VS Code output: separate app processes, not in this export',
    'File lines: known diagnostic categories and vetted error-message templates only; unknown lines and private identifiers omitted',
    `UI/renderer buffer: 1,500 events or 24 hours; ${dropped} older events omitted`,
    'Server journal: bounded history of OpenCode lifecycle transitions and failed HTTP responses',
  ]
  // Turn errors and rejected sends from before the buffer's `since` are dropped: with `since` at
  // 5000, one at 4999 goes and one at 5000 stays. The buffer's and the server's own events aren't
  // filtered here.
  return { events: [...(local?.events ?? []), ...events, ...[...failures, ...sends].filter(({ at }) => at >= since)], coverage }
}

function readRemoteRecord({ remoteEvents }: ReportFacts) {
  const coverage = [
    'Active runtime: remote; only its health and the OpenCode API probes were read',
    'Local log files, server journal and SSH manager: skipped on a remote runtime',
    'UI/renderer buffer, turn errors and rejected sends: skipped on a remote runtime',
    'Remote host logs and containers: not read',
    unread,
  ]
  return { events: remoteEvents, coverage }
}

/**
 * Each bracket appears only for a count above 0. With 12 omitted, 4 filtered and 1 warning, both
 * follow the status, the second ending in `1 warnings, 0 errors`. Warnings and errors are told
 * only along with filtered lines.
 */
export function formatCoverage({ source, status, omitted, filtered, warnings = 0, errors = 0 }: DiagnosticCoverage): string {
  const leftOut = omitted ? ` (${omitted} lines omitted)` : ''
  const unsafe = filtered ? ` (${filtered} lines without a safe classification excluded; ${warnings} warnings, ${errors} errors)` : ''
  return `${source}: ${status}${leftOut}${unsafe}`
}

// ---- OpenCode's answers

const exported = new Set(['info', 'providers', 'sessionStatus'])

function describeApiProbes({ probes, startedAt }: ReportFacts): DiagnosticEvent[] {
  return probeTargets.flatMap(({ label, path }) => {
    // A target without a result yet gives no event, nor does one whose label isn't in `exported`.
    const probe = probes[label]
    return probe && exported.has(label) ? [describeApiProbe(path, probe, startedAt)] : []
  })
}

function describeApiProbe(route: string, { status, elapsedMs, contentType, isTimeout }: ProbeResult, startedAt: number): DiagnosticEvent {
  const name = route.replace('/api/', '')
  const asked = `method=GET route=${route} function=probeOpenCode`
  // Looks for html before json, so a type that names both counts as html.
  const content = contentType === null ? 'none' : contentType.includes('html') ? 'html' : contentType.includes('json') ? 'json' : 'other'
  const [action, detail] =
    status === 0
      ? [`${name} probe failed`, `${asked} reason=${isTimeout ? 'timeout' : 'transport'}`]
      : [`${name} probe`, `${asked} http=${status} content=${content}`]
  // Dated by the answer, not by the asking: a start at 1000 and 250 ms give 1250.
  return { at: startedAt + elapsedMs, source: 'OpenCode API', action, detail: `${detail} timeMs=${elapsedMs}` }
}
