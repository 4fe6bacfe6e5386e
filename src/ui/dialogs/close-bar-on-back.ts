import { enterOverlayStack } from './overlay-stack'

/**
 * For a bar that finds something in what lies below it. A phone's way back is its Escape: else it would close the whole panel, or lead
 * to the session before. Answers how to stop.
 */
export function closeBarOnBack(bar: Element, close: () => void): () => void {
  let leave: (() => void) | null = null
  const setShown = (isShown: boolean) => {
    leave?.()
    leave = isShown ? enterOverlayStack(close, false) : null
  }
  // A panel that is put away keeps its search.
  const observer = new IntersectionObserver((entries) => setShown(entries.at(-1)!.isIntersecting))
  observer.observe(bar)
  return () => {
    observer.disconnect()
    setShown(false)
  }
}
