/*
 * Checks which heading the fragment of a link leads to, by its index: "Notes" stands twice, so
 * "notes-1" means the second, and -1 means none.
 */
import { expect, test } from 'vitest'
import { findHeading } from './headings'

const headings = ['Guide', 'Notes', "What's new & more", 'Über uns', 'Notes', 'snake_case', '🚀 Start', 'हिन्दी']

test.each([
  ['guide', 0],
  ['Notes', 1],
  ['notes-1', 4],
  ['whats-new--more', 2],
  ['whats-new-more', 2],
  ['%C3%BCber-uns', 3],
  ['snake_case', 5],
  ['-start', 6],
  ['हिन्दी', 7],
  ['elsewhere', -1],
])('"#%s" leads to a heading', (address, index) => {
  expect(findHeading(headings, address)).toBe(index)
})
