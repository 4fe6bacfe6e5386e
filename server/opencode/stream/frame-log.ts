const blockSize = 1024 * 1024

type Block = {
  bytes: Buffer
  /** The number of its first frame, and where each frame ends. */
  first: number
  ends: number[]
  /** When its last frame came. */
  newest: number
}

/**
 * The frames of the last while, numbered from 0. They lie one behind the other in big blocks of bytes: hundreds of
 * thousands of them cost hardly more than their length, and the collector has nothing to look at.
 */
export class FrameLog {
  readonly #keptFor: number
  #blocks: Block[] = []

  constructor(keptFor: number) {
    this.#keptFor = keptFor
  }

  /** The number of the oldest frame held. */
  get first(): number {
    return this.#blocks[0]?.first ?? 0
  }

  /** The number that the next frame will get. */
  get end(): number {
    const block = this.#blocks.at(-1)
    return block ? block.first + block.ends.length : 0
  }

  /** Keeps a copy. */
  append(frame: Buffer, now: number): void {
    const block = this.#blockWithRoomFor(frame.length)
    const start = block.ends.at(-1) ?? 0
    frame.copy(block.bytes, start)
    block.ends.push(start + frame.length)
    block.newest = now
  }

  read(number: number): Buffer {
    const block = this.#blocks.findLast(({ first }) => first <= number)
    const end = block?.ends[number - block.first]
    if (!block || end === undefined) throw new RangeError(`Frame ${number} is not held.`)
    return block.bytes.subarray(block.ends[number - block.first - 1] ?? 0, end)
  }

  /** The newest block stays, however old it is: it is still being filled, and the numbers go on from it. */
  dropOld(now: number): void {
    const kept = this.#blocks.findIndex(({ newest }) => newest >= now - this.#keptFor)
    this.#blocks.splice(0, kept === -1 ? this.#blocks.length - 1 : kept)
  }

  #blockWithRoomFor(length: number): Block {
    const last = this.#blocks.at(-1)
    if (last && (last.ends.at(-1) ?? 0) + length <= last.bytes.length) return last
    const block = { bytes: Buffer.allocUnsafeSlow(Math.max(blockSize, length)), first: this.end, ends: [], newest: 0 }
    this.#blocks.push(block)
    return block
  }
}
