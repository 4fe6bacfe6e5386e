/*
 * Shows on a thumb how far the terminal is scrolled, and turns presses, drags and keys into calls
 * of `scrollLines`. Nothing here moves the thumb in answer to the pointer: scrolling asks for a
 * new frame, and drawing that frame calls `update`. A drag keeps just its pointer and where the
 * thumb was gripped; the scroll state is read anew at each move, so output that arrives meanwhile
 * is counted in.
 */
import type { ScrollbarState } from '../core/terminal-records'
import { surfacePadding } from './cell-metrics'
import type { Surface } from './surface'

const smallestThumb = 24

type ScrollbarGeometry = { thumbTop: number; thumbHeight: number; largestOffset: number }

/** Nothing when all rows are shown. */
function scrollbarGeometry({ total, offset, len }: ScrollbarState, trackHeight: number): ScrollbarGeometry | null {
  const largestOffset = total - len
  if (largestOffset <= 0 || trackHeight <= 0) return null
  // With a track of 400, 1000 rows and 40 in view, the share would be 16, so the thumb gets 24. At
  // offset 480 of 960 its top is at 376 * 480 / 960 = 188.
  const thumbHeight = Math.min(trackHeight, Math.max(smallestThumb, (trackHeight * len) / total))
  return { thumbTop: ((trackHeight - thumbHeight) * Math.min(offset, largestOffset)) / largestOffset, thumbHeight, largestOffset }
}

export class Scrollbar {
  private drag: { pointerId: number; grip: number } | null = null

  constructor(
    private readonly surface: Surface,
    private readonly thumb: HTMLElement,
  ) {
    const { scrollbar, signal } = surface
    const options = { signal }
    scrollbar.addEventListener('pointerdown', (event) => this.press(event), options)
    scrollbar.addEventListener('pointermove', (event) => this.move(event), options)
    scrollbar.addEventListener('pointerup', (event) => this.release(event), options)
    scrollbar.addEventListener('pointercancel', (event) => this.release(event), options)
    scrollbar.addEventListener('keydown', (event) => this.pressKey(event), options)
  }

  update(surfaceHeight: number): void {
    const { core, scrollbar } = this.surface
    const state = core.scrollbarState()
    const geometry = state && scrollbarGeometry(state, surfaceHeight - 2 * surfacePadding)
    scrollbar.hidden = !geometry
    if (!geometry || !state) return
    scrollbar.setAttribute('aria-valuemin', '0')
    scrollbar.setAttribute('aria-valuemax', String(geometry.largestOffset))
    scrollbar.setAttribute('aria-valuenow', String(Math.min(Math.max(0, state.offset), geometry.largestOffset)))
    this.thumb.style.height = `${geometry.thumbHeight}px`
    this.thumb.style.transform = `translateY(${geometry.thumbTop}px)`
  }

  private read() {
    const state = this.surface.core.scrollbarState()
    const { top, height } = this.surface.scrollbar.getBoundingClientRect()
    const geometry = state && scrollbarGeometry(state, height)
    return geometry && state ? { ...geometry, state, top, height } : null
  }

  private press(event: PointerEvent): void {
    const bar = this.read()
    if (event.button !== 0 || !bar) return
    event.preventDefault()
    event.stopPropagation()
    // Measured from the top of the thumb. A press beside the thumb grips it by its middle, so the
    // `move` below brings it under the pointer at once.
    const place = event.clientY - bar.top - bar.thumbTop
    const isOnThumb = place >= 0 && place <= bar.thumbHeight
    this.drag = { pointerId: event.pointerId, grip: isOnThumb ? place : bar.thumbHeight / 2 }
    // Moves keep coming here when the pointer leaves the bar.
    this.surface.scrollbar.setPointerCapture(event.pointerId)
    this.move(event)
  }

  private move(event: PointerEvent): void {
    // Other pointers are ignored while one drags, and so are moves without a press.
    const bar = this.drag?.pointerId === event.pointerId ? this.read() : null
    if (!bar || !this.drag) return
    const way = bar.height - bar.thumbHeight
    const top = Math.min(Math.max(0, event.clientY - bar.top - this.drag.grip), way)
    // The reverse of `thumbTop`: with 376 to travel and 960 as the largest offset, a top of 94
    // gives row 240. A thumb as tall as its track has no way to go, and dividing by that would
    // give NaN.
    const offset = way > 0 ? Math.round((top / way) * bar.largestOffset) : 0
    this.surface.scrollLines(offset - bar.state.offset)
  }

  private release(event: PointerEvent): void {
    if (this.drag?.pointerId !== event.pointerId) return
    this.drag = null
    this.surface.scrollbar.releasePointerCapture(event.pointerId)
  }

  private pressKey(event: KeyboardEvent): void {
    const state = this.surface.core.scrollbarState()
    if (!state) return
    const { total, offset, len } = state
    const page = Math.max(1, len)
    // Rows to scroll from here, not places to go to: with 1000 rows, 40 in view and offset 900,
    // End gives 60.
    const steps: Record<string, number> = {
      ArrowUp: -1,
      ArrowDown: 1,
      PageUp: -page,
      PageDown: page,
      Home: -offset,
      End: total - len - offset,
    }
    const rows = steps[event.key]
    // Compared with undefined because 0 is a valid step: Home at the very top still keeps the key
    // from the page. Keys without a step pass on untouched.
    if (rows === undefined) return
    event.preventDefault()
    event.stopPropagation()
    this.surface.scrollLines(rows)
  }
}
