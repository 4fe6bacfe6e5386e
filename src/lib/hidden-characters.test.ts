/*
 * Checks how names are shown: two blanks stay as they are, while a run of 90 becomes one sign with
 * its count.
 */
import { expect, test } from 'vitest'
import { revealInName } from './hidden-characters'

test.each([
  ['harmless.ts\nChecked', 'harmless.ts<U+000A>Checked'],
  [`harmless.ts${' '.repeat(90)}Checked`, 'harmless.ts<U+0020>×90Checked'],
  ['evil\u202etxt.ts', 'evil<U+202E>txt.ts'],
  ['Meine Notizen  2.md', 'Meine Notizen  2.md'],
])('the name %j reads as one name', (name, shown) => {
  expect(revealInName(name)).toBe(shown)
})
