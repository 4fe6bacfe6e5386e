import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { connect, createServer, type ClientHttp2Session, type Http2Session, type ServerHttp2Stream } from 'node:http2'
import { connect as connectTo, createServer as createListener, type AddressInfo, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Duplex } from 'node:stream'
import { z } from 'zod'

// The server's end of the pipes to the container of a space. What runs at the other end is space-process.js, or whatever an agent has
// put into its place: nothing that comes from there may end this server.

type Child = ChildProcessWithoutNullStreams

/** In milliseconds. The other end takes a longer silence for the end of this server. */
const signOfLife = 20_000
const longestStart = 30_000
/** In bytes. With less, a large answer would wait for a sign from here again and again. */
const window = 4 * 1024 * 1024
/** At once, to the internet. More of them wait in the space, and not in this server's memory. */
const mostConnections = 512

/** HTTP/2 ends the whole process when anything but a real socket breaks off. So one stands between it and the pipes. */
const newSocketPath = () =>
  process.platform === 'win32' ? `\\\\.\\pipe\\morvalen-${randomUUID()}` : join(tmpdir(), `morvalen-${randomUUID()}`)

function leadToPipes(socket: Socket, child: Child): void {
  socket.on('error', () => {}).on('close', () => child.stdin.end())
  child.stdin.on('error', () => socket.destroy())
  child.stdout.pipe(socket).pipe(child.stdin)
}

/** What goes wrong on a connection ends it, and each of its users sees that. */
function keepAlive<Session extends Http2Session>(session: Session): Session {
  const timer = setInterval(() => session.destroyed || session.ping(() => {}), signOfLife).unref()
  return session.on('error', () => {}).on('close', () => clearInterval(timer))
}

/** What space-process.js is to start. Nobody else learns of the variables. */
export type AgentOrder = {
  command: string
  arguments: string[]
  variables: Record<string, string>
  folder: string
  registration: string | null
}

/** `child`: space-process.js as "agent". */
async function openSession(child: Child, signal: AbortSignal): Promise<ClientHttp2Session> {
  const path = newSocketPath()
  const bridge = createListener((socket) => {
    bridge.close()
    leadToPipes(socket, child)
  })
  await new Promise<void>((resolve) => bridge.listen(path, resolve))
  const session = keepAlive(connect('http://space', { createConnection: () => connectTo(path), settings: { initialWindowSize: window } }))
  // It may have been ended while it was being opened.
  session.on('connect', () => session.destroyed || session.setLocalWindowSize(window))
  signal.addEventListener('abort', () => session.destroy())
  return session
}

const openWay = (session: ClientHttp2Session, port: number) =>
  session.request({ ':method': 'CONNECT', ':authority': `127.0.0.1:${port}` }, { endStream: false })

/**
 * Answers what leads to a port in the space, once the other end is there: on a busy machine it may need longer to start than any
 * program to answer. No agent is started there.
 */
export function reachPrograms(child: Child, signal: AbortSignal): Promise<(port: number) => Duplex> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => child.kill(), longestStart).unref()
    child.on('error', reject).on('exit', () => reject(new Error('The space could not be reached.')))
    openSession(child, signal).then((session) => {
      session.once('remoteSettings', () => {
        clearTimeout(timer)
        resolve((port) => openWay(session, port))
      })
    }, reject)
  })
}

/** Has the agent started, and answers a port of this machine that leads to it. */
export async function reachAgent(child: Child, order: AgentOrder, signal: AbortSignal): Promise<{ port: number; password?: string }> {
  const session = await openSession(child, signal)
  const { port: inner, password, error } = await ask(session, order)
  if (!inner) throw new Error(error ?? 'The agent did not start.')
  const listener = createListener({ allowHalfOpen: true }, (connection) => {
    if (session.closed || session.destroyed) return connection.destroy()
    const way = openWay(session, inner)
    way.on('error', () => connection.destroy()).on('close', () => connection.destroy())
    connection.on('error', () => way.destroy())
    connection.pipe(way).pipe(connection)
  })
  session.on('close', () => listener.close())
  await new Promise<void>((resolve) => listener.listen(0, '127.0.0.1', resolve))
  return { port: (listener.address() as AddressInfo).port, password }
}

const startAnswer = z.object({
  port: z.number().int().min(1).max(65_535).optional(),
  password: z.string().optional(),
  error: z.string().optional(),
})
/** In characters. */
const longestAnswer = 10_000

function ask(session: ClientHttp2Session, order: AgentOrder): Promise<z.output<typeof startAnswer>> {
  return new Promise((resolve, reject) => {
    const request = session.request({ ':method': 'POST', ':path': '/start' })
    let text = ''
    request.setEncoding('utf8').on('data', (piece: string) => {
      text += piece
      if (text.length > longestAnswer) session.destroy()
    })
    request.on('error', reject).on('close', () => {
      if (!text) return reject(new Error('The agent ended before it answered.'))
      const unclear = () => reject(new Error('What runs in this space gave no answer that can be understood.'))
      void new Response(text).json().then(startAnswer.parse).then(resolve, unclear)
    })
    request.end(JSON.stringify(order))
  })
}

/** Hands over each connection that a program in the space opens to the internet. Resolves when such programs find an open gate. */
export function openGate(child: Child, onConnection: (connection: Duplex) => void): Promise<void> {
  const server = createServer({ settings: { initialWindowSize: window, maxConcurrentStreams: mostConnections } })
  server.on('session', keepAlive)
  const isOpen = new Promise<void>((resolve, reject) => {
    child.on('error', reject).on('exit', () => reject(new Error('The gate of the space ended.')))
    server.on('stream', (stream: ServerHttp2Stream, headers) => {
      stream.on('error', () => {})
      // The request may have been taken back in the same breath.
      if (stream.destroyed || stream.closed) return
      stream.respond({ ':status': 200 })
      // Texts that Node.js gathers for such a stream go out as whatever lies in its memory by then. This way it only gets bytes.
      if (headers[':method'] === 'CONNECT') return onConnection(Duplex.from({ readable: stream, writable: stream }))
      stream.end()
      resolve()
    })
  })
  const path = newSocketPath()
  server.listen(path, () => {
    leadToPipes(
      connectTo(path, () => server.close()),
      child,
    )
  })
  return isOpen
}
