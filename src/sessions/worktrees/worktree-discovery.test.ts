/*
 * Drives worktree discovery, bootstrap watching and status changes through the real modules, with
 * only `fetch` and the toast replaced. Each test fills `answers` with what the server will say, in
 * order, and then looks at the promises, the stores or the callbacks. The caches and stores live
 * on between tests, so every test gets a runtime key of its own: discovery keeps its answers by
 * server and finds nothing from earlier tests.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { WorktreeBootstrap, WorktreeEntry } from '../../contract/git'
import { pause } from '../../lib/pause'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { installRuntimeSwitchReset } from '../../runtime/switch-reset'
import { setWorktreeMetadata } from '../current-session'
import { findProjectForDirectory } from '../projects/find-project'
import { useSessionUiStore } from '../session-ui-store'
import { waitForWorktreeBootstrap, watchWorktreeBootstrap } from './follow-bootstrap'
import { getWorktreeBootstrapState, recordWorktreeBootstrapStatus } from './worktree-bootstrap'
import { discoverProjectCheckouts, discoverProjectWorktrees, setWorktreeStatus } from './worktree-discovery'
import { folderInWorktree, groupWorktreesByProject } from './worktree-records'
import { useWorktreeAttachmentStore, worktreeAttachmentDirectory } from './worktree-attachment-store'

/**
 * The mock factory below is lifted above the imports, so the function it hands out has to exist
 * just as early. A plain `const` would not be initialised yet.
 */
const notify = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('../notify', () => ({ notify }))

/** What git answers, call by call; the last answer stays. */
let answers: Record<string, unknown[] | (() => unknown)[]> = {}
/**
 * Takes the first answer off the list unless it is the only one left. With `[a, b]` the calls get
 * a, b, b, b. A function is run at each call, and `undefined`, or a path with no entry, becomes a
 * status 500.
 */
async function answerCall(path: string): Promise<Response> {
  const [next, ...rest] = answers[path] ?? []
  if (rest.length > 0) answers[path] = rest
  const answer = typeof next === 'function' ? next() : next
  return answer === undefined ? new Response('{"error":"fatal: not a git repository"}', { status: 500 }) : Response.json(answer)
}

/** A question about many projects is one about each. */
async function describeProject(directory: string) {
  // Listings queue under the plain key `worktrees`, not under a URL path, because one request can
  // ask about several projects and each of them takes an answer of its own.
  const answer = await answerCall('worktrees')
  if (!answer.ok) return { directory, error: 'fatal: not a git repository' }
  const { realFolder, ...repository } = await answer.json()
  // The spread comes last, so an answer can replace the defaults: the bare repository test gives
  // its own `projectDirectory` that way. `realFolder` belongs beside the repository, not in it,
  // and is taken out first.
  return { directory, realFolder, repository: { projectDirectory: '/main', worktreeRoot: directory, branch: 'x', ...repository } }
}

const fetch = vi.fn(async (address: string, init?: RequestInit) => {
  const path = new URL(address).pathname
  if (path !== '/api/git/project-repositories') return answerCall(path)
  const { directories } = JSON.parse(String(init?.body)) as { directories: string[] }
  return Response.json({ projects: await Promise.all(directories.map(describeProject)) })
})
vi.stubGlobal('fetch', fetch)

let servers = 0
beforeEach(() => {
  // A number that only goes up keeps the keys apart: the first test runs as `host:1`, the second
  // as `host:2`.
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: `host:${(servers += 1)}` })
  answers = {}
  fetch.mockClear()
  notify.mockClear()
})

const entry = (path: string, branch: string, fields: Partial<WorktreeEntry> = {}) => ({
  path,
  name: '',
  branch,
  worktreeRoot: path,
  worktreeStatus: 'ready',
  headState: 'branch',
  worktreeSource: 'existing',
  ...fields,
})
/**
 * Counts requests, not projects: a request that names three directories is one. The mock is
 * cleared before each test, so the count starts at zero.
 */
const listings = () => fetch.mock.calls.filter(([address]) => address.includes('repositories')).length

test('the worktrees of a project, by label; neither its own checkout nor the main one, whatever leads there', async () => {
  // Each entry stands for a rule: `/main` and `/p/` are left out by their flags and the blank path
  // because it names no folder. `/w/z` has neither branch nor name, so its label is the last part
  // of its path. `Alpha` comes before `beta` although it was listed after it.
  const entries = [
    entry('/main', 'main', { isMain: true, folder: '/main/web' }),
    entry('/p/', 'own', { isOwn: true, folder: '/p/web' }),
    entry('/w/b', 'refs/heads/beta', { folder: '/w/b/web' }),
    entry('/w/z', ''),
    entry(' ', 'x'),
    entry('/w/a', 'Alpha'),
  ]
  answers.worktrees = [{ worktrees: entries }]
  const { worktrees, ...own } = (await discoverProjectCheckouts({ path: '/link/web' }))!
  expect(own).toEqual({ repository: '/main', root: '/p', folder: '/p/web', folderInMain: '/main/web' })
  expect(worktrees.map((worktree) => [worktree.label, worktree.branch, folderInWorktree(worktree)])).toEqual([
    ['Alpha', 'Alpha', '/w/a'],
    ['beta', 'beta', '/w/b/web'],
    ['z', '', '/w/z'],
  ])
})

test.each(['/main', '/main/.bare'])('the worktrees of a bare repository in %s are with the folder around it', async (projectDirectory) => {
  // With the repository in `/main/.bare` no entry is marked as the project's own. Its root then
  // falls back to the `worktreeRoot` of the answer, which `describeProject` sets to the directory
  // asked about, `/main`.
  const isOwn = projectDirectory === '/main' || undefined
  const bare = entry(projectDirectory, '', { isMain: true, folder: '' })
  const [dock, far] = ['/main/dock', '/far'].map((path) => entry(path, path, { folder: path }))
  answers.worktrees = [
    { projectDirectory, worktrees: [bare, { ...dock, isOwn: true }, far] },
    { projectDirectory, worktrees: [{ ...bare, isOwn }, dock, far] },
  ]
  // `/main/dock` comes first on purpose: were the first project simply taken, the worktrees would
  // be listed there. `/main` wins because the repository lies in its folder, and `dock` is not
  // shown since a project is open in it.
  const projects = [{ path: '/main/dock' }, { path: '/main' }]
  const found = new Map()
  // One after the other, because the answers are handed out in the order of the calls: the first
  // is the view from `/main/dock`, the second the one from `/main`.
  for (const project of projects) found.set(project.path, await discoverProjectCheckouts(project))
  const shown = [...groupWorktreesByProject(projects, found)].map(([project, worktrees]) => [project, worktrees.map(({ path }) => path)])
  expect(shown).toEqual([['/main', ['/far']]])
})

test('what works in the folder behind a linked project belongs to it as soon as the server says where the link leads, and to no other server', async () => {
  const projects = [{ path: '/link' }]
  // Reads the lists from the store anew at each call, so it sees what discovery or a server switch
  // has changed since.
  const find = () => findProjectForDirectory(projects, useSessionUiStore.getState().availableWorktreesByProject, '/real/src')?.project
  const heard = vi.fn()
  onTestFinished(useSessionUiStore.subscribe(heard))
  answers.worktrees = [{ worktrees: [], realFolder: '/real' }]
  expect(find()).toBeUndefined()
  // Without `force` the second round would be served from memory and prove nothing. Both rounds
  // read the same real folder, yet the store is heard only once: a link that is already known is
  // no news.
  for (let asked = 0; asked < 2; asked += 1) await discoverProjectCheckouts({ path: '/link' }, { force: true })
  expect([find(), heard.mock.calls.length]).toEqual([projects[0], 1])
  onTestFinished(installRuntimeSwitchReset())
  // First a server that was never asked about the link, then back to the one that was. Nothing is
  // discovered in between, so the second result rests on what was remembered for that server.
  const runtimeKeys = ['host:elsewhere', getRuntimeKey()]
  const found = runtimeKeys.map((runtimeKey) => {
    setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey })
    return find()
  })
  expect(found).toEqual([undefined, projects[0]])
})

test('many who ask share an answer; who wants it fresh gets it fresh; a failure keeps the last one', async () => {
  const list = (path: string) => ({ worktrees: [entry(path, path)] })
  // One answer for each reading that is expected. The final `undefined` stays, so every reading
  // after the second fails.
  answers.worktrees = [list('/old'), list('/new'), undefined]
  const discover = (force = false) => discoverProjectWorktrees({ path: '/p/' }, { force }).then(([first]) => first?.path)
  const [one, two] = [discover(), discover()]
  // The forced call must come while the first reading is under way and has already asked. Only
  // then does it show that it starts a second reading instead of joining the first.
  await vi.waitFor(() => expect(listings()).toBe(1), { interval: 1 })
  const forced = discover(true)
  expect(await Promise.all([one, two, forced])).toEqual(['/old', '/old', '/new'])
  expect(listings()).toBe(2)
  await expect(discover(true)).rejects.toThrow('fatal: not a git repository')
  // The failed reading has put `/new` back. Had this call asked the server again, it would have
  // been rejected like the one before.
  expect(await discover()).toBe('/new')

  // The same project path on another server has no remembered answer, so this asks, and fails.
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:other' })
  await expect(discover()).rejects.toThrow()
})

/**
 * All states carry lifecycle version 1 unless a case says otherwise; another version stands for a
 * worktree made again at the same path.
 */
const bootstrap = (status: WorktreeBootstrap['status'], setup: WorktreeBootstrap['setup'], fields: Partial<WorktreeBootstrap> = {}) => {
  return { bootstrap: { status, setup, lifecycleVersion: 1, ...fields } }
}
const quick = { pollIntervalMs: 1, checkoutTimeoutMs: 1_000 }

// The expected string holds the callbacks and toasts in order, joined by commas. The first case
// passes through two ready states but reports ready once. A failing setup comes after the checkout
// was usable, so ready is followed by failed. Removed or made again, the worktree ends its watch
// without a word.
test.each<[rule: string, states: unknown[], calls: string]>([
  ['ready and set up', [bootstrap('pending', 'none'), bootstrap('ready', 'running'), bootstrap('ready', 'done')], 'ready'],
  ['its setup fails', [bootstrap('ready', 'running'), bootstrap('failed', 'failed', { error: 'npm' })], 'ready,failed npm,toast npm'],
  ['removed meanwhile', [bootstrap('pending', 'none'), { bootstrap: null }], ''],
  ['made again meanwhile', [bootstrap('pending', 'none'), bootstrap('ready', 'done', { lifecycleVersion: 2 })], ''],
  ['nothing ever comes of it', [bootstrap('pending', 'none')], 'failed Setting it up took too long.,toast Setting it up took too long.'],
])('a new worktree is watched: %s', async (_rule, states, expected) => {
  // The counter goes up before each case, so no case meets the recorded state of another one's
  // worktree.
  const path = `/w/${servers}`
  answers['/api/git/worktrees/bootstrap'] = states
  recordWorktreeBootstrapStatus(path, { status: 'pending', setup: 'none', lifecycleVersion: 0 })
  const calls: string[] = []
  notify.mockImplementation(async (...[, , description]: unknown[]) => void calls.push(`toast ${String(description)}`))
  const watch = { ...quick, onReady: () => calls.push('ready'), onFailed: ({ error }: WorktreeBootstrap) => calls.push(`failed ${error}`) }
  // Watched twice with the same callbacks: a second watcher for the same path must not double the
  // entries in `calls`.
  watchWorktreeBootstrap(path, watch)
  watchWorktreeBootstrap(path, watch)
  // Two cases expect an empty string, which the poll would accept at once. The pause gives a wrong
  // callback the time to show up.
  await pause(150)
  await expect.poll(() => calls.join(), { timeout: 10_000 }).toBe(expected)
})

test('a wait ends with what it waited for, or says why it never comes', async () => {
  const states = [bootstrap('pending', 'none'), bootstrap('ready', 'running'), bootstrap('ready', 'done')]
  answers['/api/git/worktrees/bootstrap'] = states
  // The checkout counts as done at `ready`, though the setup still runs. That uses up the first
  // two states and leaves `done` for the wait on the setup.
  await waitForWorktreeBootstrap('/a', 'checkout', quick)
  expect(getWorktreeBootstrapState('/a/')).toMatchObject({ setup: 'running' })
  await waitForWorktreeBootstrap('/a', 'setup', quick)
  answers['/api/git/worktrees/bootstrap'] = [{ bootstrap: null }]
  // The state recorded last was ready and set up, yet the wait is rejected: it goes by what the
  // server says now.
  await expect(waitForWorktreeBootstrap('/a', 'setup', quick)).rejects.toThrow('The worktree was removed')
  answers['/api/git/worktrees/bootstrap'] = [bootstrap('pending', 'none')]
  // Not awaited yet, since the switch has to happen during the wait. The last answer stays
  // `pending`, so nothing else could end it so soon.
  const waiting = waitForWorktreeBootstrap('/b', 'setup', quick)
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'host:other' })
  await expect(waiting).rejects.toMatchObject({ code: 'server-changed' })
})

test('the state of a worktree shows wherever the worktree does', () => {
  const { path, ...rest } = entry('/w/a', 'a')
  const record = { ...rest, path, source: 'sdk', label: 'a', projectDirectory: '/p' } as never
  useSessionUiStore.getState().setAvailableWorktrees(
    new Map([
      ['/p', [record]],
      ['/q', []],
    ]),
  )
  setWorktreeMetadata('s', record)
  const { availableWorktreesByProject: before } = useSessionUiStore.getState()
  // The trailing slash differs from the path in the record on purpose: paths are compared in their
  // normalised form.
  setWorktreeStatus('/w/a/', 'invalid')
  const { availableWorktrees, availableWorktreesByProject, worktreeMetadata } = useSessionUiStore.getState()
  expect([availableWorktrees[0], worktreeMetadata.get('s')].map((one) => one?.worktreeStatus)).toEqual(['invalid', 'invalid'])
  // The list of `/q` holds nothing that changed and must stay the same array, so that whoever
  // compares by identity sees no change there.
  expect(availableWorktreesByProject.get('/q')).toBe(before.get('/q'))
  expect(worktreeAttachmentDirectory(useWorktreeAttachmentStore.getState().getAttachment('s'))).toBeNull()
  // Setting the status that is already there must write nothing: the map itself stays the same
  // object.
  setWorktreeStatus('/w/a', 'invalid')
  expect(useSessionUiStore.getState().availableWorktreesByProject).toBe(availableWorktreesByProject)
})
