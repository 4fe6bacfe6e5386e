import { z } from 'zod'
import {
  changedClient, clientList, pairingCancelled, pairingCreated, pairingTransports, pendingPairings, purgedClients,
  type Client, type PairingCreated, type PairingCreation, type PairingTransports,
} from '../../contract/devices'
import { callServer } from '../../runtime/call-server'

// Devices that have been let in to the window's server, and links that let in another.

const clients = '/api/client-auth/clients'
const pairings = '/api/client-auth/pairing'

export type PendingPairing = z.output<typeof pendingPairings>['pending'][number]

export async function listClients(): Promise<Client[]> {
  return (await callServer(clients, clientList, { failure: 'Failed to load remote clients' })).clients
}

export async function renameClient(id: string, label: string): Promise<void> {
  await callServer(`${clients}/${encodeURIComponent(id)}`, changedClient, { method: 'PATCH', body: { label }, failure: 'Failed to rename remote client' })
}

export async function revokeClient(id: string): Promise<void> {
  await callServer(`${clients}/${encodeURIComponent(id)}`, changedClient, { method: 'DELETE', failure: 'Failed to revoke remote client' })
}

export async function purgeRevokedClients(): Promise<void> {
  await callServer(clients, purgedClients, { method: 'DELETE', failure: 'Failed to clear revoked clients' })
}

export function createPairingSession(body: PairingCreation): Promise<PairingCreated> {
  return callServer(`${pairings}/sessions`, pairingCreated, { method: 'POST', body, failure: 'Failed to create pairing session' })
}

export function listPairings(): Promise<z.output<typeof pendingPairings>> {
  return callServer(`${pairings}/sessions`, pendingPairings, { failure: 'Failed to load pending pairings' })
}

export async function cancelPairing(id: string): Promise<boolean> {
  const path = `${pairings}/sessions/${encodeURIComponent(id)}`
  return (await callServer(path, pairingCancelled, { method: 'DELETE', failure: 'Failed to cancel pairing' })).cancelled
}

export function getPairingTransports(): Promise<PairingTransports> {
  return callServer(`${pairings}/transports`, pairingTransports, { failure: 'Failed to load pairing transports' })
}

// ---- the relay

const relayStatus = z.object({ identityConflict: z.boolean().default(false) })
const relay = '/api/morvalen/relay'
const failure = 'Failed to read relay status'

/** Whether another server has taken this one's place at the relay. */
export async function hasRelayConflict(): Promise<boolean> {
  return (await callServer(`${relay}/status`, relayStatus, { failure })).identityConflict
}

/** Gives the server a new identity there. Answers whether the conflict goes on. */
export async function resetRelayIdentity(): Promise<boolean> {
  return (await callServer(`${relay}/reset-identity`, relayStatus, { method: 'POST', failure })).identityConflict
}
