import { isTextEntryTarget } from '../ui/text-entry'

/** Set on the page while nobody goes about it with keys. The styles then draw a ring only around what is written in. */
const mark = 'data-without-keys'
const movingKeys = new Set(['Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'])

/**
 * What closes gives the focus back to the button that had opened it. After typing, browsers draw a ring around that, and on a phone it
 * would stay there. Answers how to stop.
 */
export function hideFocusRing(): () => void {
  const root = document.documentElement
  root.setAttribute(mark, '')
  const stopped = new AbortController()
  const listening = { signal: stopped.signal, capture: true }
  window.addEventListener(
    'keydown',
    ({ key, target }) => {
      if (movingKeys.has(key) && (key === 'Tab' || !isTextEntryTarget(target))) root.removeAttribute(mark)
    },
    listening,
  )
  for (const type of ['pointerdown', 'popstate']) window.addEventListener(type, () => root.setAttribute(mark, ''), listening)
  return () => {
    stopped.abort()
    root.removeAttribute(mark)
  }
}
