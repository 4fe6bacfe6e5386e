import { createStore } from 'zustand/vanilla'
import { longestSpeech } from '../contract/speech-format'
import { translateNow } from '../i18n/translate-now'
import { explainFailure } from '../sessions/describe-failure'
import { toast } from '../ui/toast'
import { describeMicrophoneError, measureLevel, type Microphone, openMicrophone } from './microphone'
import { stopReading } from './reading/reading-store'
import { SpeechUpload } from './speech-upload'

export type FieldDictationState = {
  /** "failed": the recording is kept for another try. */
  status: 'preparing' | 'recording' | 'uploading' | 'failed' | 'over'
  seconds: number
  /** How much of the speech model has arrived, in percent; null: all, or none is needed. */
  downloaded: number | null
  /** Why no words come, in a sentence. */
  trouble: string | null
}

const segmentsASecond = 5

/** A dictation into a small field. Its words go to `onText` when it is over, wherever the user is by then. */
export class FieldDictation {
  readonly store = createStore<FieldDictationState>(() => ({ status: 'preparing', seconds: 0, downloaded: null, trouble: null }))
  readonly levels = new Set<(level: number) => void>()
  #microphone: Microphone | null = null
  #text = ''
  #isFieldGone = false
  #hasToldOfWait = false
  readonly #upload: SpeechUpload

  constructor(private readonly onText: (text: string) => void) {
    this.#upload = new SpeechUpload(
      {
        onText: (text) => (this.#text = text),
        onDownload: (downloaded) => this.store.setState({ downloaded }),
        onTrouble: (trouble) => {
          this.store.setState({ trouble })
          this.#tellOfWait()
        },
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
    await this.#write()
  }

  async #write(): Promise<void> {
    try {
      const text = (await this.#upload.finish()).trim()
      if (this.#status === 'over') return
      this.cancel()
      if (text) this.onText(text)
      else toast.info(translateNow('chat.dictation.nothingHeard'), { description: translateNow('chat.dictation.nothingHeardHint') })
    } catch (error) {
      if (this.#status === 'over') return
      this.store.setState({ status: 'failed', trouble: explainFailure(error) })
      if (this.#isFieldGone) this.#offerRetry()
    }
  }

  async retry(): Promise<void> {
    if (this.#status !== 'failed') return
    this.store.setState({ status: 'uploading', trouble: null })
    await this.#write()
  }

  /** Nobody waits for the rest any more. What was recognised until then is worth more than nothing. */
  giveUp(): void {
    if (this.#status === 'over') return
    this.cancel()
    if (this.#text.trim()) this.onText(this.#text.trim())
  }

  #offerRetry(): void {
    toast.error(translateNow('chat.dictation.failedElsewhere'), {
      description: this.store.getState().trouble ?? undefined,
      duration: Infinity,
      action: { label: translateNow('common.tryAgain'), onClick: () => void this.retry() },
      onDismiss: () => this.#status === 'failed' && this.giveUp(),
    })
  }

  /** Nothing else shows that the words are still to come. */
  #tellOfWait(): void {
    const { status, trouble } = this.store.getState()
    if (!this.#isFieldGone || !trouble || status !== 'uploading' || this.#hasToldOfWait) return
    this.#hasToldOfWait = true
    toast.info(translateNow('chat.dictation.waits'), { description: translateNow('chat.dictation.waitsHint') })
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

  /** The same, when the field goes as well. */
  leaveField(): void {
    this.#isFieldGone = true
    if (this.#status === 'failed') return this.#offerRetry()
    this.leave()
    this.#tellOfWait()
  }

  cancel(): void {
    this.store.setState({ status: 'over' })
    this.#upload.close()
    void this.#stop()
  }
}
