import { pause } from '../../lib/pause'
import { getRuntimeKey } from '../endpoint'
import { type DesktopHost, readDesktopHosts } from './desktop-hosts'
import { findUsableAddress, headStart } from './find-way'
import { hostRuntimeKey, isRelayOnly } from './host-addresses'
import { hasHostKeeper } from './host-keeper'
import { connectDirectly, connectThroughRelay } from './host-routes'
import { scheduleRelayLanUpgrade } from './keep-route'

/** Only the newest wish counts, however long an older one waits for an answer. */
let newest = 0

/**
 * Brings the window to a saved server that has a way through the relay: directly where its address answers in time, else
 * through the relay, and directly as soon as it answers. Without an id to the default one. Fails without a word.
 */
export async function reconnectRelayHost(hostId?: string | null, { reconnectActive = false } = {}): Promise<void> {
  if (!hasHostKeeper()) return
  const own = (newest += 1)
  const isNewest = () => own === newest
  const keyBefore = getRuntimeKey()
  const list = await readDesktopHosts().catch(() => null)
  const wanted = hostId || (list?.defaultHostId === 'local' ? null : list?.defaultHostId)
  const host = list?.hosts.find(({ id }) => id === wanted)
  const isWanted = () => isNewest() && getRuntimeKey() === keyBefore
  if (!host?.relay || !isWanted() || (keyBefore === hostRuntimeKey(host.id) && !reconnectActive)) return

  if (isRelayOnly(host)) return relayed(host)
  const probe = findUsableAddress(host)
  const address = await Promise.race([probe, pause(headStart())])
  if (!isWanted()) return
  if (address) return connectDirectly(host, address)
  relayed(host)
  // Nobody waits for this one.
  void probe.then((lateAddress) => {
    if (lateAddress && isNewest() && getRuntimeKey() === hostRuntimeKey(host.id)) connectDirectly(host, lateAddress)
  })
}

function relayed(host: DesktopHost): void {
  connectThroughRelay(host)
  scheduleRelayLanUpgrade(host.id)
}
