const escape = '\x1b'

/** Rows and blanks that exist only because the cursor went there. Beyond them it stays at the edge of what is written. */
const mostSyntheticCells = 100_000

class Screen {
  readonly rows: string[][] = [[]]
  row = 0
  column = 0
  private spare = mostSyntheticCells

  write(character: string): void {
    const cells = this.rows[this.row]!
    for (; cells.length < this.column && this.spare > 0; this.spare--) cells.push(' ')
    this.column = Math.min(this.column, cells.length)
    cells[this.column++] = character
  }

  lineFeed(): void {
    this.rows[++this.row] ??= []
    this.column = 0
  }

  /** What a control sequence does to the text. Colours and the like do nothing. */
  control(final: string, parameters: string): void {
    const [first = 0, second = 0] = parameters.split(';').map((text) => Math.max(0, Number.parseInt(text, 10) || 0))
    const count = first || 1
    if (final === 'A') this.moveTo(this.row - count, this.column)
    else if (final === 'B') this.moveTo(this.row + count, this.column)
    else if (final === 'C') this.moveTo(this.row, this.column + count)
    else if (final === 'D') this.moveTo(this.row, this.column - count)
    else if (final === 'G') this.moveTo(this.row, count - 1)
    else if (final === 'H' || final === 'f') this.moveTo(count - 1, (second || 1) - 1)
    else if (final === 'K') this.erase(first)
  }

  moveTo(row: number, column: number): void {
    for (; this.rows.length <= row && this.spare > 0; this.spare--) this.rows.push([])
    this.row = Math.max(0, Math.min(row, this.rows.length - 1))
    this.column = Math.max(0, column)
  }

  private erase(mode: number): void {
    const cells = this.rows[this.row]!
    if (mode === 1) cells.fill(' ', 0, this.column + 1)
    else cells.length = mode === 2 ? 0 : Math.min(cells.length, this.column)
  }
}

/** The output of a program as the plain lines that a terminal would show of it. */
export function flattenTerminalOutput(text: string): string {
  if (!text.includes(escape) && !text.includes('\r') && !text.includes('\b')) return text
  const screen = new Screen()
  for (let index = 0; index < text.length;) {
    const character = String.fromCodePoint(text.codePointAt(index)!)
    index += character.length
    if (character === '\n') screen.lineFeed()
    else if (character === '\r') screen.moveTo(screen.row, 0)
    else if (character === '\b') screen.moveTo(screen.row, screen.column - 1)
    else if (character === escape) index = readSequence(text, index, screen)
    else screen.write(character)
  }
  return screen.rows.map((cells) => cells.join('')).join('\n')
}

/** Answers where the text goes on behind the sequence. */
function readSequence(text: string, start: number, screen: Screen): number {
  const kind = text[start]
  if (kind !== '[' && kind !== ']') {
    // As "(B", which chooses the signs to write with.
    let end = start
    while (text[end] !== undefined && text[end]! >= ' ' && text[end]! <= '/') end += 1
    return end + 1
  }
  for (let end = start + 1; end < text.length; end++) {
    const character = text[end]!
    if (kind === ']') {
      if (character === '\x07') return end + 1
      if (character === escape && text[end + 1] === '\\') return end + 2
    } else if (character >= '@' && character <= '~') {
      screen.control(character, text.slice(start + 1, end))
      return end + 1
    }
  }
  return text.length
}
