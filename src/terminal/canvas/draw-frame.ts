import { sameColor } from '../core/color-table'
import type { CellSpan, RgbColor, TerminalCell, TerminalRow, TerminalSnapshot } from '../core/terminal-records'
import { drawBoxGlyph, isBoxGlyph } from './box-glyphs'
import { type CellMetrics, fontText, surfacePadding } from './cell-metrics'
import { hasRightToLeftLetters, inReadingOrder, isJoining, readingOrder, runsLeft } from './reading-order'

/** All measures are in pixels of the screen. Rows that begin between two of them would leave traces of what stood there. */
export type Frame = {
  context: CanvasRenderingContext2D
  snapshot: TerminalSnapshot
  cell: CellMetrics
  /** Pixels of the screen to one of the page. */
  scale: number
  fontSize: number
  fontFamily: string
  isFull: boolean
  cursor: { isOn: boolean; isFocused: boolean; previousRow: number | null }
  hoveredLink: CellSpan | null
  /** What was looked for, in rows of the snapshot. */
  found: readonly CellSpan[]
  selectionBackground: string | undefined
}

const usualSelection = 'rgb(110 140 200 / 0.4)'
const bar = 0
const underline = 2
const hollow = 3

const cssColors = new WeakMap<RgbColor, string>()

export function cssColor(color: RgbColor): string {
  let text = cssColors.get(color)
  if (!text) {
    text = `rgb(${color.r} ${color.g} ${color.b})`
    cssColors.set(color, text)
  }
  return text
}

/** Draws the rows that changed, and the cursor's. */
export function renderTerminalFrame(frame: Frame): void {
  const { context, snapshot, isFull, cursor } = frame
  const { canvas } = context
  const showsCursor = snapshot.cursorVisible && snapshot.cursorX >= 0 && snapshot.cursorY >= 0
  const rows = new Set(isFull ? snapshot.rowData.keys() : snapshot.dirtyRows)
  if (cursor.previousRow !== null) rows.add(cursor.previousRow)
  if (showsCursor) rows.add(snapshot.cursorY)
  if (isFull) {
    context.fillStyle = cssColor(snapshot.background)
    context.fillRect(0, 0, canvas.width, canvas.height)
  }
  context.textBaseline = 'alphabetic'
  context.textAlign = 'left'
  // In a window that reads from right to left, too.
  context.direction = 'ltr'
  // Without ligatures: each character stays in its own cell.
  context.textRendering = 'optimizeSpeed'
  for (const y of rows) {
    const row = snapshot.rowData[y]
    if (row) drawRow(frame, row, y, showsCursor && cursor.isOn && y === snapshot.cursorY)
  }
}

function drawRow(frame: Frame, written: TerminalRow, y: number, hasCursor: boolean): void {
  const order = readingOrder(written)
  const row = order ? { ...written, cells: inReadingOrder(written.cells, order) } : written
  const { context, snapshot, cell } = frame
  const top = rowTop(frame, y)
  context.save()
  // Accents and emoji may be higher than a row, whose neighbours aren't drawn again.
  context.beginPath()
  context.rect(0, top, columnLeft(frame, snapshot.cols) + surfacePadding * frame.scale, cell.height)
  context.clip()
  context.fillStyle = cssColor(snapshot.background)
  context.fillRect(0, top, context.canvas.width, cell.height)
  drawBackgrounds(frame, row, y)
  drawFound(frame, y, order)
  drawTexts(frame, row, y)
  drawDecorations(frame, row, y, order)
  if (hasCursor) drawCursor(frame, row, order)
  context.restore()
}

function columnLeft({ cell, scale }: Frame, x: number): number {
  return surfacePadding * scale + x * cell.width
}

function rowTop({ cell, scale }: Frame, y: number): number {
  return Math.round(surfacePadding * scale) + y * cell.height
}

/** Of underlines and the like. */
function lineWidth({ scale }: Frame): number {
  return Math.max(1, Math.round(scale))
}

/** Cells are rarely whole pixels wide; whole edges keep a seam from showing between two of them. */
function fillColumns(frame: Frame, y: number, from: number, to: number, color: string): void {
  const { context, cell } = frame
  const left = Math.round(columnLeft(frame, from))
  context.fillStyle = color
  context.fillRect(left, rowTop(frame, y), Math.round(columnLeft(frame, to)) - left, cell.height)
}

function drawBackgrounds(frame: Frame, { cells }: TerminalRow, y: number): void {
  for (let start = 0, end = 0; start < cells.length; start = end) {
    const first = cells[start]
    if (!first) return
    const belongs = (cell: TerminalCell | undefined) =>
      cell !== undefined && cell.selected === first.selected && sameColor(cell.background, first.background)
    for (end = start + 1; belongs(cells[end]);) end += 1
    if (!sameColor(first.background, frame.snapshot.background)) fillColumns(frame, y, start, end, cssColor(first.background))
    if (first.selected) fillColumns(frame, y, start, end, frame.selectionBackground ?? usualSelection)
  }
}

/** The one that is selected has both colours, and stands out. */
function drawFound(frame: Frame, y: number, order: number[] | null): void {
  for (const { start, end } of frame.found) {
    if (y < start.y || y > end.y) continue
    const from = y === start.y ? start.x : 0
    const to = y === end.y ? end.x + 1 : frame.snapshot.cols
    const color = frame.selectionBackground ?? usualSelection
    if (order) order.forEach((x, column) => x >= from && x < to && fillColumns(frame, y, column, column + 1, color))
    else fillColumns(frame, y, from, to, color)
  }
}

/** Plain characters have the width of the font's cell in every font of code. Others may come from another font. */
function isPlain(text: string): boolean {
  const code = text.charCodeAt(0)
  return text.length === 1 && ((code >= 0x20 && code < 0x7f) || (code >= 0xa0 && code <= 0xff))
}

function drawTexts(frame: Frame, { cells }: TerminalRow, y: number): void {
  for (let start = 0, end = 0; start < cells.length; start = end) {
    const first = cells[start]
    end = start + 1
    if (!first || first.text === '') continue
    let text = first.text
    if (isPlain(text)) {
      for (let next = cells[end]; next && isSameRun(first, next); next = cells[end]) {
        text += next.text || ' '
        end += 1
      }
    } else if (isJoining(text)) {
      // Fonts want these as they are written.
      for (let next = cells[end]; next && isJoining(next.text); next = cells[end]) {
        text = next.text + text
        end += 1
      }
      drawJoined(frame, cells, text, start, end, y)
      continue
    } else if (cells[end]?.wide) {
      end += 1
    }
    if (!first.invisible && text.trim() !== '') drawText(frame, first, text, start, end, y, cssColor(first.foreground))
  }
}

/** Letters join across a change of colour, too: each part shows its share of the whole word. */
function drawJoined(frame: Frame, cells: TerminalCell[], text: string, start: number, end: number, y: number): void {
  const { context, cell } = frame
  for (let from = start, to = start; from < end; from = to) {
    const style = cells[from]!
    while (to < end && hasSameStyle(style, cells[to]!)) to += 1
    if (style.invisible) continue
    context.save()
    if (to - from < end - start) {
      context.beginPath()
      context.rect(columnLeft(frame, from), rowTop(frame, y), (to - from) * cell.width, cell.height)
      context.clip()
    }
    drawText(frame, style, text, start, end, y, cssColor(style.foreground))
    context.restore()
  }
}

function isSameRun(first: TerminalCell, next: TerminalCell): boolean {
  return (next.text === '' ? next.wide === 0 : isPlain(next.text)) && hasSameStyle(first, next)
}

function hasSameStyle(first: TerminalCell, next: TerminalCell): boolean {
  return (
    next.bold === first.bold &&
    next.italic === first.italic &&
    next.invisible === first.invisible &&
    sameColor(next.foreground, first.foreground)
  )
}

function drawText(frame: Frame, style: TerminalCell, text: string, from: number, to: number, y: number, color: string): void {
  const { context, cell, fontSize, fontFamily } = frame
  const left = columnLeft(frame, from)
  const top = rowTop(frame, y)
  context.fillStyle = color
  if (isBoxGlyph(text)) {
    context.strokeStyle = color
    drawBoxGlyph(context, text, left, top, cell)
    return
  }
  const font = fontText(fontSize, fontFamily, style.bold, style.italic)
  if (context.font !== font) context.font = font
  const width = (to - from) * cell.width
  if (hasRightToLeftLetters(text)) {
    // Few fonts give these the width of a cell. A joined word is stretched over its own, or the cursor would stand at another letter.
    const stretch = width / context.measureText(text).width
    context.save()
    context.translate(left + width / 2, top + cell.baseline)
    context.scale(Math.min(stretch, to - from > 1 ? 1.5 : 1), 1)
    context.textAlign = 'center'
    context.fillText(text, 0, 0)
    context.restore()
    return
  }
  // Half a pixel more than its cells, or rounding would squeeze plain text, too.
  context.fillText(text, left, top + cell.baseline, width + 0.5)
}

function isInSpan({ start, end }: CellSpan, x: number, y: number): boolean {
  return y >= start.y && y <= end.y && (y !== start.y || x >= start.x) && (y !== end.y || x <= end.x)
}

function drawDecorations(frame: Frame, { cells }: TerminalRow, y: number, order: number[] | null): void {
  const { context, cell, hoveredLink } = frame
  const top = rowTop(frame, y)
  const line = lineWidth(frame)
  const hasLink = hoveredLink !== null && y >= hoveredLink.start.y && y <= hoveredLink.end.y
  cells.forEach((style, x) => {
    const isUnderlined = style.underline || (hasLink && isInSpan(hoveredLink, order?.[x] ?? x, y))
    if (!isUnderlined && !style.strikethrough && !style.overline) return
    const left = Math.round(columnLeft(frame, x))
    const width = Math.round(columnLeft(frame, x + 1)) - left
    context.fillStyle = cssColor(style.foreground)
    if (isUnderlined) context.fillRect(left, top + cell.height - 2 * line, width, line)
    if (style.strikethrough) context.fillRect(left, top + Math.floor(cell.height * 0.55), width, line)
    if (style.overline) context.fillRect(left, top + line, width, line)
  })
}

function drawCursor(frame: Frame, { cells }: TerminalRow, order: number[] | null): void {
  const { context, snapshot, cell, cursor } = frame
  const { cursorX, cursorY: y, cursorStyle } = snapshot
  const x = order ? order.indexOf(cursorX) : cursorX
  const covered = cells[x]
  const end = x + (cells[x + 1]?.wide ? 2 : 1)
  const left = Math.round(columnLeft(frame, x))
  const width = Math.round(columnLeft(frame, end)) - left
  const top = rowTop(frame, y)
  const line = lineWidth(frame)
  const color = cssColor(snapshot.cursor)
  context.fillStyle = color
  if (!cursor.isFocused || cursorStyle === hollow) {
    context.strokeStyle = color
    context.lineWidth = line
    context.strokeRect(left + line / 2, top + line / 2, width - line, cell.height - line)
  } else if (cursorStyle === bar) {
    // What is typed goes before the letter: in Hebrew to its right.
    context.fillRect(order && runsLeft(order, x) ? left + width - 2 * line : left, top, 2 * line, cell.height)
  } else if (cursorStyle === underline) {
    context.fillRect(left, top + cell.height - 2 * line, width, 2 * line)
  } else {
    context.fillRect(left, top, width, cell.height)
    if (covered?.text && !covered.invisible) drawText(frame, covered, covered.text, x, end, y, cssColor(snapshot.background))
  }
}
