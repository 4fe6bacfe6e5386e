import { lastKeyPress } from './last-key'
import { isTextEntryTarget } from './text-entry'

/** In milliseconds, also for who stops to think. After it the focus may come without the mouse, as a screen reader moves it. */
const longestPause = 5_000
/** Nothing tells where a finger has tapped, and none does so sooner after a letter. */
const longestPauseByTouch = 300
/** In milliseconds. Given back sooner, the focus would still go to the page. */
const handover = 30

/**
 * Many pages put the caret into a field when they load, and those of a project load anew while the agent works on it. With this as the
 * `ref` of what such a page lies in, the focus stays with whoever is typing elsewhere.
 */
export function leaveFocusToWriter(place: HTMLElement | null): () => void {
  const look = ({ target, relatedTarget }: FocusEvent) => {
    const { key, age } = lastKeyPress()
    // Only where the window itself moves the focus, it is told where to.
    if (relatedTarget || !isTextEntryTarget(target)) return
    // Chromium lets pages take it behind another panel or a dialog, too, where nobody can have meant them.
    const isInFront = place?.closest('[inert], [aria-hidden="true"]') === null
    const pause = navigator.maxTouchPoints > 0 ? longestPauseByTouch : longestPause
    if (isInFront && (key === 'Tab' || age > pause)) return
    setTimeout(() => {
      // With one hand on the mouse people click there right after a letter. Nothing tells that from a page that takes the focus itself.
      if (!place?.contains(document.activeElement) || place.matches(':hover')) return
      focusAgain(target as HTMLElement)
    }, handover)
  }
  document.addEventListener('focusout', look)
  return () => document.removeEventListener('focusout', look)
}

/** Some fields select all of their text when they get the focus, and the next letter would take its place. Editors keep the caret. */
export function focusAgain(field: HTMLElement): void {
  const { selectionStart, selectionEnd } = field as HTMLInputElement
  field.focus({ preventScroll: true })
  if (typeof selectionStart === 'number') (field as HTMLInputElement).setSelectionRange(selectionStart, selectionEnd)
}
