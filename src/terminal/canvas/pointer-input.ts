/*
 * Decides at each press whom the pointer belongs to: the program, a link about to be opened, or
 * the selection. The pointer's id is kept until it is released, so moves and the release go where
 * the press went, even if Shift or the program's wish for the mouse changes in between. Hovering
 * takes a second path: events only note where the pointer is and ask for a frame, and
 * `refreshLink`, meant to run with every frame, finds the link there and answers which rows
 * change.
 */
import { isApplePlatform } from '../../shell/shortcuts/platform-keys'
import type { MouseInput } from '../core/terminal-records'
import { surfacePadding } from './cell-metrics'
import { ClickSequence } from './click-sequence'
import { findLink, type TerminalLink } from './link-finder'
import { PointerSelection } from './pointer-selection'
import { cellUnder, type Surface } from './surface'

/** The core's numbers for the buttons, by the browser's. */
const buttons = [1, 3, 2, 8, 9]
/** The same, by the bits of the pressed buttons. */
const pressedButtons: [bit: number, button: number][] = [
  [1, 1],
  [4, 3],
  [2, 2],
  [8, 8],
  [16, 9],
]
/**
 * The wheel is told to the program as presses of these two buttons, one for each row and without a
 * release.
 */
const wheelUp = 4
const wheelDown = 5

/** Held, a press opens the link under the pointer. */
const holdsLinkKey = (event: MouseEvent | KeyboardEvent) => (isApplePlatform() ? event.metaKey : event.ctrlKey)

/**
 * The pointer and the wheel over the canvas. A program that asked for the mouse gets it; with Shift held, and in all
 * other programs, it selects and scrolls.
 */
export class PointerInput {
  readonly selection: PointerSelection
  /**
   * Set by `refreshLink` alone, so between frames it is still the link found for the last one.
   */
  hoveredLink: TerminalLink | null = null
  private readonly clicks = new ClickSequence()
  private reported: { pointerId: number; button: number } | null = null
  private linkPointer: number | null = null
  private selectingPointer: number | null = null
  /**
   * The last motion told to the program, as encoded; empty after anything else, so that the next
   * motion is sent in any case.
   */
  private lastMotion = ''
  /**
   * The part of a row that the wheel has turned but not yet scrolled, with its sign.
   */
  private wheelRest = 0
  /**
   * Null while the pointer is away, selects, or moves for the program: then no link is marked.
   */
  private hover: { x: number; y: number; isLinkKeyHeld: boolean } | null = null

  constructor(private readonly surface: Surface) {
    this.selection = new PointerSelection(surface)
    const { canvas, input, signal } = surface
    const options = { signal }
    canvas.addEventListener('pointerdown', (event) => this.press(event), options)
    canvas.addEventListener('pointermove', (event) => this.move(event), options)
    canvas.addEventListener('pointerup', (event) => this.release(event), options)
    canvas.addEventListener('pointercancel', (event) => this.release(event), options)
    canvas.addEventListener('pointerleave', () => this.followHover(null), options)
    // `turnWheel` keeps the page from scrolling, which a passive listener could not do.
    canvas.addEventListener('wheel', (event) => this.turnWheel(event), { signal, passive: false })
    // A press would take the focus away from the text field.
    canvas.addEventListener('mousedown', (event) => event.preventDefault(), options)
    canvas.addEventListener('contextmenu', (event) => this.openMenu(event), options)
    // The keys go to the text field, as it has the focus, and not to the canvas.
    for (const type of ['keydown', 'keyup'] as const) input.addEventListener(type, (event) => this.followLinkKey(event), options)
  }

  private isIgnored(event: PointerEvent): boolean {
    return event.pointerType === 'touch' && this.surface.options.handleTouchPointer === false
  }

  private isForProgram(event: MouseEvent): boolean {
    return !event.shiftKey && this.surface.core.isMouseTracking()
  }

  private press(event: PointerEvent): void {
    if (this.isIgnored(event)) return
    const { canvas, input } = this.surface
    // Has to be done by hand, since the default of `mousedown`, which moves the focus, is
    // prevented.
    input.focus({ preventScroll: true })
    if (this.isForProgram(event)) {
      const button = buttons[event.button]
      if (button === undefined) return
      this.take(event)
      this.reported = { pointerId: event.pointerId, button }
      this.report('press', button, event)
      return canvas.setPointerCapture(event.pointerId)
    }
    // On Apple's systems Ctrl with a click asks for the context menu, so it must not start a
    // selection.
    if (event.button !== 0 || (event.pointerType === 'mouse' && isApplePlatform() && event.ctrlKey)) return
    canvas.setPointerCapture(event.pointerId)
    if (holdsLinkKey(event)) {
      this.take(event)
      // Nothing opens yet: `release` does that, and a cancelled pointer opens nothing.
      this.linkPointer = event.pointerId
      return
    }
    this.selectingPointer = event.pointerId
    this.followHover(null)
    const { clientX, clientY, shiftKey, altKey } = event
    // Where a program has the mouse, Shift only takes it back.
    if (shiftKey && !this.surface.core.isMouseTracking() && this.selection.extend(clientX, clientY)) return
    this.selection.begin(clientX, clientY, this.clicks.add(event), altKey)
  }

  private move(event: PointerEvent): void {
    // Between press and release a link's pointer neither selects nor reports.
    if (this.isIgnored(event) || event.pointerId === this.linkPointer) return
    if (this.selectingPointer === event.pointerId) return this.selection.drag(event.clientX, event.clientY)
    if (this.reported?.pointerId === event.pointerId || this.isForProgram(event)) {
      event.preventDefault()
      this.followHover(null)
      // The first match wins: with left and right held, `buttons` is 3, bit 1 fits first and the
      // answer is button 1. Null stands for a move with no button down.
      const button = pressedButtons.find(([bit]) => event.buttons & bit)?.[1] ?? null
      return this.report('motion', button, event)
    }
    this.lastMotion = ''
    this.followHover({ x: event.clientX, y: event.clientY, isLinkKeyHeld: holdsLinkKey(event) })
  }

  private release(event: PointerEvent): void {
    if (this.isIgnored(event)) return
    const { canvas } = this.surface
    if (canvas.hasPointerCapture(event.pointerId)) canvas.releasePointerCapture(event.pointerId)
    if (event.pointerId === this.linkPointer) {
      this.take(event)
      this.linkPointer = null
      if (event.type === 'pointerup') this.openLink(event)
    } else if (event.pointerId === this.reported?.pointerId) {
      this.take(event)
      // Names the button of the press, not that of the event. A cancelled pointer comes here as
      // well, so the program is not left with a button held down.
      this.report('release', this.reported.button, event)
      this.reported = null
    } else if (event.pointerId === this.selectingPointer) {
      this.selectingPointer = null
      this.selection.end()
    }
  }

  private take(event: PointerEvent): void {
    event.preventDefault()
    event.stopPropagation()
  }

  private openMenu(event: MouseEvent): void {
    if (this.isForProgram(event)) event.preventDefault()
    else this.surface.options.onContextMenu?.(event)
  }

  // ---- wheel

  private turnWheel(event: WheelEvent): void {
    // With Ctrl the browser zooms.
    if (event.deltaY === 0 || event.ctrlKey) return
    event.preventDefault()
    const { core, cell, snapshot, options } = this.surface
    // By `deltaMode`: pixels, lines, pages. A page is as many rows as the snapshot has.
    const rowsPerUnit = [1 / cell.height, 1, snapshot?.rows ?? 1][event.deltaMode] ?? 1
    const movement = this.wheelRest + event.deltaY * rowsPerUnit
    // At a cell height of 20, a turn of 30 pixels is 1.5 rows: one is scrolled and 0.5 kept. The
    // next 30 make 2 rows and leave nothing. Cutting towards zero does the same upwards, with a
    // negative rest.
    const rows = Math.trunc(movement)
    this.wheelRest = movement - rows
    if (rows === 0) return
    if (this.isForProgram(event)) {
      for (let count = Math.abs(rows); count > 0; count -= 1) this.report('press', rows < 0 ? wheelUp : wheelDown, event)
    } else if (core.isAlternateScreen()) {
      // Here the program draws the whole screen, so the wheel becomes arrow keys: three rows up
      // send the key for up three times. Its form depends on the mode that the program has set for
      // these keys.
      const arrow = `\x1b${core.isApplicationCursorKeys() ? 'O' : '['}${rows < 0 ? 'A' : 'B'}`
      options.onData(arrow.repeat(Math.abs(rows)))
    } else {
      this.surface.scrollLines(rows)
    }
  }

  // ---- reports

  private report(action: MouseInput['action'], button: number | null, event: MouseEvent): void {
    const { canvas, core, cell, snapshot, options } = this.surface
    const { left, top, width, height } = canvas.getBoundingClientRect()
    // The column as seen. If the pointer is over column 3 and the letter there was written in
    // column 7, `x` below moves right by four cells, while the place within the cell stays the
    // same.
    const column = Math.floor((event.clientX - left - surfacePadding) / cell.width)
    // Hebrew and Arabic letters are seen in other columns than those in which the program has written them.
    const written = cellUnder(this.surface, event.clientX, event.clientY)?.x ?? column
    // `mods` adds up one bit for each key, so Ctrl with Alt is 6. The padding below also takes in
    // the strip that is too low for another row.
    const text = core.encodeMouse({
      action,
      button,
      mods: (event.shiftKey ? 1 : 0) + (event.ctrlKey ? 2 : 0) + (event.altKey ? 4 : 0) + (event.metaKey ? 8 : 0),
      x: Math.max(0, event.clientX - left + (written - column) * cell.width),
      y: Math.max(0, event.clientY - top),
      screenWidth: width,
      screenHeight: height,
      cellWidth: cell.width,
      cellHeight: cell.height,
      paddingLeft: surfacePadding,
      paddingRight: surfacePadding,
      paddingTop: surfacePadding,
      paddingBottom: Math.max(0, height - surfacePadding - (snapshot?.rows ?? 1) * cell.height),
      anyButtonPressed: event.buttons !== 0,
    })
    // Many moves stay within what the program can tell apart and encode alike; it hears of them
    // once.
    if (action === 'motion' && text === this.lastMotion) return
    this.lastMotion = action === 'motion' ? text : ''
    if (text) options.onData(text)
  }

  // ---- links

  linkAt(clientX: number, clientY: number): TerminalLink | null {
    const { core, snapshot } = this.surface
    const cell = cellUnder(this.surface, clientX, clientY)
    return snapshot && cell && findLink(core, snapshot, cell)
  }

  private openLink(event: PointerEvent): void {
    // Looked up anew, so what counts is the link under the pointer when it is let go, not the one
    // that was pressed.
    const link = this.linkAt(event.clientX, event.clientY)
    if (link) this.surface.options.onLinkActivate?.(link.text, event)
  }

  private followLinkKey(event: KeyboardEvent): void {
    const isLinkKeyHeld = holdsLinkKey(event)
    // The key may go down or up while the pointer rests, and no move would tell. Repeats of a held
    // key change nothing here.
    if (this.hover && this.hover.isLinkKeyHeld !== isLinkKeyHeld) this.followHover({ ...this.hover, isLinkKeyHeld })
  }

  private followHover(hover: { x: number; y: number; isLinkKeyHeld: boolean } | null): void {
    this.hover = hover
    // `hoveredLink` is still the one of the last frame, so a frame is also asked for when its mark
    // has to go. Without a link or the key nothing would look different.
    if (this.hoveredLink || hover?.isLinkKeyHeld) this.surface.requestRender()
  }

  /** Output moves the text under a pointer that stands still, so every frame looks again. Answers the rows to draw anew. */
  refreshLink(): number[] {
    const { canvas } = this.surface
    // Kept because its rows must be drawn once more to lose the mark.
    const before = this.hoveredLink
    const { hover } = this
    this.hoveredLink = hover?.isLinkKeyHeld ? this.linkAt(hover.x, hover.y) : null
    canvas.style.cursor = this.hoveredLink ? 'pointer' : ''
    // Output may promise one address and lead to another.
    const title = this.hoveredLink?.isHidden ? this.hoveredLink.text : ''
    // This runs with every frame; the attribute is written only when it differs.
    if (canvas.title !== title) canvas.title = title
    if (!before && !this.hoveredLink) return []
    // From first to last row, both included: a link from row 2 to row 4 gives 2, 3 and 4. A link
    // that stays is listed twice, as the old one and the new one.
    return [before, this.hoveredLink].flatMap((link) =>
      link ? Array.from({ length: link.range.end.y - link.range.start.y + 1 }, (_, index) => link.range.start.y + index) : [],
    )
  }
}
