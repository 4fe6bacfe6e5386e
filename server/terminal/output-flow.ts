import { isRunning } from './session-processes'
import { endOfWholeSequences } from './terminal-questions'

/** A window draws once in this time. */
const frame = 16
/** What nobody looks at is put together in larger pieces: most of the work is by the piece. */
const unseenFrame = 250
const longestPiece = 128 * 1024
/** With more than this on its way to a reader the program waits: else Ctrl+C would be seen long after it was pressed. */
const mostUnread = 512 * 1024
/** No program waits longer for a window that sleeps. */
const patience = 1_000
/** How long the rest of an escape sequence may take. */
const longestHold = 50

export type Reader = {
  /** Characters that it got and has not drawn yet. */
  unread: number
  /** Nobody looks at what it gets. */
  isUnseen?: boolean
  /** The reader is too slow, and gets nothing more. */
  leaveBehind(): void
}

type Source = { readonly pid: number; pause(): void; resume(): void }

/** Joins what a program prints to pieces, and lets the program run no faster than they are read. */
export class OutputFlow {
  #waiting = ''
  #passedAt = 0
  /** Since when the beginning of an escape sequence waits for its rest. */
  #heldSince: number | null = null
  #next: ReturnType<typeof setTimeout> | null = null
  #impatience: ReturnType<typeof setTimeout> | null = null
  #isPaused = false

  constructor(
    private readonly source: Source,
    private readonly readers: ReadonlySet<Reader>,
    private readonly pass: (piece: string) => void,
  ) {}

  add(output: string): void {
    this.#waiting += output
    if (this.#waiting.length < longestPiece) {
      // The answer to a key should not wait for anything.
      const isFirst = this.#next === null && this.#heldSince === null && Date.now() - this.#passedAt >= this.#frame
      return isFirst && this.#findSlow().length === 0 ? this.#passPiece() : this.#passSoon()
    }
    if (this.#findSlow().length === 0) return this.#passPiece()
    this.#pause()
    this.#passSoon()
  }

  /** Called for a reader that is about to come, who gets all that there is. */
  catchUp(): void {
    if (this.#waiting) this.#passPiece()
  }

  /** Called when readers have read, or have gone. */
  goOn(): void {
    if (this.#impatience === null || this.#findSlow().length > 0) return
    clearTimeout(this.#impatience)
    this.#impatience = null
    this.#passSoon()
  }

  /** The program has ended: the rest comes at once. */
  finish(): void {
    for (const timer of [this.#next, this.#impatience]) if (timer !== null) clearTimeout(timer)
    this.#resume()
    while (this.#waiting) this.#take(cutPiece(this.#waiting))
  }

  get #frame(): number {
    return [...this.readers].every(({ isUnseen }) => isUnseen) ? unseenFrame : frame
  }

  #findSlow(): Reader[] {
    return [...this.readers].filter(({ unread }) => unread > mostUnread)
  }

  #passSoon(): void {
    if (!this.#waiting || this.#next !== null) return
    if (this.#findSlow().length > 0) {
      this.#impatience ??= setTimeout(() => {
        for (const reader of this.#findSlow()) reader.leaveBehind()
        this.goOn()
      }, patience)
      return
    }
    const delay = this.#heldSince === null ? this.#passedAt + this.#frame - Date.now() : longestHold
    this.#next = setTimeout(() => this.#passPiece(), Math.max(0, delay))
  }

  #passPiece(): void {
    if (this.#next !== null) clearTimeout(this.#next)
    this.#next = null
    const piece = cutPiece(this.#waiting)
    const whole = endOfWholeSequences(piece)
    const isHeldTooLong = this.#heldSince !== null && Date.now() - this.#heldSince >= longestHold
    this.#passedAt = Date.now()
    if (whole > 0 || isHeldTooLong) {
      this.#heldSince = null
      this.#take(whole > 0 ? piece.slice(0, whole) : piece)
    } else this.#heldSince ??= this.#passedAt
    this.#passSoon()
    if (this.#waiting.length < longestPiece) this.#resume()
  }

  #take(piece: string): void {
    this.#waiting = this.#waiting.slice(piece.length)
    this.pass(piece)
  }

  #pause(): void {
    // What a program printed last is taken at once: soon nobody can.
    if (this.#isPaused || !isRunning(this.source.pid)) return
    this.#isPaused = true
    this.source.pause()
  }

  #resume(): void {
    if (!this.#isPaused) return
    this.#isPaused = false
    this.source.resume()
  }
}

/** Never between the halves of a character. */
function cutPiece(text: string): string {
  if (text.length <= longestPiece) return text
  const isInside = /[\uD800-\uDBFF]/.test(text[longestPiece - 1]!)
  return text.slice(0, isInside ? longestPiece - 1 : longestPiece)
}
