import { expect, test } from 'vitest'
import { createTestTerminal } from '../core/test-terminal'
import { findFileLinks, findLink } from './link-finder'

test.each([
  ['an address in brackets', 'see (https://a.example/x_(y)).', [10, 0], 'https://a.example/x_(y)'],
  ['the text beside it', 'see https://a.example/x', [2, 0], null],
  ['an address over two rows, from the second', '0123456789012345 https://a.example/long', [4, 1], 'https://a.example/long'],
  ['behind wide characters', '漢字漢字 https://a.example/x', [9, 0], 'https://a.example/x'],
  ['a link of the program over two rows', '0123456789012345678901\x1b]8;;https://b.example\x1b\\word\x1b]8;;\x1b\\', [1, 1], 'https://b.example'],
] as const)('finds %s', async (_name, output, [x, y], address) => {
  const { terminal } = await createTestTerminal(24, 4)
  terminal.write(output)
  expect(findLink(terminal, terminal.snapshot(), { x, y })?.text ?? null).toBe(address)
})

test('marks a link from its first to its last cell', async () => {
  const { terminal } = await createTestTerminal(20, 4)
  terminal.write('0123456789 https://a.example/x, and more')
  expect(findLink(terminal, terminal.snapshot(), { x: 1, y: 1 })?.range).toEqual({ start: { x: 11, y: 0 }, end: { x: 9, y: 1 } })
})

test('an address of which only a part is in sight is none', async () => {
  const { terminal } = await createTestTerminal(20, 3)
  terminal.write('0123456789 https://a.example/long/long/long\r\n\r\n')
  const at = (y: number) => findLink(terminal, terminal.snapshot(), { x: 12, y })?.text ?? null
  expect(at(0)).toBeNull()
  terminal.scroll(-1)
  expect(at(0)).toBeNull()
  terminal.scroll(-1)
  expect(at(1)).toBe('https://a.example/long/long/long')
})

test('finds what may be a file over two rows, and marks all of it', async () => {
  const { terminal } = await createTestTerminal(20, 4)
  terminal.write(' at (src/lib/parse-url.test.ts:6:32)')
  const place = { path: 'src/lib/parse-url.test.ts', line: 6, column: 32 }
  const range = { start: { x: 5, y: 0 }, end: { x: 14, y: 1 } }
  expect(findFileLinks(terminal, terminal.snapshot(), { x: 2, y: 1 })).toEqual([{ place, range }])
})

test('a link of the program to a file is one to open here, and one that would run code is none', async () => {
  const { terminal } = await createTestTerminal(40, 4)
  const link = (address: string, text: string) => `\x1b]8;;${address}\x1b\\${text}\x1b]8;;\x1b\\\r\n`
  terminal.write(link('file://host/a%20b.ts#L3', 'b.ts') + link('javascript:alert(1)', 'here.ts'))
  const at = (y: number) => [findLink(terminal, terminal.snapshot(), { x: 1, y }), findFileLinks(terminal, terminal.snapshot(), { x: 1, y })]
  const range = { start: { x: 0, y: 0 }, end: { x: 3, y: 0 } }
  expect(at(0)).toEqual([null, [{ place: { path: 'file://host/a%20b.ts', line: 3 }, range }]])
  expect(at(1)).toEqual([null, []])
})
