/*
 * Works out how far a popup must stay from each window edge and keeps that current while it is
 * open. Opening measures at once, before the browser paints; later changes to the root element's
 * style or class, or to the window's size, are measured in the next frame. After closing, the last
 * padding stays.
 */
import { useLayoutEffect, useState } from 'react'

const edges = ['top', 'right', 'bottom', 'left'] as const

type EdgePadding = Record<(typeof edges)[number], number>

const distanceToEdge = 8
const plainPadding: EdgePadding = { top: distanceToEdge, right: distanceToEdge, bottom: distanceToEdge, left: distanceToEdge }

/** What a popup keeps from the edges of the window: a little, and what the device covers there (`--mv-safe-area-...`). */
function readPadding(): EdgePadding {
  const style = getComputedStyle(document.documentElement)
  const padding = { ...plainPadding }
  for (const edge of edges) {
    const covered = parseFloat(style.getPropertyValue(`--mv-safe-area-${edge}`))
    // An inset that is not set parses to NaN and fails this test, so the plain 8 remains; 34px
    // covered gives 42.
    if (covered > 0) padding[edge] += covered
  }
  return padding
}

/** Follows the covered edges of the window while `isOpen`. */
export function useSafeAreaPadding(isOpen: boolean): EdgePadding {
  const [padding, setPadding] = useState(plainPadding)

  useLayoutEffect(() => {
    if (!isOpen) return
    const update = () =>
      setPadding((current) => {
        const next = readPadding()
        // Returning the same object lets React skip the render when a root style change left the
        // insets alone.
        return edges.every((edge) => next[edge] === current[edge]) ? current : next
      })
    let frame = 0
    const schedule = () => {
      // A pending frame has a nonzero id, so a burst of events shares one measurement.
      frame ||= requestAnimationFrame(() => {
        frame = 0
        update()
      })
    }
    update()
    const root = new MutationObserver(schedule)
    root.observe(document.documentElement, { attributeFilter: ['style', 'class'] })
    window.addEventListener('resize', schedule)
    window.visualViewport?.addEventListener('resize', schedule)
    return () => {
      cancelAnimationFrame(frame)
      root.disconnect()
      window.removeEventListener('resize', schedule)
      window.visualViewport?.removeEventListener('resize', schedule)
    }
  }, [isOpen])

  return padding
}
