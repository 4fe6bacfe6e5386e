import { measureThumb, trackInset } from './overlay-scrollbar-thumb'

export type OverlayScrollbarOptions = {
  /** The thumbs never fade. */
  alwaysVisible: boolean
  /** Least length of a thumb in pixels. */
  minThumbSize: number
  /** How long the thumbs stay after the last scrolling, pointing or dragging. */
  hideDelayMs: number
  /** The scrollbar has no horizontal thumb. */
  disableHorizontal: boolean
  /** Follow children that come and go. Switch it off where they do so all the time and the container is measured anyway. */
  observeMutations: boolean
  /** The thumbs stay hidden unless one is dragged. */
  suppressVisibility: boolean
  /** Scrolling shows the thumbs only when a person does it, not the program. */
  userIntentOnly: boolean
  /** Pixels at the top of the vertical track that something else covers. */
  verticalTrackStart: number
}

type Axis = 'vertical' | 'horizontal'
type Drag = { axis: Axis; pointerId: number; pointerStart: number; scrollStart: number }

/** Scrolling this soon after a wheel turn, a touch or a scrolling key is the person's own. Fingers throw a page further than they touch it. */
const userIntentWindowMs = 600
/** While an answer streams, thumbs that nobody sees follow its length only this often. */
const unseenPauseMs = 500
/** Some mice count in lines. */
const lineHeight = 20
const scrollingKeys = new Set(['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'PageUp', 'PageDown', 'Home', 'End', ' '])

/** Draws thin thumbs over a scroll container whose own scrollbars are hidden, and lets them be dragged. */
export function createOverlayScrollbarController(
  container: HTMLElement,
  overlay: HTMLElement,
  verticalThumb: HTMLElement,
  horizontalThumb: HTMLElement,
  initialOptions: OverlayScrollbarOptions,
  onThumbDragStart: () => void,
) {
  const thumbs: Record<Axis, HTMLElement> = { vertical: verticalThumb, horizontal: horizontalThumb }
  /** Pixels a thumb moves for each scrolled pixel; 0 without a thumb. */
  const ratios: Record<Axis, number> = { vertical: 0, horizontal: 0 }
  let options = initialOptions
  let frame = 0
  let mustMeasure = false
  /** Containers that run from right to left count their horizontal scrolling from 0 down. */
  let horizontalOffset = 0
  let unseenTimer: ReturnType<typeof setTimeout> | undefined
  let hideTimer: ReturnType<typeof setTimeout> | undefined
  let hideAt = 0
  let lastGestureAt = -Infinity
  let isOverThumb = false
  let isMouseInside = false
  let drag: Drag | null = null

  // ---- shown and hidden

  function setVisible(isVisible: boolean): void {
    const value = String(isVisible)
    if (overlay.dataset.visible === value) return
    if (isVisible && unseenTimer !== undefined) measureAndPlace()
    overlay.dataset.visible = value
  }

  const isHeldOpen = () => options.alwaysVisible || isOverThumb || isMouseInside || drag !== null

  function scheduleHide(): void {
    if (isHeldOpen() || hideTimer !== undefined) return
    const hideWhenDue = () => {
      hideTimer = undefined
      if (isHeldOpen()) return
      if (performance.now() < hideAt) scheduleHide()
      else setVisible(false)
    }
    hideTimer = setTimeout(hideWhenDue, Math.max(0, hideAt - performance.now()))
  }

  function cancelHide(): void {
    clearTimeout(hideTimer)
    hideTimer = undefined
  }

  const restartHideDelay = () => {
    hideAt = performance.now() + options.hideDelayMs
  }

  // ---- measured and placed

  function measure(): void {
    mustMeasure = false
    const { clientHeight, scrollHeight, clientWidth, scrollWidth } = container
    sizeThumb('vertical', { visible: clientHeight, content: scrollHeight, trackStart: options.verticalTrackStart })
    sizeThumb('horizontal', options.disableHorizontal ? { visible: 0, content: 0 } : { visible: clientWidth, content: scrollWidth })
    const isRightToLeft = ratios.horizontal > 0 && getComputedStyle(container).direction === 'rtl'
    horizontalOffset = isRightToLeft ? scrollWidth - clientWidth : 0
  }

  function sizeThumb(axis: Axis, extent: Parameters<typeof measureThumb>[0]): void {
    const thumb = measureThumb(extent, options.minThumbSize)
    // Written again, even the same value has its style worked out anew.
    if (thumbs[axis].hidden !== (thumb === null)) thumbs[axis].hidden = thumb === null
    ratios[axis] = thumb?.ratio ?? 0
    if (thumb) thumbs[axis].style[axis === 'vertical' ? 'height' : 'width'] = `${thumb.size}px`
  }

  function place(): void {
    if (!verticalThumb.hidden) {
      const top = trackInset + options.verticalTrackStart + container.scrollTop * ratios.vertical
      verticalThumb.style.transform = `translate3d(0, ${top}px, 0)`
    }
    if (!horizontalThumb.hidden) {
      const left = trackInset + (horizontalOffset + container.scrollLeft) * ratios.horizontal
      horizontalThumb.style.transform = `translate3d(${left}px, 0, 0)`
    }
  }

  function measureAndPlace(): void {
    clearTimeout(unseenTimer)
    unseenTimer = undefined
    measure()
    place()
  }

  function scheduleUpdate(withMeasuring = false): void {
    mustMeasure ||= withMeasuring
    frame ||= requestAnimationFrame(() => {
      frame = 0
      if (mustMeasure) measure()
      place()
    })
  }

  // ---- scrolling

  function showsOnScroll(): boolean {
    if (options.alwaysVisible || drag) return true
    if (options.suppressVisibility) return false
    return isMouseInside || isOverThumb || !options.userIntentOnly || performance.now() - lastGestureAt <= userIntentWindowMs
  }

  function onScroll(): void {
    if (!showsOnScroll()) return setVisible(false)
    // Text that lies in the container without an element around it, as in a text area, grows unnoticed.
    scheduleUpdate(container.childElementCount === 0)
    restartHideDelay()
    setVisible(true)
    scheduleHide()
  }

  const noteGesture = () => {
    lastGestureAt = performance.now()
  }

  // ---- pointing and dragging

  function onMouseEnter(event: PointerEvent): void {
    if (event.pointerType !== 'mouse') return
    isMouseInside = true
    if (options.suppressVisibility && !options.alwaysVisible) return
    restartHideDelay()
    cancelHide()
    setVisible(true)
    scheduleUpdate(true)
  }

  function onMouseLeave(event: PointerEvent): void {
    if (event.pointerType !== 'mouse') return
    isMouseInside = false
    if (options.suppressVisibility) return
    restartHideDelay()
    scheduleHide()
  }

  const axisOfThumb = (target: EventTarget | null): Axis | null => {
    if (target === verticalThumb) return 'vertical'
    return target === horizontalThumb ? 'horizontal' : null
  }

  function onPointerDown(event: PointerEvent): void {
    const axis = axisOfThumb(event.target)
    if (!axis || event.button !== 0) return
    const isVertical = axis === 'vertical'
    drag = {
      axis,
      pointerId: event.pointerId,
      pointerStart: isVertical ? event.clientY : event.clientX,
      scrollStart: isVertical ? container.scrollTop : container.scrollLeft,
    }
    noteGesture()
    onThumbDragStart()
    hideAt = Infinity
    cancelHide()
    setVisible(true)
    thumbs[axis].setPointerCapture(event.pointerId)
  }

  function onPointerMove(event: PointerEvent): void {
    if (!drag || event.pointerId !== drag.pointerId || ratios[drag.axis] <= 0) return
    const isVertical = drag.axis === 'vertical'
    const moved = (isVertical ? event.clientY : event.clientX) - drag.pointerStart
    container[isVertical ? 'scrollTop' : 'scrollLeft'] = drag.scrollStart + moved / ratios[drag.axis]
  }

  function onPointerEnd(event: PointerEvent): void {
    if (!drag || event.pointerId !== drag.pointerId) return
    const thumb = thumbs[drag.axis]
    drag = null
    if (thumb.hasPointerCapture(event.pointerId)) thumb.releasePointerCapture(event.pointerId)
    restartHideDelay()
    scheduleHide()
  }

  function onPointerOver(event: PointerEvent): void {
    if (!axisOfThumb(event.target)) return
    isOverThumb = true
    cancelHide()
  }

  function onPointerOut(event: PointerEvent): void {
    if (!axisOfThumb(event.target)) return
    isOverThumb = false
    restartHideDelay()
    scheduleHide()
  }

  /** A thumb lies over the container and not in it: by itself the wheel would scroll what is behind both. */
  function onWheel(event: WheelEvent): void {
    if (event.ctrlKey) return
    event.preventDefault()
    noteGesture()
    const pixels = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? lineHeight : 1
    container.scrollBy(event.deltaX * pixels, event.deltaY * pixels)
  }

  // ---- changes of size

  const sizes = new ResizeObserver(() => {
    // A container with the keyboard's focus may show them by styles of its own.
    const isSeen = overlay.dataset.visible === 'true' || document.activeElement === container
    if (isSeen) measureAndPlace()
    else unseenTimer ??= setTimeout(measureAndPlace, unseenPauseMs)
  })

  const children = new MutationObserver((changes) => {
    for (const { removedNodes, addedNodes } of changes) {
      for (const node of removedNodes) if (node instanceof Element) sizes.unobserve(node)
      for (const node of addedNodes) if (node instanceof Element) sizes.observe(node)
    }
    scheduleUpdate(true)
  })

  function followSizes(): void {
    // Each observation begins with a report, so this also does the first measuring.
    sizes.observe(container)
    for (const child of container.children) sizes.observe(child)
  }

  function followChildren(): void {
    if (options.observeMutations) children.observe(container, { childList: true })
    else children.disconnect()
  }

  // ---- life

  const listening = new AbortController()
  let listeningToGestures: AbortController | null = null

  function followGestures(): void {
    listeningToGestures?.abort()
    listeningToGestures = null
    if (!options.userIntentOnly) return
    listeningToGestures = new AbortController()
    const { signal } = listeningToGestures
    for (const type of ['wheel', 'touchstart', 'touchmove']) container.addEventListener(type, noteGesture, { signal, passive: true })
    container.addEventListener('keydown', (event) => scrollingKeys.has(event.key) && noteGesture(), { signal })
  }

  const { signal } = listening
  container.addEventListener('scroll', onScroll, { signal, passive: true })
  container.addEventListener('focus', () => scheduleUpdate(true), { signal })
  container.addEventListener('pointerenter', onMouseEnter, { signal })
  container.addEventListener('pointerleave', onMouseLeave, { signal })
  overlay.addEventListener('pointerdown', onPointerDown, { signal })
  overlay.addEventListener('pointermove', onPointerMove, { signal })
  overlay.addEventListener('pointerup', onPointerEnd, { signal })
  overlay.addEventListener('pointercancel', onPointerEnd, { signal })
  overlay.addEventListener('pointerover', onPointerOver, { signal })
  overlay.addEventListener('pointerout', onPointerOut, { signal })
  for (const thumb of [verticalThumb, horizontalThumb]) thumb.addEventListener('wheel', onWheel, { signal })
  followSizes()
  followChildren()
  followGestures()
  setVisible(options.alwaysVisible)

  function update(next: OverlayScrollbarOptions): void {
    const previous = options
    options = next
    const hasNewGeometry =
      next.disableHorizontal !== previous.disableHorizontal ||
      next.minThumbSize !== previous.minThumbSize ||
      next.verticalTrackStart !== previous.verticalTrackStart
    if (next.observeMutations !== previous.observeMutations) {
      followChildren()
      if (next.observeMutations) followSizes()
    }
    if (next.userIntentOnly !== previous.userIntentOnly) followGestures()
    if (hasNewGeometry) scheduleUpdate(true)
    if (next.disableHorizontal) horizontalThumb.hidden = true

    if (next.alwaysVisible) {
      cancelHide()
      if (!previous.alwaysVisible) scheduleUpdate()
      setVisible(true)
    } else if (next.suppressVisibility && !drag) {
      setVisible(false)
    } else if (isMouseInside || isOverThumb) {
      scheduleUpdate()
      setVisible(true)
    } else if (previous.alwaysVisible) {
      setVisible(drag !== null)
    }
  }

  function disconnect(): void {
    cancelAnimationFrame(frame)
    cancelHide()
    clearTimeout(unseenTimer)
    listening.abort()
    listeningToGestures?.abort()
    sizes.disconnect()
    children.disconnect()
    setVisible(false)
    verticalThumb.hidden = true
    horizontalThumb.hidden = true
  }

  return { update, disconnect }
}

export type OverlayScrollbarController = ReturnType<typeof createOverlayScrollbarController>
