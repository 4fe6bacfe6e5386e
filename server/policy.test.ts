/*
 * Checks what `readPolicy` makes of a missing, a valid and a faulty policy file, each written to a
 * temporary folder of its own.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readPolicy } from './policy'

// Each row holds a name, the file's text and the fields expected; null as text means that no file
// is written. A misspelt key makes the policy unreadable instead of being ignored.
test.each([
  ['no file', null, null],
  ['a program', '{ "opencodeBinary": "/opt/opencode" }', { opencodeBinary: '/opt/opencode', unreadable: false }],
  ['this machine alone', '{ "networkAccessBlocked": true }', { networkAccessBlocked: true, opencodeBinary: null, unreadable: false }],
  ['no JSON', '{ "opencodeBinary": ', { opencodeBinary: null, unreadable: true, networkAccessBlocked: true }],
  ['a misspelt name', '{ "openCodeBinary": "/opt/opencode" }', { opencodeBinary: null, unreadable: true }],
])('a policy: %s', (_name, text, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'policy-'))
  const path = join(folder, 'policy.json')
  if (text !== null) writeFileSync(path, text)
  const policy = readPolicy(path)
  // Removed before the expectations, so a failing one leaves no folder behind.
  rmSync(folder, { recursive: true })
  if (expected === null) expect(policy).toBeNull()
  else expect(policy).toMatchObject(expected)
})
