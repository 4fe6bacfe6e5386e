import { createStore } from 'zustand/vanilla'
import { longestSpeech } from '../contract/speech-format'
import { translateNow } from '../i18n/translate-now'
import { explainFailure } from '../sessions/describe-failure'
import { toast } from '../ui/toast'
import { describeMicrophoneError, measureLevel, type Microphone, openMicrophone } from './microphone'
import { stopReading } from './reading/reading-store'
import { SpeechUpload } from './speech-upload'

export type FieldDictationState = {
  status: 'preparing' | 'recording' | 'uploading' | 'over'
  seconds: number
  /** How much of the speech model has arrived, in percent; null: all, or none is needed. */
  downloaded: number | null
}

const segmentsASecond = 5

/** A dictation into a small field. Its words go to `onText` when it is over, wherever the user is by then. */
export class FieldDictation {
  readonly store = createStore<FieldDictationState>(() => ({ status: 'preparing', seconds: 0, downloaded: null }))
  readonly levels = new Set<(level: number) => void>()
  #microphone: Microphone | null = null
  #text = ''
  readonly #upload: SpeechUpload

  constructor(private readonly onText: (text: string) => void) {
    this.#upload = new SpeechUpload(
      {
        onText: (text) => (this.#text = text),
        onDownload: (downloaded) => this.store.setState({ downloaded }),
        onTrouble() {},
      },
      translateNow('chat.dictation.trouble.connection'),
    )
    void this.#start()
  }

  get #status() {
    return this.store.getState().status
  }

  async #start(): Promise<void> {
    stopReading()
    this.#upload.open()
    try {
      const leave = () => this.leave()
      const microphone = await openMicrophone({ onSegment: (segment) => this.#take(segment), onGone: leave, onTurnLost: leave })
      if (this.#status === 'over') void microphone.stop()
      else this.#microphone = microphone
    } catch (error) {
      if (this.#status === 'over') return
      this.cancel()
      toast.error(translateNow(describeMicrophoneError(error)))
    }
  }

  #take(segment: Int16Array): void {
    this.#upload.add(segment)
    const level = measureLevel(segment)
    for (const listener of this.levels) listener(level)
    const seconds = Math.floor(this.#upload.segments.length / segmentsASecond)
    if (this.#status === 'preparing') this.store.setState({ status: 'recording' })
    if (seconds !== this.store.getState().seconds) this.store.setState({ seconds })
    if (seconds < longestSpeech || this.#status !== 'recording') return
    toast.info(translateNow('chat.dictation.timeLimit'))
    void this.finish()
  }

  async finish(): Promise<void> {
    if (this.#status !== 'recording') return
    this.store.setState({ status: 'uploading' })
    await this.#stop()
    try {
      this.#deliver((await this.#upload.finish()).trim())
    } catch (error) {
      // What was recognised until then is worth more than nothing.
      this.#deliver(this.#text.trim(), explainFailure(error))
    }
  }

  #deliver(text: string, problem?: string): void {
    if (this.#status === 'over') return
    this.cancel()
    if (text) this.onText(text)
    if (problem) toast.error(translateNow('chat.dictation.failedElsewhere'), { description: problem })
    else if (!text)
      toast.info(translateNow('chat.dictation.nothingHeard'), { description: translateNow('chat.dictation.nothingHeardHint') })
  }

  async #stop(): Promise<void> {
    const microphone = this.#microphone
    this.#microphone = null
    await microphone?.stop()
  }

  /** The user turns to something else: nobody goes on listening, and what was said until then is written down. */
  leave(): void {
    if (this.#status === 'preparing') this.cancel()
    else void this.finish()
  }

  cancel(): void {
    this.store.setState({ status: 'over' })
    this.#upload.close()
    void this.#stop()
  }
}
