/*
 * Checks command labels; a bare slash leaves no words, so the name itself returns.
 */
import { expect, test } from 'vitest'
import { formatCommandLabel } from './draft-presets'

test.each([
  ['/plan-feature', 'Plan feature'],
  ['/catch_up--now', 'Catch up now'],
  ['/', '/'],
])('the command %s is labelled %s', (name, label) => {
  expect(formatCommandLabel(name)).toBe(label)
})
