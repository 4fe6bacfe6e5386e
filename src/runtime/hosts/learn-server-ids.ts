import { connectionCandidates } from '../../contract/devices'
import { pause } from '../../lib/pause'
import { getApiBaseUrl, isSshForwarded, onRuntimeEndpointChanged, onRuntimeRouteChanged } from '../endpoint'
import { runtimeFetch } from '../request'
import { captureRuntime } from '../runtime-guard'
import { askServerId } from '../server-identity'
import { relayOf } from './connect-link'
import { findCurrentHost, isCurrentHost, noteCurrentHost } from './current-host'
import { updateDesktopHost } from './desktop-hosts'
import { hostServerId } from './host-addresses'
import { readServerId } from './server-id'

const longestAnswer = 10_000
/** A server with a new identity has other keys at the relay, and mostly is there again only a moment later. */
const timeToReturn = 10_000
const pauseBetweenLooks = 500

/** Notes for servers that were saved without it who they are: those that let this window in. Answers how to stop. */
export function learnServerIds(): () => void {
  const learn = () => void learnServerId().catch(() => {})
  const stops = [onRuntimeEndpointChanged(learn), onRuntimeRouteChanged(learn)]
  learn()
  return () => {
    for (const stop of stops) stop()
  }
}

/** The window's server has a new identity. By the former one the window would take it for another server. */
export async function learnNewIdentity(): Promise<void> {
  const host = await findCurrentHost()
  if (!host) return void (await askServerId())
  for (const end = Date.now() + timeToReturn; ; await pause(pauseBetweenLooks)) {
    const answer = await runtimeFetch('/api/client-auth/connection/candidates', { signal: AbortSignal.timeout(longestAnswer) })
    const { serverId, candidates } = connectionCandidates.parse(await answer.json())
    const relay = relayOf(candidates.find(({ type }) => type === 'relay'))
    if (!isCurrentHost(host)) return
    await updateDesktopHost(host.id, { serverId, formerServerId: hostServerId(host), relay })
    if (relay || !host.relay || Date.now() > end) return
  }
}

async function learnServerId(): Promise<void> {
  const runtime = captureRuntime()
  const host = await findCurrentHost()
  // The way over SSH knows its machine by itself.
  if (!host || hostServerId(host) || host.sshForwarded || isSshForwarded()) return
  const { ok } = await runtimeFetch('/auth/session', { signal: AbortSignal.timeout(longestAnswer) })
  const serverId = ok && runtime.isCurrent() ? await readServerId(getApiBaseUrl()) : undefined
  if (!serverId || !runtime.isCurrent()) return
  noteCurrentHost({ ...host, serverId })
  await updateDesktopHost(host.id, { serverId })
}
