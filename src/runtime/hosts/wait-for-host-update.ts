/*
 * Asks a server again and again until its status is usable or the time is up. The saved hosts are
 * read anew in each round, so a changed address or token counts from the next probe on.
 */
import { pause } from '../../lib/pause'
import { readDesktopHosts } from './desktop-hosts'
import { hostApiUrl, hostServerId } from './host-addresses'
import { isUsableStatus, probeDesktopHost } from './probes'

type WaitOptions = { maxWaitMs?: number; intervalMs?: number; readHosts?: typeof readDesktopHosts; probe?: typeof probeDesktopHost }

/** Waits until a server that installs an update is back. Rejects when the shell fails. */
export async function waitForHostUpdate(hostId: string, options: WaitOptions = {}): Promise<'updated' | 'timeout'> {
  const { maxWaitMs = 180_000, intervalMs = 3_000, readHosts = readDesktopHosts, probe = probeDesktopHost } = options
  const deadline = Date.now() + maxWaitMs
  for (let left = maxWaitMs; left > 0; left = deadline - Date.now()) {
    // With 7000 ms in all and probes that take no time, the pauses are 3000, 3000 and 1000.
    await pause(Math.min(intervalMs, left))
    const host = (await readHosts()).hosts.find(({ id }) => id === hostId)
    // A host that was removed meanwhile ends the wait at once, also as "timeout".
    if (!host) return 'timeout'
    const { clientToken, requestHeaders } = host
    const { status } = await probe(hostApiUrl(host), { clientToken, requestHeaders, expectedServerId: hostServerId(host) })
    if (isUsableStatus(status)) return 'updated'
  }
  return 'timeout'
}
