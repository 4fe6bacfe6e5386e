/*
 * Turns wheel, touch and trackpad input on one element into calls of zoomTo, each with a new scale
 * and the point to hold still. The wheel multiplies the current scale at every event, while a
 * pinch and a trackpad gesture multiply the scale noted at their start. The listeners share the
 * count of touches, which keeps a pinch on the screen from also starting a trackpad gesture. One
 * abort signal removes them all.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { wheelZoomFactor } from './image-zoom'

type ZoomGestures = {
  area: RefObject<HTMLElement | null>
  scale: number
  /** Keeps the point of the screen where it is. */
  zoomTo: (scale: number, x: number, y: number) => void
}

/** Only one browser has these events, for trackpads. */
type TrackpadEvent = UIEvent & { scale: number; clientX: number; clientY: number }

/** Zooms with the wheel while Ctrl or Meta is held, with two fingers, and with a trackpad. */
export function useZoomGestures({ area, scale, zoomTo }: ZoomGestures): void {
  // Effect events see the latest props, so the effect needn't depend on them. If it ran again at
  // each new scale, the pinch under way would be forgotten.
  const zoom = useEffectEvent(zoomTo)
  const currentScale = useEffectEvent(() => scale)

  useEffect(() => {
    const element = area.current
    if (!element) return
    const stopped = new AbortController()
    const { signal } = stopped
    // Browsers ignore preventDefault in passive listeners, so those that hold back scrolling or
    // zooming of the page need the active options.
    const [quiet, active] = [
      { passive: true, signal },
      { passive: false, signal },
    ]
    let touches = 0
    let pinch: { distance: number; scale: number } | null = null
    let trackpadScale: number | null = null

    element.addEventListener(
      'wheel',
      (event) => {
        if (!event.ctrlKey && !event.metaKey) return
        event.preventDefault()
        zoom(currentScale() * wheelZoomFactor(event), event.clientX, event.clientY)
      },
      active,
    )

    element.addEventListener(
      'touchstart',
      (event) => {
        touches = event.touches.length
        if (touches === 2) pinch = { distance: distanceOf(event.touches), scale: currentScale() }
      },
      quiet,
    )
    element.addEventListener(
      'touchmove',
      (event) => {
        const [one, other] = event.touches
        if (!pinch || pinch.distance <= 0 || event.touches.length !== 2 || !one || !other) return
        event.preventDefault()
        // Fingers that start 100 pixels apart at a scale of 0.5 and spread to 150 give 0.5 * 1.5 =
        // 0.75.
        const factor = distanceOf(event.touches) / pinch.distance
        zoom(pinch.scale * factor, (one.clientX + other.clientX) / 2, (one.clientY + other.clientY) / 2)
      },
      active,
    )
    const noteTouches = (event: TouchEvent) => {
      touches = event.touches.length
      if (touches < 2) pinch = null
    }
    element.addEventListener('touchend', noteTouches, quiet)
    element.addEventListener('touchcancel', noteTouches, quiet)

    element.addEventListener(
      'gesturestart',
      (event) => {
        event.preventDefault()
        // Two fingers on the screen are followed by their own events.
        if (touches === 0) trackpadScale = currentScale()
      },
      active,
    )
    element.addEventListener(
      'gesturechange',
      (event) => {
        event.preventDefault()
        const { scale: factor, clientX, clientY } = event as TrackpadEvent
        if (trackpadScale !== null) zoom(trackpadScale * factor, clientX, clientY)
      },
      active,
    )
    element.addEventListener(
      'gestureend',
      (event) => {
        event.preventDefault()
        trackpadScale = null
      },
      active,
    )
    return () => stopped.abort()
  }, [area])
}

/**
 * Answers 0 with fewer than two touches. The move listener refuses a start distance of 0, which it
 * would divide by.
 */
function distanceOf({ 0: one, 1: other }: TouchList): number {
  return one && other ? Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY) : 0
}
