/*
 * Scrolls an area to its end whenever its content grows, as long as following is on. Wheel and
 * touch can only switch it off; the scroll listener can do both, and reaching the end switches it
 * on again. All of this lives in one effect, so a new area or a new stream starts out following.
 */
import { useEffect } from 'react'

/** Keeps the end of a growing text in view within its own scroll area, until the user scrolls back in it. */
export function useFollowGrowth(area: HTMLElement | null, isGrowing: boolean): void {
  useEffect(() => {
    // The content is watched and not the area, whose own height stops changing once it reaches its
    // maximum.
    const content = area?.firstElementChild
    if (!area || !content || !isGrowing) return undefined
    const distanceToEnd = () => area.scrollHeight - area.clientHeight - area.scrollTop
    // Plain variables are enough, as nothing drawn depends on them.
    let isFollowing = true
    let lastOffset = area.scrollTop
    let touchStart = 0

    const listeners = new AbortController()
    // One signal removes all four listeners. Passive ones can't block the scrolling they watch.
    const options = { passive: true, signal: listeners.signal }
    // Turning the wheel up stops the following before the next growth could pull the view down
    // again.
    area.addEventListener('wheel', ({ deltaY }) => (isFollowing &&= deltaY >= 0), options)
    area.addEventListener('touchstart', ({ touches }) => (touchStart = touches[0]?.clientY ?? 0), options)
    // A finger that moves down scrolls back. From 300 to 303 is taken for trembling, from 300 to
    // 310 stops the following.
    area.addEventListener('touchmove', ({ touches }) => (isFollowing &&= (touches[0]?.clientY ?? 0) - touchStart <= 4), options)
    area.addEventListener(
      'scroll',
      () => {
        // The end is tested first, with 2px to spare for fractional offsets. Moving back by other
        // means, such as the scrollbar or keys, is noticed by the offset shrinking by more than
        // 1px.
        if (distanceToEnd() <= 2) isFollowing = true
        else if (area.scrollTop < lastOffset - 1) isFollowing = false
        // Also updated after the hook's own scrolling, so the next comparison is with the real
        // last position.
        lastOffset = area.scrollTop
      },
      options,
    )

    const observer = new ResizeObserver(() => {
      if (isFollowing && distanceToEnd() > 1) area.scrollTo({ top: area.scrollHeight })
    })
    // The observer also reports once when it starts, so a text that is already long is shown from
    // its end.
    observer.observe(content)
    return () => {
      listeners.abort()
      observer.disconnect()
    }
  }, [area, isGrowing])
}
