import { useEffectEvent, useLayoutEffect, useState, type RefObject } from 'react'

const distanceToEdge = 8
const leastHeight = 120

/** The chat's own, and panels around it: each cuts off what leaves it. */
const areas = 'main, [data-surface-body]'

/** The height that is left for a popup which grows upwards from `bottom`; undefined when it is as high as wanted. */
export function fitPopoverHeight(bottom: number, boundaryTop: number, wantedHeight: number): number | undefined {
  const available = Math.max(0, Math.floor(bottom - boundaryTop - distanceToEdge))
  return available >= wantedHeight ? undefined : Math.max(leastHeight, available)
}

/** How high a popup above its anchor may be to stay inside its area of the window and clear of an on-screen keyboard. */
export function useAvailablePopoverHeight(
  popupRef: RefObject<HTMLElement | null>,
  isEnabled: boolean,
  wantedHeight = 256,
): number | undefined {
  const [height, setHeight] = useState<number>()

  const measure = useEffectEvent(() => {
    const popup = popupRef.current
    const area = popup?.closest(areas)
    if (!popup || !area) return
    const top = Math.max(area.getBoundingClientRect().top, window.visualViewport?.offsetTop ?? 0)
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
    // The area gives way to a keyboard only after these events, and a growing composer lifts what lies above it.
    const sizes = new ResizeObserver(onMove)
    const popup = popupRef.current
    const area = popup?.closest(areas)
    for (let around = popup?.parentElement; around && area?.contains(around); around = around.parentElement) sizes.observe(around)
    return () => {
      listening.abort()
      sizes.disconnect()
    }
  }, [isEnabled, popupRef])

  return isEnabled ? height : undefined
}
