import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import { type GuestInputEvent, type GuestSurfaceMessage, type SurfaceEnd, viewerMessage } from '../../src/contract/guest-surface'
import { HeldInput } from '../../src/lib/held-input'
import { parseJson } from '../../src/lib/parse-json'
import { askPicture, type Picture, ServiceLetters } from './screen-service'

/** Whoever does nothing for so long has given the screen back. */
const longestRest = 30_000
/** The code with which a socket is closed when it is worth opening it again. */
const restarting = 1012

type Viewer = {
  id: string
  socket: WebSocket
  /** The picture it was given last, and whether it has yet to say that it was drawn. */
  seq: number
  isDrawing: boolean
}

type Options = {
  socketPath: string
  /** The service goes. */
  stopped: AbortSignal
  /** The last viewer has left, or the service is gone. */
  onEnd(): void
  /** Null: another one takes its place, and the viewers come back by themselves. `failure`: what the service did wrong. */
  reasonOfEnd(failure: unknown): SurfaceEnd | null
}

/**
 * The screen of one service with all who look at it. One of them at a time drives it. The service is asked for its next picture when the
 * quickest viewer has drawn the last one; the others skip some.
 */
export class GuestScreen {
  readonly #viewers = new Set<Viewer>()
  readonly #held = new HeldInput()
  readonly #over = new AbortController()
  readonly #service: ServiceLetters
  #picture: (Picture & { seq: number }) | null = null
  #wantNext = () => {}
  #driver: Viewer | null = null
  #rest: NodeJS.Timeout | undefined

  constructor(private readonly options: Options) {
    const signal = AbortSignal.any([this.#over.signal, options.stopped])
    this.#service = new ServiceLetters(options.socketPath, signal)
    this.#follow(signal).then(
      () => this.#end(null),
      (error: unknown) => this.#end(error),
    )
  }

  async #follow(signal: AbortSignal): Promise<void> {
    for (let next; (next = await askPicture(this.options.socketPath, this.#picture === null, signal));) {
      const isWanted = new Promise<void>((resolve) => (this.#wantNext = resolve))
      this.#take(next)
      await isWanted
    }
  }

  add(socket: WebSocket): void {
    const viewer: Viewer = { id: randomUUID(), socket, seq: 0, isDrawing: false }
    this.#viewers.add(viewer)
    socket.on('message', (data: Buffer, isBinary) => !isBinary && this.#hear(viewer, String(data)))
    socket.on('close', () => this.#remove(viewer))
    send(viewer, { type: 'hello', viewerId: viewer.id })
    this.#tellControl(viewer)
    this.#show(viewer)
  }

  #remove(viewer: Viewer): void {
    this.#viewers.delete(viewer)
    if (this.#driver === viewer) this.#giveBack()
    // This viewer may have been the one that all waited for.
    if (viewer.isDrawing) this.#wantNext()
    this.leaveIfAlone()
  }

  leaveIfAlone(): void {
    if (this.#viewers.size > 0 || this.#over.signal.aborted) return
    // Whoever comes after that gets a new one. What was told last still arrives.
    this.options.onEnd()
    setTimeout(() => this.#over.abort(), 1_000).unref()
  }

  #end(failure: unknown): void {
    clearTimeout(this.#rest)
    this.#over.abort()
    this.options.onEnd()
    const reason = this.options.reasonOfEnd(failure)
    for (const viewer of this.#viewers) {
      if (reason) send(viewer, { type: 'ended', reason })
      viewer.socket.close(reason ? 1000 : restarting)
    }
    this.#viewers.clear()
  }

  // ---- pictures

  #take(next: Picture): void {
    const before = this.#picture
    this.#picture = { ...next, seq: (before?.seq ?? 0) + 1 }
    const isResized = before !== null && (before.width !== next.width || before.height !== next.height)
    for (const viewer of this.#viewers) {
      if (isResized) send(viewer, { type: 'resized', width: next.width, height: next.height })
      if ((before?.agentActive ?? false) !== next.agentActive) this.#tellControl(viewer)
      this.#show(viewer)
    }
  }

  #show(viewer: Viewer): void {
    if (!this.#picture || viewer.isDrawing || viewer.seq === this.#picture.seq) return
    const { bytes, ...frame } = this.#picture
    Object.assign(viewer, { seq: frame.seq, isDrawing: true })
    send(viewer, { type: 'frame', ...frame })
    viewer.socket.send(bytes)
  }

  // ---- who drives

  #hear(viewer: Viewer, text: string): void {
    const message = readMessage(text)
    if (!message) return
    if (message.type === 'ack') {
      if (message.seq !== viewer.seq || !viewer.isDrawing) return
      viewer.isDrawing = false
      if (viewer.seq === this.#picture?.seq) this.#wantNext()
      return this.#show(viewer)
    }
    // The others only look on.
    if (this.#driver && this.#driver !== viewer) return
    if (message.type === 'input') this.#drive(viewer, message.events)
    else if (message.type === 'resize') this.#service.send(message)
    else if (this.#driver && message.type === 'release') this.#giveBack()
    else if (this.#driver && message.type === 'clipboard-read') {
      this.#service.copy().then(
        (copied) => send(viewer, { type: 'clipboard', id: message.id, text: copied }),
        () => {},
      )
    }
  }

  #drive(viewer: Viewer, events: GuestInputEvent[]): void {
    clearTimeout(this.#rest)
    this.#rest = setTimeout(() => this.#giveBack(), longestRest).unref()
    if (!this.#driver) this.#changeDriver(viewer)
    for (const event of events) this.#held.note(event)
    this.#service.send({ type: 'input', events })
  }

  #giveBack(): void {
    clearTimeout(this.#rest)
    const events = this.#held.release()
    if (events.length > 0) this.#service.send({ type: 'input', events })
    this.#changeDriver(null)
  }

  #changeDriver(viewer: Viewer | null): void {
    this.#driver = viewer
    this.#service.send({ type: 'control', controller: viewer ? 'user' : 'none' })
    for (const other of this.#viewers) this.#tellControl(other)
  }

  #tellControl(viewer: Viewer): void {
    const controller = this.#driver ? 'user' : this.#picture?.agentActive ? 'agent' : 'none'
    send(viewer, { type: 'control', controller, mine: this.#driver === viewer })
  }
}

function send({ socket }: Viewer, message: GuestSurfaceMessage): void {
  if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(message))
}

function readMessage(text: string) {
  return viewerMessage.safeParse(parseJson(text)).data
}
