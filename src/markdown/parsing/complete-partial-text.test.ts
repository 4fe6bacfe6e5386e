/*
 * Every unfinished text is completed and then parsed, so the first table compares the markup a
 * reader gets, not the completed markdown. The second table skips the parser and compares the text
 * itself, because completion must hand it back unchanged.
 */
import { expect, test } from 'vitest'
import { completePartialText } from './complete-partial-text'
import { createMarkdownParser } from './markdown-parser'

const parser = createMarkdownParser('label')

/** What stands at the end of an answer, and what it looks like before the next letter comes. */
test.each([
  ['a **bo', '<p>a <strong>bo</strong></p>'],
  ['a **', '<p>a</p>'],
  ['a `co', '<p>a <code>co</code></p>'],
  ['a [link](https://x.te', '<p>a link</p>'],
  ['a [link]', '<p>a link</p>'],
  ['a ![pic', '<p>a </p>'],
  ['a ![pic](./b.p', '<p>a </p>'],
  ['- [x]', '<ul>\n<li></li>\n</ul>'],
  ['``', ''],
  ['Title\n-', '<p>Title\n-\u200B</p>'],
  ['$$\nx', '<span data-md-math="display">$$\nx\n$$</span>'],
  ['<details>\n<summ', '<details data-md-details=""><summary></summary>\n</details>'],
  ['|', '<p>|</p>'],
  ['| a | b', '<table>\n<thead>\n<tr>\n<th>a</th>\n<th>b</th>\n</tr>\n</thead>\n</table>'],
  ['| a | b |\n| --', '<table>\n<thead>\n<tr>\n<th>a</th>\n<th>b</th>\n</tr>\n</thead>\n</table>'],
])('%j', (text, html) => {
  expect(parser.parse(completePartialText(text), { async: false }).trim()).toBe(html)
})

// The table row "| 1" stays open: a table is completed only while the text has nothing beyond its
// header and its row of dashes, and here a third line follows.
test.each(['x < y', 'a\\*b', 'costs $5', '- > 25', '20~25', '| a |\n| --- |\n| 1', 'see [1, 2]: yes'])(
  'leaves alone what is complete: %s',
  (text) => {
    expect(completePartialText(text)).toBe(text)
  },
)
