import { useConfigStore } from '../../config/config-store'
import { requestSmallModelGeneration } from '../../config/models/small-model'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { openChildStore } from '../../sessions/lists/child-store-sessions'
import { useUIStore } from '../../shell/ui-store'
import { findMessageIndex, findRevertPoint } from '../../sync/messages/message-order'
import { revertPointOf } from '../../sync/messages/visible-message-list'
import { toast, type ToastId } from '../../ui/toast'
import { takeVoiceTurn } from '../voice-turn'
import { speakInBrowser } from './browser-voice'
import { stopReading } from './reading-store'
import { MissingVoice, speakFromServer } from './server-voice'
import { cleanTextForSpeech, splitForService, splitForSpeech } from './speech-text'
import { detectLanguage } from './voice-choice'

export type ReadingRequest = {
  /** Markdown. */
  text: string
  /** The answer that it stands in. Only the provider of its model may make it shorter, as it knows the text already. */
  message?: { id: string; sessionID: string; providerID: string; modelID: string }
  /** Reading waits for this. False: nothing is read, and the user knows why. */
  isReady?: Promise<boolean>
}

/** What all voices are given. */
export type Speech = {
  pieces: readonly string[]
  language: string | null
  player: HTMLAudioElement
  /** The turn of this piece has come. */
  onPiece(index: number): void
  onSound(): void
  /** Resolves when the user wants to hear the rest. Without an error, somebody else has stopped the sound. */
  onInterruption(error?: Error): Promise<void>
  signal: AbortSignal
}

type Speak = (speech: Speech) => Promise<void>
type Pieces = Omit<Speech, 'onPiece'>

/** A change of the service counts from the next text on: it may not be set up yet. */
const voiceSettings = ['browserVoice', 'openaiVoice', 'openaiCompatibleVoice', 'sayVoice', 'localTtsVoiceId'] as const
/** The browser speaks a piece to its end as it has begun it. What comes from the server is tuned while it is heard. */
const browserSettings = [...voiceSettings, 'speechRate', 'speechPitch', 'speechVolume'] as const
const voicesOfServer = new Set(['openai', 'openai-compatible', 'say', 'local'])

const theBrowser = (): Speak => speakInBrowser
/** Somebody who chooses another voice meanwhile may have chosen the browser for it. */
const whoeverIsChosen = (): Speak => (voicesOfServer.has(useConfigStore.getState().voiceProvider) ? speakFromServer : speakInBrowser)

/** What the last one has failed of is no news once another begins. */
let failure: ToastId | null = null

/** Resolves when all is said, when `signal` ends it, and when it has failed and the user knows. */
export async function readAloud(request: ReadingRequest, player: HTMLAudioElement, signal: AbortSignal): Promise<void> {
  const stop = () => {
    // By then another text may be read.
    if (!signal.aborted) stopReading()
  }
  const endTurn = takeVoiceTurn(stop)
  const stopWatching = request.message && watchReverts(request.message, stop)
  // The notice stays for minutes: at the side it would lie over buttons, and a wide one would hide more of the text.
  const place = { onDismiss: stop, position: 'top-center', duration: Infinity } as const
  const control = {
    ...place,
    className: 'inset-x-0! mx-auto! w-fit!',
    action: { label: translateNow('chat.messageBody.tts.stop'), onClick: stop },
  }
  const prepare = () => toast.loading(translateNow('chat.messageBody.tts.preparing'), control)
  let notice = prepare()
  if (failure) toast.dismiss(failure)
  failure = null
  const onSound = () => toast.message(translateNow('chat.messageBody.tts.reading'), { id: notice, ...control })
  const onInterruption = async (error?: Error) => {
    await new Promise<void>((resolve, reject) => {
      signal.addEventListener('abort', reject)
      const action = { label: translateNow('chat.messageBody.tts.goOn'), onClick: resolve }
      toast.error(translateNow('chat.messageBody.tts.interrupted'), {
        id: notice,
        ...place,
        description: error && explainFailure(error),
        action,
      })
    })
    notice = prepare()
  }
  try {
    if ((await request.isReady) === false) return
    const text = await shorten(request, signal)
    const { voiceProvider, ttsInputMode, ttsChunkedMode, ttsFollowTextLanguage } = useConfigStore.getState()
    const isService = voiceProvider === 'openai' || voiceProvider === 'openai-compatible'
    const cleaned = cleanTextForSpeech(text)
    if (!cleaned) return void toast.info(translateNow('chat.messageBody.tts.nothingToRead'))
    // Some services make more of the text as it was written, or of all of it at once.
    const words = isService && ttsInputMode === 'raw' ? text.trim() : cleaned
    const language = ttsFollowTextLanguage ? detectLanguage(text, navigator.languages) : null
    const speakWith = (speaker: () => Speak, pieces: string[]) =>
      speakAll(speaker, { pieces, language, player, onSound, onInterruption, signal })
    if (!voicesOfServer.has(voiceProvider)) return await speakWith(theBrowser, splitForSpeech(cleaned))
    await speakWith(whoeverIsChosen, isService && !ttsChunkedMode ? splitForService(words) : splitForSpeech(words)).catch(
      (error: unknown) => {
        // Somebody who tries a voice in the settings wants to know what is missing.
        if (!(error instanceof MissingVoice) || !request.message) throw error
        return speakWith(theBrowser, splitForSpeech(cleaned)).catch(() => {
          throw error
        })
      },
    )
  } catch (error) {
    if (signal.aborted) return
    const setUp = () => useUIStore.getState().requestSettingsJump('voice', 'voice.provider')
    failure = toast.error(translateNow('chat.messageBody.tts.failed'), {
      description: explainFailure(error),
      // Somebody who tries a voice is in the settings already.
      ...(request.message && { action: { label: translateNow('chat.messageBody.tts.setUp'), onClick: setUp } }),
    })
  } finally {
    endTurn()
    stopWatching?.()
    toast.dismiss(notice)
  }
}

/**
 * Whoever chooses another voice meanwhile hears the present piece once more with it. What fails before anything is heard has failed;
 * later the user can go on where it ended.
 */
async function speakAll(speaker: () => Speak, { pieces, signal, ...speech }: Pieces): Promise<void> {
  let isHeard = false
  const onSound = () => {
    isHeard = true
    speech.onSound()
  }
  for (let present = 0; ;) {
    const start = present
    const speak = speaker()
    const settings = speak === speakInBrowser ? browserSettings : voiceSettings
    const change = new AbortController()
    const stopListening = useConfigStore.subscribe((next, former) => settings.some((key) => next[key] !== former[key]) && change.abort())
    const onPiece = (index: number) => {
      present = start + index
    }
    try {
      return await speak({ ...speech, pieces: pieces.slice(start), onPiece, onSound, signal: AbortSignal.any([signal, change.signal]) })
    } catch (error) {
      if (signal.aborted) throw error
      if (change.signal.aborted) continue
      // Pieces that are still on their way would be paid for and never heard.
      change.abort()
      if (!isHeard) throw error
      await speech.onInterruption(error as Error)
    } finally {
      stopListening()
    }
  }
}

/** Also those of other windows. */
function watchReverts({ id, sessionID }: NonNullable<ReadingRequest['message']>, onTakenBack: () => void): (() => void) | undefined {
  return openChildStore(getDirectoryForSession(sessionID))?.subscribe((state, previous) => {
    const start = state.session !== previous.session && revertPointOf(state, sessionID)
    if (start && findMessageIndex(state.message[sessionID] ?? [], id) >= findRevertPoint(state, sessionID, start)) onTakenBack()
  })
}

// ---- summaries

/** Some two minutes of speech. */
const longText = 1_800
const withoutSmallModel = 404

const instruction = `You get the answer of a coding agent. Tell the person what it says in a few sentences that are read aloud: what was done,
what came of it, and what is asked of them. No lists, code, paths or addresses. Write in the language of the answer, and nothing else.`

/** The text as it is, unless the user wants long ones summarized and a model does it. Why one that is there did not, the user is told. */
async function shorten({ text, message }: ReadingRequest, signal: AbortSignal): Promise<string> {
  if (useConfigStore.getState().ttsInputMode !== 'summarized' || !message || cleanTextForSpeech(text).length < longText) return text
  const { providerID: preferredProviderID, modelID: preferredModelID } = message
  const request = { prompt: text, system: instruction, preferredProviderID, preferredModelID, restrictToPreferredProvider: true }
  try {
    const response = await requestSmallModelGeneration(request, { signal, silentStatuses: [withoutSmallModel] })
    const answer: unknown = await response.json()
    return response.ok && isRecord(answer) && typeof answer.text === 'string' && answer.text.trim() ? answer.text : text
  } catch {
    signal.throwIfAborted()
    return text
  }
}

registerRuntimeReset('caches', ({ runtimeKey, previousRuntimeKey }) => {
  if (runtimeKey !== previousRuntimeKey) stopReading()
})
// Some browsers speak on after the page has gone.
window.addEventListener('pagehide', stopReading)
