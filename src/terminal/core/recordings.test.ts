import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestTerminal } from './test-terminal'

// Real programs look here as they do in tmux, whose screens `scripts/tmux-screens.mjs` wrote down.

type Screen = { name: string; end: number; cursor: [number, number]; isCursorVisible: boolean; scrollback: string[]; screen: string[] }

const read = (name: string) => readFileSync(join(import.meta.dirname, 'recordings', name), 'utf8')
const screens = JSON.parse(read('screens.json')) as Screen[]

test.each(screens)('$name looks as in tmux after $end characters', async ({ name, end, cursor, isCursorVisible, scrollback, screen }) => {
  const { terminal, lines } = await createTestTerminal()
  const text = read(name).slice(0, end)
  // In pieces of any length, as it comes from the server.
  for (let start = 0, size = 1; start < text.length; start += size, size = ((size * 7) % 311) + 1) {
    terminal.write(text.slice(start, start + size))
  }
  expect(lines()).toEqual(screen)
  const { cursorX, cursorY, cursorVisible } = terminal.snapshot()
  // tmux lets the cursor wait behind a full row.
  expect([cursorX, cursorY, cursorVisible]).toEqual([Math.min(cursor[0], 79), cursor[1], isCursorVisible])
  const above: string[] = []
  for (terminal.scroll(-scrollback.length); above.length < scrollback.length; terminal.scroll(screen.length)) above.push(...lines())
  expect(above.slice(0, scrollback.length)).toEqual(scrollback)
})

// Where tmux goes a way of its own: the output, then the first row and the cursor's column as most terminals have them.
test.each([
  ['tmux counts a full row as one column more', `${'x'.repeat(80)}\b\bab`, `${'x'.repeat(77)}abx`, 79],
  ['tmux repeats only narrow characters', '漢\x1b[2b', '漢漢漢', 6],
  ['tmux gives emoji the width of the plain signs they come from', '❤️|', '❤️|', 3],
  ['tmux shows sequences that begin with a single character', '\x9b3Ca', '   a', 4],
])('%s', async (_name, output, row, column) => {
  const { terminal, lines } = await createTestTerminal()
  terminal.write(output)
  expect([lines()[0], terminal.snapshot().cursorX]).toEqual([row, column])
})

test.each([
  ['a shell', '', 30],
  ['a program that scrolls a part of the screen', '\x1b[5;10r', 6],
])('clearing the screen leaves nothing on it, and keeps what %s had there', async (_name, region, rowsAbove) => {
  const { terminal, lines } = await createTestTerminal()
  terminal.write(Array.from({ length: 30 }, (_, index) => `line ${index}`).join('\r\n'))
  terminal.write(`${region}\x1b[2J`)
  expect(lines().join('')).toBe('')
  expect(terminal.scrollbarState()?.offset).toBe(rowsAbove)
})
