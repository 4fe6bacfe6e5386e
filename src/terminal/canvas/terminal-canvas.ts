import type { CellSpan, ReadPlace, SurfaceTheme, TerminalSnapshot } from '../core/terminal-records'
import { VtTerminal } from '../core/vt-terminal'
import { type CellMetrics, fontText, type Grid, gridFor, measureCell, normalizeFontSize, surfacePadding } from './cell-metrics'
import { CursorBlink } from './cursor-blink'
import { cssColor, renderTerminalFrame } from './draw-frame'
import { type HeldModifiers, KeyboardInput } from './keyboard-input'
import { PointerInput } from './pointer-input'
import { ScreenText } from './screen-text'
import { Scrollbar } from './scrollbar'
import type { Surface, SurfaceOptions } from './surface'
import { placeElements, type SurfaceElements } from './surface-elements'
import './terminal-canvas.css'

const usualGrid: Grid = { cols: 80, rows: 24 }
const usualFont = { family: 'monospace', size: 13 }

/** How long an edge that is dragged has to rest, in milliseconds, before lines and programs take the new width. */
const resizeRest = 80

/** A program that begins a picture and never ends it must not freeze the terminal. */
const longestHold = 150

/** Nobody reads what rushes by like this between two frames. Drawing less of it leaves more time for the rest. */
const rush = 32 * 1024
const rushFrame = 50

/**
 * A terminal in an element of the page: draws it, sizes it to the element, and takes keys, pointer and clipboard.
 * Whoever creates it ends it with `dispose`.
 */
export class TerminalCanvas implements Surface {
  readonly canvas: HTMLCanvasElement
  readonly input: HTMLTextAreaElement
  readonly scrollbar: HTMLElement
  snapshot: TerminalSnapshot | null = null
  private readonly ending = new AbortController()
  readonly signal = this.ending.signal
  private readonly keyboard: KeyboardInput
  private readonly pointer: PointerInput
  private readonly bar: Scrollbar
  private readonly text: ScreenText
  private readonly blink: CursorBlink
  private readonly observer = new ResizeObserver(() => this.fit())
  private visible: boolean
  private theme: SurfaceTheme
  private frame = 0
  private isFullFrame = true
  private heldSince: number | null = null
  /** Characters since the last frame. */
  private undrawn = 0
  private drawnAt = 0
  private drawnCursorRow: number | null = null
  /** What is being looked for. */
  private wanted = ''
  private grid: Grid | null = null
  private wantedGrid: Grid | null = null
  private resizeTimer: ReturnType<typeof setTimeout> | undefined

  static async create(mount: HTMLElement, options: SurfaceOptions): Promise<TerminalCanvas> {
    const elements = placeElements(mount, options)
    const context = elements.canvas.getContext('2d', { alpha: false, willReadFrequently: true })
    if (!context) throw new Error('Canvas 2D is unavailable')
    context.fillStyle = cssColor(options.theme.background)
    context.fillRect(0, 0, elements.canvas.width, elements.canvas.height)

    const font = { family: options.font?.family ?? usualFont.family, size: normalizeFontSize(options.font?.size ?? usualFont.size) }
    await options.loadFont?.().catch(() => undefined)
    await loadFont(font)
    const cell = measureCell(context, font.size, font.family)
    // Out of sight the element has no size, and a grid for that would break all lines into pieces.
    const { cols, rows } = mount.clientWidth > 0 ? gridFor(mount.clientWidth, mount.clientHeight, cell) : usualGrid
    const core = await VtTerminal.create(cols, rows, options.theme, options.onData)
    const surface = new TerminalCanvas(mount, elements, context, core, cell, font, options)
    surface.fit()
    surface.keyboard.takeText()
    return surface
  }

  private constructor(
    private readonly mount: HTMLElement,
    elements: SurfaceElements,
    private readonly context: CanvasRenderingContext2D,
    readonly core: VtTerminal,
    public cell: CellMetrics,
    private font: { family: string; size: number },
    readonly options: SurfaceOptions,
  ) {
    this.canvas = elements.canvas
    this.input = elements.input
    this.scrollbar = elements.scrollbar
    this.visible = options.visible ?? true
    this.theme = options.theme
    this.keyboard = new KeyboardInput(this)
    this.pointer = new PointerInput(this)
    this.bar = new Scrollbar(this, elements.thumb)
    this.text = new ScreenText(this, elements.text)
    this.blink = new CursorBlink(this.signal, () => this.requestRender())
    this.styleInput()

    this.observer.observe(mount)
    const listening = { signal: this.signal }
    this.input.addEventListener('focus', () => this.changeFocus(true), listening)
    this.input.addEventListener('blur', () => this.changeFocus(false), listening)
    document.fonts?.addEventListener('loadingdone', () => this.measureAgain(), listening)
    this.watchPixelRatio()
  }

  dispose(): void {
    if (this.signal.aborted) return
    this.ending.abort()
    this.observer.disconnect()
    cancelAnimationFrame(this.frame)
    if (this.resizeTimer !== undefined) this.finishResize()
    this.core.dispose()
    for (const element of [this.canvas, this.text.element, this.input, this.scrollbar]) {
      if (element.parentElement === this.mount) element.remove()
    }
  }

  // ---- output

  write(text: string): void {
    if (this.signal.aborted) return
    this.core.write(text)
    this.undrawn += text.length
    this.blink.restart()
    this.requestRender()
  }

  /** Shows `text` in place of everything. `size` is the grid for which it was written. */
  resetAndWrite(text: string, size?: Grid): void {
    if (this.signal.aborted) return
    if (size) this.core.resize(size.cols, size.rows)
    this.core.resetAndWrite(text)
    if (text) this.text.showOld()
    if (this.grid) this.core.resize(this.grid.cols, this.grid.rows)
    this.blink.restart()
    this.refresh()
  }

  /** Where older output is read. Null: the newest is shown. */
  readPlace(): ReadPlace | null {
    return this.signal.aborted ? null : this.core.readPlace()
  }

  returnTo(place: ReadPlace): void {
    this.core.returnTo(place)
    this.refresh()
  }

  // ---- look

  setTheme(theme: SurfaceTheme): void {
    if (this.signal.aborted) return
    this.theme = theme
    this.core.setTheme(theme)
    this.styleInput()
    this.refresh()
  }

  setVisible(isVisible: boolean): void {
    if (this.signal.aborted || this.visible === isVisible) return
    this.visible = isVisible
    if (isVisible) {
      this.isFullFrame = true
      this.fit()
    }
  }

  async setFont({ family, size }: { family: string; size: number }): Promise<void> {
    const font = { family, size: normalizeFontSize(size) }
    if (font.family === this.font.family && font.size === this.font.size) return
    this.font = font
    await loadFont(font)
    // A newer choice measures by itself.
    if (!this.signal.aborted && this.font === font) this.measureAgain()
  }

  private measureAgain(): void {
    const cell = measureCell(this.context, this.font.size, this.font.family)
    const hasChanged = cell.width !== this.cell.width || cell.height !== this.cell.height || cell.baseline !== this.cell.baseline
    this.cell = cell
    this.styleInput()
    // The letters may have come just now, with the same measures.
    this.isFullFrame = true
    if (hasChanged) this.fit()
    else this.requestRender()
  }

  private styleInput(): void {
    const { style } = this.input
    style.font = fontText(this.font.size, this.font.family)
    style.lineHeight = `${this.cell.height}px`
    style.height = `${this.cell.height}px`
    this.mount.style.setProperty('--terminal-row', `${this.cell.height}px`)
    this.mount.style.setProperty('--terminal-background', cssColor(this.theme.background))
    this.mount.style.setProperty('--terminal-foreground', cssColor(this.theme.foreground))
  }

  private watchPixelRatio(): void {
    if (this.signal.aborted) return
    const media = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    const change = () => {
      this.measureAgain()
      this.fit()
      this.watchPixelRatio()
    }
    media.addEventListener('change', change, { once: true, signal: this.signal })
  }

  // ---- size

  /** Takes the size of the element. False while there is nothing to see. */
  fit(): boolean {
    const { clientWidth, clientHeight } = this.mount
    if (this.signal.aborted || !this.visible || clientWidth === 0 || clientHeight === 0) return false
    const width = Math.max(1, Math.round(clientWidth * devicePixelRatio))
    const height = Math.max(1, Math.round(clientHeight * devicePixelRatio))
    if (width !== this.canvas.width || height !== this.canvas.height) {
      this.canvas.width = width
      this.canvas.height = height
      this.isFullFrame = true
    }
    const wanted = gridFor(clientWidth, clientHeight, this.cell)
    if (wanted.cols !== this.wantedGrid?.cols || wanted.rows !== this.wantedGrid.rows) {
      this.wantedGrid = wanted
      clearTimeout(this.resizeTimer)
      this.resizeTimer = setTimeout(() => this.finishResize(), resizeRest)
    }
    // Another width breaks all lines anew, and a very small one on the way would push the oldest out of the scrollback.
    this.takeGrid({ cols: this.grid?.cols ?? wanted.cols, rows: wanted.rows })
    if (this.isFullFrame) this.renderFrame()
    return true
  }

  private takeGrid(grid: Grid): void {
    if (grid.cols === this.grid?.cols && grid.rows === this.grid.rows) return
    this.core.resize(grid.cols, grid.rows)
    this.grid = grid
    this.isFullFrame = true
  }

  private finishResize(): void {
    clearTimeout(this.resizeTimer)
    this.resizeTimer = undefined
    if (!this.wantedGrid) return
    this.takeGrid(this.wantedGrid)
    this.requestRender()
    this.options.onResize(this.wantedGrid.cols, this.wantedGrid.rows)
  }

  // ---- drawing

  /** Draws everything anew. */
  refresh(): void {
    this.isFullFrame = true
    this.requestRender()
  }

  requestRender(): void {
    if (this.frame === 0 && this.visible && !this.signal.aborted) this.frame = requestAnimationFrame(() => this.renderFrame())
  }

  private renderFrame(): void {
    cancelAnimationFrame(this.frame)
    this.frame = 0
    const { context, mount, core } = this
    if (this.signal.aborted || !this.visible || mount.clientWidth === 0 || mount.clientHeight === 0) return
    if (this.mustWait()) return this.requestRender()
    if (this.wanted) this.isFullFrame = true

    this.snapshot = core.snapshot()
    if (this.snapshot.dirtyRows.size > 0) this.text.update()
    for (const row of this.pointer.refreshLink()) this.snapshot.dirtyRows.add(row)
    this.blink.update(this.snapshot.cursorBlinking && this.isFocused)
    const scale = devicePixelRatio
    const { width, height, baseline } = this.cell
    renderTerminalFrame({
      context,
      snapshot: this.snapshot,
      cell: { width: width * scale, height: Math.round(height * scale), baseline: Math.round(baseline * scale) },
      scale,
      fontSize: this.font.size * scale,
      fontFamily: this.font.family,
      isFull: this.isFullFrame,
      cursor: { isOn: this.blink.isOn, isFocused: this.isFocused, previousRow: this.drawnCursorRow },
      hoveredLink: this.pointer.hoveredLink?.range ?? null,
      found: this.wanted ? core.findInView(this.wanted) : [],
      selectionBackground: this.theme.selectionBackground,
    })
    this.isFullFrame = false
    this.undrawn = 0
    this.drawnAt = performance.now()
    const { cursorVisible, cursorX, cursorY } = this.snapshot
    this.drawnCursorRow = cursorVisible ? cursorY : null
    if (cursorVisible) this.placeInput(cursorX, cursorY)
    this.bar.update(mount.clientHeight)
  }

  private mustWait(): boolean {
    if (!this.isFullFrame && this.undrawn > rush && performance.now() - this.drawnAt < rushFrame) return true
    // Programs can ask that a picture appears only when it is whole.
    if (this.isFullFrame || !this.core.isOutputHeldBack()) {
      this.heldSince = null
      return false
    }
    this.heldSince ??= performance.now()
    return performance.now() - this.heldSince < longestHold
  }

  /** Input methods open their lists beside the text field. */
  private placeInput(x: number, y: number): void {
    this.input.style.left = `${surfacePadding + x * this.cell.width}px`
    this.input.style.top = `${surfacePadding + y * this.cell.height}px`
  }

  // ---- focus and input

  private get isFocused(): boolean {
    return document.activeElement === this.input && document.hasFocus()
  }

  focus(): void {
    this.input.focus({ preventScroll: true })
  }

  private changeFocus(isFocused: boolean): void {
    if (this.core.isFocusReporting()) this.options.onData(isFocused ? '\x1b[I' : '\x1b[O')
    this.blink.restart()
    this.requestRender()
  }

  send(text: string): void {
    this.options.onData(text)
    this.core.noteInput(text)
    this.clearSelection()
    // A frame that shows nothing new would only delay the one with the program's answer.
    if (this.core.isViewportActive() && this.blink.isOn) return this.blink.restart()
    this.core.scrollToBottom()
    this.blink.restart()
    this.requestRender()
  }

  scrollLines(rows: number): void {
    this.core.scroll(rows)
    this.requestRender()
  }

  holdModifiers(modifiers: HeldModifiers): void {
    this.keyboard.holdModifiers(modifiers)
  }

  pressKey(key: string): void {
    this.keyboard.pressKey(key)
  }

  async pasteFromClipboard(read: () => Promise<string>, isCurrent: () => boolean): Promise<void> {
    await this.keyboard.pasteFrom(read, isCurrent)
  }

  // ---- selection

  getSelection(): string {
    return this.core.selectionText()
  }

  /** What is selected, else the last command with what it has written. Rows are counted from the top of the scrollback. */
  takeOutput(): { text: string; span: CellSpan } | null {
    if (!this.core.selectionText().trim()) this.core.selectLastOutput()
    const span = this.core.selectionSpan()
    const text = this.core.selectionText()
    this.clearSelection()
    return span && text.trim() ? { text, span } : null
  }

  /** Every place where the text stands is marked until `endFind`, and one of them selected. */
  find(text: string, step: -1 | 0 | 1): { index: number; count: number } {
    const found = this.core.find(text, step)
    this.wanted = text
    this.refresh()
    return found
  }

  /** The next key is for the program, or the last command, and not for the word that was found. */
  endFind(): void {
    if (this.signal.aborted) return
    this.wanted = ''
    if (this.core.isFoundSelected()) this.clearSelection()
    this.refresh()
  }

  clearSelection(): void {
    if (!this.core.selectionSpan()) return
    this.core.clearSelection()
    this.input.value = ''
    this.requestRender()
  }

  linkAt(clientX: number, clientY: number): string | null {
    return this.pointer.linkAt(clientX, clientY)?.text ?? null
  }

  selectWordAt(clientX: number, clientY: number): boolean {
    return !this.signal.aborted && this.pointer.selection.selectWordAt(clientX, clientY)
  }

  extendSelectionTo(clientX: number, clientY: number): void {
    this.pointer.selection.extendTo(clientX, clientY)
  }
}

/** A font that can't be had is replaced by the next one of its list. */
async function loadFont({ family, size }: { family: string; size: number }): Promise<void> {
  await document.fonts?.load(fontText(size, family)).catch(() => undefined)
}
