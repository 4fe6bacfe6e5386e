import { pause } from '../../lib/pause'
import { readJson, writeText } from '../browser-storage'
import { deriveRuntimeKey, getRuntimeKey } from '../endpoint'
import { runtimeState } from '../endpoint-state'
import { type DesktopHost, parseDesktopHost, readDesktopHosts } from './desktop-hosts'
import { hostApiUrl, hostRuntimeKey } from './host-addresses'

const longestReading = 3_000

/** Of the saved server that the window works with, where its key says so. */
export function currentHostId(): string | undefined {
  return /^host:(.+)$/.exec(getRuntimeKey())?.[1]
}

/** Whether windows with this key work with the server. One that was opened for it may know only the address. */
export function hasRuntimeKey(host: DesktopHost, runtimeKey: string): boolean {
  return [hostRuntimeKey(host.id), deriveRuntimeKey(hostApiUrl(host))].includes(runtimeKey)
}

/** Whether the window works with this saved server. */
export function isCurrentHost(host: DesktopHost): boolean {
  return hasRuntimeKey(host, getRuntimeKey())
}

const lastKey = 'morvalen.servers.ofWindow'
let last: DesktopHost | null = null

/** Null: it is not saved, or the shell does not say. */
export async function findCurrentHost(): Promise<DesktopHost | null> {
  last ??= recallHost()
  const list = await readDesktopHosts().catch(() => null)
  const host = list?.hosts.find(isCurrentHost) ?? null
  if (host) rememberHost(host)
  return host
}

/** Also for after a reload: somebody may delete it from the list before. The page has its secrets from the shell. */
function rememberHost(host: DesktopHost): void {
  last = host
  const { clientToken: _token, requestHeaders: _headers, ...known } = host
  writeText(lastKey, JSON.stringify(known), 'sessionStorage')
}

function recallHost(): DesktopHost | null {
  const host = parseDesktopHost(readJson(lastKey, 'sessionStorage'))
  const { clientToken, headers } = runtimeState()
  return host && isCurrentHost(host) ? { ...host, clientToken: clientToken ?? undefined, requestHeaders: headers } : null
}

/** The same, and also one that somebody has deleted from the list, or that the shell keeps to itself, while the window works with it. */
export async function findWorkingHost(): Promise<DesktopHost | null> {
  const host = await Promise.race([findCurrentHost(), pause(longestReading)])
  return host ?? (last && isCurrentHost(last) ? last : null)
}
