import { isBefore } from '../core/cell-order'
import { trimLinkTrailingPunctuation } from '../core/link-punctuation'
import type { CellPoint, CellSpan, TerminalRow, TerminalSnapshot } from '../core/terminal-records'
import type { VtTerminal } from '../core/vt-terminal'

export type TerminalLink = { text: string; range: CellSpan }

const addresses = /\bhttps?:\/\/[^\s"'<>`{}|\\^]+/g

/** The link under a cell: one that the program made, or an address in the text. */
export function findLink(core: VtTerminal, snapshot: TerminalSnapshot, point: CellPoint): TerminalLink | null {
  const uri = core.hyperlinkAt(point.x, point.y)
  if (uri === null) return findAddress(snapshot.rowData, point)
  const belongs = (other: CellPoint | null): other is CellPoint => other !== null && core.hyperlinkAt(other.x, other.y) === uri
  const grow = (step: (rows: TerminalRow[], from: CellPoint) => CellPoint | null) => {
    let edge = point
    for (let next = step(snapshot.rowData, edge); belongs(next); next = step(snapshot.rowData, edge)) edge = next
    return edge
  }
  return { text: uri, range: { start: grow(before), end: grow(after) } }
}

function before(rows: TerminalRow[], { x, y }: CellPoint): CellPoint | null {
  if (x > 0) return { x: x - 1, y }
  const above = rows[y]?.isWrapContinuation ? rows[y - 1] : undefined
  return above ? { x: above.cells.length - 1, y: y - 1 } : null
}

function after(rows: TerminalRow[], { x, y }: CellPoint): CellPoint | null {
  if (x + 1 < (rows[y]?.cells.length ?? 0)) return { x: x + 1, y }
  return rows[y]?.wrapsToNext && rows[y + 1] ? { x: 0, y: y + 1 } : null
}

function findAddress(rows: TerminalRow[], point: CellPoint): TerminalLink | null {
  let first = point.y
  while (first > 0 && rows[first]?.isWrapContinuation) first -= 1
  // An address that begins or ends out of sight would be opened cut in half.
  if (rows[first]?.isWrapContinuation) return null
  let text = ''
  const places: CellPoint[] = []
  let y = first
  for (let row = rows[y]; row; row = rows[y]) {
    row.cells.forEach((cell, x) => {
      if (cell.wide) return
      const part = cell.text || ' '
      text += part
      for (let index = 0; index < part.length; index += 1) places.push({ x, y })
    })
    if (!row.wrapsToNext) break
    y += 1
  }
  const goesOnBelow = y >= rows.length
  for (const match of text.matchAll(addresses)) {
    const found = trimLinkTrailingPunctuation(match[0])
    const start = places[match.index]
    const end = places[match.index + found.length - 1]
    if (!start || !end || isBefore(point, start) || isBefore(end, point)) continue
    return goesOnBelow && match.index + match[0].length >= text.length ? null : { text: found, range: { start, end } }
  }
  return null
}
