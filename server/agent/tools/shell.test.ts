/*
 * Runs the shell tool against real processes and checks how a line is split for permission, what
 * is shown during and after a run, and that nothing outlives a time limit, an interruption or the
 * death of the agent. Tests that run commands do so in a fresh folder from newTestCall. The sleeps
 * are matched to the intervals and limits in use, so changing either side can upset the other.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { commandParts, shell } from './shell'
import { shellsOf } from './shells'
import { newTestCall } from './test-call'

test.each([
  ['git status', ['git status']],
  ['git log && rm -rf x; echo "a|b"', ['git log', 'rm -rf x', 'echo "a', 'b"']],
  ['git log $(rm x) `rm y` > z', ['git log $', 'rm x', 'rm y', 'z']],
  ['a\nb & c', ['a', 'b', 'c']],
])('every command of %j has to be allowed', (line, parts) => expect(commandParts(line)).toEqual(parts))

test('shows output while it runs, and the exit code at the end', async () => {
  const call = await newTestCall()
  const result = await shell({ command: 'echo one; sleep 0.4; echo two >&2; exit 3' }, call)
  expect(result).toEqual({ text: 'one\ntwo\n', metadata: { exit: 3 } })
  // The 0.4 s sleep leaves the 150 ms poll time to see the first line before the second is
  // written.
  expect(call.reports[0]).toEqual({ output: 'one\n' })
})

test('a long output is cut to its end, and all of it stays readable in pages', async () => {
  const call = await newTestCall()
  // The two-byte é makes byte positions differ from character counts, which the paging below
  // depends on.
  const { text } = await shell({ command: 'for i in $(seq 1 30000); do echo "é $i"; done' }, call)
  expect(text).toMatch(/^\(Only the end of the output is shown\. All of it: .*\.txt\)\n\n/)
  expect(text).toMatch(/é 30000\n$/)
  expect(text.split('\n').length).toBeLessThan(2010)

  const shells = shellsOf(call.run.kernel)
  const id = /(sh_\w+)\.txt/.exec(text)![1]!
  let whole = ''
  // Pages of 9999 bytes do not line up with characters: the second would end at byte 19998, in the
  // middle of an é, so it stops at 19997 and the next one begins there.
  for (let cursor = 0, more = true; more;) {
    const page = await shells.output(id, { cursor, limit: 9999 })
    whole += page.output
    cursor = page.cursor
    more = page.truncated
  }
  expect(whole).toBe(Array.from({ length: 30000 }, (_, index) => `é ${index + 1}\n`).join(''))
  expect(await shells.output(id, { cursor: Number.MAX_SAFE_INTEGER })).toMatchObject({ output: '', size: Buffer.byteLength(whole) })
})

test('ends with everything it started: at its time limit and when interrupted', async () => {
  const call = await newTestCall()
  // The subshell would create the file after 0.8 s, unless ending the command also reaches what it
  // started.
  const late = `(sleep 0.8; touch late) & echo begun; sleep 5`
  await expect(shell({ command: late, timeout: 200 }, call)).rejects.toMatchObject({ type: 'shell.timeout', result: { text: 'begun\n' } })
  const interrupted = shell({ command: late }, call)
  // Interrupts only once output was reported, so that the abort meets a command that is really
  // running.
  await vi.waitFor(() => expect(call.reports.at(-1)).toEqual({ output: 'begun\n' }))
  call.interrupt()
  await expect(interrupted).rejects.toThrow('interrupted')
  // Outlasts the 0.8 s a leftover subshell would need, so a missing file means both were ended.
  await pause(900)
  expect(existsSync(join(call.directory, 'late'))).toBe(false)
})

test('reports from the background, also when it is sent there later', async () => {
  const call = await newTestCall()
  const first = await shell({ command: 'sleep 0.1; echo first', background: true }, call)
  expect(first.metadata).toMatchObject({ background: true, shellID: expect.stringMatching(/^sh_/) })
  const second = shell({ command: 'sleep 0.3; echo second; exit 2' }, call)
  // Starting the command and listening for the background happen without a pause in between, so
  // once both are counted, sendToBackground finds its listener.
  await vi.waitFor(() => expect(shellsOf(call.run.kernel).running(call.directory)).toHaveLength(2))
  call.sendToBackground()
  expect((await second).metadata).toMatchObject({ background: true })
  await vi.waitFor(() =>
    expect(call.notes).toMatchObject([
      { text: 'first\n', metadata: { source: 'shell', status: 'exited', exit: 0 } },
      { text: 'second\n', metadata: { source: 'shell', status: 'exited', exit: 2 } },
    ]),
  )
})

test('commands end with the agent, even when it is killed', async () => {
  const { directory } = await newTestCall()
  // The agent has to be a process of its own, since the test kills it.
  const program = `
    const { shellsOf } = await import('${new URL('./shells.ts', import.meta.url).href}')
    const kernel = { dataDirectory: '.', publish() {} }
    shellsOf(kernel).start({ command: 'touch begun; sleep 1; touch late', directory: '.' })`
  // Resolved from here, because the agent runs in a temporary folder where the package would not
  // be found.
  const loader = pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href
  const agent = spawn(process.execPath, ['--import', loader, '--input-type=module', '--eval', program], {
    cwd: directory,
    stdio: 'inherit',
  })
  await vi.waitFor(() => expect(existsSync(join(directory, 'begun'))).toBe(true), 10_000)
  // SIGKILL leaves the agent no chance to clean up, so the guard beside the command has to do it.
  agent.kill('SIGKILL')
  await once(agent, 'exit')
  await pause(1200)
  expect(existsSync(join(directory, 'late'))).toBe(false)
})
