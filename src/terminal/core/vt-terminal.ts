import type { Terminal } from '@xterm/headless'
import { isApplePlatform } from '../../shell/shortcuts/platform-keys'
import { findLine, findPlaces, findWord, readText } from './buffer-text'
import { ColorTable } from './color-table'
import { createEmulator } from './create-emulator'
import { encodeKey, type KeyInput } from './key-encoder'
import { KittyFlags } from './kitty-flags'
import { LastOutput } from './last-output'
import { encodeMouse } from './mouse-encoder'
import { encodePaste } from './paste-encoder'
import { RowCache } from './row-cache'
import type { CellPoint, CellSpan, MouseInput, ReadPlace, ScrollbarState, SurfaceTheme, TerminalSnapshot } from './terminal-records'
import { TextSelection } from './text-selection'
import {
  keepClearedRows,
  limitRepetitions,
  onColorRequests,
  readCursor,
  readLink,
  readMouseEncoding,
  showCursor,
  writeAtOnce,
} from './xterm-internals'

const largestSize = 65_535
const smallestCols = 2
const cursorStyles = { bar: 0, block: 1, underline: 2 }
const cancelSequence = '\x18'

type KeyboardLayout = { getLayoutMap?: () => Promise<ReadonlyMap<string, string>> }

/**
 * One terminal without its drawing: takes a program's output, holds the screen with its scrollback, and turns keys,
 * pastes and the mouse into what programs expect.
 */
export class VtTerminal {
  private disposed = false
  private isShownAgain = false
  private keyboardLayout: ReadonlyMap<string, string> | undefined
  private readonly colors: ColorTable
  private readonly kittyFlags: KittyFlags
  private readonly selection: TextSelection
  private readonly lastOutput: LastOutput
  private readonly cache = new RowCache()

  static async create(cols: number, rows: number, theme: SurfaceTheme, ptyWriter: (text: string) => void): Promise<VtTerminal> {
    return new VtTerminal(await createEmulator(clampCols(cols), clampRows(rows)), theme, ptyWriter)
  }

  private constructor(
    private readonly emulator: Terminal,
    theme: SurfaceTheme,
    ptyWriter: (text: string) => void,
  ) {
    const answer = (text: string) => {
      if (text && !this.isShownAgain && !this.disposed) ptyWriter(text)
    }
    this.emulator.onData(answer)
    this.colors = new ColorTable(theme)
    this.kittyFlags = new KittyFlags(this.emulator, answer)
    this.selection = new TextSelection(this.emulator)
    this.lastOutput = new LastOutput(this.emulator)
    limitRepetitions(this.emulator)
    keepClearedRows(this.emulator)
    onColorRequests(this.emulator, (requests) => this.colors.apply(requests, answer))
    this.emulator.parser.registerEscHandler({ final: 'c' }, () => {
      this.forgetProgram()
      return false
    })
    const keyboard = typeof navigator === 'undefined' ? undefined : (navigator as { keyboard?: KeyboardLayout }).keyboard
    keyboard?.getLayoutMap?.().then(
      (layout) => void (this.keyboardLayout = layout),
      () => undefined,
    )
  }

  dispose(): void {
    if (this.disposed) return
    this.disposed = true
    this.emulator.dispose()
  }

  // ---- output and size

  write(text: string): void {
    this.ensureActive()
    if (text) writeAtOnce(this.emulator, text)
  }

  /** Shows old output anew. Its questions were answered long ago; a second answer would be typed into the shell. */
  resetAndWrite(text: string): void {
    this.ensureActive()
    this.selection.clear()
    // The old output may have ended in the middle of a sequence, which would swallow the beginning of the new one.
    writeAtOnce(this.emulator, cancelSequence)
    this.isShownAgain = true
    try {
      this.lastOutput.keepWhile(() => {
        this.emulator.reset()
        this.forgetProgram()
        this.cache.clear()
        this.write(text)
      })
    } finally {
      this.isShownAgain = false
    }
  }

  resize(cols: number, rows: number): void {
    this.ensureActive()
    this.selection.keepWhile(() => this.emulator.resize(clampCols(cols), clampRows(rows)))
  }

  setTheme(theme: SurfaceTheme): void {
    this.ensureActive()
    this.colors.setTheme(theme)
  }

  private forgetProgram(): void {
    this.emulator.options.cursorBlink = true
    showCursor(this.emulator)
    this.kittyFlags.reset()
    this.colors.reset()
  }

  // ---- scrolling and modes

  scroll(rows: number): void {
    this.ensureActive()
    this.emulator.scrollLines(Math.trunc(rows))
  }

  scrollToBottom(): void {
    this.ensureActive()
    this.emulator.scrollToBottom()
  }

  scrollbarState(): ScrollbarState {
    this.ensureActive()
    const { length, viewportY } = this.emulator.buffer.active
    return { total: length, offset: viewportY, len: this.emulator.rows }
  }

  /** Where somebody reads older output. Null: the newest rows are shown. */
  readPlace(): ReadPlace | null {
    const { total, offset } = this.scrollbarState()
    return this.isViewportActive() ? null : { total, offset, text: this.textOfRow(offset) }
  }

  /**
   * Shows what was read there, once that is written anew. Newer output stands below it, and the oldest may be gone. If that was read,
   * or the program has cleared it away, the newest rows stay in sight.
   */
  returnTo({ total, offset, text }: ReadPlace): void {
    const now = this.scrollbarState()
    const row = offset + Math.min(0, now.total - total)
    if (this.textOfRow(row) === text) this.scroll(row - now.offset)
  }

  private textOfRow(row: number): string | undefined {
    return this.emulator.buffer.active.getLine(row)?.translateToString(true)
  }

  /** Whether the newest rows are shown. */
  isViewportActive(): boolean {
    this.ensureActive()
    const { viewportY, baseY } = this.emulator.buffer.active
    return viewportY === baseY
  }

  isMouseTracking(): boolean {
    return this.modes.mouseTrackingMode !== 'none'
  }

  isAlternateScreen(): boolean {
    this.ensureActive()
    return this.emulator.buffer.active.type === 'alternate'
  }

  isApplicationCursorKeys(): boolean {
    return this.modes.applicationCursorKeysMode
  }

  /** The program wants to know when the terminal gets and loses the focus. */
  isFocusReporting(): boolean {
    return this.modes.sendFocusMode
  }

  /** The program is in the middle of a picture that should appear at once. */
  isOutputHeldBack(): boolean {
    return this.modes.synchronizedOutputMode
  }

  private get modes() {
    this.ensureActive()
    return this.emulator.modes
  }

  // ---- input

  /** Option with an arrow moves by words in the shells of macOS. Programs on the whole screen get the key itself. */
  encodeMacWordShortcut(event: KeyInput): string | null {
    this.ensureActive()
    const { altKey, ctrlKey, metaKey, shiftKey, isComposing } = event
    if (!altKey || ctrlKey || metaKey || shiftKey || isComposing || !isApplePlatform()) return null
    if (this.isAlternateScreen() || this.kittyFlags.current !== 0) return null
    return { ArrowLeft: '\x1bb', ArrowRight: '\x1bf', Backspace: '\x17' }[event.key] ?? null
  }

  encodeKey(event: KeyInput, action: 'press' | 'release' = 'press'): string {
    const { current: kittyFlags, tellsModifiers } = this.kittyFlags
    const modes = { applicationCursorKeys: this.isApplicationCursorKeys(), kittyFlags, tellsModifiers }
    return encodeKey(event, action, modes, { layout: this.keyboardLayout, isMac: isApplePlatform() })
  }

  /** To be called with what the person has typed, before the program's answer to it is written. */
  noteInput(text: string): void {
    this.ensureActive()
    this.lastOutput.noteInput(text)
  }

  encodePaste(text: string): string {
    return encodePaste(text, this.modes.bracketedPasteMode)
  }

  encodeMouse(input: MouseInput): string {
    const { cols, rows } = this.emulator
    const tracking = this.modes.mouseTrackingMode
    return encodeMouse(input, { tracking, encoding: readMouseEncoding(this.emulator), cols, rows })
  }

  // ---- selection and links

  /** In rows from the top of the scrollback. */
  setSelection(start: CellPoint, end: CellPoint, isBlock = false): void {
    this.ensureActive()
    this.selection.set(start, end, isBlock ? 'block' : 'text')
  }

  /**
   * Selects a place where the text stands and brings it into view: the one that is selected, the one before it (-1) or after it
   * (1); the newest when none is. `index` counts from 0.
   */
  find(text: string, step: -1 | 0 | 1): { index: number; count: number } {
    this.ensureActive()
    const buffer = this.emulator.buffer.active
    const places = text === '' ? [] : findPlaces(buffer, text)
    const { start } = this.selection.read() ?? {}
    const selected = places.findIndex((place) => place.start.x === start?.x && place.start.y === start.y)
    const index = selected < 0 ? places.length - 1 : (selected + step + places.length) % places.length
    const place = places[index]
    this.selection.clear()
    if (!place) return { index: 0, count: 0 }
    this.selection.set(place.start, place.end, 'found')
    const row = place.start.y - buffer.viewportY
    if (row < 0 || row >= this.emulator.rows) this.emulator.scrollLines(row - Math.floor(this.emulator.rows / 2))
    return { index, count: places.length }
  }

  /** Whether what `find` selected still is. */
  isFoundSelected(): boolean {
    return this.selection.isFound
  }

  /** Where the text stands in the rows that are shown, which are counted from the top of the view. */
  findInView(text: string): CellSpan[] {
    this.ensureActive()
    const { active } = this.emulator.buffer
    const top = active.viewportY
    const inView = ({ x, y }: CellPoint) => ({ x, y: y - top })
    return findPlaces(active, text, top, top + this.emulator.rows).map(({ start, end }) => ({ start: inView(start), end: inView(end) }))
  }

  /** The last command with what it has written. */
  selectLastOutput(): void {
    this.ensureActive()
    const found = this.lastOutput.find()
    if (found) this.selection.set(found.start, found.end)
  }

  clearSelection(): void {
    this.ensureActive()
    this.selection.clear()
  }

  selectWord(x: number, y: number): CellSpan | null {
    this.ensureActive()
    return this.select(findWord(this.emulator.buffer.active, this.toScreen({ x, y })))
  }

  selectLine(x: number, y: number): CellSpan | null {
    this.ensureActive()
    return this.select(findLine(this.emulator.buffer.active, this.toScreen({ x, y }).y))
  }

  /** Where the selected text stands by now, in rows from the top of the scrollback. */
  selectionSpan(): CellSpan | null {
    this.ensureActive()
    return this.selection.read()
  }

  selectionText(): string {
    const span = this.selectionSpan()
    return span ? readText(this.emulator.buffer.active, span) : ''
  }

  hyperlinkAt(x: number, y: number): string | null {
    this.ensureActive()
    const point = this.toScreen({ x, y })
    const cell = this.emulator.buffer.active.getLine(point.y)?.getCell(point.x)
    return cell ? readLink(this.emulator, cell) : null
  }

  viewportPointToScreen(x: number, y: number): CellPoint | null {
    this.ensureActive()
    const point = this.toScreen({ x, y })
    return point.y < this.emulator.buffer.active.length ? point : null
  }

  private select(found: CellSpan | null): CellSpan | null {
    if (found) this.selection.set(found.start, found.end)
    return found
  }

  /** From the rows that are shown to those of the whole scrollback. */
  private toScreen({ x, y }: CellPoint): CellPoint {
    return { x: Math.min(Math.max(0, x), this.emulator.cols - 1), y: Math.max(0, y + this.emulator.buffer.active.viewportY) }
  }

  // ---- drawing

  snapshot(): TerminalSnapshot {
    this.ensureActive()
    const { cols, rows, buffer } = this.emulator
    const { viewportY, baseY, cursorX, cursorY } = buffer.active
    const { foreground, background, cursor } = this.colors
    const { isVisible, isBlinking, style } = readCursor(this.emulator)
    const row = baseY + cursorY - viewportY
    const isInside = row < rows
    return {
      cols,
      rows,
      foreground,
      background,
      cursor,
      // Behind a full row the cursor stands outside the grid.
      cursorX: isInside ? Math.min(cursorX, cols - 1) : -1,
      cursorY: isInside ? row : -1,
      cursorVisible: isInside && isVisible,
      cursorBlinking: isBlinking,
      cursorStyle: cursorStyles[style],
      dirtyRows: this.cache.update(this.emulator, this.colors, this.selection.read()),
      rowData: this.cache.rows,
    }
  }

  private ensureActive(): void {
    if (this.disposed) throw new Error('The terminal has been disposed')
  }
}

function clampCols(cols: number): number {
  return Math.min(largestSize, Math.max(smallestCols, Math.trunc(cols)))
}

function clampRows(rows: number): number {
  return Math.min(largestSize, Math.max(1, Math.trunc(rows)))
}
