import type { Composer, ComposerTarget } from '../chat/composer/composer-types'
import { getComposerText, saveComposerTexts } from '../chat/composer/content/composer-texts'
import { awaitText, type HeldSend } from '../chat/composer/submit/awaited-text'
import { longestSpeech } from '../contract/speech-format'
import { translateNow } from '../i18n/translate-now'
import { randomId } from '../lib/random-id'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { getOpenMainSurface } from '../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../shell/ui-store'
import { useChatCoverStore } from '../sync/activity/chat-cover-store'
import { toast } from '../ui/toast'
import { holdReloads } from '../ui/typed-text'
import { type DictationPlace, placeOf } from './composer-place'
import { type DictationState, findDictation, isSpeaking, useDictationStore } from './dictation-store'
import './dictation-panel'
import { awaitInputMethod } from '../ui/input-method'
import { isDictationSupported } from './is-dictation-supported'
import { keepRecording, type KeptRecording, type LeftRecording } from './kept-recordings'
import { describeMicrophoneError, measureLevel, type Microphone, openMicrophone } from './microphone'
import { stopReading } from './reading/reading-store'
import { SpeechUpload } from './speech-upload'

// Dictations live here and not in a view: who opens another chat meanwhile loses nothing of them. The panel's script comes along with
// this one, as nobody is to be recorded without seeing it.

/** The machine has one microphone: a recording for another place ends, and its words go there. */
export function startDictation(place: DictationPlace): void {
  // Whoever has turned to something else while the script was loaded, or writes there, must not be recorded.
  if (isTaken(place.home.composer) || !place.home.isShown() || !place.isUntouched()) return
  if (!isDictationSupported()) return void toast.error(translateNow('chat.dictation.unsupported'))
  for (const dictation of listDictations()) dictation.leave()
  stopReading()
  void new Dictation(place).start()
}

/** Writes down what an earlier page has recorded for this composer. */
export function goOnWithRecording(composer: Composer, left: LeftRecording): void {
  // The recording waits until the place is looked at again.
  if (isTaken(composer)) return left.kept.letGo()
  void new Dictation(placeOf(composer, left), left).goOn()
}

function isTaken({ target }: Composer): boolean {
  return findDictation(useDictationStore.getState(), target) !== undefined
}

function listDictations(): Dictation[] {
  return Object.values(useDictationStore.getState()).map(({ dictation }) => dictation)
}

const segmentsASecond = 5
/** Whoever discards less by mistake says it once more. */
const worthBringingBack = 3
/** What was discarded may have been minutes of speech. */
const timeToRegret = 10_000
/** From 0 to 1. A microphone that is muted stays below. Once it has been heard, only one that is switched off gives nothing at all. */
const quietest = 0.002
/** Seconds until the user is asked whether it is. */
const longestSilence = 5
/** Milliseconds. A microphone that hears nothing still says so five times a second, unless the system has put it to sleep. */
const longestGap = 2_000
/** In milliseconds: somebody who has waited this long for the whole text may be content with what there is. */
const patience = 5_000

export class Dictation {
  readonly #id = randomId()
  readonly levels = new Set<(level: number) => void>()
  #state: DictationState = {
    status: 'preparing',
    text: '',
    isUnderWay: false,
    isSilent: false,
    isSlow: false,
    isToBeSent: false,
    isAfterShell: false,
    downloaded: null,
    trouble: null,
    dictation: this,
  }
  /** The number of segments until then. */
  #lastSound = 0
  #gapTimer: ReturnType<typeof setTimeout> | undefined
  /** Of writing it down. */
  #tries = 0
  /** The user has left the message, and knows that its words are still to come. */
  #hasToldOfWait = false
  #microphone: Microphone | null = null
  #heldSend: HeldSend | null = null
  /** The user has written on since. */
  #isCalledOff = false
  /** The user has sent it on an earlier page. It doesn't go out by itself any more. */
  readonly #isLeftUnsent: boolean
  #stopFollowing = () => {}
  #stopAwaiting = () => {}
  readonly #upload: SpeechUpload
  #kept: KeptRecording

  constructor(
    readonly place: DictationPlace,
    left?: LeftRecording,
  ) {
    this.#isLeftUnsent = left?.isToBeSent ?? false
    this.#kept = left?.kept ?? keepRecording(place)
    this.#state = { ...this.#state, text: left?.text ?? '' }
    this.#lastSound = left?.segments.length ?? 0
    this.#upload = new SpeechUpload(
      {
        onText: (text) => {
          this.#kept.change({ text })
          this.#show({ text })
        },
        onDownload: (downloaded) => this.#show({ downloaded }),
        onTrouble: (trouble) => {
          this.#show({ trouble })
          if (trouble && this.#state.status === 'uploading' && !this.place.home.isShown()) this.#tellOfWait()
        },
      },
      translateNow('chat.dictation.trouble.connection'),
      left?.segments,
      left?.text.length,
    )
  }

  async start(): Promise<void> {
    this.#enter()
    this.#followDraft()
    this.#upload.open()
    try {
      const microphone = await openMicrophone({
        onSegment: (segment) => this.#take(segment),
        onGone: () => {
          const hasBegun = this.#state.status === 'recording'
          toast.warning(translateNow(hasBegun ? 'chat.dictation.trouble.unplugged' : 'chat.dictation.trouble.busy'))
          this.leave()
        },
        onTurnLost: () => {
          // This window may have begun anew while the microphone was still being closed, or asked for.
          if (!this.#isUnderWay() || !isSpeaking(this.#state)) return
          toast.info(translateNow('chat.dictation.turnLost'))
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
    if (!isTaken(this.place.home.composer)) this.#enter()
    this.#followDraft()
    await this.#writeDown()
  }

  isFor(target: ComposerTarget): boolean {
    return this.place.home.isAt(target)
  }

  hold({ target }: Composer, send: HeldSend): boolean {
    if (this.place.isForOthers()) return false
    // Nobody has looked at the command then.
    if (getComposerText(target.identity).inputMode === 'shell') return true
    const wasOpenedAnew = this.place.isOpenedAnew()
    this.place.keepChosen()
    if (this.#isCalledOff && wasOpenedAnew) {
      toast.warning(translateNow('chat.dictation.joined'), { description: translateNow('chat.dictation.joinedHint') })
      return true
    }
    this.#isCalledOff = false
    this.#holdSend(send)
    return true
  }

  takeBack(): void {
    if (this.#heldSend) this.#holdSend(null)
    else this.discard()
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
      this.#kept = keepRecording(this.place)
      this.#kept.add(this.#upload.segments)
      if (this.place.home.isAtThisServer()) return void this.goOn()
      this.#kept.letGo()
      toast.info(translateNow('chat.dictation.otherServer'))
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
    return !this.place.home.isGone() && (this.#state.status === 'recording' || this.#heldSend !== null || !this.#kept.isWhole)
  }

  /** All but what is still on its way from the microphone. */
  save(): void {
    this.#kept.save()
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
    clearTimeout(this.#gapTimer)
    this.#gapTimer = setTimeout(() => this.#show({ isSilent: true }), longestGap)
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
    const tries = (this.#tries += 1)
    this.#show({ status: 'uploading', trouble: null, isSlow: false })
    this.#stopAwaiting()
    if (this.#isUnderWay()) this.#stopAwaiting = awaitText(this)
    this.place.endRecording()
    await ending
    if (ending && !this.#isUnderWay()) return
    this.#kept.save()
    const timer = setTimeout(() => this.#show({ isSlow: true }), patience)
    try {
      const whole = await this.#upload.finish().finally(() => clearTimeout(timer))
      const text = whole.trim()
      if (!text && this.#lastSound > 0) throw new Error(translateNow('chat.dictation.trouble.noWords'))
      const wasUnderWay = this.#isUnderWay()
      await awaitInputMethod()
      this.#show({ text, isAfterShell: this.place.isInOtherShell() })
      await this.place.awaitPrompt()
      if (this.#isUnderWay() === wasUnderWay && this.#tries === tries) this.#deliver(text)
    } catch (error) {
      const { message } = error as Error
      // Nothing goes out any more before the user has seen it.
      this.#holdSend(null)
      this.#show({ status: 'failed', trouble: message })
      // The text only comes when the user tries again.
      this.#stopAwaiting()
      if (!this.#isUnderWay()) {
        this.breakOff()
        return void toast.error(translateNow('chat.dictation.failedElsewhere'), { description: message })
      }
      if (this.place.home.isShown()) return
      const description = translateNow('chat.dictation.failedElsewhereHint', { problem: message })
      const action = { label: translateNow('common.open'), onClick: () => this.place.home.show() }
      toast.error(translateNow('chat.dictation.failedElsewhere'), { description, action })
    }
  }

  #deliver(text: string): void {
    const send = this.#heldSend
    this.#end()
    if (!text) {
      const description = translateNow(send || this.#isLeftUnsent ? 'chat.dictation.nothingSent' : 'chat.dictation.nothingHeardHint')
      return void toast.info(translateNow('chat.dictation.nothingHeard'), { description })
    }
    // A command is looked at before it runs: the service may have heard, or made up, anything.
    const isCommand = /^[/!]/.test(text)
    this.place.insert(text, send !== null && !isCommand)
    if (send && isCommand) this.#tellUnsent()
    else if (send) this.place.send(send, () => this.#tellUnsent())
    else if (this.#isCalledOff && this.place.home.isShown()) toast.info(translateNow('chat.dictation.notSent'))
    else if (this.#isCalledOff || this.#isLeftUnsent) this.#tellUnsent()
    // The recording is gone: a crash must not take its words.
    saveComposerTexts()
  }

  #tellUnsent(): void {
    const action = this.place.home.isShown() ? undefined : { label: translateNow('common.open'), onClick: () => this.place.home.show() }
    toast.info(translateNow('chat.dictation.unsent'), { description: translateNow('chat.dictation.unsentHint'), action })
  }

  #tellOfWait(): void {
    if (this.#hasToldOfWait) return
    this.#hasToldOfWait = true
    toast.info(translateNow('chat.dictation.waits'), { description: translateNow('chat.dictation.kept') })
  }

  #followDraft(): void {
    this.#kept.moveTo(this.place)
    this.#stopFollowing = this.place.follow((isWriting) => {
      this.#kept.moveTo(this.place)
      if (isWriting && this.#heldSend) this.#isCalledOff = true
      if (isWriting) this.#holdSend(null)
    })
  }

  #holdSend(send: HeldSend | null): void {
    this.#heldSend = send
    const isToBeSent = send !== null
    if (this.#state.isToBeSent === isToBeSent) return
    this.#show({ isToBeSent })
    this.#kept.change({ isToBeSent })
  }

  #isUnderWay(): boolean {
    return this.#id in useDictationStore.getState()
  }

  #end(isLeftBehind = false): void {
    void this.#microphone?.stop()
    this.#microphone = null
    this.#upload.close()
    this.#stopFollowing()
    this.#stopAwaiting()
    // What is left behind still says that it was to be sent.
    if (isLeftBehind) this.#kept.letGo()
    else {
      this.#holdSend(null)
      this.#kept.remove()
    }
    const { [this.#id]: _ended, ...others } = useDictationStore.getState()
    useDictationStore.setState(others, true)
  }

  #enter(): void {
    useDictationStore.setState({ [this.#id]: this.#state })
  }

  #show(change: Partial<DictationState>): void {
    this.#state = { ...this.#state, ...change }
    if (this.#isUnderWay()) this.#enter()
  }
}

registerRuntimeReset('restored', ({ runtimeKey, previousRuntimeKey }) => {
  if (runtimeKey === previousRuntimeKey) return
  // What was said to one server never goes to another.
  for (const dictation of listDictations()) {
    dictation.breakOff()
    toast.warning(translateNow('chat.dictation.serverChanged'))
  }
})

useUIStore.subscribe((state, before) => {
  const isTurningAway =
    state.isSettingsDialogOpen !== before.isSettingsDialogOpen || getOpenMainSurface(state) !== getOpenMainSurface(before)
  if (isTurningAway) for (const dictation of listDictations()) if (!dictation.place.home.isShown()) dictation.leave()
})

// A panel may lie over the chat as well, also one that an agent has opened.
useChatCoverStore.subscribe(({ isCovered }, before) => {
  if (!isCovered || before.isCovered) return
  for (const dictation of listDictations()) if (!dictation.place.home.target.isPinned) dictation.leave()
})

/** Safari doesn't finish what is first written when the page goes. */
function saveRecordings(): void {
  for (const dictation of listDictations()) dictation.save()
}

const isAnyAtRisk = () => listDictations().some((dictation) => dictation.isAtRisk)
holdReloads(isAnyAtRisk)
window.addEventListener('beforeunload', (event) => {
  saveRecordings()
  if (isAnyAtRisk()) event.preventDefault()
})
document.addEventListener('visibilitychange', saveRecordings)
// Phones close a page without that question.
window.addEventListener('pagehide', () => {
  for (const dictation of listDictations()) dictation.breakOff()
  saveComposerTexts()
})
