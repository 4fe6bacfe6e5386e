/*
 * Renders two thumbs, hidden at first, and ties them to a scroll container that lives elsewhere in
 * the tree. React only supplies the elements and the options; the controller then sizes, moves and
 * shows the thumbs directly in the DOM, so scrolling causes no render here. The attached pair of
 * container and controller is the shared state: one effect replaces it when the container changes,
 * the next passes on new options, and the last clears it on unmount.
 */
import { useLayoutEffect, useMemo, useRef, type RefObject } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../class-names'
import { keepFocus } from '../keep-focus'
import {
  createOverlayScrollbarController,
  type OverlayScrollbarController,
  type OverlayScrollbarOptions,
} from './overlay-scrollbar-controller'
import './scroll-area.css'

export type OverlayScrollbarProps = Partial<Omit<OverlayScrollbarOptions, 'alwaysVisible'>> & {
  /** The element that scrolls. It lies beside this one, below the same positioned parent, and has the class `overlay-scrollbar-container`. */
  containerRef: RefObject<HTMLElement | null>
  className?: string
  onThumbDragStart?: () => void
}

/** The scrollbars of a container that scrolls. `ScrollableOverlay` has them already. */
export function OverlayScrollbar({
  containerRef,
  className,
  onThumbDragStart,
  minThumbSize = 32,
  hideDelayMs = 1000,
  disableHorizontal = false,
  observeMutations = true,
  suppressVisibility = false,
  userIntentOnly = false,
  verticalTrackStart = 0,
}: OverlayScrollbarProps) {
  const alwaysVisible = useUIStore((state) => state.alwaysShowScrollbars)
  const overlayRef = useRef<HTMLDivElement>(null)
  const verticalRef = useRef<HTMLDivElement>(null)
  const horizontalRef = useRef<HTMLDivElement>(null)
  const attached = useRef<{ container: HTMLElement | null; controller: OverlayScrollbarController | null }>({
    container: null,
    controller: null,
  })
  // Lets the controller call the newest callback, so a parent that passes a new function on each
  // render doesn't cause a new controller.
  const dragStartRef = useRef(onThumbDragStart)

  // Keeps its identity until a value changes, and with it the effect that updates the controller
  // stays quiet.
  const options = useMemo<OverlayScrollbarOptions>(
    () => ({
      alwaysVisible,
      minThumbSize,
      hideDelayMs,
      disableHorizontal,
      observeMutations,
      suppressVisibility,
      userIntentOnly,
      verticalTrackStart,
    }),
    [alwaysVisible, minThumbSize, hideDelayMs, disableHorizontal, observeMutations, suppressVisibility, userIntentOnly, verticalTrackStart],
  )

  // The container may be another element after any render.
  useLayoutEffect(() => {
    dragStartRef.current = onThumbDragStart
    const container = containerRef.current
    // This effect runs after every render, so the usual case must end here: a new controller would
    // lose a drag in progress and its listeners would be set up again.
    if (container === attached.current.container) return
    // The old controller lets go first, because both would write to the same thumbs.
    attached.current.controller?.disconnect()
    const [overlay, vertical, horizontal] = [overlayRef.current, verticalRef.current, horizontalRef.current]
    const controller =
      container && overlay && vertical && horizontal
        ? createOverlayScrollbarController(container, overlay, vertical, horizontal, options, () => dragStartRef.current?.())
        : null
    attached.current = { container, controller }
  })

  // Stands after the attaching effect because effects run in order: a new controller exists by
  // now, and one that was kept gets the changed options.
  useLayoutEffect(() => attached.current.controller?.update(options), [options])

  useLayoutEffect(
    () => () => {
      attached.current.controller?.disconnect()
      // Should the effects run again on the same elements, as in React's strict mode, the empty
      // container makes the first one attach anew.
      attached.current = { container: null, controller: null }
    },
    [],
  )

  return (
    <div
      ref={overlayRef}
      className={mergeClassNames('overlay-scrollbar', className)}
      aria-hidden="true"
      data-visible="false"
      onMouseDown={keepFocus}
    >
      <div
        ref={verticalRef}
        className="overlay-scrollbar__thumb overlay-scrollbar__thumb--vertical"
        data-overlay-scrollbar-thumb="vertical"
        hidden
      />
      <div
        ref={horizontalRef}
        className="overlay-scrollbar__thumb overlay-scrollbar__thumb--horizontal"
        data-overlay-scrollbar-thumb="horizontal"
        hidden
      />
    </div>
  )
}
