/*
 * Each case goes through a real test terminal: the text is written as a program would send it, the
 * cells of the first row are put in the order `readingOrder` gives, and the result is compared as
 * text.
 */
import { expect, test } from 'vitest'
import { createTestTerminal } from '../core/test-terminal'
import { inReadingOrder, isJoining, readingOrder } from './reading-order'

/** Capitals stand for Hebrew letters: editors would show those in an order of their own. */
const toHebrew = (text: string) => text.replace(/[A-Z]/g, (capital) => String.fromCharCode(capital.charCodeAt(0) - 65 + 0x5d0))
const toCapitals = (text: string) => text.replace(/[\u05d0-\u05ea]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) - 0x5d0 + 65))

// In each pair the first text is what is written and the second what is seen from left to right.
test.each([
  ['ls ABC.txt', 'ls CBA.txt'],
  ['1a2b3c4 ABC DE, F', '1a2b3c4 F ,ED CBA'],
  ['ABC (DE 12.50) F', 'F (12.50 ED) CBA'],
  ['ABC (DE 1) 2', '(1 ED) CBA 2'],
  ['AB (CD)', '(DC) BA'],
  ['fix (ABC)', 'fix (CBA)'],
  ['ABC file DE 12', 'CBA file ED 12'],
  ['AB־CD، 50% – «EF»', '«FE» – 50% ،DC־BA'],
  ['AB 😀 CD ✓ EF', 'FE ✓ DC 😀 BA'],
  ['AB #12 CD_EF 2/5/27 G 3-4 H', 'H 3-4 G 2/5/27 FE_DC #12 BA'],
  ['AB ١٢٫٥ CD ٥٪ EF', 'FE ٥٪ DC ١٢٫٥ BA'],
  // Columns, the folders of a path and wide characters stay where they are.
  ['ABC  DE', 'CBA  ED'],
  ['~/ABC/DE $', '~/CBA/ED $'],
  ['AB 漢 CD', 'BA 漢 DC'],
])('%j is seen as %j', async (written, seen) => {
  const { terminal } = await createTestTerminal()
  terminal.write(toHebrew(written))
  const row = terminal.snapshot().rowData[0]!
  // Each case has a Hebrew letter, so `readingOrder` doesn't return null here.
  const cells = inReadingOrder(row.cells, readingOrder(row)!)
  const text = cells.map((cell) => (cell.wide ? '' : cell.text || ' ')).join('')
  expect(toCapitals(text).trimEnd()).toBe(seen)
})

test('the letters of an Arabic word are drawn as one, and the digits of a number are not', () => {
  // Spreading gives one character at a time; the Arabic digit, the Hebrew letter and the `1` must
  // drop out.
  expect([...'سلا١۱ש1'].filter(isJoining)).toEqual([...'سلا'])
})
