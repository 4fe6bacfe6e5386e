/*
 * Runs real shell commands to check when a run counts as over, and that ending it reaches its
 * whole group.
 */
import { spawn } from 'node:child_process'
import { tmpdir } from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { follow, ownGroup, tryShell } from './run-program'

test('a program is over when it ends, whatever it leaves running in the background', async () => {
  const child = spawn('sleep 60 & echo result', { ...ownGroup(tmpdir()), shell: true })
  expect(await follow(child, tmpdir(), {})).toMatchObject({ isFine: true, output: 'result\n' })
  // The shell is gone, but its group still holds the sleep.
  process.kill(-child.pid!)
})

test('a program that does not heed its end is ended all the same', async () => {
  onTestFinished(() => void vi.useRealTimers())
  const stop = new AbortController()
  let run: ReturnType<typeof tryShell> | undefined
  await new Promise<unknown>((onMessage) => {
    run = tryShell(tmpdir(), "trap '' TERM; echo ready; sleep 60", { signal: stop.signal, onMessage })
  })
  // Faked only once the trap is set: 60,000 then passes the 10,000 after which SIGKILL follows.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  stop.abort()
  vi.advanceTimersByTime(60_000)
  expect(await run).toMatchObject({ isFine: false, code: null })
})
