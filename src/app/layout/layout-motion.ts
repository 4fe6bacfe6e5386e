import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { layoutTransitionMs, markLayoutTransition, prefersReducedMotion } from '../../ui/layout-transition'

/** How long the sidebar and the panels take to open and close (ms). 0: the user or the system wants no movement. */
export function useLayoutMotion(): number {
  const isAnimated = useUIStore((state) => state.layoutAnimations)
  return isAnimated && !prefersReducedMotion() ? layoutTransitionMs : 0
}

/** True once something is closed and its movement is over: only then may its content go. */
export function useIsAway(isOpen: boolean, duration: number): boolean {
  const [isAway, setAway] = useState(!isOpen)
  const wasOpen = useRef(isOpen)
  useLayoutEffect(() => {
    if (wasOpen.current === isOpen) return
    wasOpen.current = isOpen
    if (duration > 0) markLayoutTransition(duration)
  }, [isOpen, duration])
  if (isOpen && isAway) setAway(false)
  useEffect(() => {
    if (isOpen) return undefined
    const timer = setTimeout(() => setAway(true), duration)
    return () => clearTimeout(timer)
  }, [isOpen, duration])
  return isAway
}
