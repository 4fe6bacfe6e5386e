/*
 * Turns a client's dates and transport into a connected flag and a text to translate. Time and
 * formatter are passed in, so the result depends on the arguments alone. The first match wins:
 * revoked, connected, never used, last used.
 */
import type { Client } from '../../contract/devices'
import type { TranslationKey, TranslationParams } from '../../i18n/translate'

/** A device in use tells the server at least once a minute. */
const longestSilence = 90_000

export type DeviceState = { isConnected: boolean; text: [TranslationKey, TranslationParams?] }

export function describeDevice(
  { revokedAt, clientKind, lastUsedAt, lastTransport }: Client,
  now: number,
  formatTime: (time: number) => string,
): DeviceState {
  if (revokedAt) return { isConnected: false, text: ['settings.remoteInstances.clientAuth.state.revoked'] }
  const isLocal = clientKind === 'desktop-local'
  // A missing date becomes NaN, and every comparison with NaN is false, so such a device falls
  // through to neverUsed unless it is local.
  const usedAt = Date.parse(lastUsedAt ?? '')
  // The limit itself is already too long: 89,999 ms of silence count as connected, 90,000 do not.
  if (isLocal || now - usedAt < longestSilence) {
    const way = lastTransport === 'relay' && !isLocal ? 'Relay' : 'Direct'
    return { isConnected: true, text: [`settings.remoteInstances.clientAuth.state.connected${way}`] }
  }
  if (Number.isNaN(usedAt)) return { isConnected: false, text: ['settings.remoteInstances.clientAuth.neverUsed'] }
  return { isConnected: false, text: ['settings.remoteInstances.clientAuth.lastUsed', { date: formatTime(usedAt) }] }
}
