import { lastKeyPress } from '../../../ui/last-key'

/** In milliseconds. */
const longestTabStep = 1_000

/** Answers whether the user has come into the frame with the Tab key. The pointer is elsewhere then. */
export function followTabEntry(frame: HTMLIFrameElement, signal: AbortSignal): () => boolean {
  let isThereByTab = false
  // Only a moment later it is known where the focus has gone.
  window.addEventListener(
    'blur',
    () =>
      setTimeout(() => {
        const { key, age } = lastKeyPress()
        isThereByTab = document.activeElement === frame && key === 'Tab' && age < longestTabStep
      }),
    { signal },
  )
  return () => isThereByTab
}
