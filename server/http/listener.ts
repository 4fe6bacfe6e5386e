import { getRequestListener, type HttpBindings } from '@hono/node-server'
import type { Hono } from 'hono'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { duplexPair, type Duplex } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import type { Arrival, Way } from '../access/caller'
import type { Services } from '../services'
import { StartFailure } from '../start-failure'
import { noteArrival, readArrival, seeThroughProxy } from './arrival'
import { HttpFailure } from './failure'
import type { SocketTable } from './socket-table'

/** How long answers that are being written may go on when the server ends. */
const farewell = 3_000
/** On "localhost" a browser sends the cookies of all the projects that somebody has had there, whatever their port. */
const maxHeaderSize = 256 * 1024

export type Listener = {
  port: number
  /** Hands over what answers. Requests that came before wait for it. */
  serve(app: Hono, sockets: SocketTable): void
  connect: Services['connect']
  openPort: Services['openPort']
  close(): Promise<void>
}

type Program = { app: Hono; sockets: SocketTable }

/** Takes the port before anything else is started, so that a second server with the same port touches nothing. */
export async function listen(host: string, port: number): Promise<Listener> {
  const { promise: program, resolve: serve } = promiseOf<Program>()
  const door = await openDoor(host, port, program)
  return { ...door, serve: (app, sockets) => serve({ app, sockets }), openPort: (other, way) => openDoor('127.0.0.1', other, program, way) }
}

/** `way`: how all requests to this port come, where that can't be seen from their address. */
async function openDoor(host: string, port: number, program: Promise<Program>, way?: Way): Promise<Omit<Listener, 'serve' | 'openPort'>> {
  const running = new Set<ServerResponse>()
  /** Event streams among them, which never end by themselves. */
  const endless = new WeakSet<ServerResponse>()
  const arrivals = new WeakMap<Duplex, Arrival>()
  const arrivalOf = ({ socket, headers }: IncomingMessage): Arrival => {
    // Once for each connection: it stays with whoever has opened it.
    const arrival = arrivals.get(socket) ?? (way ? { way, address: socket.remoteAddress ?? '' } : readArrival(socket))
    arrivals.set(socket, arrival)
    return seeThroughProxy(arrival, headers)
  }

  const answer = async (request: Request, bindings: HttpBindings) => {
    const { incoming, outgoing } = bindings
    running.add(outgoing)
    outgoing.once('close', () => running.delete(outgoing))
    noteArrival(request, arrivalOf(incoming as IncomingMessage))
    const response = await (await program).app.fetch(request, bindings)
    if (response.headers.get('content-type')?.startsWith('text/event-stream')) endless.add(outgoing)
    return response
  }
  const listener = getRequestListener((request, bindings) => answer(request, bindings as HttpBindings), {
    errorHandler: () => new HttpFailure(400, 'The request is not valid.').toResponse(),
  })
  // An upload over a slow link may take hours, only its headers have to come soon.
  const server = createServer({ maxHeaderSize, keepAliveTimeout: 60_000, headersTimeout: 60_000, requestTimeout: 0 }, listener)
  server.on('upgrade', (request, socket, head) => {
    // A link that breaks before it is a web socket concerns nobody.
    socket.on('error', () => {})
    void program.then(({ sockets }) => sockets.upgrade(request, socket, head, arrivalOf(request)))
  })

  server.listen(port, host)
  await once(server, 'listening').catch((error: NodeJS.ErrnoException) => {
    throw new StartFailure(describeListenError(error, host, port))
  })

  return {
    port: (server.address() as AddressInfo).port,
    connect(arrival) {
      const [near, far] = duplexPair()
      // As with a cable that is pulled, the other end learns of it.
      far.once('close', () => near.destroy())
      near.once('close', () => far.destroy())
      arrivals.set(near, arrival)
      server.emit('connection', near)
      return far
    },
    async close() {
      const closed = once(server, 'close')
      server.close()
      for (const response of running) if (endless.has(response)) response.destroy()
      const written = Promise.all([...running].map((response) => new Promise((resolve) => response.once('close', resolve))))
      await Promise.race([written, wait(farewell, undefined, { ref: false })])
      // Browsers also keep connections on which they never asked for anything.
      server.closeAllConnections()
      await closed
    },
  }
}

function promiseOf<Value>(): { promise: Promise<Value>; resolve: (value: Value) => void } {
  let resolve: (value: Value) => void = () => {}
  const promise = new Promise<Value>((settle) => (resolve = settle))
  return { promise, resolve }
}

function describeListenError(error: NodeJS.ErrnoException, host: string, port: number): string {
  if (error.code === 'EADDRINUSE') {
    return `Port ${port} is already in use. Stop the program that uses it (another Morvalen?), or choose another port with PORT.`
  }
  if (error.code === 'EACCES') return `This user may not listen on port ${port}. Choose a port above 1023 with PORT.`
  if (error.code === 'EADDRNOTAVAIL' || error.code === 'ENOTFOUND') return `HOST "${host}" is not an address of this machine.`
  return `The server cannot listen on ${host}:${port} (${error.code ?? error.message}).`
}
