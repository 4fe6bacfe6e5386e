/*
 * Turns HTTP upgrades into web sockets and watches over them until they close. An upgrade is first
 * matched by its exact path against the open handlers; failing that, it has to pass the origin
 * rules, the sign-in and the path patterns, in that order, before the handshake. The two kinds
 * live in two servers with different limits for a message, while one timer pings the sockets of
 * both. A signed-in caller's socket is also tied to the caller's `ended` signal and is closed when
 * that fires.
 */
import type { IncomingMessage } from 'node:http'
import { STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocketServer, type WebSocket } from 'ws'
import { windowHeader } from '../../src/contract/window-header'
import { parseUrl } from '../../src/lib/parse-url'
import type { Arrival, Authority, Caller } from '../access/caller'
import type { Log } from '../log'
import type { OpenSocketHandler, SocketHandler } from '../services'
import { noteArrival, sourceOf } from './arrival'
import { defaultBodyLimit } from './body'
import { HttpFailure } from './failure'
import type { OriginRules } from './origin-rules'

const pingInterval = 30_000
const longestOfStrangers = 2 * 1024 * 1024
/** How long a window may take to answer the goodbye. */
const farewell = 1_000

export type SocketTable = {
  /** A path may have parts that stand for any text: `/api/guests/:id/surface/ws`. */
  add(path: string, handler: SocketHandler): void
  /** For everybody, from pages of any origin. */
  addOpen(path: string, handler: OpenSocketHandler): void
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer, arrival: Arrival): Promise<void>
  /** Tells every window that the server goes, so that it comes back by itself. */
  close(): Promise<void>
}

export function createSocketTable(rules: OriginRules, authority: Authority, log: Log, interval = pingInterval): SocketTable {
  const server = new WebSocketServer({ noServer: true, maxPayload: defaultBodyLimit, clientTracking: true })
  /** Nobody knows them: they get less room. */
  const strangers = new WebSocketServer({ noServer: true, maxPayload: longestOfStrangers, clientTracking: true })
  const listClients = () => [...server.clients, ...strangers.clients]
  // Tried in the order in which they were added; the first pattern that fits wins.
  const handlers: { path: RegExp; handler: SocketHandler }[] = []
  const openHandlers = new Map<string, OpenSocketHandler>()
  // Sockets that were pinged and have sent no pong since.
  const silent = new WeakSet<WebSocket>()
  // Strangers have no entry here, so the timer notes no use for them.
  const callers = new WeakMap<WebSocket, Caller>()

  // A window that vanished without a word (a sleeping phone, a pulled cable) is noticed by its missing pong.
  const timer = setInterval(() => {
    for (const socket of listClients()) {
      const caller = callers.get(socket)
      // Looks at the mark of the last round before setting a new one. A socket that dies just
      // after its pong is marked at the next tick and cut at the one after, so with 30 seconds
      // between ticks it lasts about a minute at most.
      if (silent.has(socket)) socket.terminate()
      else if (caller) authority.noteUse(caller)
      silent.add(socket)
      socket.ping()
    }
  }, interval)
  timer.unref()

  // The listeners come before the handler, because an `error` event that nobody listens to would
  // be thrown. A handler that throws costs only its own socket.
  function open(socket: WebSocket, url: URL, handle: () => void): void {
    socket.on('pong', () => silent.delete(socket))
    socket.on('error', (error) => log.warn('sockets', `${url.pathname} failed`, error))
    try {
      handle()
    } catch (error) {
      log.warn('sockets', `${url.pathname} could not be opened`, error)
      socket.close(1011)
    }
  }

  function openFor(caller: Caller, socket: WebSocket, handler: SocketHandler, url: URL): void {
    // The sign-in may have ended during the handshake. A signal that has already fired would never
    // call the listener below.
    if (caller.ended.aborted) return socket.terminate()
    callers.set(socket, caller)
    const dismiss = () => {
      // Whatever it still says counts no more.
      socket.removeAllListeners('message')
      void close(socket, 1008)
    }
    caller.ended.addEventListener('abort', dismiss, { once: true })
    // Otherwise a long-lived signal would hold on to every socket that its caller ever had.
    socket.once('close', () => caller.ended.removeEventListener('abort', dismiss))
    handler(socket, { url, caller })
  }

  /** The handler and who asks for it; throws when the request may not have one. */
  async function admit(request: IncomingMessage, arrival: Arrival): Promise<{ handler: SocketHandler; url: URL; caller: Caller }> {
    // A missing `Origin` becomes null, which `mayChange` lets pass. A missing `Host` is refused,
    // except through a tunnel.
    const { host = null, origin = null } = request.headers as { host?: string; origin?: string }
    if (!rules.isKnownHost(host, arrival.way)) throw new HttpFailure(403, 'This server is not known by that name.')
    // Browsers let a page of any origin open a web socket and may send cookies along, so the
    // origin has to be checked here, before the caller is identified.
    if (!rules.mayChange(origin, host, arrival.way)) throw new HttpFailure(403, 'Pages of this origin may not open a socket here.')
    if (request.headers.upgrade?.toLowerCase() !== 'websocket') throw new HttpFailure(400, 'Only web sockets can be opened here.')

    const url = parseUrl(`http://${host}${request.url}`)
    if (!url) throw new HttpFailure(400, 'The address is not valid.')
    const question = new Request(url, { headers: readHeaders(request) })
    noteArrival(question, arrival)
    const caller = await authority.identify(question, { allowUrlToken: true })
    if (!caller) throw new HttpFailure(401, 'Sign in first.', { code: 'signed-out' })
    // Looked up after the sign-in, so whoever is not signed in gets 401 whether or not the path
    // exists.
    const handler = handlers.find((entry) => entry.path.test(url.pathname))?.handler
    if (!handler) throw new HttpFailure(404, 'There is no socket at this address.')
    return { handler, url, caller }
  }

  return {
    add(path, handler) {
      // `/api/guests/:id/surface/ws` becomes `^/api/guests/[^/]+/surface/ws$`, which fits
      // `/api/guests/7/surface/ws`. Names of parts consist of letters only, and other characters
      // of the path keep their meaning in a regular expression.
      handlers.push({ path: new RegExp(`^${path.replace(/:[a-z]+/gi, '[^/]+')}$`), handler })
    },
    addOpen: (path, handler) => void openHandlers.set(path, handler),
    async upgrade(request, socket, head, arrival) {
      try {
        // The host only makes the address complete for parsing. Open paths are found without a
        // look at `Host` or `Origin`.
        const address = parseUrl(`http://localhost${request.url}`)
        const openHandler = address && openHandlers.get(address.pathname)
        if (openHandler) {
          const source = sourceOf(arrival, request.headers)
          return strangers.handleUpgrade(request, socket, head, (opened) =>
            open(opened, address, () => openHandler(opened, { url: address, source })),
          )
        }
        const { handler, url, caller } = await admit(request, arrival)
        server.handleUpgrade(request, socket, head, (opened) => open(opened, url, () => openFor(caller, opened, handler, url)))
      } catch (error) {
        // Only an `HttpFailure` is told to the caller as it stands. The text of any other error
        // goes to the log alone.
        const failure = error instanceof HttpFailure ? error : new HttpFailure(500, 'Something went wrong in the server.')
        if (failure !== error) log.warn('sockets', 'An upgrade failed', error)
        refuse(socket, failure)
      }
    },
    async close() {
      clearInterval(timer)
      // All at once, so the whole takes about as long as the slowest socket, which `farewell`
      // limits to a second.
      await Promise.all(listClients().map((socket) => close(socket, 1001)))
    },
  }
}

/** The other side can't keep the socket by never answering the goodbye. */
async function close(socket: WebSocket, code: number): Promise<void> {
  // Listens before the goodbye is sent, so that the event can't be missed.
  const closed = new Promise((resolve) => socket.once('close', resolve))
  socket.close(code)
  await Promise.race([closed, wait(farewell, undefined, { ref: false })])
  socket.terminate()
}

function readHeaders(request: IncomingMessage): Headers {
  const headers = new Headers()
  for (const name of ['authorization', 'cookie', 'host', 'origin', windowHeader]) {
    const value = request.headers[name]
    if (typeof value === 'string') headers.set(name, value)
  }
  return headers
}

/**
 * An upgrade comes with the bare connection and no response object, so the answer is written out
 * by hand. The length counts bytes, not characters: an "é" counts as two.
 */
function refuse(socket: Duplex, failure: HttpFailure): void {
  const body = JSON.stringify({ error: failure.message, ...failure.fields })
  const head = [
    `HTTP/1.1 ${failure.status} ${STATUS_CODES[failure.status]}`,
    'Connection: close',
    'Content-Type: application/json',
    `Content-Length: ${Buffer.byteLength(body)}`,
  ]
  // Destroyed only once the answer is handed over; earlier, it could be cut off.
  socket.once('finish', () => socket.destroy())
  socket.end(`${head.join('\r\n')}\r\n\r\n${body}`)
}
