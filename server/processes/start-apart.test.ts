/*
 * Runs shell commands through the starter process and checks that they behave as if the server had
 * started them itself. Most go through startApart and follow, and so share one starter, which is
 * begun when first needed. Tests that kill or end it therefore ask for its number first. The last
 * ones fork a starter of their own, to take its connection away.
 */
import { fork, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { tmpdir } from 'node:os'
import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'
import { follow, ownGroup, type RunOptions } from './run-program'
import { endStarter, startApart } from './start-apart'

const run = (command: string, input = '', options: RunOptions = {}) => {
  return follow(startApart({ file: 'sh', args: ['-c', command], options: ownGroup(tmpdir()), input }), tmpdir(), options)
}

/** A process that has ended can still be listed, until its parent has noticed. */
const isRunning = (process: number) => /^[^Z]/.test(String(spawnSync('ps', ['-o', 'stat=', '-p', `${process}`]).stdout))

test('each of many programs gets its own input, and its answer comes back whole', async () => {
  // These letters take one to four bytes in UTF-8, so a piece may end within one; follow must join
  // them again.
  const inputs = Array.from({ length: 12 }, (_, index) => `${index}é€😀`.repeat(30_000))
  const results = await Promise.all(inputs.map((input, index) => run(`cat; echo ${index} >&2; exit ${index}`, input)))
  expect(results).toEqual(inputs.map((output, index) => ({ isFine: index === 0, code: index, output, messages: `${index}\n` })))
})

test('a program that cannot be started fails alone', async () => {
  const other = run('sleep 0.3; echo fine')
  // Here spawn throws instead of emitting an error. The starter passes the words on as messages
  // and closes with null, so follow resolves; the missing program below rejects.
  const tooLong = await run('true', '', {}).then(() => run(`: ${'x'.repeat(10_000_000)}`))
  expect(tooLong).toMatchObject({ isFine: false, messages: expect.stringContaining('E2BIG') })
  await expect(follow(startApart({ file: 'no-such-program', args: [], options: {}, input: '' }), tmpdir(), {})).rejects.toThrow(
    'not installed',
  )
  expect(await other).toMatchObject({ output: 'fine\n' })
})

test('who stops a program ends all that it has started', async () => {
  const stop = new AbortController()
  // Told on the error output, because onMessage hears that at once, while the result is known only
  // at the end.
  const inner = new Promise<number>((resolve) => {
    void run('sleep 60 & echo $! >&2; wait', '', { signal: stop.signal, onMessage: (text) => resolve(Number(text)) })
  })
  expect(isRunning(await inner)).toBe(true)
  stop.abort()
  await vi.waitFor(async () => expect(isRunning(await inner)).toBe(false))
})

test('when the process that starts them dies, programs that have said nothing begin again in a new one', async () => {
  // The parent of the shell is the starter, so this is its number.
  const starter = Number((await run('echo $PPID')).output)
  let hasSpoken = () => {}
  const speaking = new Promise<void>((resolve) => (hasSpoken = resolve))
  const [silent, loud] = [run('sleep 0.5; echo $PPID'), run('echo half >&2; sleep 5', '', { onMessage: hasSpoken })]
  // Killed any earlier, the loud one might begin again, too: only a program that has been heard
  // from is given up.
  await speaking
  process.kill(starter, 'SIGKILL')
  expect(await loud).toMatchObject({ isFine: false, code: null })
  const next = Number((await silent).output)
  expect(next).toBeGreaterThan(0)
  expect(next).not.toBe(starter)
})

test('the process that starts them can be ended, and comes back for the next program', async () => {
  const starter = Number((await run('echo $PPID')).output)
  // The next program forks a new starter at once; the old one leaves by itself after its
  // connection is gone.
  endStarter()
  expect(Number((await run('echo $PPID')).output)).not.toBe(starter)
  await vi.waitFor(() => expect(isRunning(starter)).toBe(false))
})

test.each([
  ['nothing', 'echo $$; sleep 60'],
  ['not even what heeds no request', 'trap "" TERM; echo $$; sleep 60 & sleep 61'],
])(
  '%s goes on when the server is gone',
  async (_name, command) => {
    const starter = fork(fileURLToPath(new URL('starter-process.js', import.meta.url)), { execArgv: [], serialization: 'advanced' })
    starter.send({ id: 1, start: { file: 'sh', args: ['-c', command], options: ownGroup(tmpdir()), input: '' } })
    const [{ value }] = (await once(starter, 'message')) as [{ value: Buffer }]
    starter.disconnect()
    // The first command ends at SIGTERM. The second and its sleeps ignore that and last until
    // SIGKILL, 10 seconds later, hence the limit of 20.
    await once(starter, 'exit')
    await vi.waitFor(() => expect(isRunning(Number(value))).toBe(false))
  },
  20_000,
)
