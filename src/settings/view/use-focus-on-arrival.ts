import { type RefObject, useEffect, useRef } from 'react'

/** Pages come with a file of their own. */
const patience = 5_000

type Arrival = {
  page: string | null
  visit: number
  /** The list beside the page is shown in its place. */
  isList: boolean
  hasOneColumn: boolean
  /** Set by whoever chooses a page without a pointer. */
  byKeyboardRef: RefObject<boolean>
}

/**
 * The keyboard and screen readers go on with the page that was opened, or at the entry that it was opened from. Beside the
 * navigation a pointer leaves the focus where it is.
 */
export function useFocusOnArrival(
  view: RefObject<HTMLElement | null>,
  { page, visit, isList, hasOneColumn, byKeyboardRef }: Arrival,
): void {
  const place = useRef({ page, visit, isList })
  useEffect(() => {
    const left = place.current
    place.current = { page, visit, isList }
    const isWanted = hasOneColumn || byKeyboardRef.current
    byKeyboardRef.current = false
    const isSame = left.page === page && left.visit === visit && left.isList === isList
    if (!view.current || !isWanted || isSame) return undefined
    // The list of all pages is new and begins at its top: it scrolls to where it was left.
    if (!page) return focusWhenThere(view.current, `[data-settings-page="${left.page}"]`, { preventScroll: false })
    return focusWhenThere(view.current, isList ? 'nav button' : '[data-settings-page-heading]')
  }, [view, page, visit, isList, hasOneColumn, byKeyboardRef])
}

/** Whoever goes on meanwhile is left alone. Answers how to stop. */
export function focusWhenThere(view: HTMLElement, selector: string, options: FocusOptions = { preventScroll: true }): () => void {
  const controller = new AbortController()
  const { signal } = controller
  const stop = () => controller.abort()
  const look = () => {
    const element = view.querySelector<HTMLElement>(selector)
    if (!element || signal.aborted) return
    stop()
    element.focus(options)
  }
  const observer = new MutationObserver(look)
  const timer = setTimeout(stop, patience)
  signal.addEventListener('abort', () => {
    observer.disconnect()
    clearTimeout(timer)
  })
  for (const type of ['pointerdown', 'keydown', 'focusin']) view.addEventListener(type, stop, { capture: true, signal })
  observer.observe(view, { childList: true, subtree: true })
  look()
  return stop
}
