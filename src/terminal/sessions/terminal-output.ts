import type { TerminalMessage } from '../../contract/terminal'
import type { OutputChunk } from '../viewport/viewport-props'

/** What a view has drawn is dropped at some time. A new view begins with the state that the server sends. */
const mostCharacters = 4 * 1024 * 1024
const mostChunks = 1000

/** The output of one terminal, as one view of it gets it. */
export class TerminalOutput {
  #chunks: readonly OutputChunk[] = []
  #length = 0
  #sequence = -1
  #lastId = 0
  readonly #listeners = new Set<() => void>()

  readonly listen = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  readonly getChunks = (): readonly OutputChunk[] => this.#chunks

  take(message: TerminalMessage): void {
    // The same state again: it was only out of sight, or somebody else has asked.
    if (!('q' in message) || message.q <= this.#sequence) return
    this.#sequence = message.q
    if (message.t === 'snapshot') {
      const { history, cols, rows } = message
      this.#length = 0
      this.#replace(this.#add([], { data: history, size: { cols, rows } }))
    } else if (message.t === 'output') {
      this.#replace(this.#add(this.#chunks, { data: message.d, replayData: message.r }))
    }
  }

  #add(chunks: readonly OutputChunk[], chunk: Omit<OutputChunk, 'id'>): OutputChunk[] {
    const added = [...chunks, { ...chunk, id: (this.#lastId += 1) }]
    this.#length += chunk.data.length
    while (added.length > 1 && (added.length > mostChunks || this.#length > mostCharacters)) this.#length -= added.shift()!.data.length
    return added
  }

  #replace(chunks: readonly OutputChunk[]): void {
    this.#chunks = chunks
    for (const listener of this.#listeners) listener()
  }
}
