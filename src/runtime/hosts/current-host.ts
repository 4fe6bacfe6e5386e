import { pause } from '../../lib/pause'
import { deriveRuntimeKey, getRuntimeKey } from '../endpoint'
import { type DesktopHost, readDesktopHosts } from './desktop-hosts'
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

let last: DesktopHost | null = null

/** Null: it is not saved, or the shell does not say. */
export async function findCurrentHost(): Promise<DesktopHost | null> {
  const list = await readDesktopHosts().catch(() => null)
  const host = list?.hosts.find(isCurrentHost) ?? null
  last = host ?? last
  return host
}

/** The same, and also one that somebody has deleted from the list, or that the shell keeps to itself, while the window works with it. */
export async function findWorkingHost(): Promise<DesktopHost | null> {
  const host = await Promise.race([findCurrentHost(), pause(longestReading)])
  return host ?? (last && isCurrentHost(last) ? last : null)
}
