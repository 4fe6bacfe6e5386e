import { Buffer } from 'node:buffer'
import type { SurfaceTheme } from './terminal-records'
import { VtTerminal } from './vt-terminal'

// In Node.js the tables of character widths read past their own bytes when these lie in a shared pool.
Buffer.poolSize = 0

export const testTheme: SurfaceTheme = {
  foreground: { r: 200, g: 200, b: 200 },
  background: { r: 10, g: 10, b: 10 },
  cursor: { r: 250, g: 180, b: 70 },
}

/** A terminal with what it sent to its program. */
export async function createTestTerminal(cols = 80, rows = 24, theme = testTheme) {
  const sent: string[] = []
  const terminal = await VtTerminal.create(cols, rows, theme, (text) => sent.push(text))
  const lines = () => terminal.snapshot().rowData.map(({ text }) => text)
  return { terminal, sent, lines }
}
