/*
 * Runs `locateSelection` over one small Markdown text, with selections that lack its signs, span
 * several lines or can't be placed.
 */
import { expect, test } from 'vitest'
import { locateSelection } from './locate-selection'

const content = `# The plan

First we look at the harbor, and **then** at the ships that lie there.

- count the ships
- paint the ships

At last we go home.
- count the ships`

test.each([
  ['as it is written', 'First we look at the harbor', [3, 3]],
  ['several lines as they are written', 'count the ships\n- paint', [5, 6]],
  ['signs are missing: its beginning is there', 'First we look at the harbor, and then at the ships', [3, 3]],
  ['the last line is looked for behind the first one', 'paint the ships\n\ncount the ships', [6, 9]],
  ['too short to be told from others', 'plan', null],
  ['its last line is nowhere', 'count the ships\nsomething else', null],
  ['nothing of it is there', 'something else', null],
])('%s', (_name, selected, expected) => {
  expect(locateSelection(content, selected)).toEqual(expected && { start: expected[0], end: expected[1] })
})
