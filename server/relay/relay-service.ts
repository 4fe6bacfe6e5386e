import { createPublicKey, randomBytes, verify } from 'node:crypto'
import type { WebSocket } from 'ws'
import {
  relayCloseCodes as codes,
  type RelayNotice,
  relayProtocolVersion,
  type RelayRegistration,
  relayRegistration,
} from '../../src/contract/relay'
import { thumbprintOf } from '../access/server-identity'
import { forwardSocket } from '../http/forward-socket'
import type { OpenSocketHandler } from '../services'

const mostClients = 48
/** However many somebody opens, others find a place. A home with many devices and windows has one address for all. */
const mostOfOneSource = 32
const longestJoining = 10_000
/** A connection that a server has lost may look alive here for long. */
const longestSignOfLife = 3_000

/** `waiting`: by channel, clients for whom the server has not opened a socket yet. */
type Host = {
  control: WebSocket
  /** With the place that each comes from. All of whom that is not known share one. */
  clients: Map<WebSocket, string | null>
  waiting: Map<string, { client: WebSocket; timer: ReturnType<typeof setTimeout> }>
}

/**
 * Joins the sockets of applications with those of their servers. It knows which server somebody wants to reach and how much
 * is said, and hands everything on unread.
 */
export function createRelayService(): OpenSocketHandler {
  const hosts = new Map<string, Host>()

  function acceptClient(client: WebSocket, serverId: string, source: string | null): void {
    const host = hosts.get(serverId)
    if (!host) return client.close(codes.hostAway)
    const neighbors = [...host.clients.values()].filter((other) => other === source)
    if (neighbors.length >= mostOfOneSource || host.clients.size >= mostClients) return client.close(codes.tooManyClients)
    const channel = randomBytes(16).toString('base64url')
    const timer = setTimeout(() => sendAway(client), longestJoining)
    host.clients.set(client, source)
    host.waiting.set(channel, { client, timer })
    client.once('close', () => {
      clearTimeout(timer)
      host.clients.delete(client)
      host.waiting.delete(channel)
    })
    // What it says meanwhile waits on its way.
    client.pause()
    say(host.control, { t: 'client', channel, ...(source !== null && { source }) })
  }

  function join(socket: WebSocket, serverId: string, channel: string): void {
    const host = hosts.get(serverId)
    const { client, timer } = host?.waiting.get(channel) ?? {}
    if (!client || client.readyState !== client.OPEN) return socket.close(codes.hostAway)
    clearTimeout(timer)
    host?.waiting.delete(channel)
    forwardSocket(client, socket)
    forwardSocket(socket, client)
    client.resume()
  }

  function acceptHost(control: WebSocket, serverId: string): void {
    const nonce = randomBytes(32).toString('base64url')
    const timer = setTimeout(() => control.terminate(), longestJoining)
    control.once('close', () => clearTimeout(timer))
    control.once('message', async (data) => {
      clearTimeout(timer)
      if (!provesIdentity(String(data), serverId, nonce)) return control.close(1008)
      // Looked up again after each wait: another one may have come first.
      for (let former = hosts.get(serverId); former; former = hosts.get(serverId)) {
        if (await isAlive(former.control)) return control.close(codes.identityInUse)
        if (hosts.get(serverId) === former) hosts.delete(serverId)
        former.control.terminate()
      }
      if (control.readyState !== control.OPEN) return
      const host: Host = { control, clients: new Map(), waiting: new Map() }
      hosts.set(serverId, host)
      control.once('close', () => {
        if (hosts.get(serverId) === host) hosts.delete(serverId)
        for (const { client } of host.waiting.values()) sendAway(client)
      })
      say(control, { t: 'registered' })
    })
    say(control, { t: 'challenge', nonce })
  }

  return (socket, { url: { searchParams: query }, source }) => {
    const serverId = query.get('serverId') ?? ''
    const channel = query.get('channel')
    if (query.get('v') !== String(relayProtocolVersion)) socket.close(codes.wrongVersion)
    else if (query.get('role') !== 'host') acceptClient(socket, serverId, source)
    else if (channel === null) acceptHost(socket, serverId)
    else join(socket, serverId, channel)
  }
}

/** A client that was paused would never say goodbye. */
function sendAway(client: WebSocket): void {
  client.resume()
  client.close(codes.hostAway)
}

function say(control: WebSocket, notice: RelayNotice): void {
  control.send(JSON.stringify(notice))
}

async function isAlive(socket: WebSocket): Promise<boolean> {
  if (socket.readyState !== socket.OPEN) return false
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), longestSignOfLife)
    socket.once('pong', () => {
      clearTimeout(timer)
      resolve(true)
    })
    socket.ping()
  })
}

function provesIdentity(text: string, serverId: string, nonce: string): boolean {
  try {
    const { pubJwk, signature, ...registration }: RelayRegistration = relayRegistration.parse(JSON.parse(text))
    if (registration.serverId !== serverId || thumbprintOf(pubJwk) !== serverId) return false
    const key = createPublicKey({ key: pubJwk, format: 'jwk' })
    return verify('sha256', Buffer.from(nonce), { key, dsaEncoding: 'ieee-p1363' }, Buffer.from(signature, 'base64url'))
  } catch {
    return false
  }
}
