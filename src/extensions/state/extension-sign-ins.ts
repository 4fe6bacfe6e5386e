/*
 * Runs browser sign-ins for guests and keeps their state in a store keyed by guest id. A run goes
 * from starting to waiting, then either shows a failure or clears its entry and refreshes the
 * connection. The stored object doubles as the token of its run: cancelling, restarting or a
 * runtime reset replaces or removes it, and the older run then finds that it no longer counts.
 */
import { create } from 'zustand'
import { type BrowserSignIn, followSignIn, windowOrigin } from '../../accounts/follow-sign-in'
import { integrationSignIn } from '../../contract/extensions'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { toast } from '../../ui/toast'
import { askConnection } from './connections-store'

/** Of extensions, on the pages of their services. They go on when the settings are closed. */
const useSignIns = create<Readonly<Record<string, BrowserSignIn | undefined>>>()(() => ({}))

// The second argument replaces the whole map; merging an empty object would remove nothing.
registerRuntimeReset('caches', () => useSignIns.setState({}, true))

export function useExtensionSignIn(guestId: string): BrowserSignIn | undefined {
  return useSignIns((signIns) => signIns[guestId])
}

export function cancelExtensionSignIn(guestId: string): void {
  // The merge overwrites the entry with undefined, and a run in progress notices that through
  // isStill.
  useSignIns.setState({ [guestId]: undefined })
}

/** `service`: what it is called. Never fails. */
export async function startExtensionSignIn(guestId: string, service: string): Promise<void> {
  const runtime = captureRuntime()
  // Compares by identity, so a second start for the same guest ends the first one even though both
  // entries look alike.
  const isStill = (signIn: BrowserSignIn) => runtime.isCurrent() && useSignIns.getState()[guestId] === signIn
  const show = (signIn: BrowserSignIn) => {
    useSignIns.setState({ [guestId]: signIn })
    return signIn
  }
  const path = `/api/guests/${encodeURIComponent(guestId)}/integration`
  const starting = show({ kind: 'starting' })
  try {
    const { flowId, url } = await callServer(`${path}/authorize`, integrationSignIn, { method: 'POST', body: { origin: windowOrigin() } })
    // The user may have cancelled or started again while the server was answering.
    if (!isStill(starting)) return
    const waiting = show({ kind: 'waiting', address: url })
    // Asks about the waiting entry, because show has just put it in place of the starting one.
    const end = await followSignIn(`${path}/complete`, { body: { flowId }, isStill: () => isStill(waiting) })
    if (end?.status === 'failed') show({ kind: 'failed', message: translateNow(`settings.integrations.page.${end.reason}`) })
    // An end other than connected leaves the entry alone, so a failure message stays visible.
    if (end?.status !== 'connected') return
    cancelExtensionSignIn(guestId)
    toast.success(translateNow('settings.integrations.guests.toast.connected', { name: service }))
    // The sign-in has succeeded by now, so a failed refresh is not reported as its failure.
    await askConnection(guestId).catch(() => {})
  } catch (error) {
    // A start that was cancelled or overtaken must not put its error over the newer state.
    if (isStill(starting))
      show({
        kind: 'failed',
        message: explainFailure(error, translateNow('settings.integrations.guests.toast.startFailed', { name: service })),
      })
  }
}
