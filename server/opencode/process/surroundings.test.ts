/*
 * Checks how a program's variables are summed up, with PATH in two spellings and with none at all.
 */
import { delimiter } from 'node:path'
import { expect, test } from 'vitest'
import { describeSurroundings } from './surroundings'

// The empty entry after the last delimiter isn't counted: three parts give 2.
test.each([
  [
    { PATH: ['/bin', '/usr/bin', ''].join(delimiter), SHLVL: '1' },
    { pathEntryCount: 2, hasShellEnv: true, shellEnvKeysCount: 2 },
  ],
  // As Windows writes it.
  [{ Path: '/bin' }, { pathEntryCount: 1, hasShellEnv: false }],
  [{}, { pathEntryCount: 0 }],
])('%j', (variables, told) => expect(describeSurroundings('/work', variables)).toMatchObject({ cwd: '/work', ...told }))
