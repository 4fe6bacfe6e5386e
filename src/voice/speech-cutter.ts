import { speechRate } from '../contract/speech-format'

/** 200 ms. */
const segmentLength = speechRate / 5

/**
 * Turns the samples of a microphone into segments of speech at its own rate. A sample of speech is the mean of the time that it
 * stands for, also where that time begins in one block and ends in the next.
 */
export class SpeechCutter {
  readonly #ratio: number
  #segment = new Int16Array(segmentLength)
  #filled = 0
  #sum = 0
  /** How much of the present sample's time has gone by, in samples of the microphone. */
  #elapsed = 0

  constructor(microphoneRate: number) {
    this.#ratio = microphoneRate / speechRate
  }

  /** The segments that these samples complete. It runs for every sample, so the fields are read and written once. */
  add(samples: Float32Array): Int16Array<ArrayBuffer>[] {
    const complete: Int16Array<ArrayBuffer>[] = []
    const ratio = this.#ratio
    let sum = this.#sum
    let elapsed = this.#elapsed
    for (let index = 0; index < samples.length; index += 1) {
      const sample = samples[index]!
      let left = 1
      while (elapsed + left >= ratio) {
        const used = ratio - elapsed
        this.#put((sum + sample * used) / ratio)
        left -= used
        sum = 0
        elapsed = 0
        if (this.#filled === segmentLength) complete.push(this.rest())
      }
      sum += sample * left
      elapsed += left
    }
    this.#sum = sum
    this.#elapsed = elapsed
    return complete
  }

  /** What is not yet a whole segment. */
  rest(): Int16Array<ArrayBuffer> {
    const segment = this.#segment.slice(0, this.#filled)
    this.#filled = 0
    return segment
  }

  #put(value: number): void {
    this.#segment[this.#filled] = Math.round(Math.max(-1, Math.min(1, value)) * 32767)
    this.#filled += 1
  }
}
