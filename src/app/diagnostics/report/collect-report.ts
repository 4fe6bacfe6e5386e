/*
 * Builds the text of the status report from a set of facts that fills up over time. What the
 * window knows is read at once; then the server, the local programs and the API targets are asked
 * in parallel. Each answer is merged into the facts, and the whole report is written anew. Every
 * text passes through one function that covers private strings before it is told.
 */
import { systemInfo } from '../../../contract/access'
import type { DiagnosticEvent } from '../../../contract/diagnostics'
import { coverPrivate } from '../../../lib/cover-private'
import { isRecord } from '../../../lib/is-record'
import { parseJson } from '../../../lib/parse-json'
import { parseUrl } from '../../../lib/parse-url'
import { useConfigStore } from '../../../config/config-store'
import { getRelayTunnel, getRuntimeKey, isSshForwarded } from '../../../runtime/endpoint'
import { runtimeState } from '../../../runtime/endpoint-state'
import { readHostGlobal } from '../../../runtime/host-globals'
import { opencodeClient } from '../../../runtime/opencode/client'
import { requestLog } from '../../../runtime/request-log'
import { runtimeFetch } from '../../../runtime/request'
import { isLoopbackHost } from '../../../runtime/server-address'
import { isServerOnThisDevice } from '../../../runtime/server-place'
import { currentRuntimeUrlToken } from '../../../runtime/url-token'
import { getRuntimeUrls } from '../../../runtime/urls'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { listRecentRejectedSends } from '../../../sessions/sending/rejected-sends'
import { readShellVersion } from '../../../shell/updates/update-actions'
import { useUIStore } from '../../../shell/ui-store'
import { listRecentSessionErrors } from '../../../sync/activity/session-errors'
import { recordDiagnosticEvent } from '../capture/event-buffer'
import { probeServerHealth } from '../capture/server-health'
import { collectLocalDiagnostics } from './collect-local'
import { formatDiagnosticExport } from './diagnostic-export'
import { probeApiTarget, probeTargets } from './probe-api-target'
import { readMemory } from './read-memory'
import type { ReportFacts, ResolutionRecord } from './report-facts'
import { formatStatusReport } from './status-report'

/** Stands on top of every report, for whoever is about to send it. */
const notice =
  'Keys, addresses and the names of home folders are left out. Other folders and the words of errors are in it: look through it before you share it.'

/**
 * Asks everybody at once and tells the report as far as it is known: first at once, then with each answer. Ends without a last word
 * when `signal` aborts, as it must with a change of server: two servers don't belong in one report.
 */
export async function collectReport(tell: (text: string) => void, signal: AbortSignal): Promise<void> {
  let facts = readWindow()
  // The single way from an answer to the caller. It merges in one synchronous step into the latest
  // facts, so answers that come close together don't undo each other. After an abort it does
  // nothing, which also holds back the closing change at the end.
  const change = (known: Partial<ReportFacts>) => {
    if (signal.aborted) return
    facts = { ...facts, ...known }
    tell(writeReport(facts))
  }
  tell(writeReport(facts))

  const remoteEvents: DiagnosticEvent[] = []
  // Events about a server on this device go to the shared recorder. Those about a server elsewhere
  // stay in an array of this run and reach the report as remoteEvents.
  const record = facts.isLocalServer ? recordDiagnosticEvent : (event: DiagnosticEvent) => void remoteEvents.push(event)
  if (facts.isLocalServer) record({ at: Date.now(), source: 'ui', action: 'diagnostic export requested' })
  const isMac = /Mac OS X|Macintosh/.test(facts.userAgent)
  // Ends only with the slowest answer. Off a Mac the resolution entry is simply false, which
  // Promise.all takes as a value that is already there.
  await Promise.all([
    probeServerHealth(record, { repeatHistory: !facts.isLocalServer, signal }).then((health) => change({ health, remoteEvents })),
    readJson('/api/system/info', signal).then(({ data }) => change({ system: systemInfo.safeParse(data).data ?? null })),
    collectLocalDiagnostics(signal).then((local) => change({ local })),
    isMac && readJson('/api/config/opencode-resolution', signal).then((resolution) => change({ resolution })),
    ...probeTargets.map(async ({ label, path, includeDirectory, timeoutMs }) => {
      // An empty directory is passed as undefined, the same as for a target that takes none.
      const probe = await probeApiTarget(path, timeoutMs, {
        directory: includeDirectory ? facts.directory || undefined : undefined,
        signal,
      })
      // Reads facts.probes after the wait. A copy from before it would lose the targets that
      // answered in the meantime.
      change({ probes: { ...facts.probes, [label]: probe } })
    }),
  ])
  // Has to come after all answers, because endedAt is what lets writeReport add the export.
  change({ endedAt: Date.now() })
}

function writeReport(facts: ReportFacts): string {
  const lines = [notice, '', ...formatStatusReport(facts), ...(facts.endedAt ? ['', ...formatDiagnosticExport(facts)] : [])]
  // Covers the joined text as a whole, so the export goes through the same step as the status
  // part. The secrets are listed anew for each text, since a token can change while answers come
  // in.
  return coverPrivate(lines.join('\n'), listKnownSecrets())
}

/** What this window shows its server, and the name of a server elsewhere. */
function listKnownSecrets(): string[] {
  const { clientToken, headers, apiBaseUrl } = runtimeState()
  // Loopback names are dropped from the list, as they point to no particular machine.
  const hosts = [apiBaseUrl, location.href].map((address) => parseUrl(address)?.hostname ?? '').filter((host) => !isLoopbackHost(host))
  return [clientToken ?? '', currentRuntimeUrlToken(), ...Object.values(headers), ...hosts]
}

function readWindow(): ReportFacts {
  const { connectionPhase, lastDisconnectReason, lastInitFailure: failure, isInitialized } = useConfigStore.getState()
  // A missing global gives NaN and an empty one 0; both become null below, while '15' gives 15.
  const macosMajor = Number(readHostGlobal('__MORVALEN_MACOS_MAJOR__'))
  const runtimeKey = getRuntimeKey()
  // Troubles and open requests are filtered by the runtime key, because the log can hold requests
  // to another server. The disconnect reason is told only while the phase isn't connected, and a
  // start failure only until the start is complete; without a known failure that reads as not over
  // yet.
  return {
    startedAt: Date.now(),
    appVersion: readShellVersion(),
    origin: location.origin,
    apiBase: new URL(getRuntimeUrls().api('/api/'), location.href).href,
    sdkBase: opencodeClient.getBaseUrl(),
    way: getRelayTunnel() ? 'relay' : isSshForwarded() ? 'SSH' : 'direct',
    connection: [connectionPhase, connectionPhase !== 'connected' && lastDisconnectReason].filter(Boolean).join(', '),
    startFailure: isInitialized ? null : failure ? `${failure.step}: ${failure.message ?? '(no message)'}` : 'not over yet',
    eventStream: useUIStore.getState().eventStreamStatus,
    directory: useDirectoryStore.getState().currentDirectory,
    userAgent: navigator.userAgent,
    macosMajor: Number.isFinite(macosMajor) && macosMajor > 0 ? macosMajor : null,
    memory: readMemory(),
    sessionErrors: listRecentSessionErrors(),
    rejectedSends: listRecentRejectedSends(),
    troubles: requestLog.troubles.filter((trouble) => trouble.runtimeKey === runtimeKey),
    openRequests: [...requestLog.open].filter((request) => request.runtimeKey === runtimeKey),
    probes: {},
    isLocalServer: isServerOnThisDevice(),
    remoteEvents: [],
  }
}

/**
 * In milliseconds, and for each request by itself.
 */
const longestWait = 7_000

/** An object, or why there is none. */
async function readJson(path: string, stopped: AbortSignal): Promise<ResolutionRecord> {
  try {
    // Whichever comes first ends the request: the abort of the whole report or the 7 seconds.
    const signal = AbortSignal.any([stopped, AbortSignal.timeout(longestWait)])
    const response = await runtimeFetch(path, { headers: { Accept: 'application/json' }, signal })
    const type = response.headers.get('content-type') ?? '(none)'
    if (!response.ok) return { data: null, error: `http ${response.status} content-type=${type}` }
    // Read as text first, so that a body that isn't JSON, such as an error page, can still be
    // quoted.
    const body = await response.text()
    const data = parseJson(body)
    if (isRecord(data)) return { data, error: null }
    // Pressed into one line of at most 120 characters, so a long page can't swamp the report.
    const shown = body.replace(/\s+/g, ' ').trim().slice(0, 120) || '(empty)'
    // Undefined stands for text that doesn't parse. A list or null does parse but is no object, so
    // it gets the second message, without the body.
    return {
      data: null,
      error: data === undefined ? `invalid json content-type=${type} body=${shown}` : `invalid json-shape content-type=${type}`,
    }
  } catch (error) {
    // Aborts and timeouts end here as well. Because nothing is thrown, one failed request doesn't
    // make Promise.all in collectReport reject.
    return { data: null, error: error instanceof Error ? error.message : String(error) }
  }
}
