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
  let [width, lowest] = [0, 0]
  const measure = () => {
    // Turned to its other side, it has another height.
    lowest = viewport.width === width ? Math.min(lowest, viewport.height) : viewport.height
    width = viewport.width
  }
  composer.addEventListener('focusin', () => {
    width = 0
    measure()
  }, { signal })
  viewport.addEventListener('resize', measure, { signal })
  // The browser has made a scroll of what began as a tap.
  window.addEventListener('pointercancel', ({ target }) => {
    const field = document.activeElement
    if (composer.contains(target as Node) || !composer.contains(field) || !isTextEntryTarget(field)) return
    if (viewport.height - lowest >= smallestKeyboard) (field as HTMLElement).blur()
  }, { signal })
}
