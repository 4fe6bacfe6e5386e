/*
 * Scrolls an element while the left mouse button drags its content. A press stores the pointer and
 * the scroll position in a ref, moves of that pointer set the position from this start, and its
 * release or cancel clears the ref. The handlers read the ref at once, while the state only tells
 * the caller to draw a drag.
 */
import { type PointerEvent, useRef, useState } from 'react'

type Drag = { pointerId: number; x: number; y: number; left: number; top: number }

/** The mouse takes hold of what is larger than its box. */
export function useDragScrolling(isEnabled: boolean) {
  const drag = useRef<Drag | null>(null)
  const [isDragging, setDragging] = useState(false)

  function endDrag({ pointerId }: PointerEvent): void {
    if (drag.current?.pointerId !== pointerId) return
    drag.current = null
    setDragging(false)
  }

  const handlers = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      const { currentTarget: area, pointerId, clientX: x, clientY: y } = event
      const box = area.getBoundingClientRect()
      // The client sizes leave out scroll bars: with 300 pixels, 15 of them a bar at the right, a
      // press at 290 is past 285 and stays with the bar.
      const isOnScrollBar = x - box.left >= area.clientWidth || y - box.top >= area.clientHeight
      if (!isEnabled || event.pointerType !== 'mouse' || event.button !== 0 || isOnScrollBar) return
      event.preventDefault()
      area.focus({ preventScroll: true })
      area.setPointerCapture(pointerId)
      drag.current = { pointerId, x, y, left: area.scrollLeft, top: area.scrollTop }
      setDragging(true)
    },
    onPointerMove({ currentTarget: area, pointerId, clientX, clientY }: PointerEvent<HTMLElement>) {
      if (drag.current?.pointerId !== pointerId) return
      const { x, y, left, top } = drag.current
      area.scrollTo({ left: left - (clientX - x), top: top - (clientY - y), behavior: 'instant' })
    },
    onPointerUp: endDrag,
    onPointerCancel: endDrag,
  }
  return { isDragging, handlers }
}
