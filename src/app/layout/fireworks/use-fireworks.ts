/*
 * Holds whether fireworks run and lets a timer end them. Each start raises the cycle and sets the
 * timer anew; `dismissFireworks` is both what the timer calls and the way to end early.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'

export type Fireworks = {
  isActive: boolean
  /** Another one for each start: what is drawn for it begins anew. */
  burstKey: number
  triggerFireworks: () => void
  dismissFireworks: () => void
}

export function useFireworks({ durationMs = 3400 }: { durationMs?: number } = {}): Fireworks {
  const [{ isActive, cycle }, setState] = useState({ isActive: false, cycle: 0 })
  const timerRef = useRef<ReturnType<typeof setTimeout> | undefined>(undefined)
  const dismissFireworks = useCallback(() => {
    clearTimeout(timerRef.current)
    // The same object means no change: ending what doesn't run causes no update.
    setState((last) => (last.isActive ? { ...last, isActive: false } : last))
  }, [])
  const triggerFireworks = useCallback(() => {
    // Otherwise the timer of an earlier start would cut this one short: started at 0 and again at
    // 3000 ms, it would end at 3400 instead of 6400.
    clearTimeout(timerRef.current)
    setState((last) => ({ isActive: true, cycle: last.cycle + 1 }))
    timerRef.current = setTimeout(dismissFireworks, durationMs)
  }, [dismissFireworks, durationMs])
  useEffect(() => () => clearTimeout(timerRef.current), [])
  return useMemo(
    () => ({ isActive, burstKey: cycle, triggerFireworks, dismissFireworks }),
    [isActive, cycle, triggerFireworks, dismissFireworks],
  )
}
