import { getRuntimeKey } from '../endpoint'
import { type DesktopHost, readDesktopHosts } from './desktop-hosts'

/** Of the saved server that the window works with, if it is one. */
export function currentHostId(): string | undefined {
  return /^host:(.+)$/.exec(getRuntimeKey())?.[1]
}

/** Null: it is saved no more, or the shell does not say. */
export async function findHost(hostId: string | undefined): Promise<DesktopHost | null> {
  const list = hostId ? await readDesktopHosts().catch(() => null) : null
  return list?.hosts.find(({ id }) => id === hostId) ?? null
}
