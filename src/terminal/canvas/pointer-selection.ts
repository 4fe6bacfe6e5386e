import { isBefore } from '../core/cell-order'
import type { CellPoint, CellSpan } from '../core/terminal-records'
import { cellAt, cellUnder, type Surface } from './surface'

type Unit = 'cell' | 'word' | 'line' | 'block'

const scrollInterval = 80

const isLinux = () => /linux/i.test(navigator.platform)

/** Selecting with the pointer: by cells, after a double click by words, after a triple click by lines, with Alt by columns. */
export class PointerSelection {
  private unit: Unit = 'cell'
  /** What was selected first, in rows of the whole scrollback. It stays selected whichever way the pointer goes. */
  private base: CellSpan | null = null
  private hasMoved = false
  private reached: CellPoint = { x: 0, y: 0 }
  private pointer = { x: 0, y: 0 }
  private scrollDirection = 0
  private scrollTimer: ReturnType<typeof setInterval> | undefined

  constructor(private readonly surface: Surface) {
    surface.signal.addEventListener('abort', () => this.scrollAlong(0))
  }

  begin(clientX: number, clientY: number, clicks: number, isBlock: boolean): void {
    const cell = cellAt(this.surface, clientX, clientY)
    this.hasMoved = false
    this.reached = cell
    if (clicks > 1 && this.selectUnit(clicks === 2 ? 'word' : 'line', cell)) return
    const { core } = this.surface
    const point = core.viewportPointToScreen(cell.x, cell.y)
    this.unit = isBlock ? 'block' : 'cell'
    this.base = point && { start: point, end: point }
    core.clearSelection()
    this.surface.requestRender()
  }

  /** From what is selected to here. False when nothing is. */
  extend(clientX: number, clientY: number): boolean {
    const span = this.surface.core.selectionSpan()
    if (!span) return false
    // The selection may have come from a search, and not from the pointer.
    if (!this.base || isBefore(this.base.start, span.start) || isBefore(span.end, this.base.start)) this.base = span
    this.extendTo(clientX, clientY)
    return true
  }

  /** False where there is none: blanks are no word. */
  selectWordAt(clientX: number, clientY: number): boolean {
    const cell = cellUnder(this.surface, clientX, clientY)
    this.hasMoved = false
    if (cell && this.selectUnit('word', cell) && this.surface.core.selectionText().trim() !== '') {
      this.reached = cell
      return true
    }
    this.surface.clearSelection()
    return false
  }

  private selectUnit(unit: 'word' | 'line', cell: CellPoint): boolean {
    const span = this.findUnit(unit, cell)
    if (!span) return false
    this.unit = unit
    this.base = span
    this.surface.requestRender()
    return true
  }

  private findUnit(unit: Unit, { x, y }: CellPoint): CellSpan | null {
    const { core } = this.surface
    return unit === 'word' ? core.selectWord(x, y) : unit === 'line' ? core.selectLine(x, y) : null
  }

  /** The pointer moved while it selects; outside the canvas the rows move along. */
  drag(clientX: number, clientY: number): void {
    this.pointer = { x: clientX, y: clientY }
    const { top, bottom } = this.surface.canvas.getBoundingClientRect()
    this.scrollAlong(clientY < top ? -1 : clientY > bottom ? 1 : 0)
    const cell = cellAt(this.surface, clientX, clientY)
    if (cell.x !== this.reached.x || cell.y !== this.reached.y) this.extendTo(clientX, clientY)
  }

  extendTo(clientX: number, clientY: number): void {
    const { core } = this.surface
    if (!this.base) return
    const cell = cellAt(this.surface, clientX, clientY)
    this.hasMoved = true
    this.reached = cell
    const found = this.findUnit(this.unit, cell)
    const point = core.viewportPointToScreen(cell.x, cell.y)
    if (!point) return
    const goesBack = isBefore(point, this.base.start)
    const [fixed, moving] = goesBack ? [this.base.end, found?.start ?? point] : [this.base.start, found?.end ?? point]
    core.setSelection(fixed, moving, this.unit === 'block')
    this.surface.requestRender()
  }

  /** A click that went nowhere selects nothing. */
  end(): void {
    this.scrollAlong(0)
    if (!this.hasMoved && (this.unit === 'cell' || this.unit === 'block')) return this.surface.clearSelection()
    if (isLinux()) this.offerToMiddleButton()
  }

  /** The middle button pastes what was selected last in whatever program. Browsers know only of what is selected in the page. */
  private offerToMiddleButton(): void {
    const { core, input } = this.surface
    input.value = core.selectionText()
    input.select()
    // In Firefox only commands and keys count as selecting.
    document.execCommand('selectAll')
  }

  private scrollAlong(direction: number): void {
    this.scrollDirection = direction
    if (direction === 0) {
      clearInterval(this.scrollTimer)
      this.scrollTimer = undefined
      return
    }
    this.scrollTimer ??= setInterval(() => {
      this.surface.scrollLines(this.scrollDirection)
      this.extendTo(this.pointer.x, this.pointer.y)
    }, scrollInterval)
  }
}
