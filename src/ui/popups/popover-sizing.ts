import { useEffectEvent, useLayoutEffect, useState, type RefObject } from 'react'

type Span = { top: number; bottom: number }

const distanceToEdge = 8
const leastHeight = 120

/** The height that is left for a popup which grows upwards from `bottom`; undefined when it is as high as wanted. */
export function fitPopoverHeight(bottom: number, boundaryTop: number, wantedHeight: number): number | undefined {
  const available = Math.max(0, Math.floor(bottom - boundaryTop - distanceToEdge))
  return available >= wantedHeight ? undefined : Math.max(leastHeight, available)
}

/** How high a popup above its anchor may be to stay inside the main area and clear of an on-screen keyboard. */
export function useAvailablePopoverHeight(
  popupRef: RefObject<HTMLElement | null>,
  isEnabled: boolean,
  wantedHeight = 256,
): number | undefined {
  const [height, setHeight] = useState<number>()

  const measure = useEffectEvent(() => {
    const popup = popupRef.current
    const main = popup?.closest('main')
    if (!popup || !main) return
    const top = Math.max(main.getBoundingClientRect().top, window.visualViewport?.offsetTop ?? 0)
    setHeight(fitPopoverHeight(popup.getBoundingClientRect().bottom, top, wantedHeight))
  })

  useLayoutEffect(() => {
    if (isEnabled) measure()
  })

  useLayoutEffect(() => {
    if (!isEnabled) return
    const listening = new AbortController()
    const { signal } = listening
    const onMove = () => measure()
    window.addEventListener('resize', onMove, { signal })
    window.addEventListener('mv:keyboard-settled', onMove, { signal })
    window.visualViewport?.addEventListener('resize', onMove, { signal })
    window.visualViewport?.addEventListener('scroll', onMove, { signal })
    return () => listening.abort()
  }, [isEnabled])

  return isEnabled ? height : undefined
}

export type DropdownSide = 'top' | 'bottom'

/** Room that a list of choices with its search field likes to have, in pixels. */
const dropdownHeight = 360

/** Keeps the preferred side where a dropdown has enough room there; else the side with more. */
export function chooseDropdownSide(preferred: DropdownSide, trigger: Span, boundary: Span): DropdownSide {
  const room = { top: trigger.top - boundary.top, bottom: boundary.bottom - trigger.bottom }
  const other = preferred === 'top' ? 'bottom' : 'top'
  return room[preferred] >= dropdownHeight || room[preferred] >= room[other] ? preferred : other
}

/**
 * The side of its trigger on which a dropdown opens to stay inside the main area. It is chosen once for each opening, so
 * the popup doesn't jump while its list grows and shrinks: switch the positioner's own flipping off.
 */
export function useDropdownSide(isOpen: boolean, triggerRef: RefObject<Element | null>, preferred: DropdownSide = 'bottom'): DropdownSide {
  const [side, setSide] = useState(preferred)
  useLayoutEffect(() => {
    const trigger = triggerRef.current
    if (!isOpen || !trigger) return
    const main = trigger.closest('main')?.getBoundingClientRect()
    const boundary = { top: Math.max(0, main?.top ?? 0), bottom: Math.min(innerHeight, main?.bottom ?? innerHeight) }
    setSide(chooseDropdownSide(preferred, trigger.getBoundingClientRect(), boundary))
  }, [isOpen, preferred, triggerRef])
  return side
}
