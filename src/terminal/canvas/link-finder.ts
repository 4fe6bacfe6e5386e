/*
 * Looks first for a hyperlink that the program attached to the cell, then for an http or https
 * address in the text. For the latter, wrapped rows are joined into one string, with a list beside
 * it that leads each character back to its cell, so that a match in the string becomes a range of
 * cells. Both ways see only the rows of the snapshot, and both ranges include their last cell.
 */
import { canOpenOutside } from '../../ui/external-link'
import { isBefore } from '../core/cell-order'
import { findAddresses } from '../core/link-punctuation'
import type { CellPoint, CellSpan, TerminalRow, TerminalSnapshot } from '../core/terminal-records'
import type { VtTerminal } from '../core/vt-terminal'

/** `isHidden`: other text stands in its place. */
export type TerminalLink = { text: string; range: CellSpan; isHidden?: boolean }

const addresses = /\bhttps?:\/\/[^\s"'<>`{}|\\^]+/g

/** The link under a cell that leads out of here: one that the program made, or an address in the text. */
export function findLink(core: VtTerminal, snapshot: TerminalSnapshot, point: CellPoint): TerminalLink | null {
  // A link that the program made goes before any address in its text. When it may not be opened,
  // the answer is null and the text is not searched instead.
  const made = findMadeLink(core, snapshot, point)
  if (!made) return findAddress(snapshot.rowData, point)
  return canOpenOutside(made.text) ? made : null
}

function findMadeLink(core: VtTerminal, snapshot: TerminalSnapshot, point: CellPoint): TerminalLink | null {
  const uri = core.hyperlinkAt(point.x, point.y)
  if (uri === null) return null
  const belongs = (other: CellPoint | null): other is CellPoint => other !== null && core.hyperlinkAt(other.x, other.y) === uri
  const grow = (step: (rows: TerminalRow[], from: CellPoint) => CellPoint | null) => {
    let edge = point
    // Goes on cell by cell while the address stays the same, also across wrapped rows. At the edge
    // of the snapshot the step answers null, which ends it.
    for (let next = step(snapshot.rowData, edge); belongs(next); next = step(snapshot.rowData, edge)) edge = next
    return edge
  }
  return { text: uri, range: { start: grow(before), end: grow(after) }, isHidden: true }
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
  const line = readLine(rows, point.y)
  if (!line) return null
  for (const { address, index, reach } of findAddresses(line.text, addresses)) {
    const start = line.places[index]
    const end = line.places[index + address.length - 1]
    if (!start || !end || isBefore(point, start) || isBefore(end, point)) continue
    // A match that reaches the end of the text may continue in a row below the snapshot. Half an
    // address would lead elsewhere, so it counts as none.
    return line.goesOnBelow && reach >= line.text.length ? null : { text: address, range: { start, end } }
  }
  return null
}

/** With the cell of each character. */
type Line = { text: string; places: CellPoint[]; goesOnBelow: boolean }

/** The whole line of a row. Null when it begins out of sight: what it names would be opened cut in half. */
function readLine(rows: TerminalRow[], row: number): Line | null {
  let y = row
  while (y > 0 && rows[y]?.isWrapContinuation) y -= 1
  if (rows[y]?.isWrapContinuation) return null
  let text = ''
  const places: CellPoint[] = []
  for (let shown = rows[y]; shown; shown = rows[y]) {
    shown.cells.forEach((cell, x) => {
      if (cell.wide) return
      // An empty cell becomes a blank, or the words on both sides of it would join. A part of two
      // code units enters its cell twice, so an index into `text` also fits `places`.
      const part = cell.text || ' '
      text += part
      for (let index = 0; index < part.length; index += 1) places.push({ x, y })
    })
    if (!shown.wrapsToNext) break
    y += 1
  }
  // `y` gets past the last row only when that row wraps on; a line that ends in sight leaves the
  // loop before.
  return { text, places, goesOnBelow: y >= rows.length }
}
