import { isRecord } from '../../lib/is-record'
import { pause } from '../../lib/pause'
import { readJson, writeText } from '../browser-storage'
import { deriveRuntimeKey, getApiBaseUrl, getRuntimeKey } from '../endpoint'
import { runtimeState } from '../endpoint-state'
import { type DesktopHost, parseDesktopHost, readDesktopHosts } from './desktop-hosts'
import { areOtherServers, hostApiUrl, hostRuntimeKey, hostServerId } from './host-addresses'
import { readServerId } from './server-id'

// Which saved server is the window's? The list says little: its entries change while the window works, and several may have one address.

const longestReading = 3_000

/** Of the saved server that the window works with, where its key says so. */
export function currentHostId(): string | undefined {
  return /^host:(.+)$/.exec(getRuntimeKey())?.[1]
}

/**
 * Whether windows with this key may work with the server. One that was opened for it may know only the address. That of a machine behind
 * SSH is a port of this computer, which belongs to another one the next time.
 */
export function hasRuntimeKey(host: DesktopHost, runtimeKey: string): boolean {
  return hostRuntimeKey(host.id) === runtimeKey || (!host.sshForwarded && deriveRuntimeKey(hostApiUrl(host)) === runtimeKey)
}

const lastKey = 'morvalen.servers.ofWindow'
/** As it was read last: somebody may delete it from the list, or save another server in its place. */
let last: { runtimeKey: string; host: DesktopHost } | null = null
const lastHost = () => (last?.runtimeKey === getRuntimeKey() ? last.host : null)

/** Whether the window works with this saved server. */
export function isCurrentHost(host: DesktopHost): boolean {
  const known = lastHost()
  return known ? host.id === known.id && !areOtherServers(host, known) : hasRuntimeKey(host, getRuntimeKey())
}

/** Also for after a reload. The page has its secrets from the shell. */
export function noteCurrentHost(host: DesktopHost): void {
  const runtimeKey = getRuntimeKey()
  last = { runtimeKey, host }
  const { clientToken: _token, requestHeaders: _headers, ...known } = host
  writeText(lastKey, JSON.stringify({ ...known, runtimeKey }), 'sessionStorage')
}

function recallHost(): DesktopHost | null {
  const stored = readJson(lastKey, 'sessionStorage')
  const host = parseDesktopHost(stored)
  const { clientToken, headers, runtimeKey } = runtimeState()
  const isOfWindow = host && isRecord(stored) && stored.runtimeKey === runtimeKey
  return isOfWindow ? { ...host, clientToken: clientToken ?? undefined, requestHeaders: headers } : null
}

/** Null: it is not saved, or the shell does not say. */
export async function findCurrentHost(): Promise<DesktopHost | null> {
  const hosts = (await readDesktopHosts().catch(() => null))?.hosts ?? []
  const host = lastHost() ? hosts.find(isCurrentHost) : await identify(hosts)
  if (host) noteCurrentHost(host)
  return host && hosts.includes(host) ? host : null
}

/** For a page that has just begun. Where several entries may be meant, it is that of the server that answers. */
async function identify(hosts: readonly DesktopHost[]): Promise<DesktopHost | undefined> {
  const runtimeKey = getRuntimeKey()
  const former = recallHost()
  const saved = hosts.filter((host) => hasRuntimeKey(host, runtimeKey))
  const possible = former ? [...saved, former] : saved
  const first = possible[0]
  if (!first || possible.every((host) => host.id === first.id && !areOtherServers(host, first))) return first
  const serverId = await readServerId(getApiBaseUrl())
  if (getRuntimeKey() !== runtimeKey) return undefined
  if (serverId === undefined) return former ?? first
  return possible.find((host) => hostServerId(host) === serverId) ?? possible.find((host) => !hostServerId(host))
}

/** The same, and also one that somebody has deleted from the list, or that the shell keeps to itself, while the window works with it. */
export async function findWorkingHost(): Promise<DesktopHost | null> {
  const host = await Promise.race([findCurrentHost(), pause(longestReading)])
  if (host) return host
  const known = lastHost() ?? recallHost()
  // Whoever has signed in since has no entry in which the new token is kept.
  const { clientToken } = runtimeState()
  if (known && clientToken && clientToken !== known.clientToken) noteCurrentHost({ ...known, clientToken })
  return lastHost() ?? known
}
