import { useLayoutEffect, type RefObject } from 'react'
import { prefersReducedMotion } from '../../../ui/layout-transition'

const longestWait = 150

/**
 * Keeps a transcript that was just opened out of sight while its height still changes from frame to frame. As a rule it is
 * settled before the first of them is painted. `fades`: something else was on screen while it loaded.
 */
export function useTimelineReveal(rootRef: RefObject<HTMLElement | null>, scrollRef: RefObject<HTMLElement | null>, fades: boolean): void {
  useLayoutEffect(() => {
    const [root, node] = [rootRef.current, scrollRef.current]
    if (!root || !node) return undefined
    root.dataset.timelineReveal = 'pending'
    const startedAt = performance.now()
    let height = 0
    // By then the list has drawn the rows that fill the view.
    queueMicrotask(() => (height = node.scrollHeight))
    const check = () => {
      const isSettled = node.scrollHeight === height || performance.now() - startedAt > longestWait
      height = node.scrollHeight
      if (!isSettled) frame = requestAnimationFrame(check)
      else {
        delete root.dataset.timelineReveal
        if (fades && !prefersReducedMotion()) node.animate({ opacity: [0, 1] }, { duration: 160, easing: 'ease-out' })
      }
    }
    let frame = requestAnimationFrame(check)
    return () => {
      cancelAnimationFrame(frame)
      delete root.dataset.timelineReveal
    }
  }, [rootRef, scrollRef, fades])
}
