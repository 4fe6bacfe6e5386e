import type { StreamFrame } from '../../../src/contract/opencode'
import type { OpenCodeEvent } from '../link/open-code-link'

/** As long as the steps in which a window draws a text that grows. */
const bundleInterval = 60

/** An event that adds `delta` to a text. Pieces of the same text have the same `textKey`. */
export type PieceOfText = { event: OpenCodeEvent; textKey: string; delta: string }

export function asPieceOfText(event: OpenCodeEvent): PieceOfText | undefined {
  if (!event.type.endsWith('.delta')) return undefined
  const { delta, ...address } = event.data
  return typeof delta === 'string' ? { event, textKey: event.type + JSON.stringify(address), delta } : undefined
}

/**
 * The pieces of text that wait for one window. Ten sessions that answer are thousands of pieces a second, and a browser pays
 * far more for receiving each than for showing it: those that follow each other closely are joined and travel together.
 */
export class FrameBundle {
  readonly #write: (frame: StreamFrame) => void
  /** By text, in the order of their newest pieces, whose ids they bear. */
  readonly #texts = new Map<string, PieceOfText & { eventId: string }>()
  /** Runs from a bundle until the next may go. */
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(write: (frame: StreamFrame) => void) {
    this.#write = write
  }

  /** After a pause it goes at once. */
  add(eventId: string, piece: PieceOfText): void {
    const before = this.#texts.get(piece.textKey)?.delta ?? ''
    this.#texts.delete(piece.textKey)
    this.#texts.set(piece.textKey, { ...piece, eventId, delta: before + piece.delta })
    if (this.#timer === undefined) this.#sendAndPause()
  }

  /** Sends what waits. */
  send(): void {
    if (this.#texts.size === 0) return
    const frames = Array.from(this.#texts.values(), ({ eventId, event, delta }) => {
      return { type: 'event' as const, eventId, payload: { ...event, data: { ...event.data, delta } } }
    })
    this.#texts.clear()
    this.#write({ type: 'events', frames })
  }

  #sendAndPause(): void {
    this.#timer = this.#texts.size > 0 ? setTimeout(() => this.#sendAndPause(), bundleInterval).unref() : undefined
    this.send()
  }
}
