import type { IBuffer, IMarker, Terminal } from '@xterm/headless'
import { firstRowOf, readText } from './buffer-text'
import type { CellSpan } from './terminal-records'

/** More than that is nothing to read for anybody. */
const mostRows = 400

/** Knows where the last command stands with what it has written: everything since Enter was pressed behind it. */
export class LastOutput {
  /** The command's row. Once its program has cleared that, the first one it has drawn since; without a line when that is gone, too. */
  private start: IMarker | undefined
  private isCleared = false
  /** The command's row as it was read last. */
  private command = ''
  private isLineTyped = false

  constructor(private readonly emulator: Terminal) {
    emulator.parser.registerCsiHandler({ final: 'J' }, ([part]) => {
      this.noteClearing(part === 0)
      return false
    })
    emulator.parser.registerEscHandler({ final: 'c' }, () => {
      this.readCommand()
      this.start?.dispose()
      return false
    })
  }

  noteInput(text: string): void {
    const isEntered = text.endsWith('\r')
    // Enter alone only asks for another prompt.
    const isCommand = isEntered && (this.isLineTyped || text.length > 1)
    this.isLineTyped = !isEntered
    const { active } = this.emulator.buffer
    if (isCommand && active.type === 'normal') this.beginAt(firstRowOf(active, active.baseY + active.cursorY), false)
  }

  /** The command is found again when the whole output is written anew. */
  keepWhile(rewrite: () => void): void {
    const command = this.start && this.readCommand()
    this.start = undefined
    rewrite()
    const { active } = this.emulator.buffer
    if (command === undefined || active.type !== 'normal') return
    let row = this.isCleared ? -1 : active.length - 1
    while (row >= 0 && readRow(active, row) !== command) row -= 1
    this.beginAt(Math.max(0, row), row < 0)
  }

  /** Without a known command it is what the newest rows show. */
  find(): CellSpan | null {
    const { active } = this.emulator.buffer
    const { rows, cols } = this.emulator
    const isCovered = active.type === 'alternate'
    const start = isCovered ? undefined : this.start
    const command = start && this.readCommand()
    /** The row is empty, or begins like the command's own: the shell waits for the next one. */
    const isPromptAgain = (row: number) => {
      const text = readRow(active, row)
      return text === '' || (start !== undefined && row > start.line && command?.startsWith(text))
    }
    // A line that waits for the first command is no output.
    let last = start || isCovered ? active.length - 1 : active.baseY + active.cursorY - 1
    const first = Math.max(0, start ? start.line : last - rows + 1)
    while (last >= first && isPromptAgain(last)) last -= 1
    return last < first ? null : { start: { x: 0, y: Math.max(first, last - mostRows) }, end: { x: cols - 1, y: last } }
  }

  private beginAt(row: number, isCleared: boolean): void {
    const { baseY, cursorY } = this.emulator.buffer.active
    this.start?.dispose()
    this.start = this.emulator.registerMarker(row - baseY - cursorY)
    this.isCleared = isCleared
  }

  /** Test runners clear the screen before each run, and the command with it. */
  private noteClearing(isFromCursor: boolean): void {
    const { active } = this.emulator.buffer
    if (!this.start || active.type !== 'normal') return
    this.readCommand()
    const row = active.baseY + active.cursorY
    if (isFromCursor && row < this.start.line) this.beginAt(row, true)
  }

  private readCommand(): string {
    const row = this.start?.line ?? -1
    if (row >= 0 && !this.isCleared) this.command = readRow(this.emulator.buffer.normal, row)
    return this.command
  }
}

function readRow(buffer: IBuffer, y: number): string {
  return readText(buffer, { start: { x: 0, y }, end: { x: (buffer.getLine(y)?.length ?? 1) - 1, y } }).trimEnd()
}
