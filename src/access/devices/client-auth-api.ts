/*
 * Calls the server about devices that are let in, links for new ones, and its identity at the
 * relay. Each answer is checked against a schema. Answers with times that matter to the reader
 * also carry the server's `now`, by which those times are moved to this device's clock before they
 * are returned, so callers can compare them with `Date.now()`.
 */
import { z } from 'zod'
import {
  changedClient,
  clientList,
  connectionCandidates,
  pairingCancelled,
  pairingCreated,
  pairingTransports,
  pendingPairings,
  purgedClients,
  type Client,
  type PairingCreated,
  type PairingCreation,
  type PairingTransports,
} from '../../contract/devices'
import { callServer } from '../../runtime/call-server'
import { byOwnClock } from '../own-clock'

// Devices that have been let in to the window's server, and links that let in another.

const clients = '/api/client-auth/clients'
const pairings = '/api/client-auth/pairing'

/**
 * Keeps the distance from the server's `now`: if it says 12:00 and a link ends at 12:10, a device
 * that reads 13:00 gets 13:10.
 */
const ownTime = (time: string, now: number) => new Date(byOwnClock(time, now)).toISOString()

export type PendingPairing = z.output<typeof pendingPairings>['pending'][number]

export async function listClients(): Promise<Client[]> {
  const known = await callServer(clients, clientList)
  // Only `lastUsedAt` is moved; `createdAt` stays as the server gave it. A device without a last
  // use gets no such field, rather than an undefined one.
  return known.clients.map(({ lastUsedAt, ...client }) => ({
    ...client,
    ...(lastUsedAt && { lastUsedAt: ownTime(lastUsedAt, known.now) }),
  }))
}

export async function renameClient(id: string, label: string): Promise<void> {
  // Encoded, so that an id with a slash or a question mark stays one part of the path.
  await callServer(`${clients}/${encodeURIComponent(id)}`, changedClient, { method: 'PATCH', body: { label } })
}

export async function revokeClient(id: string): Promise<void> {
  await callServer(`${clients}/${encodeURIComponent(id)}`, changedClient, { method: 'DELETE' })
}

export async function purgeRevokedClients(): Promise<void> {
  // The same address as the list, but with DELETE and without an id, so it is about all revoked
  // devices and not a single one.
  await callServer(clients, purgedClients, { method: 'DELETE' })
}

/** Null while no other device can reach the server. */
export async function createPairingSession(body: PairingCreation): Promise<PairingCreated | null> {
  const { candidates } = await callServer('/api/client-auth/connection/candidates', connectionCandidates)
  // An address given by the caller is enough, even if the server knows none itself. Returning here
  // means that no link is created which nobody could open.
  if (candidates.length === 0 && !body.serverUrl) return null
  const created = await callServer(`${pairings}/sessions`, pairingCreated, { method: 'POST', body })
  return { ...created, pairing: { ...created.pairing, expiresAt: ownTime(created.pairing.expiresAt, created.now) } }
}

export async function listPairings(): Promise<z.output<typeof pendingPairings>> {
  const known = await callServer(`${pairings}/sessions`, pendingPairings)
  // `used` passes through unchanged: a link that has left `pending` can be looked up there, to
  // tell use from cancellation.
  return { ...known, pending: known.pending.map((pairing) => ({ ...pairing, expiresAt: ownTime(pairing.expiresAt, known.now) })) }
}

export async function cancelPairing(id: string): Promise<boolean> {
  const path = `${pairings}/sessions/${encodeURIComponent(id)}`
  return (await callServer(path, pairingCancelled, { method: 'DELETE' })).cancelled
}

export function getPairingTransports(): Promise<PairingTransports> {
  return callServer(`${pairings}/transports`, pairingTransports)
}

// ---- the relay

const relayStatus = z.object({ identityConflict: z.boolean().default(false) })
const relay = '/api/morvalen/relay'

/** Whether another server has taken this one's place at the relay. */
export async function hasRelayConflict(): Promise<boolean> {
  return (await callServer(`${relay}/status`, relayStatus)).identityConflict
}

/** Gives the server a new identity there. Answers whether the conflict goes on. */
export async function resetRelayIdentity(): Promise<boolean> {
  return (await callServer(`${relay}/reset-identity`, relayStatus, { method: 'POST' })).identityConflict
}
