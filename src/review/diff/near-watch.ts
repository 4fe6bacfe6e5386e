/** In pixels around the screen: what is nearer is read ahead. */
const nearby = 1_200

type Listener = (isNear: boolean) => void

export type NearWatch = {
  begin(scroller: HTMLElement): void
  end(): void
  /** Tells whenever the element comes near the screen or leaves it. Answers how to stop that. */
  watch(element: Element, listener: Listener): () => void
}

/** One observer for all files of a list: there may be hundreds. */
export function createNearWatch(): NearWatch {
  const listeners = new Map<Element, Listener>()
  let observer: IntersectionObserver | null = null
  return {
    begin(root) {
      observer = new IntersectionObserver((entries) => {
        for (const { target, isIntersecting } of entries) listeners.get(target)?.(isIntersecting)
      }, { root, rootMargin: `${nearby}px 0px` })
      for (const element of listeners.keys()) observer.observe(element)
    },
    end() {
      observer?.disconnect()
      observer = null
    },
    watch(element, listener) {
      listeners.set(element, listener)
      observer?.observe(element)
      return () => {
        listeners.delete(element)
        observer?.unobserve(element)
      }
    },
  }
}
