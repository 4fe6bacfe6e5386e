/*
 * Runs sign-ins by code outside any component, so they outlive the view that began them. An entry
 * goes from starting to waiting, and then either disappears with a toast or turns into failed. The
 * list is also the stop signal: work goes on only while its own entry object is still in it.
 */
import { create } from 'zustand'
import { deviceSignInSchema, instanceKey, type DeviceSignIn, type SourceControlInstance } from '../contract/source-control'
import { translateNow } from '../i18n/translate-now'
import { callServer } from '../runtime/call-server'
import { captureRuntime } from '../runtime/runtime-guard'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { explainFailure } from '../sessions/describe-failure'
import { toast } from '../ui/toast'
import { checkAccounts, hostNameOf } from './accounts-store'
import { followSignIn } from './follow-sign-in'

// Sign-ins with a code that people type at the host. They go on when the settings are closed: most people leave them to do that.

export type CodeSignIn = { host: SourceControlInstance } & (
  | { kind: 'starting' }
  | { kind: 'waiting'; signIn: DeviceSignIn }
  | { kind: 'failed'; message: string }
)

/** Each host has one at most. */
export const useCodeSignIns = create<{ signIns: readonly CodeSignIn[] }>()(() => ({ signIns: [] }))

/**
 * Removing the entry is all it takes: the polling notices at its next check and ends without a
 * message.
 */
export function cancelCodeSignIn(host: SourceControlInstance): void {
  useCodeSignIns.setState(({ signIns }) => ({ signIns: signIns.filter((signIn) => instanceKey(signIn.host) !== instanceKey(host)) }))
}

function show(signIn: CodeSignIn): CodeSignIn {
  // Takes out the host's earlier entry first, which keeps it to one per host.
  cancelCodeSignIn(signIn.host)
  useCodeSignIns.setState(({ signIns }) => ({ signIns: [...signIns, signIn] }))
  return signIn
}

export async function startCodeSignIn({ provider, instance }: SourceControlInstance): Promise<void> {
  const host = { provider, instance }
  const runtime = captureRuntime()
  const starting = show({ host, kind: 'starting' })
  // Compares by object, not by host. If a sign-in is started twice, the second entry replaces the
  // first, and the late answer to the first is dropped.
  const isStill = (signIn: CodeSignIn) => runtime.isCurrent() && useCodeSignIns.getState().signIns.includes(signIn)
  try {
    const signIn = await callServer('/api/source-control/auth/start', deviceSignInSchema, { method: 'POST', body: host })
    if (!isStill(starting)) return
    const waiting = show({ host, kind: 'waiting', signIn })
    await waitForEnd(host, signIn, () => isStill(waiting))
  } catch (error) {
    // Stays silent when the user has cancelled or started anew in the meantime.
    if (isStill(starting)) show({ host, kind: 'failed', message: explainFailure(error, translateNow('settings.integrations.code.failed')) })
  }
}

async function waitForEnd(host: SourceControlInstance, { flowId, interval }: DeviceSignIn, isStill: () => boolean): Promise<void> {
  const end = await followSignIn('/api/source-control/auth/complete', { body: { ...host, flowId }, interval, isStill })
  if (end?.status === 'failed') show({ host, kind: 'failed', message: translateNow(`settings.integrations.code.${end.reason}`) })
  // Null, for a sign-in nobody waits for any more, ends here too.
  if (end?.status !== 'connected') return
  cancelCodeSignIn(host)
  toast.success(translateNow('settings.integrations.connected', { host: hostNameOf(host) }))
  // Brings the new account into the store. The sign-in itself has succeeded, so a failure of this
  // check is not reported.
  void checkAccounts(host).catch(() => {})
}

// Emptying the list also ends the polling that is still under way.
registerRuntimeReset('caches', () => useCodeSignIns.setState({ signIns: [] }))
