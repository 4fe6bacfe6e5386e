/*
 * Turns the emulator's visible lines into rows of cells with final colours, and makes again only
 * those whose source has changed. For each row on display, the update compares the raw numbers,
 * combined text, selection and wrapping with what it kept last time, and builds cells only after a
 * difference. A change of size or colours empties the cache, so that every line is read as new.
 * One cell object is reused for all reading, so its values must be used before the next cell is
 * loaded.
 */
import type { IBufferCell, IBufferLine, Terminal } from '@xterm/headless'
import type { ColorTable } from './color-table'
import type { CellSpan, RgbColor, TerminalCell, TerminalRow } from './terminal-records'
import { combinedTextFlag, readRawCell, underlineFlag } from './xterm-internals'

/** What a row was made from. Comparing these numbers costs far less than making the row again. */
type Source = { cells: Uint32Array; combined: string; selected: string; isWrapped: boolean; wrapsToNext: boolean }

const numbersPerCell = 3
/** A program can heap any number of accents on one letter, and to draw thousands stops the window. Emoji of a whole family are shorter. */
const longestText = 20

function textOf(cell: IBufferCell): string {
  // Comparing and drawing both cut here, so accents beyond the limit don't make a row again. The
  // limit counts UTF-16 units.
  return cell.getChars().slice(0, longestText)
}

/** The rows on display, ready for drawing. */
export class RowCache {
  readonly rows: TerminalRow[] = []
  /**
   * Kept by place on display, like the rows: after scrolling, a place is compared with the line
   * that was there before.
   */
  private sources: Source[] = []
  private cols = 0
  private colorVersion = -1
  private cell: IBufferCell | undefined

  /** Takes over what changed and says which rows those are. */
  update(emulator: Terminal, colors: ColorTable, selection: CellSpan | null): Set<number> {
    const { cols, rows } = emulator
    const buffer = emulator.buffer.active
    // The kept number arrays are as long as the old width, and colours aren't part of a source, so
    // neither change would be handled by comparing.
    if (cols !== this.cols || rows !== this.rows.length || colors.version !== this.colorVersion) this.clear()
    this.cols = cols
    this.colorVersion = colors.version
    this.cell ??= buffer.getNullCell()

    const changed = new Set<number>()
    let line = buffer.getLine(buffer.viewportY)
    for (let index = 0; index < rows; index += 1) {
      const y = buffer.viewportY + index
      const next = buffer.getLine(y + 1)
      const range = selectedColumns(selection, y, cols)
      // Reading also stores the new state, so a second call would find no change. The row has to
      // be made right after it.
      if (line && this.readSource(index, line, next?.isWrapped === true, range)) {
        this.rows[index] = this.makeRow(line, next?.isWrapped === true, range, colors)
        changed.add(index)
      }
      line = next
    }
    return changed
  }

  clear(): void {
    // Emptied in place, so whoever holds the list keeps seeing the current rows.
    this.rows.length = 0
    this.sources = []
  }

  /** Whether the row differs from the one that was made last. */
  private readSource(index: number, line: IBufferLine, wrapsToNext: boolean, range: [number, number] | null): boolean {
    const known = this.sources[index]
    const source = known ?? {
      cells: new Uint32Array(this.cols * numbersPerCell),
      combined: '',
      selected: '',
      isWrapped: false,
      wrapsToNext: false,
    }
    // A new source is all zeros and could equal a blank line, so a row without a known source
    // counts as changed.
    let hasChanged = !known
    let combined = ''
    for (let x = 0, place = 0; x < this.cols; x += 1, place += numbersPerCell) {
      const cell = line.getCell(x, this.cell)
      if (!cell) break
      const { content, fg, bg } = readRawCell(cell)
      // The numbers can stay the same while the characters of a combined cell change, so these are
      // compared as text, together with their column.
      if (content & combinedTextFlag) combined += `${x} ${textOf(cell)} `
      const { cells } = source
      // The array holds unsigned numbers: -1 would come back as 4294967295 and differ each time
      // without the shift.
      if (cells[place] === content >>> 0 && cells[place + 1] === fg >>> 0 && cells[place + 2] === bg >>> 0) continue
      cells[place] = content
      cells[place + 1] = fg
      cells[place + 2] = bg
      hasChanged = true
    }
    const selected = range?.join() ?? ''
    const { isWrapped } = line
    if (combined !== source.combined || selected !== source.selected) hasChanged = true
    if (isWrapped !== source.isWrapped || wrapsToNext !== source.wrapsToNext) hasChanged = true
    this.sources[index] = Object.assign(source, { combined, selected, isWrapped, wrapsToNext })
    return hasChanged
  }

  private makeRow(line: IBufferLine, wrapsToNext: boolean, range: [number, number] | null, colors: ColorTable): TerminalRow {
    const cells: TerminalCell[] = []
    let text = ''
    for (let x = 0; x < this.cols; x += 1) {
      const source = line.getCell(x, this.cell)
      const isSelected = range !== null && x >= range[0] && x <= range[1]
      // Only an empty cell of width 0 right behind one with text becomes the second half of a wide
      // character.
      const follows = cells.at(-1)?.text !== '' && x > 0
      const cell = source ? makeCell(source, isSelected, follows, colors) : makeEmptyCell(colors)
      cells.push(cell)
      // The second half adds nothing, so 漢a takes three cells but two characters, and places in
      // the text aren't columns.
      if (!cell.wide) text += cell.text || ' '
    }
    return { cells, text: text.trimEnd(), isWrapContinuation: line.isWrapped, wrapsToNext }
  }
}

function selectedColumns(selection: CellSpan | null, y: number, cols: number): [number, number] | null {
  if (!selection || y < selection.start.y || y > selection.end.y) return null
  if (selection.isBlock) return [selection.start.x, selection.end.x]
  // Both ends belong to the selection. From column 5 of row 2 to column 3 of row 4, with 80
  // columns, the rows give 5 to 79, 0 to 79 and 0 to 3.
  return [y === selection.start.y ? selection.start.x : 0, y === selection.end.y ? selection.end.x : cols - 1]
}

function makeCell(cell: IBufferCell, selected: boolean, followsText: boolean, colors: ColorTable): TerminalCell {
  const resolve = (isDirect: boolean, isIndexed: boolean, value: number, otherwise: RgbColor) =>
    isDirect ? colors.getDirect(value) : isIndexed ? colors.get(value) : otherwise
  let foreground = resolve(cell.isFgRGB(), cell.isFgPalette(), cell.getFgColor(), colors.foreground)
  let background = resolve(cell.isBgRGB(), cell.isBgPalette(), cell.getBgColor(), colors.background)
  // Swapped first, so that the steps below work with the colours as drawn. Fading comes last and
  // starts from the readable colour.
  if (cell.isInverse()) [foreground, background] = [background, foreground]
  const text = textOf(cell)
  if (text !== '' && !isPicture(text) && !hasOwnColors(cell)) foreground = colors.getReadable(foreground, background)
  if (cell.isDim()) foreground = colors.getFaint(foreground, background)
  return {
    text,
    wide: text === '' && followsText && cell.getWidth() === 0 ? 2 : 0,
    foreground,
    background,
    bold: cell.isBold() !== 0,
    italic: cell.isItalic() !== 0,
    invisible: cell.isInvisible() !== 0,
    strikethrough: cell.isStrikethrough() !== 0,
    overline: cell.isOverline() !== 0,
    underline: (readRawCell(cell).fg & underlineFlag) !== 0,
    selected,
  }
}

/** The program names both colours themselves. What the sixteen of the theme look like it can't know. */
function hasOwnColors(cell: IBufferCell): boolean {
  // Default colours are neither direct nor indexed, so colour 200 on the default background
  // doesn't count as the program's own pair.
  const isOwn = (isDirect: boolean, isIndexed: boolean, value: number) => isDirect || (isIndexed && value >= 16)
  return isOwn(cell.isFgRGB(), cell.isFgPalette(), cell.getFgColor()) && isOwn(cell.isBgRGB(), cell.isBgPalette(), cell.getBgColor())
}

/** Lines, blocks, dots and the arrows of prompts are drawings, whose colours continue those around them. */
function isPicture(text: string): boolean {
  // The first unit is enough: characters beyond U+FFFF begin with a surrogate, which lies outside
  // these ranges.
  const code = text.charCodeAt(0)
  return (code >= 0x2500 && code <= 0x259f) || (code >= 0x2800 && code <= 0x28ff) || (code >= 0xe0b0 && code <= 0xe0d7)
}

/**
 * Fills columns for which the line has no cell. The colour objects are the table's own, shared by
 * all such cells, so they must not be changed in place.
 */
function makeEmptyCell({ foreground, background }: ColorTable): TerminalCell {
  return {
    text: '',
    wide: 0,
    foreground,
    background,
    bold: false,
    italic: false,
    invisible: false,
    strikethrough: false,
    overline: false,
    underline: false,
    selected: false,
  }
}
