import { findFirst } from './find-first'

/** In pixels around the screen: what is nearer is read ahead. */
const nearby = 1_200
/** So far, in pixels, somebody may scroll before it is looked again. */
const tolerance = 100

type Listener = (isNear: boolean) => void

export type NearWatch = {
  begin(scroller: HTMLElement): void
  end(): void
  /** Tells whenever the element comes near the screen or leaves it. Answers how to stop that. */
  watch(element: Element, listener: Listener): () => void
}

/**
 * For all files of a list: there may be hundreds, one below the other. An observer of the browser's would measure each of them in
 * every frame.
 */
export function createNearWatch(): NearWatch {
  const listeners = new Map<Element, Set<Listener>>()
  let inOrder: Element[] | null = null
  let near = new Set<Element>()
  let area: HTMLElement | null = null
  let seenAt = -Infinity
  let frame = 0
  let resizes: ResizeObserver | null = null

  const look = () => {
    if (!area || area.clientHeight === 0) return
    seenAt = area.scrollTop
    inOrder ??= [...listeners.keys()].sort((one, other) => (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1))
    const screen = area.getBoundingClientRect()
    const before = near
    near = new Set()
    for (let place = findFirst(inOrder, (element) => element.getBoundingClientRect().bottom > screen.top - nearby); place < inOrder.length; place++) {
      const element = inOrder[place]!
      if (element.getBoundingClientRect().top > screen.bottom + nearby) break
      near.add(element)
    }
    const tell = (element: Element, isNear: boolean) => listeners.get(element)?.forEach((listener) => listener(isNear))
    for (const element of before) if (!near.has(element)) tell(element, false)
    for (const element of near) if (!before.has(element)) tell(element, true)
  }
  const plan = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      look()
    })
  }
  const onScroll = () => {
    if (Math.abs(area!.scrollTop - seenAt) >= tolerance) look()
  }
  return {
    begin(scroller) {
      area = scroller
      area.addEventListener('scroll', onScroll, { passive: true })
      resizes = new ResizeObserver(plan)
      for (const element of [scroller, scroller.firstElementChild!]) resizes.observe(element)
    },
    end() {
      cancelAnimationFrame(frame)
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
        inOrder = null
      }
    },
  }
}
