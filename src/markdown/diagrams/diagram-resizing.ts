import type { Size } from './diagram-box'
import { type DiagramViewportController, sizeOf } from './diagram-controller'

// A diagram shows whole again when its place gets another size. One observer and one listener serve all of the page.

const tracked = new Map<Element, DiagramViewportController>()
let observer: ResizeObserver | null = null
let frame = 0
/** How large its place was when a diagram was fitted into it. */
const fittedSizes = new WeakMap<DiagramViewportController, Size>()

export function trackDiagramSize(controller: DiagramViewportController): void {
  if (tracked.size === 0) {
    if (typeof ResizeObserver !== 'undefined') observer = new ResizeObserver(fitObserved)
    window.addEventListener('resize', fitAllSoon)
  }
  tracked.set(controller.viewport, controller)
  observer?.observe(controller.viewport)
}

export function untrackDiagramSize({ viewport }: DiagramViewportController): void {
  observer?.unobserve(viewport)
  if (!tracked.delete(viewport) || tracked.size > 0) return
  observer?.disconnect()
  observer = null
  window.removeEventListener('resize', fitAllSoon)
  cancelAnimationFrame(frame)
  frame = 0
}

/** All sizes are read before the first drawing changes. */
export function fitDiagrams(controllers: Iterable<DiagramViewportController>): void {
  const places = Array.from(controllers, (controller) => ({ controller, size: sizeOf(controller.viewport) }))
  for (const { controller, size } of places) fitWhenResized(controller, size)
}

/** A place that kept its size keeps the person's zoom. A phone's window changes each time its bars hide. */
function fitWhenResized(controller: DiagramViewportController, { width, height }: Size): void {
  const fitted = fittedSizes.get(controller)
  if (fitted && Math.abs(fitted.width - width) < 0.5 && Math.abs(fitted.height - height) < 0.5) return
  fittedSizes.set(controller, { width, height })
  controller.fitToViewport({ width, height })
}

function fitObserved(entries: ResizeObserverEntry[]): void {
  for (const { target, contentRect } of entries) {
    const controller = tracked.get(target)
    if (controller) fitWhenResized(controller, contentRect)
  }
}

function fitAllSoon(): void {
  frame ||= requestAnimationFrame(() => {
    frame = 0
    fitDiagrams(tracked.values())
  })
}
