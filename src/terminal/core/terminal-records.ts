export type RgbColor = { r: number; g: number; b: number }

export type SurfaceTheme = {
  foreground: RgbColor
  background: RgbColor
  cursor: RgbColor
  /** Colours 0 to 15. */
  palette?: RgbColor[]
  /** A CSS colour, laid over selected cells. */
  selectionBackground?: string
}

export type CellPoint = { x: number; y: number }

export type CellSpan = {
  start: CellPoint
  end: CellPoint
  /** Of each row only the columns between the two. */
  isBlock?: boolean
}

/** Rows in all, the first one shown, and how many are shown. */
export type ScrollbarState = { total: number; offset: number; len: number }

/** Where older output is read, with the text of the first row there. */
export type ReadPlace = Pick<ScrollbarState, 'total' | 'offset'> & { text: string | undefined }

export type MouseInput = {
  action: 'press' | 'release' | 'motion'
  /** 1 left, 2 right, 3 middle, 4 wheel up, 5 wheel down, 6 wheel left, 7 wheel right, 8 back, 9 forward. */
  button: number | null
  /** 1 shift, 2 control, 4 alt, 8 meta. */
  mods: number
  /** From the top left corner of the drawing area, like all sizes in pixels. */
  x: number
  y: number
  screenWidth: number
  screenHeight: number
  cellWidth: number
  cellHeight: number
  paddingTop: number
  paddingBottom: number
  paddingLeft: number
  paddingRight: number
  anyButtonPressed: boolean
}

export type TerminalCell = {
  /** One character as people see it; empty for an empty cell and for the second cell of a wide character. */
  text: string
  /** 2 for the second cell of a wide character. */
  wide: number
  /** As drawn: inverse and faint are worked in. */
  foreground: RgbColor
  background: RgbColor
  bold: boolean
  italic: boolean
  invisible: boolean
  strikethrough: boolean
  overline: boolean
  underline: boolean
  selected: boolean
}

export type TerminalRow = {
  cells: TerminalCell[]
  /** A blank for each empty cell, nothing at the end. */
  text: string
  isWrapContinuation: boolean
  wrapsToNext: boolean
}

export type TerminalSnapshot = {
  cols: number
  rows: number
  foreground: RgbColor
  background: RgbColor
  cursor: RgbColor
  /** -1 while the cursor is outside what is shown. */
  cursorX: number
  cursorY: number
  cursorVisible: boolean
  cursorBlinking: boolean
  /** 0 bar, 1 block, 2 underline, 3 hollow block. */
  cursorStyle: number
  dirtyRows: Set<number>
  /** The terminal's own rows: the next snapshot changes this list. */
  rowData: TerminalRow[]
}
