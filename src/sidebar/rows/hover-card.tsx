import { useEffect, useState, type RefObject } from 'react'
import { lateView } from '../../ui/late-view'
import type { RowFactsProps } from './row-facts-card'

const RowFactsCard = lateView(() => import('./row-facts-card').then((module) => module.RowFactsCard))

const restTime = 600

/** True once the mouse has come to the element by itself and stayed. A list that scrolls under it opens nothing, and closes this. */
function useRestingPointer(ref: RefObject<HTMLElement | null>): boolean {
  const [isResting, setResting] = useState(false)
  useEffect(() => {
    const element = ref.current
    if (!element) return undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    const leave = () => {
      clearTimeout(timer)
      timer = undefined
      document.removeEventListener('scroll', leaveOnScroll, true)
      setResting(false)
    }
    const leaveOnScroll = ({ target }: Event) => target instanceof Node && target.contains(element) && leave()
    const rest = ({ pointerType, buttons }: PointerEvent) => {
      if (pointerType !== 'mouse' || buttons !== 0 || timer !== undefined) return
      timer = setTimeout(() => setResting(true), restTime)
      document.addEventListener('scroll', leaveOnScroll, { capture: true, passive: true })
    }
    const stopped = new AbortController()
    element.addEventListener('pointermove', rest, stopped)
    for (const name of ['pointerleave', 'pointerdown', 'keydown']) element.addEventListener(name, leave, stopped)
    return () => {
      stopped.abort()
      leave()
    }
  }, [ref])
  return isResting
}

/** Beside the row: its whole title, where it works, and what happened last. */
export function HoverCard({ mainRef, ...row }: RowFactsProps & { mainRef: RefObject<HTMLElement | null> }) {
  return useRestingPointer(mainRef) ? <RowFactsCard {...row} /> : null
}
