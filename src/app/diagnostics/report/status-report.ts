/*
 * Lays out the collected facts as the lines of a plain-text report, section by section. It only
 * formats and changes none of the facts, so it can run again whenever another one arrives. For
 * system and health, undefined means still asked for and prints a waiting note, while null means
 * no answer and prints a fallback or leaves lines out. Long lists and texts are cut to the limits
 * at the top.
 */
import type { ServerHealth } from '../../../contract/access'
import { describeAddress } from '../../../contract/diagnostics'
import { maskSecrets } from '../../../lib/mask-secrets'
import { type ProbeTarget, probeTargets } from './probe-api-target'
import type { ReportFacts, ResolutionRecord } from './report-facts'

/**
 * Entries shown of each list, counted from its end.
 */
const listed = 20
/**
 * This and the next limit apply to the stderr of the OpenCode process: how many lines, and how
 * many characters of each.
 */
const shownErrorLines = 12
const longestErrorLine = 300
/** Some providers answer a whole page in place of an error. */
const longestEntry = 1_000

const time = (at: number) => new Date(at).toISOString()
const asked = '(no answer yet)'

/** What the window, its server and OpenCode are like now, and what failed lately. In English, whoever reads it. */
export function formatStatusReport(facts: ReportFacts): string[] {
  const { startedAt, endedAt, system, health, userAgent, origin } = facts
  const isMac = /Mac OS X|Macintosh/.test(userAgent)
  // OpenCode's version comes from this probe alone. Without the probe it's still asked for; a
  // probe without a version prints as no answer.
  const openCode = facts.probes.info
  return [
    `Time: ${time(startedAt)}`,
    `Morvalen version: ${system === undefined ? asked : (system?.morvalenVersion ?? '(the server does not answer)')}`,
    ...(facts.appVersion ? [`Application version: ${facts.appVersion}`] : []),
    `OpenCode version: ${openCode ? (openCode.version ?? '(OpenCode does not answer)') : asked}`,
    `Runtime: ${origin || '(unknown)'} (api=${facts.apiBase || '(unknown)'})`,
    `Way to the server: ${facts.way}`,
    `OpenCode SDK base: ${facts.sdkBase}`,
    `Connection: ${facts.connection}`,
    ...(facts.startFailure ? [`Start of the window: ${facts.startFailure}`] : []),
    `Event stream: ${facts.eventStream || '(not connected yet)'}`,
    `Directory: ${facts.directory || '(none)'}`,
    `Platform: ${userAgent || '(no navigator)'}`,
    ...describeHealth(health),
    '',
    ...list(
      'Recent OpenCode session errors:',
      facts.sessionErrors.map(({ at, sessionId, error }) => {
        // The ID is cut to 16 characters. An error without a name loses its colon too.
        return `${time(at)} session=${sessionId.slice(0, 16)} ${error.name && `${error.name}: `}${error.message || '(no message)'}`
      }),
    ),
    '',
    ...list(
      'Recent rejected sends:',
      facts.rejectedSends.map(({ at, sessionId, status, ambiguous, reason }) => {
        return `${time(at)} session=${sessionId.slice(0, 16)} status=${status ?? 'transport'}${ambiguous ? ' ambiguous' : ''} ${reason}`
      }),
    ),
    '',
    ...list(
      'Slow and failed requests:',
      facts.troubles.map(({ since, method, address, status, duration, times }) => {
        // A status of 0 counts as no answer here, unlike in the sends above, where only null and
        // undefined are replaced.
        return `${time(since)} ${method} ${describeAddress(address)} ${status ? `status=${status}` : 'no answer'} time=${duration}ms times=${times}`
      }),
    ),
    ...describeOpenRequests(facts),
    '',
    'Memory:',
    ...facts.memory.map((line) => `- ${line}`),
    '',
    'Log files:',
    `- OpenCode: ${/Windows NT/.test(userAgent) ? String.raw`%USERPROFILE%\.local\share\opencode\log` : '~/.local/share/opencode/log'} (or $XDG_DATA_HOME/opencode/log when set)`,
    ...(origin.startsWith('morvalen-ui://') ? [`- Morvalen desktop: ${desktopLogOf(userAgent, isMac)}`] : []),
    ...(facts.macosMajor ? [`macOS major: ${facts.macosMajor}`] : []),
    ...(isMac ? ['', 'OpenCode CLI resolution:', ...describeResolution(facts.resolution, health)] : []),
    '',
    'OpenCode API probes:',
    ...probeTargets.map((target) => describeProbe(target, facts)),
    '',
    `Generated: ${endedAt ? time(endedAt) : '(still collecting)'}`,
  ]
}

/**
 * An empty list still gives its title, with a note that there was nothing. Otherwise the tail is
 * kept: of 25 entries the first 5 are dropped, so the newest show only if the list runs from old
 * to new.
 */
function list(title: string, lines: readonly string[]): string[] {
  if (lines.length === 0) return [`${title} (none this app session)`]
  return [title, ...lines.slice(-listed).map((line) => `- ${line.slice(0, longestEntry)}`)]
}

/**
 * Continues the list of slow requests above, hence the dash and no title. With `startedAt` at
 * 10000 and requests since 4000 and 9000 it tells of 2, the oldest for 6000ms.
 */
function describeOpenRequests({ openRequests, startedAt }: ReportFacts): string[] {
  if (openRequests.length === 0) return []
  const oldest = Math.min(...openRequests.map(({ since }) => since))
  // A request begun after `startedAt` would have a negative age, so the age is held at 0.
  return [`- without an answer now: ${openRequests.length}, the oldest for ${Math.max(0, startedAt - oldest)}ms`]
}

/**
 * What is neither Windows nor macOS gets the path under `~/.config`.
 */
function desktopLogOf(userAgent: string, isMac: boolean): string {
  if (/Windows NT/.test(userAgent)) return String.raw`%APPDATA%\Morvalen\logs\main.log`
  return isMac ? '~/Library/Logs/Morvalen/main.log' : '~/.config/Morvalen/logs/main.log'
}

function describeHealth(health: ServerHealth | null | undefined): string[] {
  if (health === undefined) return [`OpenCode runtime port: ${asked}`]
  // Null becomes an empty object: the port then prints as unknown and the other lines are left
  // out.
  const { openCodePort, openCodeRunning, openCodeSecureConnection, openCodeAuthSource: source } = health ?? {}
  return [
    `OpenCode runtime port: ${openCodePort ?? '(unknown)'}`,
    ...(openCodeRunning === undefined ? [] : [`OpenCode runtime running: ${openCodeRunning ? 'yes' : 'no'}`]),
    ...(openCodeSecureConnection === undefined ? [] : [`Secure OpenCode connection: ${openCodeSecureConnection}`]),
    ...(source?.trim() ? [`OpenCode auth source: ${source}`] : []),
    ...describeProcess(health),
  ]
}

function describeProcess(health: ServerHealth | null): string[] {
  const { lastOpenCodeError: error, lastManagedOpenCodeProcess: process, lastOpenCodeHealthFailure: failure } = health ?? {}
  if (!error && !process && !failure) return []
  // Blank lines go before the cut, so they don't use up the twelve: of 30 lines with text the last
  // 12 are shown.
  const lines = (process?.stderrTail ?? '')
    .split('\n')
    .filter((line) => line.trim())
    .slice(-shownErrorLines)
  return [
    '',
    'OpenCode process:',
    ...(error ? [`- last error: ${error.slice(0, longestEntry)}`] : []),
    ...(failure ? [`- last health failure: ${failure.class} at ${failure.at}`] : []),
    ...(process
      ? [`- pid: ${process.pid ?? '(none)'} exit=${process.exitCode ?? '(running)'} signal=${process.signalCode ?? '(none)'}`]
      : []),
    ...(lines.length > 0
      ? [`- stderr (last ${lines.length} lines):`, ...lines.map((line) => `    ${line.slice(0, longestErrorLine)}`)]
      : []),
  ]
}

function describeProbe({ label, path }: ProbeTarget, { probes, apiBase }: ReportFacts): string {
  const probe = probes[label]
  if (!probe) return `- ${label}: ${asked}`
  const { ok, status, elapsedMs, summary } = probe
  const found = `status=${status} time=${elapsedMs}ms ${summary}`
  // The path begins with `/api` already, so that ending is taken off the base: `x/api` and
  // `/api/config` give `x/api/config`. Only a failed probe prints it.
  return ok ? `- ${label}: ok ${found}` : `- ${label}: fail ${found} url=${apiBase.replace(/\/api\/?$/, '')}${path}`
}

function describeResolution(record: ResolutionRecord | undefined, health: ServerHealth | null | undefined): string[] {
  // Waits for health as well, since health fills the gaps of the record.
  if (!record || health === undefined) return [`- ${asked}`]
  const data = record.data ?? {}
  // The record's value wins if it's a string and not empty, otherwise the fallback counts. Null
  // turns into undefined, so callers have one kind of absence to handle.
  const read = (name: string, otherwise?: string | null) =>
    typeof data[name] === 'string' && data[name] ? data[name] : (otherwise ?? undefined)
  const resolved = read('resolved', health?.opencodeBinaryResolved)
  // `/opt/bin/opencode` gives `/opt/bin`. For `/opencode` the cut leaves an empty string, which
  // becomes `/`. A path without a forward slash has no directory.
  const directory = read('resolvedDir') ?? (resolved?.includes('/') ? resolved.slice(0, resolved.lastIndexOf('/')) || '/' : undefined)
  const wrapper = read('launchWrapperType', health?.opencodeLaunchWrapperType)
  // An array in the record wins even when it's empty; only without one do the arguments from
  // health count.
  const args = (Array.isArray(data.launchArgs) ? data.launchArgs.map(String) : health?.opencodeLaunchArgs) ?? []
  const runtime = [
    wrapper,
    `node=${read('node', health?.nodeBinaryResolved) ?? '(n/a)'}`,
    `bun=${read('bun', health?.bunBinaryResolved) ?? '(n/a)'}`,
  ]
    .filter(Boolean)
    .join(' ')
  const detected = read('detectedNow')
  // With these diagnostics the report tells of that launch; without them it prints the binary,
  // wrapper and arguments found in the record or health. The `runtime` line stands in both.
  const launch = health?.lastOpenCodeLaunchDiagnostics
  return [
    ...(typeof data.configured === 'string' ? [`- configured: ${data.configured.trim() || '(cleared)'}`] : []),
    `- opencode: ${resolved ? `${resolved}${directory ? ` (dir=${directory})` : ''}` : '(n/a)'}`,
    `- source: ${read('source', health?.opencodeBinarySource) ?? '(n/a)'}`,
    ...(detected ? [`- detected-now: ${detected}`, `- detected-source: ${read('detectedSourceNow') ?? '(n/a)'}`] : []),
    ...(launch
      ? [
          `- launched-at: ${launch.launchedAt}`,
          `- launch: ${maskSecrets([launch.binary ?? '', ...(launch.args ?? [])]).trim() || '(n/a)'}`,
          `- cwd: ${launch.cwd ?? '(n/a)'}`,
          `- wrapper: ${launch.wrapperType ?? '(n/a)'}`,
          `- runtime: ${runtime}`,
          `- PATH entries: ${launch.pathEntryCount ?? '(unknown)'}`,
          `- shell env: ${launch.hasShellEnv ?? '(unknown)'} (${launch.shellEnvKeysCount ?? '?'} keys)`,
        ]
      : [
          `- launch-binary: ${read('launchBinary', health?.opencodeLaunchBinary) ?? '(n/a)'}`,
          `- launch-wrapper: ${wrapper ?? '(n/a)'}`,
          `- launch-args: ${maskSecrets(args) || '(none)'}`,
          `- runtime: ${runtime}`,
        ]),
    ...(!record.data && record.error ? [`- resolution-endpoint: ${record.error}`] : []),
  ]
}
