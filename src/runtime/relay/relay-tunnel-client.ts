import { onRouteTrouble } from '../route-trouble'
import type { RelayTunnel, RelayTunnelStatus, RuntimeSocket } from '../transport'
import { delayAfter, onReturn } from './reconnect-pause'
import { type ConnectionFailure, type RelayClientOptions, RelayConnection } from './relay-connection'
import { networkFailure, type TunnelChannel } from './tunnel-channel'
import { fetchThroughTunnel } from './tunnel-fetch'
import { TunnelSocket } from './tunnel-socket'

/** In milliseconds: for this long nobody asks the relay again by merely needing the server. */
const longestRefusal = 30_000
/** A living connection mostly answers sooner. */
const timeToAnswer = 700
/** The relay has few places: one that nobody takes any more is left after this time, whatever is still under way. */
const longestRetirement = 60_000

/** Somebody who needs the channel, which is not there yet. */
type Waiter = { resolve(channel: TunnelChannel): void; reject(error: unknown): void }

/** Holds the way through the relay to one server, and opens it again whenever it breaks. It can read nothing without that server's key. */
export class RelayTunnelClient implements RelayTunnel {
  #status: RelayTunnelStatus = { state: 'idle' }
  readonly #listeners = new Set<(status: RelayTunnelStatus) => void>()
  readonly #waiting = new Set<Waiter>()
  readonly #stopListening: () => void
  #connection: RelayConnection | null = null
  /** Takes the place of one that may be dead, unless that answers first. */
  #spare: RelayConnection | null = null
  #isDoubted = false
  #doubt: ReturnType<typeof setTimeout> | undefined
  #channel: TunnelChannel | null = null
  #failures = 0
  #refusal: Error | null = null
  #refusedAt = 0
  #pause: ReturnType<typeof setTimeout> | undefined
  #isClosed = false
  /** Nobody is to come any more. */
  #isRetired = false
  #retirement: ReturnType<typeof setTimeout> | undefined

  constructor(readonly options: RelayClientOptions) {
    const stops = [
      onReturn(() => {
        if (this.#connection) this.#doubtConnection(this.#connection)
        else this.#connect()
      }),
      onRouteTrouble(() => {
        if (this.#connection && !this.#isDoubted) this.#doubtConnection(this.#connection)
      }),
    ]
    this.#stopListening = () => stops.forEach((stop) => stop())
    this.#connect()
  }

  fetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
    return fetchThroughTunnel(this.#awaitChannel, input, init)
  }

  openWebSocket(path: string, protocols: string[] = []): RuntimeSocket {
    return new TunnelSocket(this.#awaitChannel, path, protocols)
  }

  getStatus(): RelayTunnelStatus {
    return this.#status
  }

  subscribeStatus(listener: (status: RelayTunnelStatus) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  retry(): void {
    if (this.#refusal) this.#connect()
  }

  get isClosed(): boolean {
    return this.#isClosed
  }

  close(): void {
    if (this.#isClosed) return
    this.#isClosed = true
    clearTimeout(this.#pause)
    clearTimeout(this.#doubt)
    clearTimeout(this.#retirement)
    this.#stopListening()
    const reason = new Error('relay tunnel closed')
    this.#channel = null
    this.#connection?.end(reason)
    this.#spare?.end(reason)
    this.#rejectWaiting(networkFailure(reason.message))
    this.#setStatus({ state: 'idle' })
  }

  closeWhenIdle(): void {
    if (this.#isClosed) return
    this.#isRetired = true
    clearTimeout(this.#retirement)
    this.#retirement = setTimeout(() => this.close(), longestRetirement)
    this.#closeSoon()
  }

  #closeSoon(): void {
    const close = () => this.#waiting.size === 0 && this.close()
    // Whoever asks in this moment, or has just been served, gets a stream first.
    setTimeout(() => {
      if (this.#channel) this.#channel.whenIdle(close)
      else close()
    })
  }

  // ---- the connection

  #connect(): void {
    if (this.#isClosed) return
    clearTimeout(this.#pause)
    this.#refusal = null
    const { lastError } = this.#status
    this.#setStatus({ state: this.#failures > 0 ? 'reconnecting' : 'connecting', ...(lastError && { lastError }) })
    this.#connection = this.#open()
  }

  #open(): RelayConnection {
    const connection: RelayConnection = new RelayConnection(this.options, {
      onEstablished: (channel) => {
        if (connection === this.#spare) this.#takeSpare(connection)
        this.#noteEstablished(channel)
      },
      onPong: () => connection === this.#connection && this.#endDoubt(),
      onFailed: (failure) => {
        if (connection === this.#spare) this.#endDoubt()
        else this.#noteFailed(failure)
      },
    })
    return connection
  }

  /**
   * After a sleep it may be dead without anybody having told. On a slow line it just takes its time, and what it carries must not
   * break. Whoever wants to send waits until one of the two answers.
   */
  #doubtConnection(connection: RelayConnection): void {
    connection.probe()
    if (!this.#channel || this.#spare) return
    this.#isDoubted = true
    clearTimeout(this.#doubt)
    this.#doubt = setTimeout(() => {
      if (this.#isDoubted && !this.#isClosed) this.#spare ??= this.#open()
    }, timeToAnswer)
  }

  #endDoubt(): void {
    this.#isDoubted = false
    this.#spare?.end(new Error('relay tunnel not needed'))
    this.#spare = null
    this.#serveWaiting()
  }

  #takeSpare(spare: RelayConnection): void {
    this.#spare = null
    const former = this.#connection
    this.#connection = spare
    former?.end(new Error('relay tunnel reset: silent'))
  }

  #noteEstablished(channel: TunnelChannel): void {
    this.#channel = channel
    this.#isDoubted = false
    this.#failures = 0
    this.#setStatus({ state: 'connected' })
    this.#serveWaiting()
  }

  #serveWaiting(): void {
    const channel = this.#channel
    if (!channel) return
    const waiting = [...this.#waiting]
    this.#waiting.clear()
    for (const { resolve } of waiting) resolve(channel)
    if (this.#isRetired) this.#closeSoon()
  }

  #noteFailed({ error, isError, closeCode }: ConnectionFailure): void {
    this.#connection = this.#spare
    this.#spare = this.#channel = null
    this.#isDoubted = false
    // The next one is on its way already.
    if (this.#connection) return this.#setStatus({ state: 'reconnecting', lastError: error.message })
    this.#failures += 1
    const failure = networkFailure(error.message)
    if (closeCode !== undefined) {
      this.#refusal = failure
      this.#refusedAt = Date.now()
    }
    this.#rejectWaiting(failure)
    if (this.#isRetired) return this.close()
    const lastError = error.message
    if (closeCode !== undefined) return this.#setStatus({ state: 'error', lastError, terminal: true, closeCode })
    this.#setStatus({ state: isError ? 'error' : 'reconnecting', lastError })
    const { reconnectBaseDelayMs = 1000, reconnectMaxDelayMs = 30_000, hiddenOrOfflineMaxDelayMs = 60_000 } = this.options
    const delays = { first: reconnectBaseDelayMs, longest: reconnectMaxDelayMs, longestUnseen: hiddenOrOfflineMaxDelayMs }
    this.#pause = setTimeout(() => this.#connect(), delayAfter(this.#failures, delays))
  }

  /** For whoever wants to send: not longer than the attempt under way. */
  readonly #awaitChannel = (signal: AbortSignal | null): Promise<TunnelChannel> => {
    if (this.#isClosed) return Promise.reject(networkFailure('relay tunnel closed'))
    if (this.#refusal && Date.now() - this.#refusedAt < longestRefusal) return Promise.reject(this.#refusal)
    // Somebody may have made room meanwhile.
    if (this.#refusal) this.#connect()
    if (this.#channel && !this.#isDoubted) return Promise.resolve(this.#channel)
    return new Promise((resolve, reject) => {
      const end = () => {
        this.#waiting.delete(waiter)
        signal?.removeEventListener('abort', abort)
      }
      const waiter: Waiter = {
        resolve: (channel) => {
          end()
          resolve(channel)
        },
        reject: (error) => {
          end()
          reject(error)
        },
      }
      const abort = () => waiter.reject(signal?.reason)
      signal?.addEventListener('abort', abort)
      this.#waiting.add(waiter)
    })
  }

  #rejectWaiting(error: Error): void {
    for (const { reject } of [...this.#waiting]) reject(error)
  }

  #setStatus(status: RelayTunnelStatus): void {
    const { state, lastError, terminal, closeCode } = this.#status
    const isSame =
      state === status.state && lastError === status.lastError && terminal === status.terminal && closeCode === status.closeCode
    if (isSame) return
    this.#status = status
    for (const listener of [...this.#listeners]) {
      try {
        listener(status)
      } catch (error) {
        console.error('A listener of the relay tunnel failed:', error)
      }
    }
  }
}

/** Connects at once. */
export function createRelayTunnelClient(options: RelayClientOptions): RelayTunnelClient {
  return new RelayTunnelClient(options)
}
