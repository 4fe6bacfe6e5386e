// Which part of a diagram shows, in the drawing's own units. Zooming and panning only change this box, so every line stays sharp.

export type Size = { width: number; height: number }
export type Point = { x: number; y: number }
export type DiagramBox = Point & Size

const decimals = 6

/** Null for a drawing that doesn't say how large it is. */
export function parseSvgViewBox({ viewBox, width, height }: Record<'viewBox' | 'width' | 'height', string | null>): DiagramBox | null {
  const [x = NaN, y = NaN, boxWidth = NaN, boxHeight = NaN, ...rest] = (viewBox ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(readNumber)
  if (rest.length === 0 && [x, y].every(Number.isFinite) && [boxWidth, boxHeight].every(isPositive)) {
    return { x, y, width: boxWidth, height: boxHeight }
  }
  const size = { width: readLength(width), height: readLength(height) }
  return isPositive(size.width) && isPositive(size.height) ? { x: 0, y: 0, ...size } : null
}

export function formatViewBox({ x, y, width, height }: DiagramBox): string {
  // Adding 0 turns a negative zero into a plain one.
  return [x, y, width, height].map((value) => Number(value.toFixed(decimals)) + 0).join(' ')
}

/** The whole diagram, in the middle of its place. */
export function fitBoxToViewport(content: DiagramBox, viewport: Size): DiagramBox {
  if (!(viewport.width > 0 && viewport.height > 0)) return content
  const aspect = viewport.width / viewport.height
  if (content.width / content.height > aspect) {
    const height = content.width / aspect
    return { ...content, y: content.y - (height - content.height) / 2, height }
  }
  const width = content.height * aspect
  return { ...content, x: content.x - (width - content.width) / 2, width }
}

/** The diagram follows the pointer, which moved by `delta` on the screen. */
export function panDiagramBox({ currentBox, viewport, delta }: { currentBox: DiagramBox; viewport: Size; delta: Point }): DiagramBox {
  if (![currentBox.width, currentBox.height, viewport.width, viewport.height].every(isPositive)) return currentBox
  return {
    ...currentBox,
    x: currentBox.x - (delta.x / viewport.width) * currentBox.width,
    y: currentBox.y - (delta.y / viewport.height) * currentBox.height,
  }
}

export type DiagramZoom = {
  currentBox: DiagramBox
  contentBox: DiagramBox
  viewport: Size
  /** Measured from the viewport's top left corner. What lies under it stays there. */
  pointer: Point
  zoomFactor: number
  /** How much smaller and larger than the fitted diagram it may get. */
  minScale: number
  maxScale: number
}

export function zoomDiagramBox({ currentBox, contentBox, viewport, pointer, zoomFactor, minScale, maxScale }: DiagramZoom): DiagramBox {
  const sizes = [viewport, currentBox, contentBox].flatMap(({ width, height }) => [width, height])
  if (![...sizes, zoomFactor, minScale, maxScale].every(isPositive)) return currentBox
  const fitted = fitBoxToViewport(contentBox, viewport)
  const scale = clamp((fitted.width / currentBox.width) * zoomFactor, Math.min(minScale, maxScale), Math.max(minScale, maxScale))
  const width = fitted.width / scale
  const height = width * (currentBox.height / currentBox.width)
  return {
    x: currentBox.x + clamp(pointer.x / viewport.width, 0, 1) * (currentBox.width - width),
    y: currentBox.y + clamp(pointer.y / viewport.height, 0, 1) * (currentBox.height - height),
    width,
    height,
  }
}

function isPositive(value: number): boolean {
  return Number.isFinite(value) && value > 0
}

function clamp(value: number, smallest: number, largest: number): number {
  return Math.min(Math.max(value, smallest), largest)
}

function readNumber(text: string): number {
  return text === '' ? NaN : Number(text)
}

function readLength(text: string | null): number {
  const [, number] = /^([+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)(?:px)?$/i.exec(text?.trim() ?? '') ?? []
  return number === undefined ? NaN : Number(number)
}
