import { useEffect, useEffectEvent } from 'react'
import { create } from 'zustand'
import type { ContextSurfaceMode } from './context-panel/context-surfaces'

/** What was opened by a key. Whoever works without a mouse wants to go on in it, and it may still have to be fetched. */
const useWantedSurface = create<{ mode: ContextSurfaceMode | null; since: number }>()(() => ({ mode: null, since: 0 }))

/** In milliseconds. Whoever waited longer has turned to something else. */
const longestWait = 3_000

export function askForSurfaceFocus(mode: ContextSurfaceMode): void {
  useWantedSurface.setState({ mode, since: performance.now() })
}

/** For the views of a surface: `take` is called when the surface was opened by a key and `canTake` says that the focus has a place in it. */
export function useSurfaceFocus(mode: ContextSurfaceMode, canTake: boolean, take: () => void): void {
  const isWanted = useWantedSurface((wanted) => wanted.mode === mode)
  const takeNow = useEffectEvent(take)
  useEffect(() => {
    if (!isWanted || !canTake) return
    const { since } = useWantedSurface.getState()
    useWantedSurface.setState({ mode: null })
    if (performance.now() - since < longestWait) takeNow()
  }, [isWanted, canTake])
}
