import { create } from 'zustand'
import { isRecord } from '../../lib/is-record'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import type { DesktopHost } from '../../runtime/hosts/desktop-hosts'
import { type HostProbeResult, probeHostRoute } from '../../runtime/hosts/probes'
import { onReturn } from '../../runtime/relay/reconnect-pause'

/** What the window last heard of the servers it could work with. */
type ProbeCache = { byHostId: Record<string, HostProbeResult & { at: number }>; isProbing: boolean }

export const useProbeCache = create<ProbeCache>()(() => ({ byHostId: {}, isProbing: false }))

const longestTrust = 20_000

export function recordProbe(hostId: string, result: HostProbeResult): void {
  useProbeCache.setState(({ byHostId }) => ({ byHostId: { ...byHostId, [hostId]: { ...result, at: Date.now() } } }))
}

/** Since then the network may be another one, in which somebody else has the address. */
let returnedAt = 0
onReturn(() => void (returnedAt = Date.now()))

/** Null: nobody has looked lately. */
export function readFreshProbe(hostId: string): HostProbeResult | null {
  const known = useProbeCache.getState().byHostId[hostId]
  return known && known.at > returnedAt && Date.now() - known.at < longestTrust ? known : null
}

let newest = 0

/** All at once: those that are away take their time. */
export async function probeHosts(hosts: readonly DesktopHost[]): Promise<void> {
  const own = (newest += 1)
  useProbeCache.setState({ isProbing: true })
  const localToken = await readLocalClientToken()
  await Promise.all(hosts.map(async (host) => recordProbe(host.id, await probeHostRoute(host, localToken))))
  if (own === newest) useProbeCache.setState({ isProbing: false })
}

/** For this computer's own server, where it asks for a password. */
export async function readLocalClientToken(): Promise<string | null> {
  const answer = await invokeDesktopCommand('desktop_get_local_client_token').catch(() => null)
  return isRecord(answer) && typeof answer.token === 'string' ? answer.token : null
}
