import type { Composer, ComposerTarget } from '../chat/composer/composer-types'
import { getComposerText, saveComposerTexts } from '../chat/composer/content/composer-texts'
import { awaitText, type HeldSend } from '../chat/composer/submit/awaited-text'
import { longestSpeech } from '../contract/speech-format'
import type { TranslationKey } from '../i18n/translate'
import { translateNow } from '../i18n/translate-now'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { toast } from '../ui/toast'
import type { DictationPlace } from './composer-place'
import { type DictationState, useDictationStore } from './dictation-store'
import { awaitInputMethod } from './input-method'
import { isDictationSupported } from './is-dictation-supported'
import { keepRecording, type KeptRecording, type LeftRecording } from './kept-recordings'
import { type Microphone, openMicrophone } from './microphone'
import { stopReading } from './reading/reading-store'
import { SpeechUpload } from './speech-upload'

// Dictations live here and not in a view: who opens another chat meanwhile loses nothing of them.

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
    status: 'preparing', text: '', isUnderWay: false, isSilent: false, isSlow: false, isToBeSent: false,
    downloaded: null, trouble: null, dictation: this,
  }
  /** The number of segments until then. */
  #lastSound = 0
  #microphone: Microphone | null = null
  #heldSend: HeldSend | null = null
  #stopFollowing = () => {}
  #stopAwaiting = () => {}
  readonly #upload: SpeechUpload
  #kept: KeptRecording

  constructor(readonly place: DictationPlace, left?: LeftRecording) {
    this.#kept = left?.kept ?? keepRecording(place.key, place.at)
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
    this.#followDraft()
    this.#upload.open()
    try {
      const microphone = await openMicrophone({
        onSegment: (segment) => this.#take(segment),
        onGone: () => {
          toast.warning(translateNow('chat.dictation.trouble.unplugged'))
          void this.finish()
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

  async finish(): Promise<void> {
    if (this.#state.status !== 'recording') return
    const microphone = this.#microphone
    // Whoever discards the recording meanwhile would stop it a second time.
    this.#microphone = null
    await this.#writeDown(microphone?.stop())
  }

  /** With a recording that is over. */
  async goOn(): Promise<void> {
    // Where another one has begun since, the words come without being shown before.
    if (!(this.place.key in useDictationStore.getState())) this.#enter()
    this.#followDraft()
    await this.#writeDown()
  }

  isFor(target: ComposerTarget): boolean {
    return this.place.isAt(target)
  }

  hold({ target }: Composer, send: HeldSend): void {
    // Nobody has looked at the command then.
    if (getComposerText(target.identity).inputMode === 'shell') return
    this.place.keepChosen()
    this.#holdSend(send)
  }

  /** Sends the recording once more. */
  async retry(): Promise<void> {
    if (this.#state.status === 'failed') await this.#writeDown()
  }

  /** In place of the whole text. */
  insertPart(): void {
    this.#holdSend(null)
    this.#deliver(this.#state.text)
  }

  /** The user can think again for as long as the notice shows. */
  discard(): void {
    this.#end()
    if (this.seconds < worthBringingBack) return
    let isBack = false
    const bringBack = () => {
      if (isBack) return
      isBack = true
      this.#kept = keepRecording(this.place.key, this.place.at)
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
    else void this.finish()
  }

  /** The page or its server goes away: the next one goes on. A recording that can't be kept leaves the words known so far. */
  breakOff(): void {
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
    void this.finish()
  }

  /** `ending`: of the recording. */
  async #writeDown(ending?: Promise<void>): Promise<void> {
    this.#show({ status: 'uploading', trouble: null, isSlow: false })
    if (this.#isUnderWay()) this.#stopAwaiting = awaitText(this)
    this.place.endRecording()
    await ending
    if (ending && !this.#isUnderWay()) return
    this.#kept.save()
    const timer = setTimeout(() => this.#show({ isSlow: true }), patience)
    try {
      const text = await this.#upload.finish().finally(() => clearTimeout(timer))
      const wasUnderWay = this.#isUnderWay()
      await awaitInputMethod()
      if (this.#isUnderWay() === wasUnderWay) this.#deliver(text.trim() || this.#state.text.trim())
    } catch (error) {
      const { message } = error as Error
      this.#stopAwaiting()
      // Nothing goes out any more before the user has seen it.
      this.#holdSend(null)
      this.#show({ status: 'failed', trouble: message })
      if (!this.#isUnderWay()) {
        this.breakOff()
        return void toast.error(translateNow('chat.dictation.failedElsewhere'), { description: message })
      }
      if (this.place.isShown()) return
      const description = translateNow('chat.dictation.failedElsewhereHint', { problem: message })
      const action = { label: translateNow('common.open'), onClick: () => this.place.show() }
      toast.error(translateNow('chat.dictation.failedElsewhere'), { description, action })
    }
  }

  #deliver(text: string): void {
    const send = this.#heldSend
    this.#end()
    if (!text) {
      return void toast.info(translateNow('chat.dictation.nothingHeard'), { description: translateNow('chat.dictation.nothingHeardHint') })
    }
    this.place.insert(text)
    // A command is looked at before it runs: the service may have heard, or made up, anything.
    if (send && !text.startsWith('/')) this.place.send(send)
    // The recording is gone: a crash must not take its words.
    saveComposerTexts()
  }

  #followDraft(): void {
    this.#stopFollowing = this.place.follow(() => {
      this.#holdSend(null)
      this.#kept.moveTo(this.place.at)
    })
  }

  #holdSend(send: HeldSend | null): void {
    this.#heldSend = send
    if (this.#state.isToBeSent !== (send !== null)) this.#show({ isToBeSent: send !== null })
  }

  #isUnderWay(): boolean {
    return useDictationStore.getState()[this.place.key]?.dictation === this
  }

  #end(isLeftBehind = false): void {
    void this.#microphone?.stop()
    this.#microphone = null
    this.#upload.close()
    this.#stopFollowing()
    this.#stopAwaiting()
    this.#holdSend(null)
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
