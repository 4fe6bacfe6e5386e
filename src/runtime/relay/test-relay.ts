/*
 * Runs a listener, a relay service and a relay host together on the loopback address, so that a
 * tunnel can be tried over real sockets. The `relay` value handed back holds what a client needs
 * to find this server and its public key. The wrapped socket below can stand between client and
 * relay, and its hooks lose, change or repeat binary messages on their way.
 */
import type { Hono } from 'hono'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocket } from 'ws'
import type { Authority, Caller } from '../../../server/access/caller'
import { openServerIdentity } from '../../../server/access/server-identity'
import { listen } from '../../../server/http/listener'
import { createOriginRules } from '../../../server/http/origin-rules'
import { createSocketTable } from '../../../server/http/socket-table'
import { RelayHost } from '../../../server/relay/relay-host'
import { RelayKeys } from '../../../server/relay/relay-keys'
import { createRelayService } from '../../../server/relay/relay-service'
import { relayServicePath } from '../../contract/relay'
import type { Bytes } from '../../lib/relay/bytes'
import type { WireSocket } from './wire-socket'

/** A server that is reached through a relay service of its own. `app` answers its calls, `/echo` is a socket that repeats. */
export async function startRelayedServer(app: Hono) {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-relay-'))
  const log = { info() {}, warn() {} }
  // The controller is not kept, so this caller's access never ends. Whoever connects is identified
  // as this one device.
  const caller: Caller = { kind: 'client', id: 'device', way: 'relay', ended: new AbortController().signal }
  const authority = { identify: async () => caller, noteUse() {} } as Partial<Authority> as Authority
  // Port 0 lets the system choose a free one, so the address can be built only after this has
  // resolved.
  const listener = await listen('127.0.0.1', 0)
  const sockets = createSocketTable(createOriginRules({ allowedOrigins: [], boundName: '127.0.0.1' }), authority, log)
  sockets.addOpen(relayServicePath, createRelayService())
  sockets.add('/echo', (socket) => {
    // ws delivers texts as buffers too; without the conversion a text would come back as a binary
    // message.
    socket.on('message', (data, isBinary) => socket.send(isBinary ? data : String(data)))
  })
  listener.serve(app, sockets)
  const relayUrl = `ws://127.0.0.1:${listener.port}${relayServicePath}`
  const identity = await openServerIdentity(folder)
  const keys = await RelayKeys.open(folder)
  // Another host opened with this has the same identity and keys. `close` ends only the first one,
  // so the caller closes the others.
  const openHost = () => new RelayHost({ relayUrl, identity, keys, server: listener, log })
  const host = openHost()
  return {
    relay: { relayUrl, serverId: identity.serverId, hostEncPubJwk: keys.publicKey as JsonWebKey },
    folder,
    keys,
    host,
    openHost,
    async close() {
      host.close()
      await Promise.all([sockets.close(), listener.close()])
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** What a relay does with a message instead of handing it on: answers what comes out at the other end. */
export type Meddling = (message: Bytes, number: number) => Bytes[]

/** The browser's socket to the relay. `up`: on the way to the server, `down`: from it. Texts pass. `from`: the address that a proxy tells. */
export function openTestSocket(url: string, { up, down, from }: { up?: Meddling; down?: Meddling; from?: string } = {}): WireSocket {
  const socket = new WebSocket(url, { headers: from ? { 'x-forwarded-for': from } : {} })
  socket.binaryType = 'arraybuffer'
  // Only binary messages that reach a hook are counted, from 1 and separately for each direction.
  let [sent, received] = [0, 0]
  const wire: WireSocket = {
    get readyState() {
      return socket.readyState
    },
    get bufferedAmount() {
      return socket.bufferedAmount
    },
    send(data) {
      if (typeof data === 'string' || !up) return socket.send(data)
      // An empty list loses the message and two entries double it: `(m, n) => (n === 2 ? [] :
      // [m])` drops just the second.
      for (const message of up(data, (sent += 1))) socket.send(message)
    },
    close: (code, reason) => socket.close(code, reason),
    onopen: null,
    onmessage: null,
    onclose: null,
    onerror: null,
  }
  // The handlers are looked up when the event comes, so they may be assigned after this function
  // has returned.
  socket.on('open', () => wire.onopen?.())
  socket.on('error', () => wire.onerror?.())
  socket.on('close', (code, reason) => wire.onclose?.({ code, reason: String(reason) }))
  socket.onmessage = ({ data }) => {
    if (typeof data === 'string' || !down) return wire.onmessage?.({ data })
    for (const message of down(new Uint8Array(data as ArrayBuffer), (received += 1))) wire.onmessage?.({ data: message })
  }
  return wire
}
