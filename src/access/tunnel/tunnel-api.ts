/*
 * Wraps the server's tunnel endpoints in typed functions, for reading the state, starting and
 * stopping, renewing the link, and keeping presets and tokens. Most calls go straight through
 * `callServer` with the contract's description of the answer. Two do more: `readTunnelStatus`
 * converts the link's end to this machine's clock, and `changeTunnelPresets` queues its changes,
 * as it has to read the list before writing it. The small functions at the end interpret provider
 * ids for display and choice.
 */
import {
  tunnelCheck,
  tunnelLink,
  tunnelProviders,
  tunnelStarted,
  tunnelStatus,
  tunnelStopped,
  tunnelTokens,
  type TunnelCheck,
  type TunnelLink,
  type TunnelMode,
  type TunnelProviders,
  type TunnelStart,
  type TunnelStarted,
  type TunnelStatus,
} from '../../contract/tunnel'
import { oneAtATime } from '../../lib/in-turn'
import { callServer } from '../../runtime/call-server'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { originOf, pageOrigin } from '../../runtime/server-address'
import { updateSettings } from '../../runtime/settings/settings-record'
import { byOwnClock } from '../own-clock'

const tunnel = '/api/morvalen/tunnel'

export type TunnelProvider = TunnelProviders['providers'][number]
export type TunnelPreset = TunnelStatus['managedRemoteTunnelPresets'][number]

export type TunnelKnowledge = { status: TunnelStatus; check: TunnelCheck; providers: readonly TunnelProvider[] }

export async function readTunnelStatus(): Promise<TunnelStatus> {
  const { bootstrapExpiresAt: end, ...status } = await callServer(`${tunnel}/status`, tunnelStatus)
  // The server's own `now` goes along with the end, so a difference between the two clocks does
  // not shift the time left. The field is left out, not set to undefined, if the link has no end.
  return { ...status, ...(end !== undefined && { bootstrapExpiresAt: byOwnClock(end, status.now) }) }
}

export async function readTunnel(): Promise<TunnelKnowledge> {
  // The three calls run side by side. If one fails, the whole reading fails, so callers do not see
  // partial knowledge.
  const [status, check, { providers }] = await Promise.all([
    readTunnelStatus(),
    callServer(`${tunnel}/check`, tunnelCheck),
    callServer(`${tunnel}/providers`, tunnelProviders),
  ])
  return { status, check, providers }
}

export function startTunnel(body: TunnelStart): Promise<TunnelStarted> {
  return callServer(`${tunnel}/start`, tunnelStarted, { method: 'POST', body })
}

export async function stopTunnel(): Promise<void> {
  await callServer(`${tunnel}/stop`, tunnelStopped, { method: 'POST' })
}

/** Whether this page came through the tunnel, and would end with it. */
export function isOwnWay({ active, url = '' }: TunnelStatus): boolean {
  // An empty base address means that the API is on the page's own origin. Origins are compared, so
  // paths make no difference.
  return active && originOf(url) === originOf(getApiBaseUrl() || pageOrigin())
}

/** The link before it lets in nobody any more. `endsSessions`: nor do those stay who came by it. */
export function renewTunnelLink({ endsSessions }: { endsSessions?: boolean } = {}): Promise<TunnelLink> {
  return callServer(`${tunnel}/link`, tunnelLink, { method: 'POST', query: { endsSessions } })
}

/**
 * One queue for the whole module, so changes from different components on this page wait for each
 * other, too.
 */
const inTurn = oneAtATime()

/** From the list as it is by then: the next click may come before the last one is saved, and other windows change it, too. */
export function changeTunnelPresets(change: (presets: readonly TunnelPreset[]) => TunnelPreset[]): Promise<void> {
  return inTurn(async () => {
    // Reading belongs inside the turn. Read before it, the list could lack the change that is just
    // being saved, and writing it back would undo that change.
    const { managedRemoteTunnelPresets } = await readTunnelStatus()
    await updateSettings({ managedRemoteTunnelPresets: change(managedRemoteTunnelPresets) })
  })
}

export async function saveTunnelToken(presetId: string, token: string): Promise<void> {
  // The id is encoded so that a slash in it stays within one path segment.
  await callServer(`${tunnel}/tokens/${encodeURIComponent(presetId)}`, tunnelTokens, { method: 'PUT', body: { token } })
}

export async function removeTunnelToken(presetId: string): Promise<void> {
  await callServer(`${tunnel}/tokens/${encodeURIComponent(presetId)}`, tunnelTokens, { method: 'DELETE' })
}

const names: Record<string, string> = { cloudflare: 'Cloudflare', ngrok: 'ngrok', tailscale: 'Tailscale' }

/**
 * A provider without an entry in the table is shown by its id.
 */
export const nameOfProvider = (id: string): string => names[id] ?? id

/**
 * Only an unknown provider gets the quick mode by default. A known one with an empty list keeps
 * it, so callers should not count on a first entry.
 */
export const modesOf = (providers: readonly TunnelProvider[], id: string): readonly TunnelMode[] =>
  providers.find(({ provider }) => provider === id)?.modes ?? ['quick']
