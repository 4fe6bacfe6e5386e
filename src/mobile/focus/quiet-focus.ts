import { isTextEntryTarget } from '../../ui/text-entry'

// What closes gives the focus back to the button that had opened it. Browsers draw a ring around that when something was typed before,
// and on a phone it would stay there: neither a swipe nor the back gesture counts for them as a press elsewhere.

const movingKeys = new Set(['Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'])

/** Shows who has got the focus only to those who go about the page with keys. Answers how to stop. */
export function quietFocus(): () => void {
  let usesKeys = false
  const stopped = new AbortController()
  const listening = { signal: stopped.signal, capture: true }
  window.addEventListener('keydown', ({ key, target }) => {
    if (movingKeys.has(key) && (key === 'Tab' || !isTextEntryTarget(target))) usesKeys = true
  }, listening)
  for (const type of ['pointerdown', 'popstate']) window.addEventListener(type, () => void (usesKeys = false), listening)

  const { focus } = HTMLElement.prototype
  HTMLElement.prototype.focus = function focusQuietly(options) {
    const isDecided = usesKeys || options?.focusVisible !== undefined || isTextEntryTarget(this)
    // Inherited and not copied: the library of the popups finds out which options a browser reads.
    focus.call(this, isDecided ? options : Object.create(options ?? null, { focusVisible: { value: false } }))
  }
  return () => {
    stopped.abort()
    HTMLElement.prototype.focus = focus
  }
}
