import { useConfigStore } from '../../config/config-store'
import { translateNow } from '../../i18n/translate-now'
import { pause } from '../../lib/pause'
import type { Speech } from './read-aloud'
import { splitForBrowser } from './speech-text'
import { chooseVoice, languageOf } from './voice-choice'

/**
 * Voices that never begin are not there, whatever the browser lists. Some browsers speak although they list none, and Firefox on
 * Linux needs seconds to find its own when it is first asked to speak.
 */
const patience = 6_000

/** The browser forgets one that nobody holds, and then never says that it has ended. */
let spoken: SpeechSynthesisUtterance | null = null

/** Rejects with a sentence for the user. */
export async function speakInBrowser({ pieces, language, onPiece, onSound, signal }: Speech): Promise<void> {
  if (!('speechSynthesis' in window)) throw new Error(translateNow('chat.messageBody.tts.noBrowserVoice'))
  const { browserVoice, speechRate, speechPitch, speechVolume } = useConfigStore.getState()
  const voices = (await waitForBrowserVoices()).map((voice) => ({ name: voice.name, locale: voice.lang, voice }))
  // By now another text may be read, which would be cancelled.
  signal.throwIfAborted()
  const tag = findTag(language)
  // Without a voice the browser takes its best one for the language, unless its voices have another name for that.
  const isFound = voices.some(({ locale }) => locale.split(/[-_]/)[0]!.toLowerCase() === tag.split('-')[0])
  const wanted = browserVoice ? language : isFound ? null : tag
  const chosen = chooseVoice(voices, browserVoice, wanted, navigator.languages)?.voice
  speechSynthesis.cancel()
  // What is said right after that would be cancelled with it.
  await pause(50)
  for (const [index, piece] of pieces.entries()) {
    onPiece(index)
    for (const part of splitForBrowser(piece, speechRate)) {
      signal.throwIfAborted()
      const utterance = new SpeechSynthesisUtterance(part)
      Object.assign(utterance, { rate: speechRate, pitch: speechPitch, volume: Math.min(Math.max(speechVolume, 0), 1) })
      if (chosen) utterance.voice = chosen
      utterance.lang = chosen?.lang ?? tag
      await speakPart(utterance, onSound, signal)
    }
  }
}

function findTag(language: string | null): string {
  return navigator.languages.find((tag) => !language || languageOf(tag) === language) ?? language ?? 'en'
}

async function speakPart(utterance: SpeechSynthesisUtterance, onSound: () => void, signal: AbortSignal): Promise<void> {
  const listening = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    await new Promise<void>((resolve, reject) => {
      const fail = () => reject(new Error(translateNow('chat.messageBody.tts.noBrowserVoice')))
      const stop = () => {
        // The voice would begin after all, when nobody waits for it any more.
        speechSynthesis.cancel()
        fail()
      }
      timer = setTimeout(stop, patience)
      utterance.onstart = () => {
        clearTimeout(timer)
        onSound()
      }
      utterance.onend = () => resolve()
      utterance.onerror = fail
      signal.addEventListener('abort', stop, { signal: listening.signal })
      spoken = utterance
      speechSynthesis.speak(spoken)
    })
  } finally {
    clearTimeout(timer)
    listening.abort()
    spoken = null
  }
}

/** Browsers load their voices when they are first asked for them. */
export async function waitForBrowserVoices(): Promise<SpeechSynthesisVoice[]> {
  if (!('speechSynthesis' in window)) return []
  if (speechSynthesis.getVoices().length === 0) {
    await Promise.race([pause(1_000), new Promise((resolve) => speechSynthesis.addEventListener('voiceschanged', resolve, { once: true }))])
  }
  return speechSynthesis.getVoices()
}
