import type { Bytes } from '../../lib/relay/bytes'
import type { FrameLink } from '../../lib/relay/frame-link'
import type { FrameType } from '../../lib/relay/tunnel-frames'
import { markNetworkFailure } from '../opencode/errors'

type StreamHandler = {
  handleFrame(frameType: FrameType, payload: Bytes): void
  /** The channel has ended. */
  fail(error: Error): void
}

/** Bodies wait while so much has not left yet: else the words of somebody who stops the agent would wait behind them. */
const mostWaitingBytes = 256 * 1024
/** While nobody looks the timers that wait are slow, and nothing is in a hurry. */
const mostUnseenBytes = 4 * 1024 * 1024
const waitForRoom = 10

/** What requests and sockets use of an open connection. Each has a stream of its own. */
export class TunnelChannel {
  readonly streams = new Map<number, StreamHandler>()
  #dead = false
  #lastStreamId = 0
  #onIdle: (() => void) | null = null

  constructor(
    private readonly link: FrameLink,
    private readonly bufferedAmount: () => number,
  ) {}

  get dead(): boolean {
    return this.#dead
  }

  openStream(handler: StreamHandler): number {
    const id = (this.#lastStreamId += 1)
    this.streams.set(id, handler)
    // The channel may have ended since the caller got hold of it.
    if (this.#dead) queueMicrotask(() => handler.fail(new Error('relay tunnel reset')))
    return id
  }

  closeStream(id: number): void {
    this.link.dropFragments(id)
    if (this.streams.delete(id) && this.streams.size === 0) this.#onIdle?.()
  }

  send(frame: Bytes): void {
    if (!this.#dead) this.link.send(frame)
  }

  async untilThereIsRoom(): Promise<void> {
    while (!this.#dead && this.bufferedAmount() + this.link.waitingBytes >= (isUnseen() ? mostUnseenBytes : mostWaitingBytes)) {
      await new Promise((resolve) => setTimeout(resolve, waitForRoom))
    }
  }

  /** Calls back now, or once the last stream has ended. */
  whenIdle(callback: () => void): void {
    this.#onIdle = callback
    if (this.streams.size === 0) callback()
  }

  end(reason: Error): void {
    this.#dead = true
    this.#onIdle = null
    for (const stream of [...this.streams.values()]) stream.fail(reason)
    this.streams.clear()
  }
}

function isUnseen(): boolean {
  return globalThis.document?.visibilityState === 'hidden'
}

/** Whoever asked the server takes it for what it is: nobody was reached, and the answer may be lost. */
export function networkFailure(message: string): Error {
  return markNetworkFailure(new TypeError(message))
}
