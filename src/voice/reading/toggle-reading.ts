import { translateNow } from '../../i18n/translate-now'
import { toast } from '../../ui/toast'
import { useDictationStore } from '../dictation-store'
import type { ReadingRequest } from './read-aloud'
import { stopReading, useReadingStore } from './reading-store'

const silence = 'data:audio/wav;base64,UklGRigAAABXQVZFZm10IBIAAAABAAEARKwAAIhYAQACABAAAABkYXRhAgAAAAEA'

/** Reads a text aloud in place of what is being read, or ends that when it is the same. `key` tells them apart. */
export function toggleReading(key: string, request: ReadingRequest): void {
  const former = useReadingStore.getState().reading
  stopReading()
  if (former?.key === key) return
  // The microphone would write the voice down.
  for (const { dictation } of Object.values(useDictationStore.getState())) dictation.leave()

  const end = new AbortController()
  const reading = {
    key,
    sessionId: request.message?.sessionID,
    stop() {
      end.abort()
      if (useReadingStore.getState().reading === reading) useReadingStore.setState({ reading: null })
    },
  }
  useReadingStore.setState({ reading })
  const player = openPlayer()
  import('./read-aloud')
    .then(
      (module) => module.readAloud(request, player, end.signal),
      () => toast.error(translateNow('layout.view.loadFailed')),
    )
    .finally(reading.stop)
}

/** Some browsers let a page make sound only if it began to within the user's press. The words come later. */
function openPlayer(): HTMLAudioElement {
  const player = new Audio(silence)
  player.play().catch(() => {})
  if ('speechSynthesis' in window) speechSynthesis.speak(new SpeechSynthesisUtterance(''))
  return player
}
