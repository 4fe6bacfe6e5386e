import { messageStreamPath, type StreamFrame, type StreamPayload } from '../../contract/opencode'
import { bumpSyncCounter } from '../../lib/sync-counters'
import { lacksSockets, onRuntimeRouteChanged } from '../../runtime/endpoint'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import { canDriveBrowser, isVSCodeWebView } from '../../runtime/platform'
import { reportRouteTrouble } from '../../runtime/route-trouble'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { openRuntimeSocket } from '../../runtime/socket'
import type { RuntimeSocket } from '../../runtime/transport'
import { clearRuntimeUrlToken, ensureRealtimeAuthToken } from '../../runtime/url-token'
import { getRuntimeUrls } from '../../runtime/urls'
import { renewWaitingRequests } from '../../runtime/waiting-requests'
import { isTyping } from '../../ui/typing'
import { EventQueue } from './event-queue'
import type { Successor } from './living-socket'
import { awaitStreamConnectGate } from './stream-gate'
import { readStreamPayload, type SpaceEvent } from './stream-payload'

export type StreamTransport = 'auto' | 'ws' | 'sse'
type Transport = 'ws' | 'sse'

export type PipelineOptions = {
  transport?: StreamTransport
  /** The folder that an event belongs to, when the stream does not know it as well. */
  routeDirectory(directory: string, event: OpenCodeEvent): string
  /** Whether a view shows the session's messages; else its texts may grow in long steps. Without it all are shown. */
  isShown?(directory: string, sessionID: string): boolean
  /** The events of a folder since the last delivery, in order. */
  onEvents(directory: string, events: readonly OpenCodeEvent[]): void
  /** `eventsMissed`: between this connection and the one before lies a gap that the server could not fill. */
  onConnect(connection: { eventsMissed: boolean }): void
  /** Once an outage. */
  onDisconnect(reason: string): void
  onSpaceEvent(event: SpaceEvent): void
  /** One of the server's own notices, as it came. */
  onNotice(notice: unknown): void
  heartbeatTimeoutMs?: number
  /** Before the first new attempt; it grows with every failure in a row. */
  reconnectDelayMs?: number
  wsReadyTimeoutMs?: number
}

export type EventPipeline = {
  /** Delivers what still waits and ends. */
  cleanup(): void
  reconnect(reason?: string): void
  /** Delivers what waits now and not only at its time. */
  flush(): void
}

const flushInterval = 16
const slowFlushInterval = 50
/** Pieces of text wait longer, unless another event takes them along: no view draws them more often. */
const textIntervals = { shown: 56, whileTyping: 200, unseen: 500 }
const backpressureHold = 2_000
const fallbackWindow = 60_000
/** A web socket that closes this soon after it began does not work here. */
const soundSocketTime = 2_000
const shortDelay = 250
const firstDelay = 1_000
/** Whoever looks at the window waits for it. */
const visibleDelayCap = 4_000
/** While nobody looks, while the browser is offline, and after a refusal. */
const longDelay = 60_000
const readyTimeout = 'ws_ready_timeout'
/** A window that begins has other things to load. */
const timeToStart = 5_000

/** `interval`: so long after `flushedAt` the timer ends. */
type Waiting = { queue: EventQueue; timer?: ReturnType<typeof setTimeout>; interval: number; flushedAt: number }

class StreamFailure extends Error {
  constructor(
    message: string,
    readonly reason: string,
    /** The web socket does not work here: go on with server-sent events. */
    readonly needsFallback = false,
  ) {
    super(message)
  }
}

/** Keeps one connection to the server's event stream alive and hands the events on in batches, folder by folder. */
export function createEventPipeline(options: PipelineOptions): EventPipeline {
  return new Pipeline(options)
}

class Pipeline implements EventPipeline {
  readonly #options: PipelineOptions
  readonly #queues = new Map<string, Waiting>()
  readonly #stopped = new AbortController()
  readonly #removeListeners: () => void
  #attempt = new AbortController()
  #transport: Transport = 'ws'
  #lastEventId: string | null = null
  #fallbackUntil = 0
  #slowUntil = 0
  #failures = 0
  #hasConnected = false
  /** Until an event is new, what comes after a connection may be a repetition. */
  #isReplaying = false
  /** An outage was reported and is not over. */
  #isDisconnected = false
  #hasLoggedFailure = false
  #lastActivity = Date.now()
  #heartbeat: ReturnType<typeof setTimeout> | undefined
  #pendingReason: string | null = null
  /** Opened in place of a socket that was silent. */
  #successor: Successor | null = null

  constructor(options: PipelineOptions) {
    this.#options = options
    this.#removeListeners = this.#listen()
    void this.#run()
  }

  reconnect(reason = 'manual'): void {
    this.#abortAttempt(reason)
  }

  cleanup(): void {
    this.#removeListeners()
    this.#stopped.abort()
    this.#attempt.abort()
    clearTimeout(this.#heartbeat)
    this.flush()
  }

  flush(): void {
    for (const directory of this.#queues.keys()) this.#flush(directory)
  }

  #abortAttempt(reason?: string): void {
    if (reason) this.#pendingReason = `${this.#transport}_${reason}`
    this.#attempt.abort()
  }

  // ---- delivery

  #receive(payload: StreamPayload, frameDirectory?: string): void {
    if (typeof payload?.type !== 'string') return
    const read = readStreamPayload(payload, frameDirectory)
    if (read.kind === 'notice') return this.#options.onNotice(payload)
    if (read.kind === 'space') return this.#options.onSpaceEvent(read.event)
    for (const event of read.events) this.#enqueue(this.#options.routeDirectory(read.directory, event) || read.directory, event)
  }

  #enqueue(directory: string, event: OpenCodeEvent): void {
    bumpSyncCounter('pipelineRawEvents')
    let waiting = this.#queues.get(directory)
    if (!waiting) this.#queues.set(directory, (waiting = { queue: new EventQueue(), interval: 0, flushedAt: 0 }))
    waiting.queue.add(event)
    const interval = this.#intervalFor(directory, event)
    if (waiting.timer !== undefined && waiting.interval <= interval) return
    clearTimeout(waiting.timer)
    waiting.interval = interval
    waiting.timer = setTimeout(() => this.#flush(directory), Math.max(0, interval - (Date.now() - waiting.flushedAt)))
  }

  #intervalFor(directory: string, event: OpenCodeEvent): number {
    if (event.type !== 'message.part.delta') return Date.now() < this.#slowUntil ? slowFlushInterval : flushInterval
    if (this.#options.isShown?.(directory, event.properties.sessionID) === false) return textIntervals.unseen
    return isTyping() ? textIntervals.whileTyping : textIntervals.shown
  }

  #flush(directory: string): void {
    const waiting = this.#queues.get(directory)
    if (!waiting) return
    clearTimeout(waiting.timer)
    waiting.timer = undefined
    waiting.interval = 0
    if (waiting.queue.isEmpty) return
    waiting.flushedAt = Date.now()
    const events = waiting.queue.take()
    bumpSyncCounter('pipelineDeliveredEvents', events.length)
    this.#options.onEvents(directory, events)
    if (waiting.queue.isEmpty) return
    if (this.#stopped.signal.aborted) this.#flush(directory)
    else waiting.timer = setTimeout(() => this.#flush(directory), 0)
  }

  // ---- the connection

  async #run(): Promise<void> {
    const { signal } = this.#stopped
    while (!signal.aborted) {
      await awaitStreamConnectGate(signal)
      if (signal.aborted) return
      this.#attempt = new AbortController()
      this.#lastActivity = Date.now()
      this.#pendingReason = null
      this.#transport = this.#chooseTransport()
      const delay = await this.#connect()
      clearTimeout(this.#heartbeat)
      if (signal.aborted) return
      const reason: string | null = this.#pendingReason
      if (reason) this.#reportOutage(reason)
      else if (delay > 0 && !this.#successor) await this.#wait(delay)
    }
  }

  #chooseTransport(): Transport {
    const { transport = 'auto' } = this.#options
    if (typeof WebSocket === 'undefined' || isVSCodeWebView() || lacksSockets()) return 'sse'
    if (transport !== 'auto') return transport
    return Date.now() < this.#fallbackUntil ? 'sse' : 'ws'
  }

  /** Holds the connection until it ends. Answers how long to wait before the next one. */
  async #connect(): Promise<number> {
    const pause = this.#options.reconnectDelayMs ?? shortDelay
    try {
      if (this.#transport === 'ws') await this.#readSocket()
      else await this.#readServerSentEvents()
      return pause
    } catch (error) {
      const { signal } = this.#attempt
      if (signal.aborted) return pause
      if (error instanceof StreamFailure && error.reason === readyTimeout && this.#hasConnected) {
        const delay = this.#noteFailure(error)
        // In a tunnel nobody answers at all.
        if (
          !(await import('./living-socket').then(
            ({ isServerThere }) => isServerThere(signal),
            () => false,
          ))
        )
          return delay
      }
      if (error instanceof StreamFailure && error.needsFallback) {
        this.#fallbackUntil = Date.now() + fallbackWindow
        return 0
      }
      // Nothing answers at all, so that the web socket was not to blame.
      if (statusOf(error) === null) this.#fallbackUntil = 0
      return this.#noteFailure(error)
    }
  }

  #noteFailure(error: unknown): number {
    this.#failures += 1
    reportRouteTrouble()
    // A page that is left breaks off its stream. It is gone before this is said.
    if (!this.#hasLoggedFailure) setTimeout(() => console.warn('[event-pipeline] stream failed', error), 500)
    this.#hasLoggedFailure = true
    const text = error instanceof Error && error.message ? error.message.slice(0, 80) : 'unknown'
    this.#reportOutage(error instanceof StreamFailure ? error.reason : `${this.#transport}_error:${text}`)
    const status = statusOf(error)
    const isRefused = status !== null && status >= 400 && status < 500 && status !== 408 && status !== 429
    return isRefused ? longDelay : this.#delayAfterFailures()
  }

  #delayAfterFailures(): number {
    if (globalThis.navigator?.onLine === false) return longDelay
    const cap = globalThis.document?.visibilityState === 'hidden' ? longDelay : visibleDelayCap
    const first = this.#options.reconnectDelayMs ?? firstDelay
    return Math.min(first * 2 ** Math.min(this.#failures - 1, 10), cap)
  }

  #reportOutage(reason: string): void {
    if (this.#isDisconnected) return
    this.#isDisconnected = true
    this.#options.onDisconnect(reason)
  }

  /** `isResumed`: this connection goes on where the last one ended. */
  #noteConnected({ isResumed, replayReset }: { isResumed: boolean; replayReset: boolean }): void {
    const eventsMissed = replayReset || (this.#hasConnected && !isResumed)
    const isNoticed = !isResumed || this.#isDisconnected
    this.#hasConnected = true
    this.#isDisconnected = false
    this.#hasLoggedFailure = false
    this.#failures = 0
    // After another one without a gap there is nothing to be read again, and nothing new is known of OpenCode.
    if (isNoticed) this.#options.onConnect({ eventsMissed })
    else renewWaitingRequests()
  }

  /** Gives the connection up when it has been silent for too long. */
  #watchHeartbeat(): void {
    clearTimeout(this.#heartbeat)
    const remaining = this.#lastActivity + this.#heartbeatTimeout - Date.now()
    if (remaining <= 0) {
      reportRouteTrouble()
      this.#abortAttempt('heartbeat_timeout')
    } else this.#heartbeat = setTimeout(() => this.#watchHeartbeat(), remaining)
  }

  get #heartbeatTimeout(): number {
    return this.#options.heartbeatTimeoutMs ?? 30_000
  }

  /** Ends early when there is a new reason for hope. */
  #wait(delay: number): Promise<void> {
    return new Promise((resolve) => {
      const over = new AbortController()
      const end = () => {
        clearTimeout(timer)
        unsubscribe()
        stopWatchingRoute()
        over.abort()
        resolve()
      }
      const timer = setTimeout(end, delay)
      const stopWatchingRoute = onRuntimeRouteChanged(end)
      const unsubscribe = SessionAuthState.subscribe((auth, previous) => {
        if (auth.state === 'ok' && previous.state !== 'ok') end()
      })
      const listening = { signal: over.signal }
      this.#stopped.signal.addEventListener('abort', end, listening)
      globalThis.window?.addEventListener('online', end, listening)
      globalThis.document?.addEventListener(
        'visibilitychange',
        () => {
          if (document.visibilityState === 'visible') end()
        },
        listening,
      )
    })
  }

  #listen(): () => void {
    if (typeof window === 'undefined') return () => {}
    const removed = new AbortController()
    const listening = { signal: removed.signal }
    document.addEventListener(
      'visibilitychange',
      () => {
        const isSilent = Date.now() - this.#lastActivity > this.#heartbeatTimeout
        if (document.visibilityState === 'visible' && isSilent) this.#abortAttempt()
      },
      listening,
    )
    window.addEventListener(
      'pageshow',
      ({ persisted }) => {
        if (persisted) this.#abortAttempt()
      },
      listening,
    )
    window.addEventListener('morvalen:system-resume', () => this.#abortAttempt('system_resume'), listening)
    window.addEventListener(
      'online',
      () => {
        if (this.#isDisconnected) this.#abortAttempt()
      },
      listening,
    )
    // Told at once: a message that is sent now waits.
    window.addEventListener('offline', () => this.#abortAttempt('offline'), listening)
    // The next connection goes on where this one ends.
    removed.signal.addEventListener(
      'abort',
      onRuntimeRouteChanged(() => this.#abortAttempt()),
    )
    return () => removed.abort()
  }

  // ---- web socket

  async #readSocket(): Promise<void> {
    const isAuto = (this.#options.transport ?? 'auto') === 'auto'
    const { signal } = this.#attempt
    const successor = this.#successor
    this.#successor = null
    const aborted = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()))
    if (!successor)
      await Promise.race([ensureRealtimeAuthToken(), aborted]).catch((error: unknown) => {
        const message = error instanceof Error ? error.message : 'Message stream WebSocket auth token unavailable'
        throw new StreamFailure(message, 'ws_auth_token_unavailable', isAuto)
      })
    if (signal.aborted) return
    const socket = successor?.socket ?? this.#openSocket()
    const over = new AbortController()

    await new Promise<void>((resolve, reject) => {
      let readyAt: number | null = null
      const end = (failure?: StreamFailure) => {
        over.abort()
        clearTimeout(readyTimer)
        signal.removeEventListener('abort', abort)
        socket.onmessage = socket.onclose = socket.onerror = socket.onopen = null
        socket.close()
        if (failure) reject(failure)
        else resolve()
      }
      const abort = () => end()
      const fail = (message: string, reason: string) => {
        const isUnsound = readyAt === null || (Date.now() - readyAt < soundSocketTime && reason.startsWith('ws_closed'))
        end(new StreamFailure(message, reason, isAuto && isUnsound))
      }
      const readyTimer = setTimeout(
        () => {
          fail('Message stream WebSocket ready timeout', readyTimeout)
        },
        this.#options.wsReadyTimeoutMs ?? (this.#hasConnected && this.#failures === 0 ? 6_000 : 10_000),
      )
      signal.addEventListener('abort', abort)

      this.#watchHeartbeat()
      socket.onmessage = ({ data }) => {
        this.#lastActivity = Date.now()
        const frame = parseFrame(data)
        if (frame?.type === 'event') this.#takeEvent(frame)
        else if (frame?.type === 'events') for (const bundled of frame.frames) this.#takeEvent(bundled)
        else if (frame?.type === 'ready') {
          readyAt = Date.now()
          clearTimeout(readyTimer)
          const replayReset = frame.replayReset === true
          const isResumed = this.#lastEventId !== null && !replayReset
          if (replayReset) this.#lastEventId = null
          this.#isReplaying = isResumed
          const watching = setTimeout(() => this.#watchSocket(socket, over.signal), this.#hasConnected ? 0 : timeToStart)
          over.signal.addEventListener('abort', () => clearTimeout(watching))
          this.#noteConnected({ isResumed, replayReset })
        } else if (frame?.type === 'backpressure') this.#slowUntil = Date.now() + backpressureHold
        else if (frame?.type === 'error') {
          fail(frame.message ?? 'Message stream WebSocket error', `ws_error_frame:${frame.message ?? 'unknown'}`)
        }
      }
      socket.onclose = ({ code }) => {
        if (readyAt === null) clearRuntimeUrlToken()
        const reason = readyAt === null ? 'ws_closed_before_ready' : `ws_closed:code=${code || '?'}`
        fail('Global message stream WebSocket closed', reason)
      }
      for (const message of successor?.messages ?? []) socket.onmessage?.(message)
    })
  }

  #openSocket(): RuntimeSocket {
    const query = { lastEventId: this.#lastEventId ?? undefined, bundles: 'true', browser: canDriveBrowser() ? 1 : undefined }
    return openRuntimeSocket(getRuntimeUrls().websocket(messageStreamPath, query))
  }

  #watchSocket(socket: RuntimeSocket, signal: AbortSignal): void {
    import('./living-socket').then(
      ({ watchSocket }) =>
        signal.aborted ||
        watchSocket(socket, {
          signal,
          canResume: () => this.#lastEventId !== null,
          open: () => this.#openSocket(),
          onSuccessor: (successor) => {
            this.#successor = successor
            this.#abortAttempt()
          },
          onDead: () => this.#abortAttempt('heartbeat_timeout'),
        }),
      () => {},
    )
  }

  #takeEvent({ eventId, payload, directory }: Extract<StreamFrame, { type: 'event' }>): void {
    if (eventId) {
      if (this.#isReplaying && this.#lastEventId !== null && isRepeated(eventId, this.#lastEventId)) return
      this.#isReplaying = false
      this.#lastEventId = eventId
    }
    this.#receive(payload as StreamPayload, directory)
  }

  // ---- server-sent events

  async #readServerSentEvents(): Promise<void> {
    const { signal } = this.#attempt
    this.#watchHeartbeat()
    let isConnected = false
    // Hardly anybody needs this file.
    const { readServerSentEvents } = await import('./server-sent-events')
    await readServerSentEvents(
      signal,
      (payload) => {
        this.#lastActivity = Date.now()
        if (!isConnected) {
          isConnected = true
          // This way of reading has no replay.
          this.#lastEventId = null
          this.#noteConnected({ isResumed: false, replayReset: false })
        }
        this.#receive(payload)
      },
      (this.#options.transport ?? 'auto') === 'auto' && (() => this.#abortAttempt()),
    )
  }
}

function parseFrame(data: string | ArrayBuffer): StreamFrame | null {
  try {
    return JSON.parse(data as string) as StreamFrame
  } catch {
    console.warn('[event-pipeline] Failed to parse WS frame')
    return null
  }
}

/** Ids are the server's run and a number that grows with every event. */
function isRepeated(eventId: string, lastEventId: string): boolean {
  const [run, number] = eventId.split('-')
  const [lastRun, lastNumber] = lastEventId.split('-')
  return run === lastRun && Number(number) <= Number(lastNumber)
}

/** The status with which the server refused, wherever the client left it. */
function statusOf(error: unknown): number | null {
  for (let one = error, depth = 0; one && depth < 4; depth++) {
    const { status, response, cause } = one as { status?: unknown; response?: { status?: unknown }; cause?: unknown }
    const found = [status, response?.status].find((value) => typeof value === 'number')
    if (typeof found === 'number') return found
    one = cause
  }
  return null
}
