/*
 * Checks holdsChange with small handmade diffs: whether a turn's change still stands in a file's
 * later diff, or has been committed or taken back. The first table holds one fixed change against
 * different diffs, the second holds a diff against itself.
 */
import { expect, test } from 'vitest'
import { holdsChange } from './later-changes'

const change = '@@ -1,2 +1,6 @@\n <h1>Bakery</h1>\n+<section>\n+<h2>Opening hours</h2>\n+<p>From 7 to 12</p>\n+</section>\n </body>\n'
const hours = ['<section>', '<h2>Opening hours</h2>', '<p>From 7 to 12</p>', '</section>']
/**
 * The header's counts follow from the signs: ' a' and '+b' give "-1,1 +1,2".
 */
const diffOf = (...lines: string[]) =>
  `@@ -1,${lines.filter((line) => line[0] !== '+').length} +1,${lines.filter((line) => line[0] !== '-').length} @@\n${lines.join('\n')}\n`
const marked = (sign: string) => hours.map((line) => sign + line)

// With one word changed, three of the four added lines are still found after and none before, so
// the change counts as there.
test.each([
  ['as it was made', diffOf(' <h1>Bakery</h1>', ...marked('+'), ' </body>'), true],
  ['with a word changed since', diffOf(' <h1>Bakery</h1>', ...marked('+').with(2, '+<p>From 7 to 18</p>'), ' </body>'), true],
  [
    'committed, and another one like it added',
    diffOf(' <h1>Bakery</h1>', ...marked(' '), '+<section>', '+<h2>Address</h2>', '+</section>', ' </body>'),
    false,
  ],
  ['committed, and a word of it changed', diffOf(...marked(' ').with(2, '-<p>From 7 to 12</p>'), '+<p>From 7 to 18</p>'), false],
  ['committed, and taken back', diffOf(' <h1>Bakery</h1>', ...marked('-'), ' </body>'), false],
  ['taken back, and the title changed', diffOf('-<h1>Bakery</h1>', '+<h1>Bread</h1>', ' </body>'), false],
])('whether a change is among others: %s', (_name, diff, isThere) => {
  expect(holdsChange(diff, change)).toBe(isThere)
})

// Counting can't decide these: the line is in the file before and after, one to one. The result
// rests on finding each changed line, sign included, in the diff.
test.each([
  ['moves a line', diffOf('+import a', ' import b', '-import a')],
  ['adds another empty line', diffOf(' first', ' ', '+', ' second')],
])('a change is there that only %s', (_name, diff) => {
  expect(holdsChange(diff, diff)).toBe(true)
})
