import { isTextEntryTarget } from '../../../ui/text-entry'

/** In pixels. Less is a bar of the browser. */
const smallestKeyboard = 130

/**
 * Android's Back puts the keyboard away and leaves the focus in the text. Whoever scrolls after that reads: the text loses the focus,
 * and the next tap on it brings the keyboard back. Keyboards that are no part of the screen never made the window lower.
 */
export function leaveOnceKeyboardIsGone(composer: HTMLElement, signal: AbortSignal): void {
  const viewport = window.visualViewport
  if (!viewport) return
  let [width, lowest, highest] = [0, 0, 0]
  const measure = () => {
    // Turned to its other side, it has another height.
    if (viewport.width !== width) [width, lowest, highest] = [viewport.width, Infinity, 0]
    lowest = Math.min(lowest, viewport.height)
    highest = Math.max(highest, viewport.height)
  }
  composer.addEventListener(
    'focusin',
    () => {
      width = 0
      measure()
    },
    { signal },
  )
  viewport.addEventListener('resize', measure, { signal })
  // The browser has made a scroll of what began as a tap.
  window.addEventListener(
    'pointercancel',
    ({ target }) => {
      const field = document.activeElement
      if (composer.contains(target as Node) || !composer.contains(field) || !isTextEntryTarget(field)) return
      // Keyboards grow and shrink, too, with what they offer.
      if (highest - lowest >= smallestKeyboard && highest - viewport.height < smallestKeyboard) (field as HTMLElement).blur()
    },
    { signal },
  )
}
