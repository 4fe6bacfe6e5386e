import type { IBuffer, IBufferLine } from '@xterm/headless'
import type { CellPoint, CellSpan } from './terminal-records'

// Reads words, lines and selections out of the rows. Rows are counted from the top of the scrollback.

const wordBorders = new Set(' \t\'"`│|:;,()[]{}<>$')

/** The last column of a row that holds anything; -1 for an empty row. */
function lastColumn(buffer: IBuffer, y: number): number {
  const line = buffer.getLine(y)
  for (let x = (line?.length ?? 0) - 1; x >= 0; x -= 1) {
    const cell = line?.getCell(x)
    if (cell && (cell.getWidth() === 0 || cell.getChars().trim() !== '')) return x
  }
  return -1
}

export function findWord(buffer: IBuffer, at: CellPoint): CellSpan | null {
  const read = ({ x, y }: CellPoint): string => {
    const cell = buffer.getLine(y)?.getCell(x)
    // The second half of a wide character belongs to the first.
    return cell?.getWidth() === 0 && x > 0 ? read({ x: x - 1, y }) : (cell?.getChars() ?? '')
  }
  const text = read(at)
  if (text === '') return null
  const isBorder = wordBorders.has(text)
  const belongs = (point: CellPoint | null): point is CellPoint => {
    const other = point ? read(point) : ''
    return other !== '' && wordBorders.has(other) === isBorder
  }
  const walk = (step: (buffer: IBuffer, point: CellPoint) => CellPoint | null) => {
    let edge = at
    for (let next = step(buffer, edge); belongs(next); next = step(buffer, edge)) edge = next
    return edge
  }
  return { start: walk(previousCell), end: walk(nextCell) }
}

/** The row in which the line of this one begins. */
export function firstRowOf(buffer: IBuffer, row: number): number {
  let first = row
  while (first > 0 && buffer.getLine(first)?.isWrapped) first -= 1
  return first
}

/** The whole line, however many rows it takes, without the blanks around it. */
export function findLine(buffer: IBuffer, row: number): CellSpan | null {
  const first = firstRowOf(buffer, row)
  let last = row
  while (buffer.getLine(last + 1)?.isWrapped) last += 1

  while (last > first && lastColumn(buffer, last) < 0) last -= 1
  const end = { x: lastColumn(buffer, last), y: last }
  if (end.x < 0) return null
  let start: CellPoint = { x: 0, y: first }
  const isBlank = ({ x, y }: CellPoint) => buffer.getLine(y)?.getCell(x)?.getChars().trim() === ''
  while (isBlank(start)) start = nextCell(buffer, start) ?? end
  return { start, end }
}

export function readText(buffer: IBuffer, { start, end, isBlock }: CellSpan): string {
  if (isBlock) {
    const rows = Array.from({ length: end.y - start.y + 1 }, (_, index) => buffer.getLine(start.y + index))
    return rows.map((row) => row?.translateToString(true, start.x, end.x + 1).trimEnd() ?? '').join('\n')
  }
  let text = ''
  for (let y = start.y; y <= end.y; y += 1) {
    const line = buffer.getLine(y)
    if (!line) continue
    let from = y === start.y ? start.x : 0
    if (from > 0 && line.getCell(from)?.getWidth() === 0) from -= 1
    const row = line.translateToString(true, from, y === end.y ? end.x + 1 : line.length)
    const continues = y < end.y && buffer.getLine(y + 1)?.isWrapped
    text += continues ? row : row.trimEnd() + (y < end.y ? '\n' : '')
  }
  return text
}

/** Every place where the text stands, in whatever case, also where a row ends in the middle of it; in lines that reach into these rows. */
export function findPlaces(buffer: IBuffer, text: string, from = 0, to = buffer.length): CellSpan[] {
  const wanted = text.toLowerCase()
  const places: CellSpan[] = []
  for (let first = firstRowOf(buffer, from), next = first + 1; first < to; first = next, next += 1) {
    while (buffer.getLine(next)?.isWrapped) next += 1
    const rows = Array.from({ length: next - first }, (_, index) => buffer.getLine(first + index)!)
    const line = rows
      .map((row) => row.translateToString())
      .join('')
      .toLowerCase()
    // Most lines don't have it, and reading cells is slow.
    if (line.includes(wanted)) places.push(...findInLine(rows, first, wanted))
  }
  return places
}

function findInLine(rows: readonly IBufferLine[], first: number, wanted: string): CellSpan[] {
  let line = ''
  const cells: CellPoint[] = []
  rows.forEach((row, index) => {
    for (let x = 0; x < row.length; x += 1) {
      const cell = row.getCell(x)
      if (!cell || cell.getWidth() === 0) continue
      const text = (cell.getChars() || ' ').toLowerCase()
      line += text
      for (let length = text.length; length > 0; length -= 1) cells.push({ x, y: first + index })
    }
  })
  const places: CellSpan[] = []
  for (let at = line.indexOf(wanted); at >= 0; at = line.indexOf(wanted, at + wanted.length)) {
    places.push({ start: cells[at]!, end: cells[at + wanted.length - 1]! })
  }
  return places
}

function previousCell(buffer: IBuffer, { x, y }: CellPoint): CellPoint | null {
  if (x > 0) return { x: x - 1, y }
  const above = buffer.getLine(y)?.isWrapped ? buffer.getLine(y - 1) : undefined
  return above ? { x: above.length - 1, y: y - 1 } : null
}

function nextCell(buffer: IBuffer, { x, y }: CellPoint): CellPoint | null {
  if (x + 1 < (buffer.getLine(y)?.length ?? 0)) return { x: x + 1, y }
  return buffer.getLine(y + 1)?.isWrapped ? { x: 0, y: y + 1 } : null
}
