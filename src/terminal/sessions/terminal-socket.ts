import { terminalMessageSchema, type TerminalMessage, type TerminalRequest } from '../../contract/terminal'
import type { RuntimeSocket } from '../../runtime/transport'

const firstDelay = 500
const longestDelay = 8_000
/** Between two attempts while nobody looks, or nothing can be reached. */
const restingDelay = 60_000
const longestOpening = 10_000
const pingInterval = 45_000
/** After a sleep a dead connection looks alive for minutes. */
const longestPong = 5_000
const idleTime = 30_000
/** In milliseconds: keys may wait this long until the old connection has carried those that were typed before. */
const longestHandover = 2_000
/** Output is confirmed in pieces of at least this many characters. */
const confirmedAtOnce = 64 * 1024

const isHidden = () => globalThis.document?.visibilityState === 'hidden'
const isResting = () => isHidden() || globalThis.navigator?.onLine === false
const isOpen = (socket: RuntimeSocket | null) => socket?.readyState === 1

type Follower = {
  tell: (message: TerminalMessage) => void
  /** Nobody looks at what it gets, which may come later and in larger pieces. */
  isUnseen?: boolean
}

function isUnseen(followers: Iterable<Follower> = []): boolean {
  return [...followers].every((follower) => follower.isUnseen)
}

/** Carries all terminals that a window shows, and comes back by itself for as long as it shows one. */
export class TerminalSocket {
  readonly #followers = new Map<string, Set<Follower>>()
  readonly #unconfirmed = new Map<string, number>()
  #socket: RuntimeSocket | null = null
  /** Raised with each attempt: what an older one still brings counts no more. */
  #attempt = 0
  #isOpening = false
  #failures = 0
  #isClosed = false
  #retry: ReturnType<typeof setTimeout> | undefined
  #ping: ReturnType<typeof setInterval> | undefined
  #pong: ReturnType<typeof setTimeout> | undefined
  #idle: ReturnType<typeof setTimeout> | undefined
  /** Of the present connection: how many answers to pings are on their way. */
  #awaitedPongs = 0
  /** Called when no pong is awaited any more. */
  #onPongs: (() => void) | null = null
  /** What is typed while one connection takes over from another. */
  #held: TerminalRequest[] | null = null
  /** Only the newest change of the way counts. */
  #changes = 0

  constructor(
    private readonly open: () => Promise<RuntimeSocket>,
    private readonly onConnection: (isConnected: boolean) => void,
  ) {
    globalThis.window?.addEventListener('online', this.#wake)
    globalThis.document?.addEventListener('visibilitychange', this.#wake)
  }

  /** Tells the terminal's state, then whatever it prints. Answers how to stop. */
  follow(id: string, follower: Follower): () => void {
    clearTimeout(this.#idle)
    this.#followers.set(id, new Set(this.#followers.get(id)).add(follower))
    // A follower that comes later gets a state of its own, which the others know already.
    if (!this.#attach(id)) this.connect()
    return () => {
      const others = new Set(this.#followers.get(id))
      if (!others.delete(follower)) return
      if (others.size > 0) {
        this.#followers.set(id, others)
        if (isUnseen(others)) this.#attach(id)
        return
      }
      this.#followers.delete(id)
      this.#unconfirmed.delete(id)
      this.send({ t: 'detach', s: id })
      if (this.#followers.size === 0) this.#idle = setTimeout(() => this.#drop(), idleTime)
    }
  }

  #attach(id: string): boolean {
    return this.send({ t: 'attach', s: id, isUnseen: isUnseen(this.#followers.get(id)) })
  }

  /** Nothing waits for a connection: half a command would run when it comes back. Answers whether the request went out. */
  send(request: TerminalRequest): boolean {
    if (!isOpen(this.#socket)) return false
    if (this.#held) return this.#held.push(request) > 0
    this.#socket!.send(JSON.stringify(request))
    if (request.t === 'ping') this.#awaitedPongs += 1
    // Somebody who types must soon hear that it arrives nowhere.
    if (request.t === 'write') this.#check()
    return true
  }

  close(): void {
    this.#isClosed = true
    this.#followers.clear()
    this.#drop()
    globalThis.window?.removeEventListener('online', this.#wake)
    globalThis.document?.removeEventListener('visibilitychange', this.#wake)
  }

  // ---- the connection

  /** Called ahead of the first terminal, this saves some waiting. */
  connect(): void {
    if (this.#isOpening || isOpen(this.#socket) || this.#isClosed) return
    clearTimeout(this.#retry)
    const attempt = (this.#attempt += 1)
    const isCurrent = () => attempt === this.#attempt
    this.#isOpening = true
    const timer = setTimeout(() => isCurrent() && this.#lose(), longestOpening)
    this.open().then(
      (socket) => {
        if (!isCurrent()) return socket.close()
        this.#socket = socket
        socket.onopen = () => {
          clearTimeout(timer)
          if (isCurrent()) this.#begin()
        }
        this.#listen(socket, isCurrent)
      },
      () => isCurrent() && this.#lose(),
    )
  }

  #listen(socket: RuntimeSocket, isCurrent: () => boolean): void {
    socket.onmessage = ({ data }) => isCurrent() && this.#receive(data)
    socket.onclose = socket.onerror = () => isCurrent() && this.#lose()
  }

  #begin(): void {
    this.#isOpening = false
    this.#failures = 0
    for (const id of this.#followers.keys()) this.#attach(id)
    this.#ping = setInterval(() => this.#check(), pingInterval)
    this.onConnection(true)
  }

  /**
   * The server is reached by another way now. The old connection serves until a new one stands, and what was typed into it
   * arrives before what is typed from then on.
   */
  async changeRoute(): Promise<void> {
    const attempt = this.#attempt
    const change = (this.#changes += 1)
    const isCurrent = () => attempt === this.#attempt && change === this.#changes
    if (!isOpen(this.#socket)) {
      this.#drop()
      if (this.#followers.size > 0) this.connect()
      return
    }
    const next = await this.open()
      .then(awaitOpening)
      .catch(() => null)
    if (next && isCurrent()) await this.#finishTyping()
    if (!isOpen(next) || !isCurrent()) {
      next?.close()
      if (isCurrent()) this.#sendHeld(this.#held)
      return
    }
    const held = this.#held
    this.#drop()
    this.#socket = next
    const own = this.#attempt
    this.#listen(next!, () => own === this.#attempt)
    this.#begin()
    this.#sendHeld(held)
  }

  #sendHeld(held: TerminalRequest[] | null): void {
    this.#held = null
    for (const request of held ?? []) this.send(request)
  }

  async #finishTyping(): Promise<void> {
    if (!this.#held) this.send({ t: 'ping' })
    this.#held ??= []
    let timer: ReturnType<typeof setTimeout> | undefined
    await new Promise<void>((resolve) => {
      this.#onPongs = resolve
      timer = setTimeout(resolve, longestHandover)
    })
    clearTimeout(timer)
  }

  #receive(data: string | ArrayBuffer): void {
    // Whatever comes proves that the connection lives.
    clearTimeout(this.#pong)
    this.#pong = undefined
    const message = readMessage(typeof data === 'string' ? data : new TextDecoder().decode(data))
    if (message?.t === 'pong') {
      this.#awaitedPongs -= 1
      if (this.#awaitedPongs === 0) this.#onPongs?.()
    }
    if (!message || !('s' in message)) return
    for (const { tell } of this.#followers.get(message.s) ?? []) tell(message)
    if (message.t === 'output') this.#confirm(message.s, message.d.length)
  }

  #confirm(id: string, length: number): void {
    const drawn = (this.#unconfirmed.get(id) ?? 0) + length
    this.#unconfirmed.set(id, drawn < confirmedAtOnce ? drawn : 0)
    if (drawn >= confirmedAtOnce) this.send({ t: 'read', s: id, n: drawn })
  }

  #drop(): void {
    this.#attempt += 1
    this.#isOpening = false
    for (const timer of [this.#retry, this.#pong, this.#idle]) clearTimeout(timer)
    this.#pong = undefined
    clearInterval(this.#ping)
    this.#awaitedPongs = 0
    this.#onPongs?.()
    this.#onPongs = this.#held = null
    this.#socket?.close()
    this.#socket = null
  }

  #lose(): void {
    this.#drop()
    if (this.#followers.size === 0) return
    this.onConnection(false)
    const delay = isResting() ? restingDelay : Math.min(longestDelay, firstDelay * 2 ** this.#failures)
    this.#retry = setTimeout(() => this.connect(), delay)
    this.#failures += 1
  }

  #check(): void {
    if (this.#pong === undefined && this.send({ t: 'ping' })) this.#pong = setTimeout(() => this.#lose(), longestPong)
  }

  readonly #wake = (): void => {
    if (isHidden() || this.#followers.size === 0) return
    if (isOpen(this.#socket)) this.#check()
    else this.connect()
  }
}

function awaitOpening(socket: RuntimeSocket): Promise<RuntimeSocket | null> {
  return new Promise((resolve) => {
    const end = (opened: RuntimeSocket | null) => {
      clearTimeout(timer)
      socket.onopen = socket.onclose = socket.onerror = null
      if (!opened) socket.close()
      resolve(opened)
    }
    const timer = setTimeout(() => end(null), longestOpening)
    socket.onopen = () => end(socket)
    socket.onclose = socket.onerror = () => end(null)
  })
}

function readMessage(text: string): TerminalMessage | undefined {
  try {
    return terminalMessageSchema.safeParse(JSON.parse(text)).data
  } catch {
    return undefined
  }
}
