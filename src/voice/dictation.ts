import type { ComposerTarget } from '../chat/composer/composer-types'
import { saveComposerTexts } from '../chat/composer/content/composer-texts'
import { longestSpeech } from '../contract/speech-format'
import type { TranslationKey } from '../i18n/translate'
import { translateNow } from '../i18n/translate-now'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { toast } from '../ui/toast'
import { type DictationState, useDictationStore } from './dictation-store'
import { isDictationSupported } from './is-dictation-supported'
import { keepRecording, type KeptRecording, type LeftRecording } from './kept-recordings'
import { type Microphone, openMicrophone } from './microphone'
import { stopReading } from './reading/reading-store'
import { SpeechUpload } from './speech-upload'

// Dictations live here and not in a view: who opens another chat meanwhile loses nothing of them.

/** The composer that a dictation is for. */
export type DictationPlace = {
  /** Of what is written there: new sessions of two projects have one each. */
  key: string
  isAt(target: ComposerTarget): boolean
  isShown(): boolean
  /** Its session was deleted. */
  isGone(): boolean
  show(): void
  /** A message goes out with the model, the folder and whatever else is chosen now. */
  keepChosen(): void
  /** `typed`: what the user has written behind it already, and goes on with. */
  insert(text: string, typed?: string): void
  /** The caret stays where it is. */
  insertBehind(text: string): void
  insertAndSend(text: string, typed?: string): void
  /** Where in the draft the next insertion begins. */
  findCaret(): number
  /** Before what was typed behind the words and stands there already; false where it doesn't any more. */
  insertBefore(typed: TypedBehind, text: string): boolean
}

/** What was typed behind the words that are awaited, and where in the draft it comes to stand without them. */
export type TypedBehind = { text: string; at: number }

type HandOff = 'insert' | 'insertBehind' | 'insertAndSend'

/** There is one microphone: a recording for another place ends, and its words go there. */
export function startDictation(place: DictationPlace): void {
  if (place.key in useDictationStore.getState()) return
  if (!isDictationSupported()) return void toast.error(translateNow('chat.dictation.unsupported'))
  for (const dictation of listDictations()) dictation.leave()
  stopReading()
  void new Dictation(place).start()
}

/** Writes down what an earlier page has recorded for this place. */
export function goOnWithRecording(place: DictationPlace, left: LeftRecording): void {
  // It waits until the place is looked at again.
  if (place.key in useDictationStore.getState()) return left.kept.letGo()
  void new Dictation(place, left).goOn()
}

function listDictations(): Dictation[] {
  return Object.values(useDictationStore.getState()).map(({ dictation }) => dictation)
}

const segmentsASecond = 5
/** Whoever discards less by mistake says it once more. */
const worthBringingBack = 3
/** It may have been minutes of speech. */
const timeToRegret = 10_000
/** From 0 to 1. A microphone that is muted stays below. Once it has been heard, only one that is switched off gives nothing at all. */
const quietest = 0.002
/** Seconds until the user is asked whether it is. */
const longestSilence = 5
/** Who has waited so long for the whole text may be content with what there is. */
const patience = 5_000

export class Dictation {
  readonly levels = new Set<(level: number) => void>()
  #state: DictationState = {
    status: 'preparing', text: '', isUnderWay: false, isSilent: false, isSlow: false, isAside: false, typed: '', typedNext: '',
    downloaded: null, trouble: null, dictation: this,
  }
  /** The number of segments until then. */
  #lastSound = 0
  #microphone: Microphone | null = null
  #handOff: HandOff = 'insert'
  readonly #upload: SpeechUpload
  #kept: KeptRecording
  #typedBehind: TypedBehind | null
  #composed = Promise.resolve()
  #endComposing = () => {}

  constructor(readonly place: DictationPlace, private readonly left?: LeftRecording) {
    this.#kept = left?.kept ?? keepRecording(place.key)
    this.#typedBehind = left?.typedBehind ?? null
    this.#state = { ...this.#state, text: left?.text ?? '' }
    this.#upload = new SpeechUpload({
      onText: (text) => {
        this.#kept.change({ text })
        this.#show({ text })
      },
      onDownload: (downloaded) => this.#show({ downloaded }),
      onTrouble: (trouble) => this.#show({ trouble }),
    }, translateNow('chat.dictation.trouble.connection'), left?.segments, left?.text.length)
  }

  async start(): Promise<void> {
    this.#enter()
    this.#upload.open()
    try {
      const microphone = await openMicrophone({
        onSegment: (segment) => this.#take(segment),
        onGone: () => {
          toast.warning(translateNow('chat.dictation.trouble.unplugged'))
          void this.finish('insert')
        },
        onTurnLost: () => {
          toast.info(translateNow('chat.dictation.otherWindow'))
          this.leave()
        },
      })
      if (this.#isUnderWay()) this.#microphone = microphone
      else void microphone.stop()
    } catch (error) {
      if (!this.#isUnderWay()) return
      this.#end()
      toast.error(translateNow(describeMicrophoneError(error)))
    }
  }

  async finish(handOff: HandOff): Promise<void> {
    if (this.#state.status !== 'recording') return
    this.#handOff = handOff
    if (this.place.isShown()) this.place.keepChosen()
    this.#show({ status: 'uploading' })
    const microphone = this.#microphone
    // Whoever discards the recording meanwhile would stop it a second time.
    this.#microphone = null
    await microphone?.stop()
    if (this.#isUnderWay()) await this.#writeDown()
  }

  /** With a recording that is over. */
  async goOn(): Promise<void> {
    this.#handOff = 'insert'
    // Where another one has begun since, the words come without being shown before.
    if (!(this.place.key in useDictationStore.getState())) this.#enter()
    await this.#writeDown()
  }

  /**
   * Whoever turns to writing isn't held up by a recording that an earlier page has left, that failed or that takes long. Answers
   * whether the composer is free now.
   */
  stepAside(): boolean {
    const { status, isSlow } = this.#state
    const isLong = status === 'uploading' && !this.isSending && (isSlow || this.left !== undefined)
    if (status !== 'failed' && !isLong) return false
    this.#handOverTyped()
    this.#handOff = 'insertBehind'
    this.#show({ isAside: true })
    return true
  }

  comeForward(): void {
    this.#show({ isAside: false })
  }

  get isSending(): boolean {
    return this.#handOff === 'insertAndSend'
  }

  write(text: string): void {
    if (this.isSending) return this.#show({ typedNext: text })
    this.#show({ typed: text })
    this.#typedBehind = text.trim() ? { text, at: this.place.findCaret() } : null
    // The next page has it in the draft, and puts the words before it.
    this.#kept.change({ typedBehind: this.#typedBehind })
  }

  /** While an input method composes: what it has begun would be written twice if it moved to the composer. */
  holdWords(): void {
    this.releaseWords()
    this.#composed = new Promise((resolve) => (this.#endComposing = resolve))
  }

  releaseWords(): void {
    this.#endComposing()
  }

  /** The words, and what is written behind them. */
  sendWithTyped(): void {
    const { status, typed } = this.#state
    if (status !== 'uploading' || this.isSending || !typed.trim()) return
    if (this.place.isShown()) this.place.keepChosen()
    this.#handOff = 'insertAndSend'
    this.#show({ typedNext: '' })
  }

  /** Sends the recording once more. */
  async retry(): Promise<void> {
    if (this.#state.status !== 'failed') return
    this.#onlyInsert()
    await this.#writeDown()
  }

  /** In place of the whole text. */
  insertPart(): void {
    this.#onlyInsert()
    this.#deliver(this.#state.text)
  }

  /** The user can think again for as long as the notice shows. */
  discard(): void {
    this.#handOverTyped()
    this.#end()
    if (this.seconds < worthBringingBack) return
    let isBack = false
    const bringBack = () => {
      if (isBack) return
      isBack = true
      this.#kept = keepRecording(this.place.key)
      this.#kept.add(this.#upload.segments)
      void this.goOn()
    }
    const action = { label: translateNow('chat.dictation.bringBack'), onClick: bringBack }
    toast.info(translateNow('chat.dictation.discarded'), { duration: timeToRegret, action })
  }

  /** Of the recording. It changes before the listeners of `levels` are called, and not in the store: the whole panel would be drawn anew. */
  get seconds(): number {
    return Math.floor(this.#upload.segments.length / segmentsASecond)
  }

  /** Whoever leaves the page now stops a recording, or loses one. */
  get isAtRisk(): boolean {
    return !this.place.isGone() && (this.#state.status === 'recording' || !this.#kept.isWhole)
  }

  /** The user turns to something else: nobody goes on listening. */
  leave(): void {
    if (this.#state.status === 'preparing') this.#end()
    else void this.finish('insert')
  }

  /** The page or its server goes away: the next one goes on. A recording that can't be kept leaves the words known so far. */
  breakOff(): void {
    this.#handOverTyped()
    const { isWhole } = this.#kept
    this.#end(isWhole)
    if (!isWhole && this.#state.text) this.place.insert(this.#state.text)
  }

  #take(segment: Int16Array): void {
    this.#kept.add([this.#upload.add(segment)])
    const { length } = this.#upload.segments
    const level = measureLevel(segment)
    for (const listener of this.levels) listener(level)
    const { status } = this.#state
    if (status === 'preparing') this.#show({ status: 'recording' })
    if (length === segmentsASecond) this.#show({ isUnderWay: true })
    if (level > (this.#lastSound > 0 ? 0 : quietest)) this.#lastSound = length
    const isSilent = length - this.#lastSound >= longestSilence * segmentsASecond
    if (isSilent !== this.#state.isSilent) this.#show({ isSilent })
    if (this.seconds < longestSpeech || status !== 'recording') return
    toast.info(translateNow('chat.dictation.timeLimit'))
    void this.finish('insert')
  }

  async #writeDown(): Promise<void> {
    this.#show({ status: 'uploading', trouble: null, isSlow: false })
    this.#kept.save()
    const timer = setTimeout(() => this.#show({ isSlow: true }), patience)
    try {
      const text = await this.#upload.finish().finally(() => clearTimeout(timer))
      if (this.#isUnderWay()) {
        await this.#composed
        if (!this.#isUnderWay()) return
      }
      this.#deliver(text.trim() || this.#state.text.trim())
    } catch (error) {
      const { message } = error as Error
      this.#onlyInsert()
      this.#show({ status: 'failed', trouble: message })
      if (!this.#isUnderWay()) {
        this.breakOff()
        return void toast.error(translateNow('chat.dictation.failedElsewhere'), { description: message })
      }
      if (this.place.isShown() && !this.#state.isAside) return
      const description = translateNow('chat.dictation.failedElsewhereHint', { problem: message })
      const action = { label: translateNow('common.open'), onClick: () => this.#open() }
      toast.error(translateNow('chat.dictation.failedElsewhere'), { description, action })
    }
  }

  #open(): void {
    this.place.show()
    this.comeForward()
  }

  #deliver(text: string): void {
    this.#end()
    if (text) {
      const { typed, typedNext } = this.#state
      const isPlaced = this.#typedBehind !== null && !typed && this.place.insertBefore(this.#typedBehind, text)
      if (!isPlaced) this.place[this.#handOff](text, typed)
      if (typedNext) this.place.insert('', typedNext)
      // The recording is gone: a crash must not take its words.
      return saveComposerTexts()
    }
    this.#handOverTyped()
    toast.info(translateNow('chat.dictation.nothingHeard'), { description: translateNow('chat.dictation.nothingHeardHint') })
  }

  /** Nothing goes out any more before the user has seen it. */
  #onlyInsert(): void {
    const { typed, typedNext } = this.#state
    this.#handOff = 'insert'
    this.#show({ typed: [typed, typedNext].filter(Boolean).join('\n'), typedNext: '' })
  }

  /** It doesn't wait for the words any more. */
  #handOverTyped(): void {
    this.#onlyInsert()
    if (this.#state.typed) this.place.insert('', this.#state.typed)
    this.#show({ typed: '' })
  }

  #isUnderWay(): boolean {
    return useDictationStore.getState()[this.place.key]?.dictation === this
  }

  #end(isLeftBehind = false): void {
    void this.#microphone?.stop()
    this.#microphone = null
    this.#upload.close()
    if (isLeftBehind) this.#kept.letGo()
    else this.#kept.remove()
    if (!this.#isUnderWay()) return
    const { [this.place.key]: _ended, ...others } = useDictationStore.getState()
    useDictationStore.setState(others, true)
  }

  #enter(): void {
    useDictationStore.setState({ [this.place.key]: this.#state })
  }

  #show(change: Partial<DictationState>): void {
    this.#state = { ...this.#state, ...change }
    if (this.#isUnderWay()) this.#enter()
  }
}

/** From 0 to 1. */
function measureLevel(segment: Int16Array): number {
  // Of speech, every fourth sample tells as much as all.
  const step = 4
  let sum = 0
  for (let index = 0; index < segment.length; index += step) sum += segment[index]! ** 2
  return Math.min(1, (2 * Math.sqrt((sum * step) / segment.length)) / 32768)
}

function describeMicrophoneError(error: unknown): TranslationKey {
  const { name } = error as Error
  if (name === 'NotAllowedError') return 'chat.dictation.trouble.refused'
  return name === 'NotFoundError' ? 'chat.dictation.trouble.noMicrophone' : 'chat.dictation.trouble.busy'
}

registerRuntimeReset('last-caches', ({ runtimeKey, previousRuntimeKey }) => {
  if (runtimeKey === previousRuntimeKey) return
  // What was said to one server never goes to another.
  for (const dictation of listDictations()) {
    dictation.breakOff()
    toast.warning(translateNow('chat.dictation.serverChanged'))
  }
})

window.addEventListener('beforeunload', (event) => {
  if (listDictations().some((dictation) => dictation.isAtRisk)) event.preventDefault()
})
// Phones close a page without that question.
window.addEventListener('pagehide', () => {
  for (const dictation of listDictations()) dictation.breakOff()
  saveComposerTexts()
})
