/*
 * Writes output to a small terminal and asks which link stands under a cell of the snapshot taken
 * then. The widths of 20 and 24 columns belong to the cases: they decide where a line wraps, and
 * so on which cell an address falls.
 */
import { expect, test } from 'vitest'
import { createTestTerminal } from '../core/test-terminal'
import { findLink } from './link-finder'

test.each([
  ['an address in brackets', 'see (https://a.example/x_(y)).', [10, 0], 'https://a.example/x_(y)'],
  ['the text beside it', 'see https://a.example/x', [2, 0], null],
  ['an address over two rows, from the second', '0123456789012345 https://a.example/long', [4, 1], 'https://a.example/long'],
  ['before wide characters', '见https://a.example/x。然后', [9, 0], 'https://a.example/x'],
  ['the second without a blank between', '见http://a.example/x，http://b.example', [2, 1], 'http://b.example'],
  ['behind wide characters', '漢字漢字 https://a.example/x', [9, 0], 'https://a.example/x'],
  [
    'a link of the program over two rows',
    '0123456789012345678901\x1b]8;;https://b.example\x1b\\word\x1b]8;;\x1b\\',
    [1, 1],
    'https://b.example',
  ],
  ['no link that would run code', '\x1b]8;;javascript:alert(1)\x1b\\word\x1b]8;;\x1b\\', [1, 0], null],
] as const)('finds %s', async (_name, output, [x, y], address) => {
  const { terminal } = await createTestTerminal(24, 4)
  terminal.write(output)
  expect(findLink(terminal, terminal.snapshot(), { x, y })?.text ?? null).toBe(address)
})

test('marks a link from its first to its last cell', async () => {
  // The address starts at column 11 and has 19 characters, so its last one is the 29th counted
  // from 0: cell 9 of row 1 at 20 columns. The comma behind it stays outside.
  const { terminal } = await createTestTerminal(20, 4)
  terminal.write('0123456789 https://a.example/x, and more')
  expect(findLink(terminal, terminal.snapshot(), { x: 1, y: 1 })?.range).toEqual({ start: { x: 11, y: 0 }, end: { x: 9, y: 1 } })
})

test('an address of which only a part is in sight is none', async () => {
  const { terminal } = await createTestTerminal(20, 3)
  // These 43 characters take three rows of 20. With the two breaks behind them there are five rows
  // for a height of three, so at first only the last piece of the address shows, and it takes two
  // steps back to see its beginning.
  terminal.write('0123456789 https://a.example/long/long/long\r\n\r\n')
  const at = (y: number) => findLink(terminal, terminal.snapshot(), { x: 12, y })?.text ?? null
  expect(at(0)).toBeNull()
  terminal.scroll(-1)
  expect(at(0)).toBeNull()
  terminal.scroll(-1)
  expect(at(1)).toBe('https://a.example/long/long/long')
})
