/*
 * Serves the HTTP routes by which devices get, show and lose tokens of their own. A token comes
 * about in two ways: a caller makes one outright, or opens a pairing whose link a new device then
 * redeems. The handlers read a body against its schema, leave the work to the authority's devices
 * and pairings, and shape the results for the contract. What a caller makes here takes along that
 * caller's `ended` signal.
 */
import { hostname } from 'node:os'
import {
  type Client,
  clientCreation,
  clientRenaming,
  type ConnectionCandidate,
  pairingCreation,
  type PairingCreated,
  pairingRedemption,
  type PairingRedeemed,
  type PairingTransports,
} from '../../src/contract/devices'
import { parseUrl } from '../../src/lib/parse-url'
import { answerJson } from '../http/answer-json'
import { callerOf, describeVisitor } from '../http/arrival'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room, Services } from '../services'
import type { Caller } from './caller'

const largestBody = 16 * 1024
const isoTime = (time: number) => new Date(time).toISOString()

export const devicesRoom: Room<'authority'> = ({ http }, services) => {
  const access = services.authority
  const { devices } = access
  const path = '/api/client-auth/clients'
  // The mark depends on who asks and device records leave `isCaller` out, so it is worked out for
  // each answer. A session or local caller finds no device marked.
  const markCaller = (client: Client, caller: Caller): Client =>
    caller.kind === 'client' && caller.id === client.id ? { ...client, isCaller: true } : client

  http.get(path, ({ req }) =>
    answerJson({ clients: devices.list().map((client) => markCaller(client, callerOf(req.raw))), now: Date.now() }),
  )
  http.post(path, async ({ req }) => {
    const wish = await readBody(req.raw, clientCreation, largestBody)
    const caller = callerOf(req.raw)
    const origin = { isByPassword: caller.kind === 'session', madeBy: access.makerFor(caller) }
    // The origin is spread last, so that a body can't claim another one. The signal goes along
    // because the caller's right may end while the token is being made.
    const { device, token } = await access.addDevice({ ...wish, ...origin }, caller.ended)
    // Quoted as JSON, a label with quotes or line breaks still stays within one log line.
    services.log.info('access', `${describeVisitor(req.raw)} made a token for the device ${JSON.stringify(device.label)}`)
    return answerJson({ client: device, token })
  })
  http.patch(`${path}/:id`, async ({ req }) => {
    const { label } = await readBody(req.raw, clientRenaming, largestBody)
    return answerJson({ client: markCaller(await devices.rename(req.param('id'), label), callerOf(req.raw)) })
  })
  http.delete(`${path}/:id`, async ({ req }) => {
    const device = await access.revokeDevice(req.param('id'))
    services.log.info('access', `${describeVisitor(req.raw)} removed the device ${JSON.stringify(device.label)}`)
    return answerJson({ client: device })
  })
  // Drops the records that have `revokedAt` set, which the list shows until then, and answers how
  // many went.
  http.delete(path, async () => answerJson({ purged: await devices.purgeRevoked() }))
}

export const pairingRoom: Room<'authority'> = ({ http }, services) => {
  const { pairings, firstDeviceOf } = services.authority
  const path = '/api/client-auth/pairing/sessions'

  http.post(path, async ({ req }) => {
    const { label, allowedClientKinds, ...wish } = await readBody(req.raw, pairingCreation, largestBody)
    const routes = services.reach.list()
    // Once each: a QR code has little room.
    const chosen = chosenAddress(wish.serverUrl).map(
      (wished) => routes.find((route) => route.type !== 'relay' && route.url === wished.url) ?? wished,
    )
    // The Set compares objects, not addresses: it removes a repeat only because the wished address
    // was swapped for the listed route above. With routes A and B and a wish for B, the spread
    // gives B, A, B and the Set leaves B, A, so the wish stays first. A wished address that no
    // route has counts as direct, and falls out when `includeDirect` is off.
    const candidates = [...new Set([...chosen, ...routes])].filter(({ type }) =>
      type === 'relay' ? wish.includeRelay : wish.includeDirect,
    )
    // Checked before the pairing is created, so that a refusal leaves no pending one behind.
    if (candidates.length === 0)
      throw new HttpFailure(409, 'No other device can reach this server yet. Open it to the network first.', { code: 'unreachable' })

    const caller = callerOf(req.raw)
    const { id, secret, expiresAt } = pairings.create(allowedClientKinds, label, { ended: caller.ended, invitedBy: firstDeviceOf(caller) })
    const pairing = { id, secret, ...(label && { label }), expiresAt: isoTime(expiresAt), candidates }
    const { id: pairingId, ...payload } = pairing
    // The link carries the pairing itself, secret included, with `id` renamed to `pairingId`.
    // Base64url has no plus, slash or padding, so it can stand in the query unescaped.
    const invitation = Buffer.from(JSON.stringify({ v: 2, pairingId, fingerprint: services.serverId, ...payload })).toString('base64url')
    const connectUrl = `morvalen://connect?v=2&p=${invitation}`
    return answerJson({ pairing, now: Date.now(), server: describeServer(services), connectUrl } satisfies PairingCreated)
  })

  http.get(path, () => {
    // Picked field by field, so that nothing else a pending pairing holds goes out with the list.
    const pending = pairings.listPending().map(({ id, label, createdAt, expiresAt }) => ({
      id,
      ...(label && { label }),
      createdAt: isoTime(createdAt),
      expiresAt: isoTime(expiresAt),
    }))
    return answerJson({ pending, used: pairings.listUsed(), now: Date.now() })
  })
  http.delete(`${path}/:id`, ({ req }) => answerJson({ cancelled: pairings.cancel(req.param('id')) }))

  http.get('/api/client-auth/pairing/transports', () => {
    const routes = services.reach.list()
    const lan = routes.flatMap((route) => (route.type === 'lan' ? [route.url] : []))
    const relayAvailable = routes.some(({ type }) => type === 'relay')
    return answerJson({ local: `http://localhost:${services.environment.port}`, lan, relayAvailable } satisfies PairingTransports)
  })
  http.get('/api/client-auth/connection/candidates', () => answerJson({ serverId: services.serverId, candidates: services.reach.list() }))
}

/** A device that has only the link yet. */
export const redeemRoom: Room<'authority'> = ({ http }, services) => {
  const { pairings } = services.authority
  http.post('/api/client-auth/pairing/redeem', async ({ req }) => {
    const device = await readBody(req.raw, pairingRedemption, largestBody)
    const redeemed = await pairings.redeem(device)
    // Written after the redeeming, so one that throws leaves no such line.
    services.log.info('access', `${describeVisitor(req.raw)} came by a link as the device ${JSON.stringify(device.clientLabel)}`)
    return answerJson({ ...redeemed, server: describeServer(services) } satisfies PairingRedeemed)
  })
}

function describeServer({ serverId }: Services) {
  return { serverId, label: hostname() }
}

/**
 * Brings a typed address into a form that can be compared with the routes as text. No text gives
 * no candidate; an unreadable address or another protocol is refused with 400. Only origin and
 * path are kept, so query and fragment fall away, and slashes at the end go too: the path /app//
 * becomes /app, and a bare / becomes nothing.
 */
function chosenAddress(text: string | undefined): Exclude<ConnectionCandidate, { type: 'relay' }>[] {
  if (!text) return []
  const url = parseUrl(text)
  if (!url || !/^https?:$/.test(url.protocol)) throw new HttpFailure(400, 'The address of the server must begin with http:// or https://.')
  return [{ type: 'lan', url: `${url.origin}${url.pathname.replace(/\/+$/, '')}` }]
}
