/*
 * Plays both ends of a TerminalSocket under fake timers, to check that a change of route neither
 * loses, repeats nor reorders what is typed. Each connection that the socket opens lands in a
 * list, where a test accepts it, lets it fail or answers its pings, then compares what each one
 * was sent.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { TerminalRequest } from '../../contract/terminal'
import type { RuntimeSocket } from '../../runtime/transport'
import { TerminalSocket } from './terminal-socket'

/** A connection whose other end answers when the test says so. */
class PlayedSocket {
  readyState = 0
  readonly sent: TerminalRequest[] = []
  onopen: (() => void) | null = null
  onclose: (() => void) | null = null
  onmessage: ((event: { data: string }) => void) | null = null

  send(text: string): void {
    this.sent.push(JSON.parse(text) as TerminalRequest)
  }
  accept(): void {
    // Set before the callback, which sends attach requests at once: the socket sends nothing
    // unless this is 1.
    this.readyState = 1
    this.onopen?.()
  }
  answerPings(): void {
    for (const { t } of this.sent) if (t === 'ping') this.onmessage?.({ data: '{"t":"pong"}' })
  }
  close(): void {
    this.readyState = 3
  }
  get typed(): string {
    return this.sent.map((request) => (request.t === 'write' ? request.d : '')).join('')
  }
}

let opened: PlayedSocket[]
let connections: boolean[]
let socket: TerminalSocket
const type = (d: string) => socket.send({ t: 'write', s: 'one', d, cols: 80, rows: 24 })
/**
 * One millisecond is enough to let pending promises run, and too short for the socket's own
 * timers.
 */
const settle = () => vi.advanceTimersByTimeAsync(1)

beforeEach(async () => {
  vi.useFakeTimers()
  opened = []
  connections = []
  const open = async () => {
    opened.push(new PlayedSocket())
    return opened.at(-1) as unknown as RuntimeSocket
  }
  socket = new TerminalSocket(open, (isConnected) => connections.push(isConnected))
  socket.follow('one', { tell() {} })
  await settle()
  // Only after settling, since the socket sets its onopen once the promise of open has resolved.
  opened[0]!.accept()
})
afterEach(() => {
  socket.close()
  vi.useRealTimers()
})

test('what is typed while the way to the server changes arrives once and in order', async () => {
  type('a')
  void socket.changeRoute()
  await settle()
  const [old, next] = opened as [PlayedSocket, PlayedSocket]
  type('b')
  next.accept()
  await settle()
  // The old way may be slow: nothing overtakes what is still on it.
  expect(type('c')).toBe(true)
  expect([old.typed, next.typed]).toEqual(['ab', ''])
  // Two pings are out, one from typing and one from the handover. Only when both are answered does
  // the held "c" go to the new connection.
  old.answerPings()
  await settle()
  type('d')
  expect([old.typed, next.typed, old.readyState]).toEqual(['ab', 'cd', 3])
  expect(next.sent[0]).toMatchObject({ t: 'attach', s: 'one' })
  expect(connections).not.toContain(false)
})

test('a new way that does not open leaves the old one in use, and only the newest counts', async () => {
  void socket.changeRoute()
  void socket.changeRoute()
  await settle()
  const [old, first, second] = opened as [PlayedSocket, PlayedSocket, PlayedSocket]
  first.accept()
  await settle()
  // The second change has outdated the first, so its connection is closed although it opened.
  expect(first.readyState).toBe(3)
  second.onclose?.()
  await settle()
  type('a')
  expect([old.typed, old.readyState]).toEqual(['a', 1])
})

test('a new way replaces a dead connection without its answer', async () => {
  type('a')
  void socket.changeRoute()
  await settle()
  opened[1]!.accept()
  await settle()
  type('b')
  // Longer than the 2 seconds a handover waits for pongs, but shorter than the 5 after which the
  // unanswered ping would drop the connection.
  await vi.advanceTimersByTimeAsync(3_000)
  expect(opened[1]!.typed).toBe('b')
})
