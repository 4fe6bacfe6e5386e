import { setTimeout } from 'node:timers/promises'
import { speechRate } from '../../src/contract/speech-format'
import type { SpeechTrouble } from '../../src/contract/speech-trouble'
import { findPieceEnd, isSilent } from './pauses'
import { SpeechFailure } from './speech-service'

/** Milliseconds. */
const pausesBetweenTries = [1_000, 3_000]
/** A service that wants more than that is given up. */
const longestPause = 10_000

/** The text of these samples; `before` are the words that they follow. */
export type Transcribe = (samples: Buffer, before: string, signal: AbortSignal) => Promise<string>

type Events = {
  /** All of the text so far. */
  onText(text: string): void
  /** The service failed, or works again. */
  onTrouble(sentence: string | null, trouble?: SpeechTrouble): void
}

/** Each look costs the user money with some services, and words that come sooner are often wrong. */
const stepBetweenLooks = 2.5 * speechRate * 2
/** What is shorter at the end of the recording isn't cut. */
const longestLastPiece = 60 * speechRate * 2

/**
 * The text of a recording that is still growing. What lies before a pause is transcribed for good and let go; what follows it is
 * looked at again and again, as its words change with those behind them.
 */
export class RunningTranscript {
  #settled = ''
  #open: Buffer[] = []
  #length = 0
  #lengthAtLastLook = 0
  #look: Promise<void> | null = null
  #hasTrouble = false
  readonly #lookEnd = new AbortController()
  readonly #end = new AbortController()

  constructor(
    private readonly transcribe: Transcribe,
    private readonly events: Events,
  ) {}

  add(samples: Buffer): void {
    this.#open.push(samples)
    this.#length += samples.length
    if (!this.#look && this.#length - this.#lengthAtLastLook >= stepBetweenLooks) this.#look = this.#lookAtOpen()
  }

  /** The whole text. Rejects with a SpeechFailure. Nothing may be added any more. */
  async finish(): Promise<string> {
    this.#lookEnd.abort()
    await this.#look
    while (this.#length > 0) {
      const end = this.#length <= longestLastPiece ? this.#length : findPieceEnd(this.#join())
      await this.#settlePatiently(end)
    }
    return this.#settled
  }

  /** Services stumble: one more try is cheaper than the whole recording once more. */
  async #settlePatiently(end: number): Promise<void> {
    for (const usualPause of pausesBetweenTries) {
      try {
        return await this.#settle(end)
      } catch (error) {
        if (!(error instanceof SpeechFailure) || error.isLasting) throw error
        const { pause = usualPause } = error
        if (pause > longestPause) throw error
        await setTimeout(pause, undefined, { signal: this.#end.signal })
      }
    }
    return this.#settle(end)
  }

  close(): void {
    this.#end.abort()
    this.#lookEnd.abort()
    this.#open = []
  }

  /** Never rejects. */
  async #lookAtOpen(): Promise<void> {
    try {
      while (!this.#lookEnd.signal.aborted && this.#length - this.#lengthAtLastLook >= stepBetweenLooks) {
        this.#lengthAtLastLook = this.#length
        const end = findPieceEnd(this.#join())
        if (end > 0) await this.#settle(end)
        this.#lengthAtLastLook = this.#length
        const text = await this.#read(this.#join(), this.#lookEnd.signal)
        this.events.onText(joinWords(this.#settled, text))
        if (this.#hasTrouble) this.events.onTrouble(null)
        this.#hasTrouble = false
      }
    } catch (error) {
      if (this.#lookEnd.signal.aborted) return
      this.#hasTrouble = true
      const { message, trouble } =
        error instanceof SpeechFailure ? error : new SpeechFailure('The speech service failed.', { code: 'server-failed' })
      this.events.onTrouble(message, trouble)
    } finally {
      this.#look = null
    }
  }

  async #settle(end: number): Promise<void> {
    const text = await this.#read(this.#join().subarray(0, end), this.#end.signal)
    this.#settled = joinWords(this.#settled, text)
    // More may have come meanwhile.
    const rest = this.#join().subarray(end)
    this.#open = [Buffer.from(rest)]
    this.#length = rest.length
  }

  /** Of silence, services make words that nobody said. */
  async #read(samples: Buffer, signal: AbortSignal): Promise<string> {
    return isSilent(samples) ? '' : this.transcribe(samples, this.#settled, signal)
  }

  #join(): Buffer {
    const [first, ...others] = this.#open
    if (!first || others.length > 0) this.#open = [Buffer.concat(this.#open)]
    return this.#open[0]!
  }
}

export function joinWords(before: string, after: string): string {
  // Chinese and Japanese stand without blanks.
  const isClose = !before || !after || /[\u3000-\u9fff\uff00-\uffef]$/.test(before)
  return isClose ? before + after : `${before} ${after}`
}
