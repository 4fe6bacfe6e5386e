/*
 * Turns an Excel workbook into blocks of tab-separated text, sheet by sheet in the workbook's
 * order. The shared strings are loaded first because cells refer to them by position; readRows
 * then collects the filled cells, writeRows groups them into blocks, and pictureLines adds the
 * sheet's pictures. Columns are counted from 0 and become letters only on output, while row
 * numbers stay as the sheet writes them, from 1.
 */
import { type DocumentPart, type DocumentReader, longestDocumentText } from './document-reader'
import { decodeReferences, findElements, listElements, listTags, readAttribute, textWithoutTags, type XmlElement } from './xml-text'

type Cell = { column: number; value: string }
/**
 * The cells are sorted by column and there is at least one; first and last are the columns of the
 * outermost filled ones.
 */
type Row = { number: number; first: number; last: number; cells: Cell[] }

export function* convertWorkbook(reader: DocumentReader): Generator<string> {
  const workbook = reader.part('xl/workbook.xml')
  if (!workbook.xml) return
  const strings = listElements(reader.part('xl/sharedStrings.xml').xml, 'si').map(({ inner }) => runsOf(inner))
  const sheets = listTags(workbook.xml, 'sheet').flatMap((tag) => {
    const path = workbook.related(readAttribute(tag, 'r:id'))
    return path ? [{ tag, path }] : []
  })
  if (sheets.length > 0) yield '# Workbook'
  for (const { tag, path } of sheets) {
    const sheet = reader.part(path)
    const rows = readRows(sheet.xml, strings)
    yield `## Sheet: ${readAttribute(tag, 'name') ?? 'Sheet'}`
    yield* rows.length > 0 ? writeRows(rows) : ['[Empty sheet]']
    yield* pictureLines(reader, sheet)
  }
}

function runsOf(xml: string): string {
  return listElements(xml, 't')
    .map(({ inner }) => textWithoutTags(inner))
    .join('')
}

/**
 * An empty result means no value, and readRows then drops the cell. Formulas are ignored in favour
 * of their stored result. With type "s" a stored 3 means the fourth shared string.
 */
function cellValue({ tag, inner }: XmlElement, strings: readonly string[]): string {
  const type = readAttribute(tag, 't')
  if (type === 'inlineStr') return runsOf(inner)
  const stored = listElements(inner, 'v')[0]?.inner
  if (!stored) return ''
  if (type === 'b') return stored === '1' ? 'TRUE' : 'FALSE'
  return type === 's' ? (strings[Number(stored)] ?? '') : decodeReferences(stored)
}

/** Stops at what the text can hold: every cell may refer to the same huge string. */
function readRows(xml: string, strings: readonly string[]): Row[] {
  const rows: Row[] = []
  let length = 0
  for (const row of findElements(xml, ['row'])) {
    const cells: (Cell & { row: number })[] = []
    for (const element of findElements(row.inner, ['c'])) {
      // "C7" gives column 2 and row 7. The limit of seven letters keeps the column an exact
      // integer.
      const [, letters, number] = /^([a-z]{1,7})([1-9]\d*)$/i.exec(readAttribute(element.tag, 'r') ?? '') ?? []
      const value = cellValue(element, strings)
      if (!letters || !value) continue
      cells.push({ column: columnIndex(letters), row: Number(number), value })
      // The cell that passes the limit is kept, so the text ends up too long and the caller sees
      // that it must truncate. This leaves the row only; the check after the push ends the sheet.
      if ((length += value.length) > longestDocumentText) break
    }
    cells.sort((one, other) => one.column - other.column)
    if (cells[0]) rows.push({ number: cells[0].row, first: cells[0].column, last: cells.at(-1)!.column, cells })
    if (length > longestDocumentText) break
  }
  return rows
}

/** Rows that follow each other with the same columns become one table; a row with wide gaps names its cells. */
function* writeRows(rows: readonly Row[]): Generator<string> {
  let block: Row[] = []
  for (const row of rows) {
    // Limits the padding that gaps can cause: two cells in A and AN span 40 columns, more than 32,
    // so they are listed by name. Ten cells over the same span would still form a table row.
    const isDense = row.last - row.first + 1 <= Math.max(32, 4 * row.cells.length)
    const above = block.at(-1)
    // The open block is written before a row that doesn't fit it, which keeps the order of the
    // sheet.
    if (above && !(isDense && row.number === above.number + 1 && row.first === above.first && row.last === above.last)) {
      yield writeBlock(block)
      block = []
    }
    if (isDense) block.push(row)
    else yield `Cells: ${row.cells.map(({ column, value }) => `${columnLetters(column)}${row.number}\t${quote(value)}`).join(' | ')}`
  }
  if (block.length > 0) yield writeBlock(block)
}

/**
 * Relies on all rows sharing the columns of the first. Values in B3 and D3 give "Range: B3:D3" and
 * a line with two tabs between them, as C3 is blank.
 */
function writeBlock(rows: readonly Row[]): string {
  const { first, last, number } = rows[0]!
  const lines = rows.map(({ cells }) => {
    const values = new Map(cells.map(({ column, value }) => [column, quote(value)]))
    return Array.from({ length: last - first + 1 }, (_, index) => values.get(first + index) ?? '').join('\t')
  })
  return [`Range: ${columnLetters(first)}${number}:${columnLetters(last)}${rows.at(-1)!.number}`, ...lines].join('\n')
}

/**
 * A bare tab or line break would shift the columns, so such values are quoted, with inner quotes
 * doubled.
 */
function quote(value: string): string {
  return /[\t\r\n"]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value
}

/**
 * Base 26 without a zero digit: AB is 1 * 26 + 2 = 28, less one is 27.
 */
function columnIndex(letters: string): number {
  return [...letters.toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1
}

/**
 * The inverse of columnIndex: 27 leaves remainder 1, B, and 27 / 26 rounded down, less one, is 0,
 * A.
 */
function columnLetters(index: number): string {
  return (index >= 26 ? columnLetters(Math.floor(index / 26) - 1) : '') + String.fromCharCode(65 + (index % 26))
}

function* pictureLines(reader: DocumentReader, sheet: DocumentPart): Generator<string> {
  for (const tag of listTags(sheet.xml, 'drawing')) {
    const path = sheet.related(readAttribute(tag, 'r:id'))
    if (!path) continue
    const drawing = reader.part(path)
    for (const { inner } of findElements(drawing.xml, ['xdr:oneCellAnchor', 'xdr:twoCellAnchor'])) {
      // Takes the first match in the anchor, its starting corner. Positions count from 0, so
      // column 2 and row 4 read C5; a missing or malformed number counts as 0.
      const place = (name: string) => Number(/^\d{1,9}$/.exec(listElements(inner, name)[0]?.inner.trim() ?? '')?.[0] ?? 0)
      const picture = drawing.related(readAttribute(listTags(inner, 'a:blip')[0] ?? '', 'r:embed'))
      yield `Image at ${columnLetters(place('xdr:col'))}${place('xdr:row') + 1}: ${reader.pictures.cite(picture)}`
    }
  }
}
