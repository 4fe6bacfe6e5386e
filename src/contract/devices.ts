import { z } from 'zod'
import { clientKind, serverNow } from './access'

// Devices that hold a token of this server, and the links by which they get one.

const name = z.string().trim().max(200)
const isoTime = z.string()

export const client = z.object({
  id: z.string(),
  label: z.string(),
  clientKind: clientKind.optional(),
  deviceName: z.string().optional(),
  devicePlatform: z.string().optional(),
  createdAt: isoTime,
  /** Moves at least once a minute while the device is connected. */
  lastUsedAt: isoTime.optional(),
  revokedAt: isoTime.optional(),
  lastTransport: z.enum(['relay', 'direct']).optional(),
  /** The device that has made the link by which this one came. */
  invitedBy: z.string().optional(),
  /** The device that asks: whoever revokes it locks themselves out. */
  isCaller: z.literal(true).optional(),
})
export type Client = z.output<typeof client>

/** GET /api/client-auth/clients: revoked ones too. */
export const clientList = z.object({ clients: z.array(client), now: serverNow })

/** POST /api/client-auth/clients */
export const clientCreation = z.object({
  label: name.default(''),
  clientKind: clientKind.optional(),
  deviceName: name.optional(),
  devicePlatform: name.optional(),
  dedupeKey: name.optional(),
})
export const clientCreated = z.object({ client, token: z.string() })
export type ClientCreated = z.output<typeof clientCreated>

/** PATCH /api/client-auth/clients/{id} */
export const clientRenaming = z.object({ label: name.min(1) })

/** The answer of PATCH and of DELETE /api/client-auth/clients/{id}, which revokes the device. */
export const changedClient = z.object({ client })

/** DELETE /api/client-auth/clients: forgets the revoked ones. */
export const purgedClients = z.object({ purged: z.number() })

// ---- routes to a server

/** A public key on P-256 as a JSON web key. */
export const relayPublicKey = z.object({ kty: z.literal('EC'), crv: z.literal('P-256'), x: z.string(), y: z.string() })

export const connectionCandidate = z.discriminatedUnion('type', [
  z.object({ type: z.enum(['lan', 'tunnel']), url: z.string(), priority: z.number().optional() }),
  z.object({
    type: z.literal('relay'),
    relayUrl: z.string(),
    serverId: z.string(),
    hostEncPubJwk: relayPublicKey,
    grant: z.string().optional(),
    priority: z.number().optional(),
  }),
])
export type ConnectionCandidate = z.output<typeof connectionCandidate>

/** Phones outlive versions of their servers: a way that a later one has invented doesn't keep them from the others. */
const knownCandidates = z.array(z.unknown()).transform((all) => all.flatMap((one) => connectionCandidate.safeParse(one).data ?? []))

/** GET /api/client-auth/connection/candidates: as the server can be reached now, the best route first. */
export const connectionCandidates = z.object({ serverId: z.string(), candidates: knownCandidates })

// ---- pairing

/** POST /api/client-auth/pairing/sessions. 409 when there is no route to offer. */
export const pairingCreation = z.object({
  label: name.default(''),
  allowedClientKinds: z.array(clientKind).optional(),
  /** An address under which people know this server reaches it. */
  serverUrl: z.string().max(1000).optional(),
  includeRelay: z.boolean().default(true),
  includeDirect: z.boolean().default(true),
})
export type PairingCreation = z.input<typeof pairingCreation>

const serverName = z.object({ serverId: z.string(), label: z.string() })

export const pairingCreated = z.object({
  pairing: z.object({
    id: z.string(),
    secret: z.string(),
    label: z.string().optional(),
    expiresAt: isoTime,
    candidates: knownCandidates,
  }),
  now: serverNow,
  server: serverName,
  /** For the QR code: `morvalen://connect?v=2&p=...` */
  connectUrl: z.string(),
})
export type PairingCreated = z.output<typeof pairingCreated>

/** GET /api/client-auth/pairing/sessions: those nobody has used yet, and the ids of those by which a device came lately. */
export const pendingPairings = z.object({
  pending: z.array(z.object({ id: z.string(), label: z.string().optional(), createdAt: isoTime, expiresAt: isoTime })),
  used: z.array(z.string()).default([]),
  now: serverNow,
})

/** DELETE /api/client-auth/pairing/sessions/{id} */
export const pairingCancelled = z.object({ cancelled: z.boolean() })

/** GET /api/client-auth/pairing/transports */
export const pairingTransports = z.object({ local: z.string(), lan: z.array(z.string()), relayAvailable: z.boolean() })
export type PairingTransports = z.output<typeof pairingTransports>

/** POST /api/client-auth/pairing/redeem, by a device that has no authority yet: 403, 404 and 410 are final. */
export const pairingRedemption = z.object({
  pairingId: z.string().max(100),
  secret: z.string().max(200),
  clientLabel: name,
  clientKind: z.enum(['desktop', 'mobile']),
  deviceName: name,
  devicePlatform: name,
  /** Whoever lost the answer gets another one with the same secret and key. */
  dedupeKey: name.optional(),
  /** The device may have a token of this server already: the answer proves with it that the server is the same. */
  challenge: z.string().max(100).optional(),
})
export type PairingRedemption = z.input<typeof pairingRedemption>
export const pairingRedeemed = z.object({ clientToken: z.string(), server: serverName, proof: z.string().optional() })
export type PairingRedeemed = z.output<typeof pairingRedeemed>
