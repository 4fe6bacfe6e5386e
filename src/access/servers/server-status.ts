/*
 * Turns what is known about a server into a tone for its dot and a translated line of text. One
 * function reads the answer of a probe, the other the phase of an SSH connection, and both give
 * the same shape, so that a row can show either without asking which it was.
 */
import type { Translate, TranslationKey } from '../../i18n/translate'
import type { HostProbeResult, HostStatus } from '../../runtime/hosts/probes'
import type { SshConnectionStatus } from '../ssh/ssh-instance'

export type ServerTone = 'success' | 'warning' | 'error' | 'neutral'
export type ServerState = { tone: ServerTone; text: string }

/**
 * A record over every status: a new `HostStatus` doesn't compile until it has a tone and a text
 * here.
 */
const hostStates: Record<HostStatus, [ServerTone, TranslationKey]> = {
  ok: ['success', 'desktopHostSwitcher.status.connected'],
  auth: ['warning', 'desktopHostSwitcher.status.authRequired'],
  'update-recommended': ['warning', 'desktopHostSwitcher.status.updateRecommended'],
  incompatible: ['error', 'desktopHostSwitcher.status.incompatible'],
  'wrong-service': ['error', 'desktopHostSwitcher.status.wrongService'],
  'relay-limit': ['error', 'desktopHostSwitcher.status.relayLimit'],
  unreachable: ['error', 'desktopHostSwitcher.status.unreachable'],
}

export function describeProbe(t: Translate, result: HostProbeResult | undefined): ServerState {
  if (!result) return { tone: 'neutral', text: t('desktopHostSwitcher.status.checking') }
  const [tone, key] = hostStates[result.status]
  // The ping is told only for `ok` and above zero, the relay with any status. Example: `ok` at
  // 12.4 ms through a relay gives three parts, with 12 as the ping; `auth` without a relay gives
  // just its own text.
  const details = [
    result.status === 'ok' && result.latencyMs > 0 && t('desktopHostSwitcher.status.ping', { ms: Math.round(result.latencyMs) }),
    result.via === 'relay' && t('settings.remoteInstances.clientAuth.state.viaRelay'),
  ]
  return { tone, text: [t(key), ...details].filter(Boolean).join(' · ') }
}

/**
 * Phases on the way to `ready`. One that isn't listed is shown as connecting.
 */
const steps: Record<string, TranslationKey> = {
  master_connecting: 'settings.remoteInstances.ssh.step.connecting',
  checking_remote: 'settings.remoteInstances.ssh.step.checking',
  installing: 'settings.remoteInstances.ssh.step.installing',
  starting_server: 'settings.remoteInstances.ssh.step.starting',
  forwarding: 'settings.remoteInstances.ssh.step.forwarding',
}

export function describeSsh(t: Translate, status: SshConnectionStatus | undefined): ServerState {
  if (!status || status.phase === 'idle') return { tone: 'neutral', text: t('settings.remoteInstances.ssh.state.idle') }
  if (status.phase === 'ready') return { tone: 'success', text: t('settings.remoteInstances.ssh.state.ready') }
  if (status.phase === 'error') return { tone: 'error', text: t('settings.remoteInstances.ssh.state.error') }
  return { tone: 'warning', text: t(steps[status.phase] ?? 'settings.remoteInstances.ssh.step.connecting') }
}
