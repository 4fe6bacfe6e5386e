import type { CellPoint, SurfaceTheme, TerminalSnapshot } from '../core/terminal-records'
import type { VtTerminal } from '../core/vt-terminal'
import { surfacePadding, type CellMetrics } from './cell-metrics'
import { readingOrder } from './reading-order'

export type SurfaceOptions = {
  theme: SurfaceTheme
  font?: { family: string; size: number }
  /** Fetches the font's files. Without them the next font of the list is used. */
  loadFont?: () => Promise<void>
  visible?: boolean
  /** `inputHint`: how the keyboard leaves the text field. */
  labels: { text: string; input: string; inputHint?: string; scrollbar: string }
  /** False when the owner follows fingers itself. */
  handleTouchPointer?: boolean
  /** What the person types, and what the terminal answers to its program. */
  onData: (text: string) => void
  onResize: (cols: number, rows: number) => void
  onLinkActivate?: (text: string, event: PointerEvent) => void
  onContextMenu?: (event: MouseEvent) => void
  onCopyFailed?: () => void
  /** Modifiers held through `holdModifiers` went with a key, and are released. */
  onModifiersUsed?: () => void
  /** False leaves the key to the owner. */
  beforeKey?: (event: KeyboardEvent) => boolean
}

/** What the handlers of keys, pointers and the scrollbar use of the surface they belong to. */
export type Surface = {
  readonly core: VtTerminal
  readonly options: SurfaceOptions
  readonly canvas: HTMLCanvasElement
  readonly input: HTMLTextAreaElement
  readonly scrollbar: HTMLElement
  readonly cell: CellMetrics
  readonly snapshot: TerminalSnapshot | null
  /** Ends with the surface. */
  readonly signal: AbortSignal
  /** Sends what the person did; the newest rows come into view. */
  send: (text: string) => void
  scrollLines: (rows: number) => void
  requestRender: () => void
  clearSelection: () => void
}

/** The cell under a point of the page, or the nearest one. */
export function cellAt(surface: Surface, clientX: number, clientY: number): CellPoint {
  const { column, row } = findPlace(surface, clientX, clientY)
  const { cols = 1, rows = 1, rowData = [] } = surface.snapshot ?? {}
  const within = (value: number, count: number) => Math.min(Math.max(0, value), count - 1)
  const [x, y] = [within(column, cols), within(row, rows)]
  return { x: (rowData[y] && readingOrder(rowData[y])?.[x]) ?? x, y }
}

/** Null beside and below the text. */
export function cellUnder(surface: Surface, clientX: number, clientY: number): CellPoint | null {
  const { column, row } = findPlace(surface, clientX, clientY)
  const { cols = 1, rows = 1 } = surface.snapshot ?? {}
  return column >= 0 && column < cols && row >= 0 && row < rows ? cellAt(surface, clientX, clientY) : null
}

function findPlace({ canvas, cell }: Surface, clientX: number, clientY: number): { column: number; row: number } {
  const { left, top } = canvas.getBoundingClientRect()
  return {
    column: Math.floor((clientX - left - surfacePadding) / cell.width),
    row: Math.floor((clientY - top - surfacePadding) / cell.height),
  }
}
