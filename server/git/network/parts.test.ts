/*
 * Runs resolveUrl over a table of repository and submodule addresses, and compares each result
 * exactly.
 */
import { expect, test } from 'vitest'
import { resolveUrl } from './parts'

test.each([
  ['https://code.example/team/app.git', '../lib.git', 'https://code.example/team/lib.git'],
  ['https://code.example/team/app.git/', '../../other/lib.git/', 'https://code.example/other/lib.git'],
  ['git@code.example:team/app.git', '../lib.git', 'git@code.example:team/lib.git'],
  ['git@code.example:app.git', '../lib.git', 'git@code.example:lib.git'],
  ['/srv/git/app.git', './lib.git', '/srv/git/app.git/lib.git'],
  ['/srv/git/app.git', 'ssh://git@code.example/lib.git', 'ssh://git@code.example/lib.git'],
])('beside %s, %s leads to %s', (base, url, resolved) => {
  expect(resolveUrl(base, url)).toBe(resolved)
})
