import { createContext, startTransition, useEffect, useState } from 'react'
import type { TranscriptScroller } from '../scroll/transcript-scroller'

/** False while a row has only been flying past. What nobody can use meanwhile, such as buttons that show on hover, may wait. */
export const RowAtRestContext = createContext(true)

/** Becomes true once the row is painted and the reader is not scrolling, and stays so. */
export function useHasRested({ state }: TranscriptScroller, isAtOnce: boolean): boolean {
  const [hasRested, setHasRested] = useState(isAtOnce)
  useEffect(() => {
    if (hasRested) return undefined
    const check = () => state.getState().isScrolling || startTransition(() => setHasRested(true))
    check()
    return state.subscribe(check)
  }, [state, hasRested])
  return hasRested
}
