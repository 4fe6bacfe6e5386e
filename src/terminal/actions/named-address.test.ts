/*
 * Checks how addresses with placeholders are read and filled. The same branch keeps its slash in a
 * path or query but becomes "feature-dark-mode" in a host name.
 */
import { expect, test } from 'vitest'
import { fillAddress, readNamedAddress } from './named-address'

const values = { branch: 'feature/Dark Mode', owner: 'sea/boats', repository: 'harbor' }

test.each([
  ['localhost:3000', 'http://localhost:3000/'],
  ['https://git.example/{owner}/{repository}/tree/{branch}', 'https://git.example/sea/boats/harbor/tree/feature/Dark%20Mode'],
  [
    'https://{repository}-{branch}.preview.example/?of={branch}',
    'https://harbor-feature-dark-mode.preview.example/?of=feature/Dark%20Mode',
  ],
  ['http://localhost:3000/{commit}', null],
  ['http://localhost:3000/{constructor}', null],
  ['javascript://{branch}', null],
])('%s leads to %s', (text, expected) => {
  // Reading may already answer null, which `&&` passes on, so a null row does not tell which of
  // the two steps refused.
  const address = readNamedAddress(text)
  expect(address && fillAddress(address, values)).toBe(expected)
})
