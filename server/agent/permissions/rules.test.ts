import type { PermissionRule } from '@opencode-ai/client'
import { expect, test } from 'vitest'
import { effectOf, matches } from './rules'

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
])('%s fits %s: %s', (pattern, text, expected) => expect(matches(pattern, text)).toBe(expected))

test('a pattern full of stars answers at once', () => {
  expect(matches('*a'.repeat(40) + 'b', 'a'.repeat(5_000))).toBe(false)
})

const rules: PermissionRule[] = [
  { action: '*', resource: '*', effect: 'allow' },
  { action: 'read', resource: '*.env', effect: 'ask' },
  { action: 'shell', resource: 'rm *', effect: 'deny' },
]
test.each([
  ['read', ['a.ts'], 'allow'],
  ['read', ['a.ts', 'b/.env'], 'ask'],
  ['shell', ['ls', 'rm -r x'], 'deny'],
  ['shell', [], 'allow'],
])('%s of %j: %s', (action, resources, effect) => expect(effectOf(rules, action, resources)).toBe(effect))

test('without a rule the user is asked', () => expect(effectOf([], 'edit', ['a.ts'])).toBe('ask'))
