import { fewAtATime } from '../../lib/in-turn'
import type { DesktopHost } from './desktop-hosts'
import { getLocalClientToken } from './local-host'
import { type HostProbeResult, probeHostRoute } from './probes'

type Snapshot = { byHostId: ReadonlyMap<string, HostProbeResult>; isProbing: boolean }

const longestTrust = 30_000
/** A server that is away takes its time to say so, and the relay has few places. */
const inTurn = fewAtATime(4)

let snapshot: Snapshot = { byHostId: new Map(), isProbing: false }
const recordedAt = new Map<string, number>()
const listeners = new Set<() => void>()
let runs = 0

function change(next: Partial<Snapshot>): void {
  snapshot = { ...snapshot, ...next }
  for (const listener of [...listeners]) listener()
}

/** How the saved servers were found last, for every view that names them. */
export const hostProbeCache = {
  subscribe(listener: () => void): () => void {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
  getSnapshot: (): Snapshot => snapshot,
  recordProbe(hostId: string, result: HostProbeResult): void {
    recordedAt.set(hostId, Date.now())
    change({ byHostId: new Map(snapshot.byHostId).set(hostId, result) })
  },
  async probeHosts(hosts: readonly DesktopHost[]): Promise<void> {
    const run = (runs += 1)
    change({ isProbing: true })
    const token = hosts.some(({ id }) => id === 'local') ? await getLocalClientToken() : null
    await Promise.all(hosts.map((host) => inTurn(async () => hostProbeCache.recordProbe(host.id, await probeHostRoute(host, token)))))
    if (run === runs) change({ isProbing: false })
  },
  /** Forgets the others. */
  retainHosts(hostIds: readonly string[]): void {
    change({ byHostId: new Map([...snapshot.byHostId].filter(([id]) => id === 'local' || hostIds.includes(id))) })
  },
  /** Too old to rely on. */
  isProbeStale: (hostId: string): boolean => Date.now() - (recordedAt.get(hostId) ?? 0) > longestTrust,
}
