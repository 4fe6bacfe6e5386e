import { useConfigStore } from '../../config/config-store'
import { findModel, speakingModels } from '../../contract/speech-models'
import { openAiAddress, sayStatus, voiceKeys } from '../../contract/voice'
import { translateNow } from '../../i18n/translate-now'
import { pause } from '../../lib/pause'
import { callServer, readRefusal, ServerCallError } from '../../runtime/call-server'
import { runtimeFetch } from '../../runtime/request'
import type { Speech } from './read-aloud'
import { chooseVoice } from './voice-choice'

/** This many pieces are fetched while one is heard. More would be paid for and perhaps never heard. */
const ahead = 2

/**
 * So many milliseconds a piece is asked for again and again: services stumble, and the server may be starting anew, which takes long
 * on a busy machine. Who waits for the first word is told sooner.
 */
const patience = { first: 4_000, later: 45_000 }
const longestPause = 4_000

/** The voice that was chosen isn't set up, not there, or speaks another language. */
export class MissingVoice extends Error {}

/** Plays what the server has spoken: by a speech service, or by its own machine. */
export async function speakFromServer({ pieces, language, player, onPiece, onSound, onInterruption, signal }: Speech): Promise<void> {
  const { path, ...voice } = await chooseServerVoice(language, signal)
  const sounds: Promise<Blob>[] = []
  let asked = 0
  const fetchUpTo = (end: number) => {
    for (; asked < Math.min(end, pieces.length); asked += 1) {
      const sound = fetchSound(path, { text: pieces[asked], ...voice }, asked ? patience.later : patience.first, signal)
      // A failure is looked at in its turn.
      sound.catch(() => {})
      sounds.push(sound)
    }
  }
  tune(player)
  const stopListening = useConfigStore.subscribe(() => tune(player))
  try {
    for (const [index] of pieces.entries()) {
      onPiece(index)
      fetchUpTo(index + 1)
      // Whoever has heard it needs it no more: those of a long answer would fill the memory.
      const sound = await sounds.shift()!
      fetchUpTo(index + 1 + ahead)
      await play(player, sound, { onSound, onInterruption, signal })
      // Of a later piece there may be nothing to say.
      if (index === 0 && !player.duration) throw new Error(translateNow('chat.messageBody.tts.noSound'))
    }
  } finally {
    stopListening()
  }
}

/** The voice stays as high as it is. */
function tune(player: HTMLAudioElement): void {
  const { speechRate, speechVolume } = useConfigStore.getState()
  // Each sound begins with the first one.
  player.defaultPlaybackRate = speechRate
  player.playbackRate = speechRate
  player.volume = Math.min(Math.max(speechVolume, 0), 1)
}

async function chooseServerVoice(language: string | null, signal: AbortSignal) {
  const { voiceProvider, openaiVoice, sayVoice, openaiCompatibleUrl, openaiCompatibleVoice, openaiCompatibleTtsModel } =
    useConfigStore.getState()
  const path = '/api/tts/speak'
  if (voiceProvider === 'openai') {
    const { keys } = await callServer('/api/voice/keys', voiceKeys, { signal })
    if (!Object.values(keys).includes(new URL(openAiAddress).origin)) throw new MissingVoice(translateNow('chat.messageBody.tts.noKey'))
    return { path, voice: openaiVoice }
  }
  if (voiceProvider === 'openai-compatible') {
    if (!openaiCompatibleUrl.trim()) throw new MissingVoice(translateNow('chat.messageBody.tts.noAddress'))
    return { path, voice: openaiCompatibleVoice || 'alloy', model: openaiCompatibleTtsModel, baseURL: openaiCompatibleUrl }
  }
  if (voiceProvider === 'local') {
    const { localTtsModelId, localTtsVoiceId } = useConfigStore.getState()
    const model = findModel(speakingModels, localTtsModelId)
    if (language && language !== model.language)
      throw new MissingVoice(translateNow('chat.messageBody.tts.otherLanguage', { voice: model.name }))
    return { path: '/api/dictation/tts/speak', model: model.id, voice: localTtsVoiceId }
  }
  const { voices } = await callServer('/api/tts/say/status', sayStatus, { signal })
  const find = (wanted: string | null) => chooseVoice(voices, sayVoice, wanted, navigator.languages)
  // The first one of a list by the alphabet speaks Afrikaans.
  const voice = find(language) ?? find(navigator.language) ?? voices[0]
  if (!voice) throw new MissingVoice(translateNow('chat.messageBody.tts.noSystemVoice'))
  return { path: '/api/tts/say/speak', voice: voice.name }
}

async function fetchSound(path: string, body: object, longest: number, signal: AbortSignal): Promise<Blob> {
  const end = Date.now() + longest
  for (let wait = 1_000; ; wait = Math.min(wait * 2, longestPause)) {
    try {
      return await requestSound(path, body, signal)
    } catch (error) {
      // Asking again after a refusal would change nothing.
      const isRefused = error instanceof ServerCallError && error.status < 500
      if (signal.aborted || isRefused || Date.now() + wait > end) throw error
      await Promise.race([pause(wait), new Promise((_, reject) => signal.addEventListener('abort', reject))])
    }
  }
}

async function requestSound(path: string, body: object, signal: AbortSignal): Promise<Blob> {
  const json = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
  const response = await runtimeFetch(path, { ...json, signal })
  if (response.ok) return response.blob()
  throw await readRefusal(response)
}

type Listener = Pick<Speech, 'onSound' | 'onInterruption' | 'signal'>

async function play(player: HTMLAudioElement, sound: Blob, { onSound, onInterruption, signal }: Listener): Promise<void> {
  signal.throwIfAborted()
  const address = URL.createObjectURL(sound)
  const listening = new AbortController()
  try {
    await new Promise<void>((resolve, reject) => {
      const fail = () => reject(new Error(translateNow('chat.messageBody.tts.noSound')))
      player.addEventListener('ended', () => resolve(), { signal: listening.signal })
      player.addEventListener('error', fail, { signal: listening.signal })
      player.addEventListener('playing', () => player.duration > 0 && onSound(), { signal: listening.signal })
      // What ends it before it has begun is a pause, too.
      const start = () => player.play().catch((error: Error) => error.name !== 'AbortError' && fail())
      // A call, headphones that are pulled out and keys for media stop the sound, and only some of them let it go on.
      player.addEventListener(
        'pause',
        () => {
          if (!player.ended) onInterruption().then(start, () => {})
        },
        { signal: listening.signal },
      )
      signal.addEventListener(
        'abort',
        () => {
          player.pause()
          fail()
        },
        { signal: listening.signal },
      )
      player.src = address
      void start()
    })
  } finally {
    listening.abort()
    // The browser may still be loading what was stopped just now, and would complain.
    setTimeout(() => URL.revokeObjectURL(address), 5_000)
  }
}
