import { join } from 'node:path'
import { speechRate } from '../../../src/contract/speech-format'
import { findModel, listeningModels, speakingModels } from '../../../src/contract/speech-models'
import type { Environment } from '../../environment'
import type { Log } from '../../log'
import { findPieceEnd } from '../pauses'
import { joinWords, type Transcribe } from '../running-transcript'
import { SpeechFailure } from '../speech-service'
import { waveHeader } from '../transcription-service'
import { ModelStore } from './model-store'
import { SpeechEngine } from './speech-engine'

/** The models leave out what comes after half a minute. */
const longestPiece = 28 * speechRate * 2

/** Speech that becomes text, and texts that are spoken, without leaving this machine. */
export class LocalSpeech {
  readonly models: ModelStore
  /** Two engines: one can listen while the other speaks. */
  readonly #listener: SpeechEngine
  readonly #speaker: SpeechEngine
  #support: Promise<boolean> | null = null

  constructor({ dataDirectory, modelHubUrl, speechCommand }: Environment, log: Log) {
    this.models = new ModelStore(join(dataDirectory, 'speech-models'), modelHubUrl, log)
    this.#listener = new SpeechEngine(speechCommand, log)
    this.#speaker = new SpeechEngine(speechCommand, log)
  }

  /** The engine is made for the common machines only. */
  isSupported(): Promise<boolean> {
    const check = { kind: 'check' } as const
    return (this.#support ??= this.#listener.run(check, new AbortController().signal).then(
      () => true,
      () => {
        // Perhaps there was no memory for it at that moment.
        this.#support = null
        return false
      },
    ))
  }

  /** A missing model is fetched first. `onDownload`: how far that is in percent, and null when it is over. */
  listenWith(id: string, language: string, onDownload: (percent: number | null) => void): Transcribe {
    const model = findModel(listeningModels, id)
    return async (samples, _before, signal) => {
      await this.#requireEngine()
      try {
        await this.models.waitFor(model, onDownload, signal)
      } finally {
        if (!signal.aborted) onDownload(null)
      }
      const paths = this.models.pathsOf(model)
      let text = ''
      for (let rest = samples; rest.length > 0;) {
        const end = rest.length > longestPiece ? findPieceEnd(rest.subarray(0, longestPiece)) : rest.length
        text = joinWords(text, await this.#listener.run({ kind: 'listen', paths, language, samples: rest.subarray(0, end) }, signal))
        rest = rest.subarray(end)
      }
      return text
    }
  }

  /** A WAVE file. */
  async speak(text: string, id: string, voice: number, signal: AbortSignal): Promise<Buffer> {
    await this.#requireEngine()
    const model = findModel(speakingModels, id)
    if (!this.models.stateOf(model).installed) {
      throw new SpeechFailure(
        `The model "${model.name}" has to be downloaded first. You find it in the settings, under Voice.`,
        { code: 'speech-model-missing' },
        true,
      )
    }
    const { speaker } = model.voices[voice] ?? model.voices[0]!
    const { samples, rate } = await this.#speaker.run({ kind: 'speak', paths: this.models.pathsOf(model), speaker, text }, signal)
    return Buffer.concat([waveHeader(samples.byteLength, rate), Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength)])
  }

  /** While it is being downloaded, that ends, and what has arrived stays. */
  async remove(model: { id: string }): Promise<void> {
    if (await this.models.stopDownload(model)) return
    // Some systems keep files that are in use.
    await (speakingModels.some(({ id }) => id === model.id) ? this.#speaker : this.#listener).stop()
    await this.models.remove(model)
  }

  async #requireEngine(): Promise<void> {
    if (await this.isSupported()) return
    throw new SpeechFailure(
      'Speech models do not run on the machine that Morvalen runs on. Set up a speech service in the settings, under Voice.',
      { code: 'speech-unsupported' },
      true,
    )
  }
}
