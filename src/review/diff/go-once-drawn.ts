import type { SteadyScroll } from './steady-scroll'

/** Whoever scrolls earlier than that wants to be elsewhere. */
const longestWait = 10_000

/** Tries to go to a place whenever lines were drawn, until `goThere` answers true. Answers how to stop that. */
export function goOnceDrawn(area: HTMLElement, steadyScroll: SteadyScroll, goThere: () => boolean): () => void {
  // With its scrollbar and the search.
  const list = area.closest('[data-review-list]') ?? area
  const forget = steadyScroll.onDrawn(() => goThere() && stop())
  const stop = () => {
    clearTimeout(timer)
    forget()
    for (const event of ['wheel', 'pointerdown', 'keydown']) list.removeEventListener(event, stop)
  }
  const timer = setTimeout(stop, longestWait)
  for (const event of ['wheel', 'pointerdown', 'keydown']) list.addEventListener(event, stop, { passive: true })
  return stop
}
