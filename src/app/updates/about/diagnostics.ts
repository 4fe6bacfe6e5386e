/*
 * Turns what is known of the server and the browser into plain text, one "name: value" line for
 * each known fact. Values that are undefined or null drop their line, so an unreachable server
 * yields a shorter text and no failure.
 */
import type { ServerFacts } from './server-facts'

type Surroundings = {
  appVersion?: string
  userAgent: string
  language: string
  width: number
  height: number
  theme: string
  isDemonstration: boolean
}

/** What somebody who looks for a fault needs to know. Free texts of the server stay out: they may hold paths or addresses. */
export function describeInstallation(facts: ServerFacts | null, surroundings: Surroundings): string {
  const { health, system, openCodeVersion } = facts ?? {}
  const exit = health?.lastManagedOpenCodeProcess
  // With `facts` null, the first line says "no answer" and the four OpenCode and exit lines
  // vanish. With facts but a null version, the line reads "OpenCode: not running".
  const lines: [name: string, value: string | number | boolean | null | undefined][] = [
    ['Morvalen server', system?.morvalenVersion ?? 'no answer'],
    ['Application', surroundings.appVersion],
    ['OpenCode', facts && (openCodeVersion ?? 'not running')],
    ['Demonstration agent', surroundings.isDemonstration ? 'yes' : 'no'],
    ['OpenCode ready', health && (health.isOpenCodeReady ? 'yes' : 'no')],
    [
      'Last failure',
      health?.lastOpenCodeHealthFailure && `${health.lastOpenCodeHealthFailure.class}, ${health.lastOpenCodeHealthFailure.at}`,
    ],
    ['Last exit', exit && (exit.signalCode ?? exit.exitCode)],
    ['Browser', surroundings.userAgent],
    ['Language', surroundings.language],
    ['Window', `${surroundings.width} × ${surroundings.height}`],
    ['Theme', surroundings.theme],
  ]
  // Tests for undefined and null rather than truthiness, so an exit code of 0 still gives "Last
  // exit: 0".
  return lines
    .filter(([, value]) => value !== undefined && value !== null)
    .map(([name, value]) => `${name}: ${value}`)
    .join('\n')
}
