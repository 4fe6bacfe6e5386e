/*
 * Runs the joined commands in a real shell, as only there it shows what a failure, a remark or
 * "cd" does to the next ones.
 */
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { tryShell } from '../../processes/run-program'
import { joinSetupCommands } from './setup-commands'

// In the first row "false" ends the chain, and the "|| true" of the second command can't save it.
test.each([
  [['false', 'echo copied >&2 || true'], false, ''],
  [['echo clean >&2 # not the next', '# only a remark', 'echo copied >&2'], true, 'clean\ncopied\n'],
  [['cd /', 'export WORD=kept', 'echo "$PWD $WORD" >&2'], true, '/ kept\n'],
])('%j run one after the other, as far as they succeed', async (commands, isFine, messages) => {
  expect(await tryShell(tmpdir(), joinSetupCommands(commands)!, {})).toMatchObject({ isFine, messages })
})

test('there is nothing to run when all commands are remarks', () => {
  expect(joinSetupCommands(['', ' # npm ci'])).toBeUndefined()
})
