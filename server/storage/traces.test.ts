/*
 * Starts the whole server as a child process, kills it in the middle of three jobs and starts it
 * again on the same data folder. At that moment a terminal command runs, an upload is half sent
 * and a merge is stashing changes. The second server knows of them only by what lies on disk.
 * `startServer` sets `address`, which the requests are built from, so it has to resolve before the
 * first of them.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { afterAll, expect, test, vi } from 'vitest'
import type { GitStatus } from '../../src/contract/git'
import { runTestGit } from '../git/test-git'

const disk = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-traces-')))
const at = (...names: string[]) => join(disk, ...names)
const text = (...names: string[]) => readFileSync(at(...names), 'utf8')
const git = (...args: string[]) => runTestGit(at('project'), '-c', 'user.name=Test', '-c', 'user.email=test@example.org', ...args)
for (const folder of ['project', 'data', 'temporary']) mkdirSync(at(folder))

let server: ChildProcess | null = null
let address = ''
afterAll(() => {
  server?.kill('SIGKILL')
  rmSync(disk, { recursive: true, force: true, maxRetries: 5 })
})

/** The whole program. Its agent is away. */
async function startServer(): Promise<void> {
  const loader = pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href
  const program = fileURLToPath(new URL('../main.ts', import.meta.url))
  // With port 0 the system picks a free one, so the address has to be read from the data folder.
  // TMPDIR puts the server's temporary folders where the last check looks for them.
  const variables = { PORT: '0', MORVALEN_DATA_DIR: at('data'), OPENCODE_URL: 'http://127.0.0.1:9', TMPDIR: at('temporary') }
  server = spawn(process.execPath, ['--import', loader, program], { env: { ...process.env, ...variables }, stdio: 'ignore' })
  // A killed server leaves its note behind, so after a restart the old address is still there for
  // a while and must not be taken for the new one.
  const former = address
  await vi.waitFor(
    async () => {
      address = text('data', 'running.txt')
      expect(address).not.toBe(former)
      expect((await fetch(`${address}/health`)).status).toBe(200)
    },
    { timeout: 50_000, interval: 100 },
  )
}

async function kill(): Promise<void> {
  // Listening begins before the kill, so the exit can't be missed.
  const ended = once(server!, 'exit')
  server!.kill('SIGKILL')
  await ended
}

const post = (path: string, body: object) =>
  fetch(`${address}/api/${path}?${new URLSearchParams({ directory: at('project') })}`, { method: 'POST', body: JSON.stringify(body) })

/**
 * For an unknown process `ps` prints nothing, and a zombie's state begins with Z: both count as
 * dead.
 */
const isAlive = (pid: number) => /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout)
const drafts = () => readdirSync(at('project')).filter((name) => name.startsWith('.morvalen-'))

test('after kill -9 no secret and no program is left outside, and stashed changes can come back', { timeout: 150_000 }, async () => {
  git('init', '--initial-branch=main')
  writeFileSync(at('project', 'a.slow'), 'old\n')
  writeFileSync(at('project', '.gitattributes'), '*.slow filter=slow\n')
  writeFileSync(at('project', '.gitignore'), '.env\n')
  git('add', '.')
  git('commit', '--message=First')
  git('branch', 'topic')
  writeFileSync(at('project', 'a.slow'), 'mine\n')
  // Git runs this filter when it takes `a.slow` into a stash. It reports by `stashing`, then holds
  // git up until `go` exists. Set before the commit above, it could have blocked that one too.
  git('config', 'filter.slow.clean', `touch ${at('stashing')}; while [ ! -e ${at('go')} ]; do sleep 0.05; done; cat`)
  writeFileSync(at('data', 'settings.json'), JSON.stringify({ projects: [{ id: 'p', path: at('project') }] }))
  await startServer()

  // The command ignores the hangup signal, so the loss of its terminal alone doesn't end it.
  const command = `trap '' HUP; echo $$ > ${at('pid')}; while :; do sleep 0.1; done`
  await post('terminal', { id: 'terminal00000001', cwd: at('project'), cols: 80, rows: 24, action: { id: 'a', name: 'Serve', command } })
  const query = new URLSearchParams({ path: at('project', '.env'), overwrite: 'true' })
  const saving = request(`${address}/api/fs/upload?${query}`, { method: 'POST', headers: { 'x-morvalen-window': '1' } }).on(
    'error',
    () => {},
  )
  // The request is not ended, so the upload stays a draft with the secret in it.
  saving.write('PASSWORD=secret')
  void post('git/merge', { branch: 'topic', stash: 'Before' }).catch(() => {})
  // All three jobs must be under way before the kill, or the checks after the restart would prove
  // nothing.
  await vi.waitFor(
    () => {
      expect(drafts().map((name) => text('project', name))).toEqual(['PASSWORD=secret'])
      expect([existsSync(at('stashing')), isAlive(Number(text('pid')))]).toEqual([true, true])
    },
    { timeout: 20_000 },
  )
  await kill()
  // The filter may pass only now, when the server that asked for the stash is gone.
  writeFileSync(at('go'), '')
  expect(drafts()).toHaveLength(1)

  await startServer()
  // Clearing up goes on after the server has begun to answer, hence the waiting.
  await vi.waitFor(() => expect([drafts(), isAlive(Number(text('pid')))]).toEqual([[], false]), { timeout: 20_000 })
  const readStatus = async () =>
    (await (await fetch(`${address}/api/git/status?${new URLSearchParams({ directory: at('project') })}`)).json()) as GitStatus
  await vi.waitFor(async () => expect(await readStatus()).toMatchObject({ isClean: true, waitingStash: expect.any(String) }), {
    timeout: 20_000,
  })
  expect((await post('git/stashes/pop', { commit: (await readStatus()).waitingStash })).status).toBe(200)
  expect([text('project', 'a.slow'), (await readStatus()).waitingStash]).toEqual(['mine\n', undefined])
  expect([readdirSync(at('data', 'traces')), readdirSync(at('temporary')).filter((name) => name.startsWith('morvalen-'))]).toEqual([[], []])
})
