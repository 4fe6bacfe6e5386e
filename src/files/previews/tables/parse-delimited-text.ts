export type DelimitedTable = {
  header: string[]
  /** At most as many as were asked for. */
  rows: string[][]
  /** In which the header and each of these rows begin, from 1. */
  lines: number[]
  /** Of the whole text, without the header. */
  totalRows: number
  columnCount: number
  truncated: boolean
}

const [quote, lineFeed, carriageReturn] = [0x22, 0x0a, 0x0d]

/** The first lines of a table are enough to know it by. */
const linesLookedAt = 20

/** The sign that parts line after line into as many fields: titles stand above the table, and commas in its headings and numbers. */
export function findDelimiter(text: string): string {
  const lines = text
    .slice(0, 100_000)
    .replace(/"[^"]*"/g, '')
    .split(/[\r\n]+/, linesLookedAt)
  // Where another sign does as well as the comma, that is in the numbers.
  return [';', '\t'].reduce((best, sign) => {
    return rateDelimiter(lines, sign) >= Math.max(1, rateDelimiter(lines, best)) ? sign : best
  }, ',')
}

/** The longer lines go on alike, the more each of them counts. */
function rateDelimiter(lines: readonly string[], sign: string): number {
  let [rating, alike, before] = [0, 0, 0]
  for (const line of lines) {
    const count = line.split(sign).length
    alike = count === before ? alike + 1 : 1
    before = count
    if (count > 1) rating += alike
  }
  return rating
}

const quoteOnLine = /[^"\r\n]*"/y

/**
 * Reads text whose fields are parted by one sign. Quotes may stand anywhere in a field, and hold line breaks where they begin it. One
 * behind a number means inches, and so does one alone behind other text: the next one would be rows below.
 */
export function parseDelimitedText(text: string, delimiter: string, rowCap = 2000): DelimitedTable {
  const records: string[][] = []
  const lines: number[] = []
  let line = 1
  let count = 0
  let record: string[] = []
  let field = ''
  let isQuoted = false
  /** An empty line is no record, but one with a delimiter or quotes is. */
  let hasContent = false

  function endRecord(): void {
    record.push(field)
    const isEmptyLine = record.length === 1 && field === '' && !hasContent
    if (!isEmptyLine) count += 1
    if (records.length <= rowCap) {
      if (!isEmptyLine) {
        records.push(record)
        lines.push(line)
      }
      // Fields in quotes may hold more.
      line += record.join('').split('\n').length
    }
    record = []
    field = ''
    hasContent = false
  }

  const separator = delimiter.charCodeAt(0)
  let position = text.startsWith('\uFEFF') ? 1 : 0
  while (position < text.length) {
    if (isQuoted) {
      const end = text.indexOf('"', position)
      field += text.slice(position, end < 0 ? text.length : end)
      if (end < 0) break
      isQuoted = text[end + 1] === '"'
      if (isQuoted) field += '"'
      position = end + (isQuoted ? 2 : 1)
      continue
    }
    const index = findSpecial(text, position, separator)
    field += text.slice(position, index)
    position = index + 1
    if (index === text.length) break
    if (text[index] === '"') {
      quoteOnLine.lastIndex = position
      isQuoted = field.trim() === '' || (!/\d$/.test(field) && quoteOnLine.test(text))
      if (!isQuoted) field += '"'
      hasContent = true
    } else if (text[index] === delimiter) {
      record.push(field)
      field = ''
      hasContent = true
    } else {
      if (text.startsWith('\r\n', index)) position += 1
      endRecord()
    }
  }
  if (field !== '' || record.length > 0 || isQuoted || hasContent) endRecord()

  const [header = [], ...rows] = records
  const totalRows = Math.max(0, count - 1)
  const columnCount = records.reduce((most, { length }) => Math.max(most, length), 0)
  return { header, rows, lines, totalRows, columnCount, truncated: rows.length < totalRows }
}

/** Where a stretch of plain text ends. */
function findSpecial(text: string, from: number, separator: number): number {
  for (let index = from; index < text.length; index++) {
    const code = text.charCodeAt(index)
    if (code === separator || code === quote || code === lineFeed || code === carriageReturn) return index
  }
  return text.length
}
