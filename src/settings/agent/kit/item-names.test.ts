/*
 * Pins down how free names are counted up and how typed names are cleaned.
 */
import { expect, test } from 'vitest'
import { nameItemCopy, nameNewItem, toItemName } from './item-names'

test('new items and copies get the first free name', () => {
  expect(nameNewItem('new-agent', [])).toBe('new-agent')
  expect(nameNewItem('new-agent', ['new-agent', 'new-agent-1'])).toBe('new-agent-2')
  // A gap is filled: "review-copy" is free although "review-copy-2" is taken.
  expect(nameItemCopy('review', ['review', 'review-copy-2'])).toBe('review-copy')
  expect(nameItemCopy('review', ['review-copy', 'review-copy-2'])).toBe('review-copy-3')
})

test('blanks in a typed name become dashes', () => {
  expect(toItemName('  my   agent ')).toBe('my-agent')
  // Blanks alone leave an empty name, not a dash.
  expect(toItemName('   ')).toBe('')
})
