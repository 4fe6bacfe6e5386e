import { findFirst } from '../../lib/find-first'

/** In pixels around the screen: what is nearer is read ahead. */
const nearby = 1_200
/** In milliseconds: what will be on screen by then is read ahead, too. */
const foresight = 1_000
/** In pixels, however fast somebody scrolls. */
const mostAhead = 5_000
/** So far, in pixels, somebody may scroll before it is looked again. */
const tolerance = 100

type Listener = (isNear: boolean) => void

export type NearWatch = {
  begin(scroller: HTMLElement): void
  end(): void
  /** Tells whenever the element comes near the screen or leaves it. Answers how to stop that. */
  watch(element: Element, listener: Listener): () => void
  /** Tells once more whether it is near, after it and others have changed their heights. */
  lookAgain(element: Element): void
}

/**
 * For all files of a list: there may be hundreds, one below the other. An observer of the browser's would measure each of them in
 * every frame.
 */
export function createNearWatch(): NearWatch {
  const listeners = new Map<Element, Set<Listener>>()
  let inOrder: Element[] | null = null
  let near = new Set<Element>()
  const asked = new Set<Element>()
  let area: HTMLElement | null = null
  let seen = { top: -Infinity, time: 0 }
  let resting: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  let resizes: ResizeObserver | null = null

  const look = () => {
    if (!area || area.clientHeight === 0) return
    const ahead = foresee(seen, area)
    seen = { top: area.scrollTop, time: performance.now() }
    inOrder ??= [...listeners.keys()].sort((one, other) => (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1))
    const screen = area.getBoundingClientRect()
    const before = near
    near = new Set()
    for (
      let place = findFirst(inOrder, (element) => element.getBoundingClientRect().bottom > screen.top - nearby + Math.min(0, ahead));
      place < inOrder.length;
      place++
    ) {
      const element = inOrder[place]!
      if (element.getBoundingClientRect().top > screen.bottom + nearby + Math.max(0, ahead)) break
      near.add(element)
    }
    const tell = (element: Element, isNear: boolean) => listeners.get(element)?.forEach((listener) => listener(isNear))
    for (const element of before) if (!near.has(element)) tell(element, false)
    for (const element of near) if (!before.has(element) || asked.has(element)) tell(element, true)
    asked.clear()
  }
  const plan = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      look()
    })
  }
  const onScroll = () => {
    clearTimeout(resting)
    resting = setTimeout(look, foresight)
    if (Math.abs(area!.scrollTop - seen.top) >= tolerance) look()
  }
  return {
    begin(scroller) {
      area = scroller
      area.addEventListener('scroll', onScroll, { passive: true })
      resizes = new ResizeObserver(plan)
      for (const element of [scroller, scroller.firstElementChild!]) resizes.observe(element)
      // Before anything is painted: what is near begins as it will go on.
      look()
    },
    end() {
      cancelAnimationFrame(frame)
      clearTimeout(resting)
      frame = 0
      area?.removeEventListener('scroll', onScroll)
      resizes?.disconnect()
      area = resizes = null
    },
    watch(element, listener) {
      const known = listeners.get(element)
      if (known) {
        known.add(listener)
        if (near.has(element)) listener(true)
      } else {
        listeners.set(element, new Set([listener]))
        inOrder = null
        plan()
      }
      return () => {
        const left = listeners.get(element)
        left?.delete(listener)
        if (left?.size !== 0) return
        listeners.delete(element)
        near.delete(element)
        asked.delete(element)
        inOrder = null
      }
    },
    lookAgain(element) {
      // By the next frame but one whoever reads here has been brought back to the same line.
      if (asked.size === 0) requestAnimationFrame(plan)
      asked.add(element)
    },
  }
}

/** How far somebody will have scrolled soon, in pixels; less than 0 is up. Who jumps doesn't go on that way. */
function foresee(seen: { top: number; time: number }, { scrollTop, clientHeight }: HTMLElement): number {
  const moved = scrollTop - seen.top
  if (Math.abs(moved) > 2 * clientHeight) return 0
  const way = (moved / Math.max(1, performance.now() - seen.time)) * foresight
  return Math.max(-mostAhead, Math.min(mostAhead, way))
}
