export type CellMetrics = { width: number; height: number; baseline: number }

/** Between the edges and the text. */
export const surfacePadding = 8

const smallestFont = 6
const largestFont = 72

export function normalizeFontSize(size: number): number {
  return Number.isFinite(size) ? Math.min(largestFont, Math.max(smallestFont, size)) : 13
}

export function fontText(size: number, family: string, bold = false, italic = false): string {
  return `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${size}px ${family}`
}

/** In CSS pixels. On the screen each row has whole ones. */
export function measureCell(context: CanvasRenderingContext2D, size: number, family: string): CellMetrics {
  const { width, height, baseline } = measureScreenCell(context, size * devicePixelRatio, family)
  return { width: width / devicePixelRatio, height: height / devicePixelRatio, baseline: baseline / devicePixelRatio }
}

function measureScreenCell(context: CanvasRenderingContext2D, size: number, family: string): CellMetrics {
  context.font = fontText(size, family)
  // Many at once: a run is drawn in one go, and the smallest error of one would add up.
  const width = context.measureText('M'.repeat(32)).width / 32
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText('M')
  const ascent = fontBoundingBoxAscent || size * 0.8
  const descent = fontBoundingBoxDescent || size * 0.2
  const height = lineHeight(size, ascent + descent)
  return { width, height, baseline: Math.round((height - ascent - descent) / 2 + ascent) }
}

function lineHeight(size: number, textHeight: number): number {
  return Math.max(1, Math.round(size * 1.35), Math.ceil(textHeight))
}

export type Grid = { cols: number; rows: number }

/** In a narrower place the end of the lines is cut off: broken into such small pieces, nothing could be read at all. */
const smallestCols = 20

export function gridFor(width: number, height: number, cell: CellMetrics): Grid {
  const count = (length: number, size: number) => Math.floor((length - 2 * surfacePadding) / size)
  return { cols: Math.max(smallestCols, count(width, cell.width)), rows: Math.max(1, count(height, cell.height)) }
}

/** The grid before there is a surface, so that a shell can start with about the right size. */
export function measureTerminalGrid(container: HTMLElement, fontFamily: string, fontSize: number): Grid | null {
  const { width, height } = container.getBoundingClientRect()
  const context = document.createElement('canvas').getContext('2d')
  if (!context || width < 24 || height < 24) return null
  const cell = measureCell(context, normalizeFontSize(fontSize), fontFamily)
  return cell.width < 1 ? null : gridFor(width, height, cell)
}
