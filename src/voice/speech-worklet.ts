import { SpeechCutter } from './speech-cutter'

// Runs beside the page, in the browser's audio thread: a busy page loses no word.

declare const sampleRate: number
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void

class SpeechProcessor extends AudioWorkletProcessor {
  readonly #cutter = new SpeechCutter(sampleRate)
  #isOver = false

  constructor() {
    super()
    // Any message ends the recording. The answer is what is left, and an empty segment as the last one.
    this.port.onmessage = () => {
      this.#isOver = true
      this.#send(this.#cutter.rest())
      this.#send(new Int16Array())
    }
  }

  process(inputs: Float32Array[][]): boolean {
    const samples = inputs[0]?.[0]
    if (samples && !this.#isOver) for (const segment of this.#cutter.add(samples)) this.#send(segment)
    return !this.#isOver
  }

  #send(segment: Int16Array<ArrayBuffer>): void {
    this.port.postMessage(segment, [segment.buffer])
  }
}

registerProcessor('speech', SpeechProcessor)
