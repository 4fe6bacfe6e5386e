import type { IMarker, Terminal } from '@xterm/headless'
import { decodeAddress } from '../../lib/decode-address'

/** Whoever changes the folder more often than this has scrolled the first ones far away. */
const mostReports = 100

/** Where the shell was when the rows were written, by its own word. Many shells say it with each prompt, others never do. */
export class ShellFolders {
  private reports: { marker: IMarker; folder: string }[] = []

  constructor(private readonly emulator: Terminal) {
    emulator.parser.registerOscHandler(7, (address) => {
      const folder = readFolder(address)
      if (folder && folder !== this.reports.at(-1)?.folder && emulator.buffer.active.type === 'normal') this.note(folder)
      return true
    })
  }

  /** Rows count from the top of the scrollback. */
  at(row: number): string | null {
    const isCovered = this.emulator.buffer.active.type === 'alternate'
    // A row that has left the scrollback is -1.
    return this.reports.findLast(({ marker }) => isCovered || marker.line <= row)?.folder ?? null
  }

  reset(): void {
    for (const { marker } of this.reports) marker.dispose()
    this.reports = []
  }

  private note(folder: string): void {
    const marker = this.emulator.registerMarker(0)
    if (marker) this.reports.push({ marker, folder })
    if (this.reports.length > mostReports) this.reports.shift()?.marker.dispose()
  }
}

function readFolder(address: string): string | null {
  const [, path] = /^file:\/\/[^/]*(\/.*)$/.exec(address) ?? []
  return path ? decodeAddress(path) : null
}
