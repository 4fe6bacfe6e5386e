import type { IMarker, Terminal } from '@xterm/headless'
import { firstRowOf } from './buffer-text'
import { isBefore } from './cell-order'
import type { CellPoint, CellSpan } from './terminal-records'

type End = CellPoint & { marker: IMarker | undefined }

/** `found`: by a search, and not by the user. */
type SelectionKind = 'text' | 'block' | 'found'

/** What is selected, in rows from the top of the scrollback. It keeps to its text while output moves that up. */
export class TextSelection {
  private ends: [End, End] | null = null
  private screen: 'normal' | 'alternate' = 'normal'
  private kind: SelectionKind = 'text'

  constructor(private readonly emulator: Terminal) {}

  get isFound(): boolean {
    return this.ends !== null && this.kind === 'found'
  }

  set(start: CellPoint, end: CellPoint, kind: SelectionKind = 'text'): void {
    this.clear()
    this.kind = kind
    this.screen = this.emulator.buffer.active.type
    this.ends = [this.hold(start), this.hold(end)]
  }

  clear(): void {
    this.ends?.forEach(({ marker }) => marker?.dispose())
    this.ends = null
  }

  /** The first and the last cell of the selection. Nothing once its text is gone, or while a program covers it with the other screen. */
  read(): CellSpan | null {
    const { type, length } = this.emulator.buffer.active
    if (!this.ends || type !== this.screen) return null
    const [first, second] = [placeOf(this.ends[0]), placeOf(this.ends[1])]
    const [start, end] = isBefore(second, first) ? [second, first] : [first, second]
    if (end.y < 0 || end.y >= length) return null
    if (this.kind === 'block') {
      const [left, right] = start.x < end.x ? [start.x, end.x] : [end.x, start.x]
      return { start: { x: left, y: Math.max(0, start.y) }, end: { x: right, y: end.y }, isBlock: true }
    }
    return { start: start.y < 0 ? { x: 0, y: 0 } : start, end }
  }

  /** Another width breaks the lines elsewhere: the ends are found again by their place in the whole line. */
  keepWhile(resize: () => void): void {
    const span = this.read()
    const ends = span && !span.isBlock && this.screen === 'normal' ? [span.start, span.end].map((end) => this.placeInLine(end)) : []
    resize()
    const { cols } = this.emulator
    const [start, end] = ends.map(({ marker, offset }) => {
      const row = marker?.line ?? -1
      marker?.dispose()
      return row < 0 ? null : { x: offset % cols, y: row + Math.floor(offset / cols) }
    })
    if (start && end) this.set(start, end, this.kind)
    else this.clear()
  }

  private placeInLine({ x, y }: CellPoint) {
    const first = firstRowOf(this.emulator.buffer.active, y)
    return { marker: this.hold({ x: 0, y: first }).marker, offset: (y - first) * this.emulator.cols + x }
  }

  private hold({ x, y }: CellPoint): End {
    const { baseY, cursorY } = this.emulator.buffer.active
    return { x, y, marker: this.emulator.registerMarker(y - baseY - cursorY) }
  }
}

function placeOf({ x, y, marker }: End): CellPoint {
  return { x, y: marker ? marker.line : y }
}
