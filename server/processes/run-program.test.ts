import { spawn } from 'node:child_process'
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { follow, ownGroup } from './run-program'

test('a program is over when it ends, whatever it leaves running in the background', async () => {
  const child = spawn('sleep 60 & echo result', { ...ownGroup(tmpdir()), shell: true })
  expect(await follow(child, tmpdir(), {})).toMatchObject({ isFine: true, output: 'result\n' })
  process.kill(-child.pid!)
})
