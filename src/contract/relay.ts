import { z } from 'zod'

// What travels through the relay: a service on the internet that joins two web sockets, one of an application and one of the
// server it belongs to, and can read nothing of what they say. All numbers here are the same on both sides.

export const relayProtocolVersion = 1

/** WS, at a server that is a relay service. Query: `v`, `role` "client" or "host", `serverId`; of a host's socket for one client `channel`. */
export const relayServicePath = '/relay'

/** Why the relay closes a socket. */
export const relayCloseCodes = {
  wrongVersion: 4400,
  hostAway: 4404,
  /** Told to a server: another one has the same keys and is connected. */
  identityInUse: 4409,
  tooManyClients: 4429,
} as const

// ---- between the relay and a server, on the server's own socket

/**
 * The relay asks for a proof that the server holds the key its `serverId` is made of, and then names each client. `source`: the same for
 * all clients of one place; older relays don't tell it.
 */
export const relayNotice = z.discriminatedUnion('t', [
  z.object({ t: z.literal('challenge'), nonce: z.string() }),
  z.object({ t: z.literal('registered') }),
  z.object({ t: z.literal('client'), channel: z.string(), source: z.string().optional() }),
])
export type RelayNotice = z.output<typeof relayNotice>

/** `signature`: ECDSA with SHA-256 over the nonce's text, base64url. */
export const relayRegistration = z.object({
  t: z.literal('register'),
  serverId: z.string(),
  pubJwk: z.object({ kty: z.literal('EC'), crv: z.literal('P-256'), x: z.string(), y: z.string() }),
  signature: z.string(),
})
export type RelayRegistration = z.output<typeof relayRegistration>

// ---- between application and server

const version = z.literal(relayProtocolVersion)
/** Anything but true is no offer. */
const offer = z.literal(true).optional().catch(undefined)

export const relayHandshakeMessage = z.discriminatedUnion('t', [
  z.object({
    t: z.literal('hello'),
    v: version,
    clientPubJwk: z.looseObject({}),
    /** base64url */ nonce: z.string(),
    batch: offer,
    flowControl: offer,
  }),
  z.object({ t: z.literal('ready'), v: version, batch: offer, flowControl: offer }),
])
export type RelayHandshakeMessage = z.output<typeof relayHandshakeMessage>

/** Type codes of the tunnel's frames. */
export const tunnelFrameTypes = {
  HttpRequest: 1,
  HttpBody: 2,
  HttpResponse: 3,
  StreamEnd: 4,
  StreamAbort: 5,
  WsOpen: 6,
  WsOpened: 7,
  WsText: 8,
  WsBinary: 9,
  WsClose: 10,
  Ping: 11,
  Pong: 12,
  DeliveryAck: 13,
} as const

const headers = z.record(z.string(), z.string())

/** What frames carry as JSON. */
export const requestHead = z.object({ method: z.string(), path: z.string(), query: z.string(), headers, hasBody: z.boolean() })
export const responseHead = z.object({ status: z.number().int().min(200).max(599), headers })
export const abortRecord = z.object({ reason: z.string() })
export const socketOpenRecord = z.object({ path: z.string(), query: z.string(), protocols: z.array(z.string()).optional() })
export const closeRecord = z.object({ code: z.number(), reason: z.string() })
export type RequestHead = z.output<typeof requestHead>

/** Headers that stay within the tunnel: whether packed answers are understood, and that this one is packed. */
export const acceptGzipHeader = 'x-morvalen-accept-gzip'
export const bodyEncodingHeader = 'x-morvalen-body-encoding'

// ---- calls

/** GET /api/morvalen/relay/status and POST /api/morvalen/relay/reset-identity, which makes new keys: all devices must be paired anew. */
export const relayStatus = z.object({ identityConflict: z.boolean() })
export type RelayStatus = z.output<typeof relayStatus>
