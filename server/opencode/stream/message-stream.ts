import { randomBytes } from 'node:crypto'
import { createResultAdder } from '../../agent-tools/call-results'
import type { Writable } from 'node:stream'
import { WebSocket } from 'ws'
import { type ServerEvents, streamClosed, type StreamFrame } from '../../../src/contract/opencode'
import { spaceDirectory } from '../../../src/contract/space-folders'
import type { OpenCodeLink } from '../link/open-code-link'
import { leaveFilesOutOfEvent } from '../sessions/sent-files'
import { asPieceOfText, FrameBundle, type PieceOfText } from './frame-bundle'
import { FrameLog } from './frame-log'

const heartbeatInterval = 10_000
const replayedTime = 60_000

/** Above the first a window is asked to take its time, above the second it has lost touch and is sent away. */
const muchWaiting = 1024 * 1024
const tooMuchWaiting = 16 * muchWaiting
const warningInterval = 1_000
/** How soon a replay goes on after the socket was full. */
const replayPause = 10

const asText = { binary: false }

type Reader = ReadableStreamDefaultController<Uint8Array>

type Window = {
  socket: WebSocket
  /** Does not have everything that was sent so far; new events reach it from the log. */
  isCatchingUp: boolean
  warnedAt: number
  canDriveBrowser: boolean
  /** Only for a window that has asked for bundles. */
  bundle?: FrameBundle
}

type PublishListener = (payload: { type: string; properties: Record<string, unknown> }) => void

/** The message stream: OpenCode's events and what happens to sessions. */
export type MessageStream = {
  publish(payload: { type: string; properties: Record<string, unknown> }, directory?: string): void
}

/** The application's own notices, which go to every window over the message stream. */
export type NoticeHub = {
  publish(type: string, properties: Record<string, unknown>): void
}

export type WindowStream = MessageStream & {
  /** Sends a window what came after the event it names, then everything that happens. */
  follow(socket: WebSocket, lastEventId: string | null, takesBundles?: boolean, canDriveBrowser?: boolean): void
  /** Sends the pieces of text that wait for others to travel with. */
  sendBundles(): void
  /** The payloads from now on, as a body of the type text/event-stream. */
  open(canDriveBrowser?: boolean): ReadableStream<Uint8Array>
  /** Whether somebody has the application open: anywhere, or where the agent can work in pages. */
  hasWindows(kind?: 'browser-drivers'): boolean
  /** Tells of what the server itself publishes. */
  onPublish(listener: PublishListener): void
  close(): void
}

/** OpenCode's events and the server's own, for every open window. */
export function createMessageStream(openCode: Pick<OpenCodeLink, 'onEvent' | 'onGap' | 'state'>): WindowStream {
  const stream = new Stream()
  const addResult = createResultAdder()
  openCode.onEvent((event, json) => {
    const completed = leaveFilesOutOfEvent(addResult(event))
    stream.send((completed === event && json) || JSON.stringify(completed), { piece: asPieceOfText(event) })
  })
  openCode.onGap((spaceId) => {
    if (spaceId === null) return stream.startAnew()
    // Windows then read that space anew, and nothing else.
    const status = openCode.state(spaceDirectory(spaceId)).ready ? 'connected' : 'disconnected'
    stream.publish({ type: 'morvalen:space-stream', properties: { spaceId, status } satisfies ServerEvents['morvalen:space-stream'] })
  })
  return stream
}

/**
 * This is the busiest place of the server. An event is written once, around the text that came from OpenCode, and the
 * same bytes go to every window.
 */
class Stream implements WindowStream {
  readonly #windows = new Set<Window>()
  /** Each with whether it can drive a browser. */
  readonly #readers = new Map<Reader, boolean>()
  readonly #heartbeat = setInterval(() => this.#beat(), heartbeatInterval).unref()
  #log = new FrameLog(replayedTime)
  /** Event ids are this and the number of their frame. They mean nothing after a gap or a restart. */
  #run = newRun()
  #missedEventsAt = -Infinity
  #isClosed = false
  readonly #publishListeners: PublishListener[] = []

  /** Writing costs more than all else here. So events that arrive together, as they do under load, are written together. */
  #isWriteDue = false
  #held: Writable[] = []
  #lines = ''

  publish(payload: { type: string; properties: Record<string, unknown> }, directory?: string): void {
    this.send(JSON.stringify(payload), { directory })
    for (const listener of this.#publishListeners) listener(payload)
  }

  hasWindows(kind?: 'browser-drivers'): boolean {
    if (kind) return [...this.#windows].some(({ canDriveBrowser }) => canDriveBrowser) || [...this.#readers.values()].includes(true)
    return this.#windows.size + this.#readers.size > 0
  }

  onPublish(listener: PublishListener): void {
    this.#publishListeners.push(listener)
  }

  send(payload: string, { directory, piece }: { directory?: string; piece?: PieceOfText }): void {
    if (!this.#isWriteDue) this.#holdWrites()
    const place = directory === undefined ? '' : `"directory":${JSON.stringify(directory)},`
    const eventId = `${this.#run}-${this.#log.end}`
    const frame = Buffer.from(`{"type":"event","eventId":"${eventId}",${place}"payload":${payload}}`)
    this.#log.append(frame, performance.now())
    for (const window of this.#windows) {
      if (window.isCatchingUp) continue
      if (piece && window.bundle) window.bundle.add(eventId, piece)
      else {
        window.bundle?.send()
        this.#sendTo(window, frame)
      }
    }
    if (this.#readers.size > 0) this.#lines += toLine(payload)
  }

  sendBundles(): void {
    for (const { bundle } of this.#windows) bundle?.send()
  }

  #sendTo(window: Window, message: Buffer | string): void {
    window.socket.send(message, asText)
    if (window.socket.bufferedAmount > muchWaiting) this.#slowDown(window)
  }

  #holdWrites(): void {
    this.#isWriteDue = true
    process.nextTick(() => this.#write())
    for (const { socket } of this.#windows) {
      const connection = connectionOf(socket)
      if (!connection) continue
      connection.cork()
      this.#held.push(connection)
    }
  }

  #write(): void {
    this.#isWriteDue = false
    for (const connection of this.#held) connection.uncork()
    this.#held = []
    if (this.#lines !== '') this.#sendToReaders(this.#lines)
    this.#lines = ''
  }

  /** Events are missing: every window has to come back and read everything anew. */
  startAnew(): void {
    this.#run = newRun()
    this.#log = new FrameLog(replayedTime)
    this.#missedEventsAt = performance.now()
    this.#sendAway(streamClosed.eventsMissed)
  }

  close(): void {
    this.#isClosed = true
    clearInterval(this.#heartbeat)
    this.#sendAway(streamClosed.serverEnds)
  }

  #sendAway(code: number): void {
    this.sendBundles()
    for (const { socket } of this.#windows) socket.close(code)
    for (const reader of this.#readers.keys()) reader.close()
    this.#windows.clear()
    this.#readers.clear()
  }

  #beat(): void {
    for (const { socket } of this.#windows) sendFrame(socket, { type: 'heartbeat' })
    this.#sendToReaders(toLine('{"type":"morvalen:heartbeat","properties":{}}'))
    this.#log.dropOld(performance.now())
  }

  // ---- web sockets

  follow(socket: WebSocket, lastEventId: string | null, takesBundles = false, canDriveBrowser = false): void {
    if (this.#isClosed) {
      sendFrame(socket, { type: 'error', message: 'The server is shutting down.' })
      socket.close(streamClosed.serverEnds)
      return
    }
    const next = lastEventId ? this.#findNext(lastEventId) : this.#log.end
    // A window that had seen no event yet cannot name one, but may have read old data before the gap.
    const missedEvents = next === null || (!lastEventId && performance.now() - this.#missedEventsAt < replayedTime)
    sendFrame(socket, missedEvents ? { type: 'ready', replayReset: true } : { type: 'ready' })

    const window: Window = { socket, isCatchingUp: true, warnedAt: -Infinity, canDriveBrowser }
    if (takesBundles) window.bundle = new FrameBundle((frame) => this.#sendTo(window, JSON.stringify(frame)))
    this.#windows.add(window)
    socket.on('close', () => this.#windows.delete(window))
    socket.on('message', () => sendFrame(socket, { type: 'heartbeat' }))
    this.#catchUp(window, next ?? this.#log.end)
  }

  /** The number of the frame behind this event; null when some of what came since is no longer held. */
  #findNext(eventId: string): number | null {
    const [run, number] = eventId.split('-')
    const next = Number(number) + 1
    return run === this.#run && Number.isInteger(next) && next >= this.#log.first && next <= this.#log.end ? next : null
  }

  /** Fills the socket only as fast as it empties: a minute of a busy agent is more than it should hold at once. */
  #catchUp(window: Window, next: number): void {
    const { socket } = window
    if (socket.readyState !== WebSocket.OPEN) return
    if (next < this.#log.first) return socket.close(streamClosed.tooSlow)
    while (next < this.#log.end && socket.bufferedAmount < muchWaiting) socket.send(this.#log.read(next++), asText)
    if (next === this.#log.end) window.isCatchingUp = false
    else setTimeout(() => this.#catchUp(window, next), replayPause)
  }

  #slowDown(window: Window): void {
    const now = performance.now()
    if (window.socket.bufferedAmount > tooMuchWaiting) {
      this.#windows.delete(window)
      window.socket.close(streamClosed.tooSlow)
    } else if (now - window.warnedAt >= warningInterval) {
      window.warnedAt = now
      sendFrame(window.socket, { type: 'backpressure' })
    }
  }

  // ---- server-sent events

  open(canDriveBrowser = false): ReadableStream<Uint8Array> {
    let reader: Reader
    return new ReadableStream<Uint8Array>(
      {
        start: (controller) => {
          reader = controller
          reader.enqueue(Buffer.from(toLine(`{"id":"evt_${this.#run}","type":"server.connected","data":{}}`)))
          if (this.#isClosed) reader.close()
          else this.#readers.set(reader, canDriveBrowser)
        },
        cancel: () => void this.#readers.delete(reader),
      },
      new ByteLengthQueuingStrategy({ highWaterMark: tooMuchWaiting }),
    )
  }

  #sendToReaders(lines: string): void {
    const bytes = Buffer.from(lines)
    for (const reader of this.#readers.keys()) {
      reader.enqueue(bytes)
      if ((reader.desiredSize ?? 0) > 0) continue
      this.#readers.delete(reader)
      reader.close()
    }
  }
}

function sendFrame(socket: WebSocket, frame: StreamFrame): void {
  socket.send(JSON.stringify(frame))
}

/** The socket's network connection, for which the library has no public name. Without it every frame is written alone. */
function connectionOf(socket: WebSocket): Writable | undefined {
  return (socket as unknown as { _socket?: Writable })._socket
}

function toLine(payload: string): string {
  return `data: ${payload}\n\n`
}

function newRun(): string {
  return randomBytes(6).toString('hex')
}
