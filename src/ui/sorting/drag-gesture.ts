// Tells drags from clicks and from scrolling. One listener on a list serves all its items, so an item costs nothing for it.
// A short list is sorted with sortable-list.tsx, which also knows the keys.

export type Point = { x: number; y: number }

export type Drag = {
  /** Along which the list scrolls while something is held at its edge. */
  axis: 'x' | 'y'
  /** Also called when the list has scrolled under a pointer that rests. */
  move(point: Point): void
  /** `isDropped` false: it was given up. */
  end(isDropped: boolean): void
}

/** The press has become a drag. Null: what was pressed can't be dragged. */
type BeginDrag = (pressed: Element, start: Point) => Drag | null

/** What a drag can begin at without a hold, as nothing else can be meant. */
export const dragHandle = '[data-sort-handle]'

/** In pixels, and the hold in ms. A finger that moves before the hold is over scrolls. */
const mouseDistance = 8
const touchHold = 200
const touchTolerance = 6
const scrollEdge = 28
const fastestScroll = 16

/** Nothing is dragged by a form or by what carries `data-no-drag`. Escape gives a drag up. Answers how to stop watching. */
export function watchDrags(list: HTMLElement, begin: BeginDrag): () => void {
  const stopped = new AbortController()
  const { signal } = stopped
  let giveUp: (() => void) | undefined
  list.addEventListener(
    'pointerdown',
    (event) => {
      const { target, button, ctrlKey, isPrimary } = event
      giveUp?.()
      const mayDrag = isPrimary && button === 0 && !ctrlKey && target instanceof Element && !target.closest('form, [data-no-drag]')
      giveUp = mayDrag ? followPress(list, event, begin) : undefined
    },
    { signal },
  )
  // Browsers only let a page hold back scrolling where such a listener was there before the finger came.
  list.addEventListener('touchmove', () => {}, { signal, passive: false })
  return () => {
    stopped.abort()
    giveUp?.()
  }
}

/** Answers how to give it up. */
function followPress(list: HTMLElement, down: PointerEvent, begin: BeginDrag): () => void {
  const start = { x: down.clientX, y: down.clientY }
  const pressed = down.target as Element
  const isTouch = down.pointerType === 'touch'
  const isOnHandle = pressed.closest(dragHandle) !== null
  const isHoldNeeded = isTouch && !isOnHandle
  const stopped = new AbortController()
  const listening = { signal: stopped.signal, capture: true }
  let point = start
  let drag: Drag | null = null
  let hasTravelled = false
  let frame = 0
  const holdTimer = isHoldNeeded ? setTimeout(beginDrag, touchHold) : undefined

  function beginDrag(): void {
    drag = begin(pressed, start)
    if (!drag) return finish(false)
    getSelection()?.removeAllRanges()
    drag.move(point)
    scrollAtEdge()
  }

  function scrollAtEdge(): void {
    if (!drag) return
    const { axis } = drag
    const { left, right, top, bottom } = list.getBoundingClientRect()
    const [first, last] = axis === 'x' ? [left, right] : [top, bottom]
    // Only in the direction of the drag: an item that lies at an edge doesn't run away when it is taken.
    const travel = point[axis] - start[axis]
    const depth = travel < 0 ? Math.min(0, point[axis] - first - scrollEdge) : Math.max(0, point[axis] - last + scrollEdge)
    const step = Math.max(-fastestScroll, Math.min(fastestScroll, depth / 2))
    if (hasTravelled && step !== 0) list[axis === 'x' ? 'scrollLeft' : 'scrollTop'] += step
    frame = requestAnimationFrame(scrollAtEdge)
  }

  function endDrag(isDropped: boolean): void {
    const ended = drag
    drag = null
    cancelAnimationFrame(frame)
    list.style.cursor = ''
    ended?.end(isDropped)
  }

  function finish(isDropped: boolean): void {
    stopped.abort()
    clearTimeout(holdTimer)
    endDrag(isDropped)
  }

  window.addEventListener(
    'pointermove',
    ({ pointerId, pointerType, buttons, clientX, clientY }) => {
      if (pointerId !== down.pointerId) return
      // The page was too late to hear of the release.
      if (pointerType === 'mouse' && buttons === 0) return finish(false)
      point = { x: clientX, y: clientY }
      if (!hasTravelled && Math.hypot(point.x - start.x, point.y - start.y) > (isTouch ? touchTolerance : mouseDistance)) {
        hasTravelled = true
        // A finger that moves too soon scrolls, and one that rested even longer got a menu, and wanted that.
        if (isHoldNeeded && (!drag || document.documentElement.classList.contains('mv-menu-open'))) return finish(false)
        if (!drag) beginDrag()
        if (!drag) return
        // No menu opens in the middle of it: whoever waits for a long press hears that this is none.
        if (isTouch) pressed.dispatchEvent(new Event('touchcancel', { bubbles: true }))
        else {
          // Nothing on the way lights up.
          list.setPointerCapture(pointerId)
          list.style.cursor = 'grabbing'
        }
      }
      drag?.move(point)
    },
    listening,
  )
  // The finger that drags neither scrolls the list nor swipes away a sheet around it.
  window.addEventListener(
    'touchmove',
    (event) => {
      if (drag || isOnHandle) consume(event)
    },
    { ...listening, passive: false },
  )
  window.addEventListener(
    'contextmenu',
    (event) => {
      if (drag && hasTravelled) consume(event)
    },
    listening,
  )
  window.addEventListener(
    'pointerup',
    ({ pointerId }) => {
      // Another finger, which rested elsewhere.
      if (pointerId !== down.pointerId) return
      if (hasTravelled) swallowClick()
      finish(hasTravelled)
    },
    listening,
  )
  window.addEventListener(
    'keydown',
    (event) => {
      if (!drag || event.key !== 'Escape') return
      consume(event)
      endDrag(false)
    },
    listening,
  )
  window.addEventListener('pointercancel', ({ pointerId }) => pointerId === down.pointerId && finish(false), listening)
  window.addEventListener('blur', () => finish(false), { signal: stopped.signal })
  list.addEventListener('scroll', () => drag?.move(point), listening)
  return () => finish(false)
}

function consume(event: Event): void {
  if (event.cancelable) event.preventDefault()
  event.stopPropagation()
}

/** The click that follows the release in the same moment is none. */
function swallowClick(): void {
  const over = new AbortController()
  window.addEventListener('click', consume, { signal: over.signal, capture: true, once: true })
  for (const type of ['pointerdown', 'keydown']) window.addEventListener(type, () => over.abort(), { signal: over.signal, capture: true })
  setTimeout(() => over.abort())
}
