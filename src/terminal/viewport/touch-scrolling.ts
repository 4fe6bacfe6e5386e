import type { TerminalCanvas } from '../canvas/terminal-canvas'

const longPress = 350
const allowedDrift = 8

type Touch = { state: 'pending' | 'selecting' | 'scrolling'; pointerId: number; x: number; y: number; lastY: number; rest: number }

/**
 * One finger scrolls; resting first, it selects, and `onHeld` is told when it leaves; a tap brings the keyboard. Answers how to
 * stop following fingers.
 */
export function followTouches(container: HTMLElement, getSurface: () => TerminalCanvas | null, onHeld: (event: PointerEvent) => void): () => void {
  const stopped = new AbortController()
  const options = { signal: stopped.signal }
  let touch: Touch | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let held: PointerEvent | null = null

  const press = (event: PointerEvent) => {
    if (event.pointerType !== 'touch' || touch) return
    const { pointerId, clientX: x, clientY: y } = event
    const begun: Touch = { state: 'pending', pointerId, x, y, lastY: y, rest: 0 }
    touch = begun
    container.setPointerCapture(pointerId)
    timer = setTimeout(() => {
      if (touch !== begun || begun.state !== 'pending') return
      getSurface()?.clearSelection()
      getSurface()?.selectWordAt(x, y)
      begun.state = 'selecting'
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
    if (touch.state === 'pending') {
      if (Math.hypot(clientX - touch.x, clientY - touch.y) < allowedDrift) return
      clearTimeout(timer)
      touch.state = 'scrolling'
    }
    event.preventDefault()
    const way = touch.rest + touch.lastY - clientY
    const rows = Math.trunc(way / surface.cell.height)
    touch.rest = way - rows * surface.cell.height
    touch.lastY = clientY
    // Programs that fill the screen scroll by themselves, as with a wheel.
    const turn = { deltaY: rows, deltaMode: WheelEvent.DOM_DELTA_LINE, clientX, clientY, cancelable: true }
    if (rows !== 0) surface.canvas.dispatchEvent(new WheelEvent('wheel', turn))
  }
  const end = (event: PointerEvent) => {
    if (touch?.pointerId !== event.pointerId) return
    clearTimeout(timer)
    const { state } = touch
    touch = null
    if (event.type !== 'pointerup') return
    if (state === 'pending') getSurface()?.focus()
    if (state === 'selecting') held = event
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
    stopped.abort()
  }
}
