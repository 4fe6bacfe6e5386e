import type { IBuffer, IMarker, Terminal } from '@xterm/headless'
import { firstRowOf, readText } from './buffer-text'
import type { CellSpan } from './terminal-records'

/** More than that is nothing to read for anybody. */
const mostRows = 400

/** Knows where the last command stands with what it has written: everything since Enter was pressed behind it. */
export class LastOutput {
  private command: IMarker | undefined
  private isLineTyped = false

  constructor(private readonly emulator: Terminal) {}

  noteInput(text: string): void {
    const isEntered = text.endsWith('\r')
    // Enter alone only asks for another prompt.
    const isCommand = isEntered && (this.isLineTyped || text.length > 1)
    this.isLineTyped = !isEntered
    const { active } = this.emulator.buffer
    if (!isCommand || active.type !== 'normal') return
    const row = active.baseY + active.cursorY
    this.command?.dispose()
    this.command = this.emulator.registerMarker(firstRowOf(active, row) - row)
  }

  /** Without a known command it is what the newest rows show. */
  find(): CellSpan | null {
    const { active } = this.emulator.buffer
    const { rows, cols } = this.emulator
    const isCovered = active.type === 'alternate'
    const command = isCovered ? -1 : (this.command?.line ?? -1)
    const cursor = active.baseY + active.cursorY
    // A line that waits for the first command is no output.
    let last = isCovered ? active.length - 1 : command < 0 ? cursor - 1 : cursor
    const first = Math.max(0, command < 0 ? last - rows + 1 : command, last - mostRows)
    while (last >= first && this.isPromptAgain(active, last)) last -= 1
    return last < first ? null : { start: { x: 0, y: first }, end: { x: cols - 1, y: last } }
  }

  /** The row is empty, or begins like the command's own: the shell waits for the next one. */
  private isPromptAgain(buffer: IBuffer, row: number): boolean {
    const text = readRow(buffer, row)
    const command = this.command?.line ?? -1
    return text === '' || (command >= 0 && row > command && readRow(buffer, command).startsWith(text))
  }
}

function readRow(buffer: IBuffer, y: number): string {
  return readText(buffer, { start: { x: 0, y }, end: { x: (buffer.getLine(y)?.length ?? 1) - 1, y } }).trimEnd()
}
