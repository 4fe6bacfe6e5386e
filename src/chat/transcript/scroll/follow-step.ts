/** In this time a glide covers about two thirds of what is left. */
const glideTime = 70

type Step = { top: number; target: number; viewHeight: number; elapsed: number }

/** Where a glide is one frame later. It never covers more than one view: a longer way is jumped first. */
export function nextGlideTop({ top, target, viewHeight, elapsed }: Step): number {
  const distance = Math.min(target - top, viewHeight)
  const step = Math.max(2, distance * (1 - Math.exp(-elapsed / glideTime)))
  return Math.min(target, target - distance + step)
}

/** Room above an element at which following stops. */
const holdMargin = 16

/**
 * A page that the agent draws arrives at once and is read from its top. Answers a function that gives the scroll position
 * beyond which following must not go, if there is such an element; each of them stops it once.
 */
export function createFollowHolds(node: HTMLElement) {
  const spent = new WeakSet<Element>()
  const candidates = () => Array.from(node.querySelectorAll('[data-follow-hold]')).filter((element) => !spent.has(element))
  /** An element that stops following moves the end when it comes, so the many frames of a glide to one end needn't search again. */
  let searched = { target: -1, elements: [] as Element[] }
  return {
    find(top: number, target: number): { limit: number; element: Element } | undefined {
      if (searched.target !== target) searched = { target, elements: candidates() }
      for (const element of searched.elements) {
        if (spent.has(element)) continue
        const limit = top + element.getBoundingClientRect().top - node.getBoundingClientRect().top - holdMargin
        if (top > limit + 1) spent.add(element)
        // Text that streams below it may push it out of sight, but its own height may not.
        else if (target > limit && element.getBoundingClientRect().height > node.clientHeight / 2) return { limit, element }
      }
      return undefined
    },
    spend: (element: Element) => void spent.add(element),
    spendAll: () => candidates().forEach((element) => spent.add(element)),
  }
}
