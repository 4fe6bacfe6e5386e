/*
 * Checks which texts a pattern covers from end to end, and that matching stays quick.
 */
import { expect, test } from 'vitest'
import { matchesWildcards } from './wildcards'

test.each([
  ['*', '', true],
  ['git *', 'git status', true],
  ['git *', 'git', false],
  ['*.env.*', 'config/.env.local', true],
  ['*.env', '.env.example', false],
  ['a*b*c', 'a-b-b-c', true],
  ['a?c', 'abc', true],
  ['a?c', 'ac', false],
  ['src/(x)', 'src/(x)', true],
])('%s fits %s: %s', (pattern, text, expected) => expect(matchesWildcards(pattern, text)).toBe(expected))

test('a pattern full of stars answers at once', () => {
  // Forty stars and no `b` in the text: trying every way to split it would hardly end.
  expect(matchesWildcards('*a'.repeat(40) + 'b', 'a'.repeat(5_000))).toBe(false)
})
