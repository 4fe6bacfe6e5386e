// The numbers of the image viewer. A scale of 1 is a pixel of the picture for each of the page.

export type Size = { width: number; height: number }

/** Around the picture, in pixels. */
export const imagePadding = 16

const smallestZoom = 0.1
const largestZoom = 16
const zoomSteps = [0.1, 0.25, 0.5, 0.75, 1, 1.5, 2, 3, 4, 6, 8, 12, 16]
const pixelsPerLine = 16
const largestWheelDelta = 50

/** Shows all of the picture, and never makes it larger than it is. */
export function scaleToFit(natural: Size | null, area: Size | null): number {
  if (!natural || !area || natural.width <= 0 || natural.height <= 0) return 1
  const [width, height] = [area.width - 2 * imagePadding, area.height - 2 * imagePadding]
  return Math.max(Math.min(1, width / natural.width, height / natural.height), 0.001)
}

/** A picture that is larger than all steps can still be made small enough to fit. */
export function clampZoom(scale: number, fitScale: number): number {
  return Math.min(Math.max(scale, Math.min(smallestZoom, fitScale)), largestZoom)
}

/** A scale that lies on a step goes on to the next one. */
export function stepZoom(scale: number, direction: 'in' | 'out'): number {
  if (direction === 'in') return zoomSteps.find((step) => step > scale * 1.001) ?? largestZoom
  return zoomSteps.findLast((step) => step < scale * 0.999) ?? Math.min(smallestZoom, scale)
}

export function wheelZoomFactor({ deltaY, deltaMode }: Pick<WheelEvent, 'deltaY' | 'deltaMode'>): number {
  const pixels = deltaMode === 1 ? deltaY * pixelsPerLine : deltaY
  return Math.exp(-Math.min(Math.max(pixels, -largestWheelDelta), largestWheelDelta) / 100)
}
