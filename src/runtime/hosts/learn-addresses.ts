import { connectionCandidates } from '../../contract/devices'
import { onRuntimeEndpointChanged, onRuntimeRouteChanged } from '../endpoint'
import { isPhoneShell } from '../platform'
import { runtimeFetch } from '../request'
import { captureRuntime } from '../runtime-guard'
import { findCurrentHost } from './current-host'
import { updateDesktopHost } from './desktop-hosts'
import { hostApiUrl, hostServerId, listHostAddresses, normalizeHostUrl } from './host-addresses'

const longestAnswer = 10_000
/** Addresses of tunnels come and go. */
const mostAddresses = 8

/** Lets a phone find its server by ways that are only there since it was paired. Answers how to stop. */
export function learnAddresses(): () => void {
  if (!isPhoneShell()) return () => {}
  const learn = () => void learnNow().catch(() => {})
  globalThis.window?.addEventListener('morvalen:system-resume', learn)
  const stops = [
    onRuntimeEndpointChanged(learn),
    onRuntimeRouteChanged(learn),
    () => globalThis.window?.removeEventListener('morvalen:system-resume', learn),
  ]
  learn()
  return () => {
    for (const stop of stops) stop()
  }
}

async function learnNow(): Promise<void> {
  const runtime = captureRuntime()
  const host = await findCurrentHost()
  if (!host || !hostServerId(host)) return
  const answer = await runtimeFetch('/api/client-auth/connection/candidates', { signal: AbortSignal.timeout(longestAnswer) })
  const { serverId, candidates } = connectionCandidates.parse(await answer.json())
  if (serverId !== hostServerId(host) || !runtime.isCurrent()) return
  const told = candidates.flatMap((way) => (way.type === 'relay' ? [] : (normalizeHostUrl(way.url) ?? [])))
  // Some addresses nobody but the user knows, such as that in a private network.
  const otherUrls = [...new Set([...told, ...listHostAddresses(host)])]
    .filter((address) => address !== normalizeHostUrl(hostApiUrl(host)))
    .slice(0, mostAddresses)
  if (String(otherUrls) !== String(host.otherUrls ?? [])) await updateDesktopHost(host.id, { otherUrls })
}
