import type { TerminalCanvas } from '../canvas/terminal-canvas'

const longPress = 350
const allowedDrift = 8

/** A throw loses most of its speed in this time, in milliseconds, as it does in what the browser scrolls. */
const slowingTime = 500
/** Pixels in a millisecond, below which nothing is thrown any more. */
const leastSpeed = 0.03
/** A finger that has rested longer than this before it leaves throws nothing. */
const longestRest = 80

type Touch = {
  /**
   * stopping: it has caught what was still rolling, which is all that a tap does then. resting: there was nothing to select under it,
   * and it may still scroll.
   */
  state: 'pending' | 'stopping' | 'resting' | 'selecting' | 'scrolling'
  pointerId: number
  x: number
  y: number
  lastY: number
  movedAt: number
  speed: number
}

/**
 * One finger scrolls, and throws what it leaves in motion; resting first, it selects, and `onHeld` is told when it leaves where it
 * rested; a tap brings the keyboard. Answers how to stop following fingers.
 */
export function followTouches(
  container: HTMLElement,
  getSurface: () => TerminalCanvas | null,
  onHeld: (event: PointerEvent) => void,
): () => void {
  const stopped = new AbortController()
  const options = { signal: stopped.signal }
  let touch: Touch | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let held: PointerEvent | null = null
  /** Less than a row, which the next movement completes. */
  let rest = 0
  let roll = 0

  /** Answers whether there may be more to scroll. */
  const scroll = (way: number, { clientX, clientY }: PointerEvent): boolean => {
    const surface = getSurface()
    if (!surface) return false
    const rows = Math.trunc((rest + way) / surface.cell.height)
    rest += way - rows * surface.cell.height
    // Programs that fill the screen scroll by themselves, as with a wheel.
    const turn = { deltaY: rows, deltaMode: WheelEvent.DOM_DELTA_LINE, clientX, clientY, cancelable: true }
    if (rows === 0) return true
    const { core } = surface
    const { offset } = core.scrollbarState()
    surface.canvas.dispatchEvent(new WheelEvent('wheel', turn))
    return core.scrollbarState().offset !== offset || core.isAlternateScreen() || core.isMouseTracking()
  }
  const rollOn = (event: PointerEvent, speed: number, since: number) => {
    roll = requestAnimationFrame((now) => {
      const passed = Math.max(0, now - since)
      const next = speed * Math.exp(-passed / slowingTime)
      // At the end of the output a tap is for the keyboard again.
      const hasMore = scroll((speed - next) * slowingTime, event)
      if (hasMore && Math.abs(next) > leastSpeed) rollOn(event, next, since + passed)
      else roll = 0
    })
  }
  const stopRolling = () => {
    cancelAnimationFrame(roll)
    roll = 0
  }

  const press = (event: PointerEvent) => {
    if (event.pointerType !== 'touch' || touch) return
    const { pointerId, clientX: x, clientY: y } = event
    const begun: Touch = { state: roll ? 'stopping' : 'pending', pointerId, x, y, lastY: y, movedAt: event.timeStamp, speed: 0 }
    touch = begun
    rest = 0
    stopRolling()
    container.setPointerCapture(pointerId)
    timer = setTimeout(() => {
      if (touch !== begun || begun.state !== 'pending') return
      getSurface()?.clearSelection()
      begun.state = getSurface()?.selectWordAt(x, y) ? 'selecting' : 'resting'
    }, longPress)
  }
  const move = (event: PointerEvent) => {
    const surface = getSurface()
    if (!touch || touch.pointerId !== event.pointerId || !surface) return
    const { clientX, clientY } = event
    if (touch.state === 'selecting') {
      event.preventDefault()
      return surface.extendSelectionTo(clientX, clientY)
    }
    if (touch.state !== 'scrolling') {
      if (Math.hypot(clientX - touch.x, clientY - touch.y) < allowedDrift) return
      clearTimeout(timer)
      touch.state = 'scrolling'
    }
    event.preventDefault()
    const way = touch.lastY - clientY
    const time = Math.max(1, event.timeStamp - touch.movedAt)
    // Single movements are uneven.
    touch.speed = time > longestRest ? 0 : 0.5 * touch.speed + 0.5 * (way / time)
    touch.lastY = clientY
    touch.movedAt = event.timeStamp
    scroll(way, event)
  }
  const end = (event: PointerEvent) => {
    if (touch?.pointerId !== event.pointerId) return
    clearTimeout(timer)
    const { state, speed, movedAt } = touch
    touch = null
    if (event.type !== 'pointerup') return
    const isThrown = state === 'scrolling' && event.timeStamp - movedAt < longestRest && Math.abs(speed) > leastSpeed
    if (isThrown) rollOn(event, speed, performance.now())
    if (state === 'pending') getSurface()?.focus()
    if (state === 'selecting' || state === 'resting') held = event
  }
  const leave = (event: TouchEvent) => {
    if (!held) return
    // Else the browser would add a click, which closes what opens now.
    event.preventDefault()
    onHeld(held)
    held = null
  }

  container.addEventListener('pointerdown', press, options)
  container.addEventListener('pointermove', move, options)
  container.addEventListener('pointerup', end, options)
  container.addEventListener('pointercancel', end, options)
  container.addEventListener('touchend', leave, { ...options, passive: false })
  return () => {
    clearTimeout(timer)
    stopRolling()
    stopped.abort()
  }
}
