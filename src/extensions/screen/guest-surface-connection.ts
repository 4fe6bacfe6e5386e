/*
 * Keeps a socket open to the screen of a guest and turns what arrives into calls of the handlers.
 * `start` leads to `#connect`, whose socket feeds `#hear`; when it closes or can't be opened,
 * `#scheduleReconnect` waits and goes back to `#connect`, until an `ended` message or `dispose`. A
 * picture comes in two messages, a JSON header and then its bytes, which meet through
 * `#pendingFrame`. The generation number stops attempts that were overtaken while they awaited
 * authentication, and the comparison with the current socket silences events of older ones.
 */
import {
  type GuestInputEvent,
  type GuestSurfaceControl,
  type GuestSurfaceMessage,
  type SurfaceEnd,
  surfaceMessage,
  surfaceSocketPath,
  type ViewerMessage,
} from '../../contract/guest-surface'
import { parseJson } from '../../lib/parse-json'
import { openRuntimeSocket } from '../../runtime/socket'
import type { RuntimeSocket } from '../../runtime/transport'
import { clearRuntimeUrlToken, ensureRealtimeAuthToken } from '../../runtime/url-token'
import { getRuntimeUrls } from '../../runtime/urls'

export type GuestSurfaceConnectionState =
  | { status: 'connecting' | 'open' }
  | { status: 'reconnecting'; attempt: number }
  | { status: 'ended'; reason: SurfaceEnd }

type Header = Extract<GuestSurfaceMessage, { type: 'frame' }>
export type GuestSurfaceFrame = Omit<Header, 'type'> & { bytes: ArrayBuffer }

type Handlers = {
  onConnection(state: GuestSurfaceConnectionState): void
  onFrame(frame: GuestSurfaceFrame): void
  onControl(control: GuestSurfaceControl): void
  /** The server listens by now. */
  onViewer?(viewerId: string): void
  onClipboard?(id: string, text: string): void
}

type Dependencies = {
  refreshAuth(): Promise<void>
  clearUrlAuthToken(): void
  openSocket(guestId: string): RuntimeSocket
  /** Nobody could see the picture, or it could not come. */
  isPaused(): boolean
  /** Answers how to listen no more. */
  onWake(listener: () => void): () => void
}

const usual: Dependencies = {
  refreshAuth: () => ensureRealtimeAuthToken(),
  clearUrlAuthToken: clearRuntimeUrlToken,
  openSocket: (guestId) => openRuntimeSocket(getRuntimeUrls().websocket(surfaceSocketPath(encodeURIComponent(guestId)))),
  isPaused: () => document.hidden || !navigator.onLine,
  onWake(listener) {
    window.addEventListener('online', listener)
    // This event comes on hiding as well as on showing, so the listener has to ask `isPaused`
    // itself.
    document.addEventListener('visibilitychange', listener)
    return () => {
      window.removeEventListener('online', listener)
      document.removeEventListener('visibilitychange', listener)
    }
  },
}

/** In milliseconds. */
const pauses = { first: 500, longest: 8_000, whilePaused: 60_000 }

/** The way to the screen of an extension, which is opened again by itself until the screen is over. */
export class GuestSurfaceConnection {
  #socket: RuntimeSocket | null = null
  #pendingFrame: Header | null = null
  /**
   * Reconnects scheduled since the last `hello` or `retry`. It sets the length of the pause and is
   * reported as `attempt`.
   */
  #failures = 0
  /**
   * Raised by each new attempt and by `dispose`. An attempt that finds another number here after
   * its await must give up.
   */
  #generation = 0
  #isDisposed = false
  #hasEnded = false
  /**
   * Set exactly while a reconnect is waiting. It ends the timer and the wake listener together,
   * and its presence keeps a second reconnect from being scheduled.
   */
  #cancelReconnect: (() => void) | null = null

  constructor(
    private readonly guestId: string,
    private readonly handlers: Handlers,
    private readonly dependencies = usual,
  ) {}

  start(): void {
    this.handlers.onConnection({ status: 'connecting' })
    void this.#connect()
  }

  /**
   * Lifts the end, at which `#connect` would otherwise return at once, and lets the pauses begin
   * again at 500 ms.
   */
  retry(): void {
    if (this.#isDisposed) return
    this.#hasEnded = false
    this.#failures = 0
    this.#cancel()
    this.start()
  }

  dispose(): void {
    this.#isDisposed = true
    this.#generation += 1
    this.#cancel()
    const socket = this.#socket
    // Emptied before the close, so that `onclose` finds its socket no longer current and schedules
    // nothing.
    this.#socket = null
    socket?.close()
  }

  /** Answers whether it was sent. Nothing waits for a later connection. */
  send(message: ViewerMessage): boolean {
    // 1 is the open state of a WebSocket. In any other state, or without a socket, the message is
    // dropped.
    if (this.#socket?.readyState !== 1) return false
    try {
      this.#socket.send(JSON.stringify(message))
      return true
    } catch {
      return false
    }
  }

  sendInput(events: GuestInputEvent[]): boolean {
    return events.length > 0 && this.send({ type: 'input', events })
  }

  async #connect(): Promise<void> {
    if (this.#isDisposed || this.#hasEnded) return
    const generation = ++this.#generation
    let socket: RuntimeSocket
    try {
      await this.dependencies.refreshAuth()
      if (generation !== this.#generation) return
      socket = this.dependencies.openSocket(this.guestId)
    } catch {
      if (generation === this.#generation) this.#scheduleReconnect()
      return
    }
    const isCurrent = () => this.#socket === socket
    let hasOpened = false
    socket.binaryType = 'arraybuffer'
    this.#socket = socket
    this.#pendingFrame = null
    socket.onopen = () => {
      if (!isCurrent()) return
      hasOpened = true
      this.handlers.onConnection({ status: 'open' })
    }
    socket.onmessage = ({ data }) => isCurrent() && this.#hear(data)
    socket.onclose = () => {
      if (!isCurrent()) return
      this.#socket = null
      // After an `ended` message the close is expected, and the reported state keeps the reason of
      // the end.
      if (this.#hasEnded) return
      // Perhaps it was refused.
      if (!hasOpened) this.dependencies.clearUrlAuthToken()
      this.#scheduleReconnect()
    }
  }

  #hear(data: string | ArrayBuffer): void {
    if (typeof data !== 'string') {
      const header = this.#pendingFrame
      this.#pendingFrame = null
      if (header) this.handlers.onFrame({ ...header, bytes: data })
      return
    }
    const message = readMessage(data)
    if (message?.type === 'frame') this.#pendingFrame = message
    else if (message?.type === 'hello') {
      // Only now: a server that closes each socket at once would be asked twice a second.
      this.#failures = 0
      this.handlers.onViewer?.(message.viewerId)
    } else if (message?.type === 'control') this.handlers.onControl({ controller: message.controller, mine: message.mine })
    else if (message?.type === 'clipboard') this.handlers.onClipboard?.(message.id, message.text)
    else if (message?.type === 'ended') {
      this.#hasEnded = true
      this.#cancel()
      this.handlers.onConnection({ status: 'ended', reason: message.reason })
    }
  }

  #scheduleReconnect(): void {
    if (this.#cancelReconnect || this.#isDisposed || this.#hasEnded) return
    const { isPaused, onWake } = this.dependencies
    this.#failures += 1
    // Runs for the timer and for the wake events alike. While paused it returns without
    // cancelling, so the listener stays even when the timer is used up.
    const wake = () => {
      if (isPaused()) return
      this.#cancel()
      void this.#connect()
    }
    // The third failure in a row waits 500 × 2² = 2000 ms, the fifth 8000, and later ones no
    // longer than that. The exponent stops at 10, so the product stays small however long the
    // failures go on.
    const pause = isPaused() ? pauses.whilePaused : Math.min(pauses.longest, pauses.first * 2 ** Math.min(this.#failures - 1, 10))
    const timer = setTimeout(wake, pause)
    const stopWaking = onWake(wake)
    this.#cancelReconnect = () => {
      clearTimeout(timer)
      stopWaking()
    }
    this.handlers.onConnection({ status: 'reconnecting', attempt: this.#failures })
  }

  #cancel(): void {
    this.#cancelReconnect?.()
    this.#cancelReconnect = null
  }
}

/**
 * JSON that doesn't fit the schema gives undefined, since `safeParse` doesn't throw, and `#hear`
 * then does nothing.
 */
function readMessage(text: string): GuestSurfaceMessage | undefined {
  return surfaceMessage.safeParse(parseJson(text)).data
}
