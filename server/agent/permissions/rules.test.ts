/*
 * Pins down that the last fitting rule decides and that the strictest answer wins among several
 * resources.
 */
import type { PermissionRule } from '@opencode/client'
import { expect, test } from 'vitest'
import { effectOf } from './rules'

const rules: PermissionRule[] = [
  { action: '*', resource: '*', effect: 'allow' },
  { action: 'read', resource: '*.env', effect: 'ask' },
  { action: 'shell', resource: 'rm *', effect: 'deny' },
]
// Without resources '*' is tested, which 'rm *' does not fit.
test.each([
  ['read', ['a.ts'], 'allow'],
  ['read', ['a.ts', 'b/.env'], 'ask'],
  ['shell', ['ls', 'rm -r x'], 'deny'],
  ['shell', [], 'allow'],
])('%s of %j: %s', (action, resources, effect) => expect(effectOf(rules, action, resources)).toBe(effect))

test('without a rule the user is asked', () => expect(effectOf([], 'edit', ['a.ts'])).toBe('ask'))
