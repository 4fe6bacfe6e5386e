import type { WebSocket } from 'ws'
import { terminalRequestSchema, type TerminalMessage, type TerminalRequest } from '../../src/contract/terminal'
import { parseJson } from '../../src/lib/parse-json'
import type { Follower, TerminalSession } from './terminal-session'
import type { TerminalBook } from './terminals'

/** Carries all terminals of one window. */
export function serveTerminals(socket: WebSocket, terminals: TerminalBook): void {
  const followed = new Map<string, { session: TerminalSession; follower: Follower }>()
  /** Terminals that print faster than this window reads. It gets their state as it is once it reads again. */
  const behind = new Set<string>()

  const send = (message: TerminalMessage) => socket.send(JSON.stringify(message))

  function attach(id: string, isUnseen = false): void {
    const session = terminals.find(id)
    if (!session) {
      detach(id)
      return send({ t: 'unknown', s: id })
    }
    const leaveBehind = () => {
      session.leave(follower)
      behind.add(id)
    }
    const follower: Follower = { tell: send, unread: 0, isUnseen, leaveBehind }
    session.follow(follower)
    // Not before: what is told meanwhile would be missing in a view that has all the rest, and would have to begin anew.
    detach(id)
    followed.set(id, { session, follower })
  }

  function detach(id: string): void {
    const { session, follower } = followed.get(id) ?? {}
    if (follower) session?.leave(follower)
    followed.delete(id)
    behind.delete(id)
  }

  function answer(request: TerminalRequest): void {
    if (request.t === 'ping') return send({ t: 'pong' })
    if (request.t === 'attach') return attach(request.s, request.isUnseen)
    if (request.t === 'detach') return detach(request.s)
    if (behind.has(request.s)) attach(request.s, followed.get(request.s)?.follower.isUnseen)
    const { session, follower } = followed.get(request.s) ?? {}
    if (!session || !follower) return
    if (request.t === 'resize') session.resize(request.cols, request.rows)
    else if (request.t === 'clear') session.clear()
    else if (request.t === 'read') session.read(follower, request.n)
    else session.write(follower, request.d, request)
  }

  socket.on('message', (data) => {
    const request = readRequest(String(data))
    if (request) answer(request)
  })
  socket.on('close', () => [...followed.keys()].forEach(detach))
}

function readRequest(text: string): TerminalRequest | undefined {
  return terminalRequestSchema.safeParse(parseJson(text)).data
}
