import { create } from 'zustand'
import { type GuestIntegrationStatus, guestIntegrationStatus } from '../../contract/extensions'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'

const nobody: GuestIntegrationStatus = { connection: { connected: false, account: '' }, settings: {}, hasClient: false }

/** How extensions are signed in at the services they work with, by their ids. */
const useConnections = create<{ byId: Readonly<Record<string, GuestIntegrationStatus>> }>()(() => ({ byId: {} }))

registerRuntimeReset('caches', () => useConnections.setState({ byId: {} }))

export function useConnection(guestId: string): GuestIntegrationStatus {
  return useConnections(({ byId }) => byId[guestId]) ?? nobody
}

/** False until the server has told. */
export function useIsConnectionKnown(guestId: string): boolean {
  return useConnections(({ byId }) => guestId in byId)
}

export function readConnection(guestId: string): GuestIntegrationStatus {
  return useConnections.getState().byId[guestId] ?? nobody
}

type Call = { method?: 'PUT' | 'DELETE'; part?: '/token' | '/client' | '/settings'; body?: object }

/** Reads how an extension is signed in, or changes it. Rejects with the server's words. */
export async function askConnection(guestId: string, { method, part, body }: Call = {}): Promise<void> {
  const runtime = captureRuntime()
  const status = await callServer(`/api/guests/${encodeURIComponent(guestId)}/integration${part ?? ''}`, guestIntegrationStatus, {
    method,
    body,
  })
  if (runtime.isCurrent()) useConnections.setState(({ byId }) => ({ byId: { ...byId, [guestId]: status } }))
}
