/*
 * Runs the git store's reading functions with fetch replaced, then looks at what the store holds
 * or whether fetch was called. Some tests await a direct call such as fetchStatus; others send an
 * event and have to wait for its effect, as the event hands back no promise. Nothing here empties
 * the store or the list of watchers between tests, so a new test needs a folder that no other
 * uses.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { changingWindow } from '../../runtime/changing-window'
import { dispatchAppEvent } from '../../sync/events/app-event-stream'
import { tellStreamFollowers } from '../../sync/events/event-followers'
import { createGitCommit } from '../api/changes-api'
import { fetchBranches, fetchStatus, watchStatus } from './git-state'
import { useGitStore } from './git-store'
import { useNestedRepositoriesStore } from './nested-repositories'
import { refreshGitState } from './read-branch'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('branches that are being read while a commit ends are read once more', async () => {
  const answers: (() => void)[] = []
  vi.stubGlobal('fetch', async (input: string) => {
    const { pathname } = new URL(input, 'http://server.test')
    if (pathname.endsWith('/commit')) return Response.json({ branch: 'main', commit: 'new' })
    // Whatever else the commit sets off stays pending, so only the requests for branches can move
    // this test on.
    if (!pathname.endsWith('/branches')) return new Promise(() => {})
    await new Promise<void>((resolve) => answers.push(resolve))
    return Response.json({ all: ['main'], current: 'main', branches: {}, defaultBranches: {} })
  })
  const reading = fetchBranches('/project')
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  await createGitCommit('/project', { message: 'New', files: [], stage: false })
  // The commit has ended while the first request was still open. Its run has to finish before the
  // queued one may start, so the second request appears only after this answer.
  answers[0]!()
  await reading
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!()
  await vi.waitFor(() => expect(useGitStore.getState().directories.get('/project')?.branches?.all).toEqual(['main']))
})

test.each([
  ['another window has changed the folder on screen', 'other', '/shown', true],
  ['another window has changed a folder in it', 'other', '/shown/library', true],
  ['another window has changed another project', 'other', '/hidden', false],
  ['this window, which reads it anyway, has changed it', changingWindow, '/shown', false],
])('whether git is asked when %s', async (_name, by, directory, isAsked) => {
  vi.useFakeTimers()
  // Never answers: only whether it was called counts.
  const ask = vi.fn(() => new Promise(() => {}))
  vi.stubGlobal('fetch', ask)
  // Both folders are known as repositories, so a row that expects no request for the hidden one
  // passes because nobody watches it, not because the store lacks it.
  for (const known of ['/shown', '/hidden']) useGitStore.getState().changeDirectory(known, { isGitRepo: true })
  // Watching reads nothing by itself, so any call that is counted below comes from the event.
  const forget = watchStatus('/shown', { showsLines: false })
  dispatchAppEvent({ type: 'morvalen:repository-changed', properties: { directory, by } })
  // Time has to pass in the rows that expect no request too, or one that is merely delayed would
  // go unnoticed.
  await vi.advanceTimersByTimeAsync(1_000)
  expect(ask.mock.calls.length > 0).toBe(isAsked)
  // A watcher left behind would be read again in the outage test, which goes through all watched
  // folders.
  forget()
})

test('after an outage of which nobody has told anything, git is asked about the folder on screen', async () => {
  const ask = vi.fn(() => new Promise(() => {}))
  vi.stubGlobal('fetch', ask)
  const forget = watchStatus('/left-alone', { showsLines: false })
  // Without eventsMissed a new connection makes git-state read nothing.
  tellStreamFollowers({ type: 'connected', runtimeKey: 'local', eventsMissed: true })
  await vi.waitFor(() => expect(ask).toHaveBeenCalled())
  forget()
})

test('of an isolated space that was deleted no changes are left to commit', async () => {
  const status = { current: 'main', commit: 'one', tracking: null, ahead: 0, behind: 0, isClean: true, files: [] }
  useGitStore.getState().changeDirectory('/spaces/s-1', { isGitRepo: true })
  vi.stubGlobal('fetch', async () => Response.json(status))
  await fetchStatus('/spaces/s-1')
  // Makes sure that there was a status, so that its absence below is a removal.
  expect(useGitStore.getState().directories.get('/spaces/s-1')?.status).toMatchObject(status)
  // This code takes the status away. After a failure with an unknown code the last status would
  // stay and only statusError would be added.
  vi.stubGlobal('fetch', async () => Response.json({ error: 'Gone', code: 'space_not_found' }, { status: 404 }))
  await fetchStatus('/spaces/s-1')
  expect(useGitStore.getState().directories.get('/spaces/s-1')).toMatchObject({ status: undefined, statusError: expect.any(String) })
})

test('whoever looks at a bare repository once more finds the worktree that was made in its folder meanwhile', async () => {
  const repositories: { path: string }[] = []
  useGitStore.getState().changeDirectory('/harbour', { isGitRepo: true })
  vi.stubGlobal('fetch', async (input: string) =>
    input.includes('git-dirs')
      ? Response.json({ repositories })
      : Response.json({ error: 'It has no files.', code: 'bare-repository' }, { status: 409 }),
  )
  await fetchStatus('/harbour')
  // The stub answers with this same array, so the second look finds one path where the first found
  // none. fetchStatus waits for that search, which is why the store can be checked right after it.
  repositories.push({ path: '/harbour/dock' })
  await fetchStatus('/harbour')
  expect(useNestedRepositoriesStore.getState().found.get('/harbour')).toEqual(['/harbour/dock'])
})

test('why the changes of a repository cannot be read is still known when its branch is read again', async () => {
  const repository = { branch: 'main', projectDirectory: '/broken', worktreeRoot: '/broken', worktrees: [] }
  vi.stubGlobal('fetch', async (input: string) =>
    input.includes('project-repositories')
      ? Response.json({ projects: [{ directory: '/broken', repository }] })
      : Response.json({ error: 'The index is damaged.' }, { status: 409 }),
  )
  // The folder is still unknown, so this first looks up its repository and asks for the status
  // only once it counts as one. The next call then reads the branch a second time, over the stored
  // error.
  await fetchStatus('/broken')
  await refreshGitState('/broken')
  expect(useGitStore.getState().directories.get('/broken')).toMatchObject({ branch: 'main', statusError: 'The index is damaged.' })
})

test('another branch is known to all projects in its checkout', async () => {
  const projects = ['/fleet/apps/web', '/fleet/apps/api']
  const repository = { branch: 'idea', projectDirectory: '/fleet', worktreeRoot: '/fleet', worktrees: [] }
  vi.stubGlobal('fetch', async () => Response.json({ projects: projects.map((directory) => ({ directory, repository })) }))
  for (const project of projects) useGitStore.getState().changeDirectory(project, { isGitRepo: true, branch: 'main' })
  // The event names only the root of the checkout, not the two projects inside it, and both must
  // still leave "main".
  dispatchAppEvent({ type: 'morvalen:worktree-changed', properties: { directories: ['/fleet'], at: Date.now() } })
  await vi.waitFor(() =>
    expect(projects.map((project) => useGitStore.getState().directories.get(project)?.branch)).toEqual(['idea', 'idea']),
  )
})

test('files that have not changed stay the same objects, whatever comes and goes around them', async () => {
  const shown = () => useGitStore.getState().directories.get('/files')!.status!.files
  const read = async (changes: Record<string, string>) => {
    const files = Object.entries(changes).map(([path, working_dir]) => ({ path, index: ' ', working_dir }))
    const status = { current: 'main', commit: 'one', tracking: null, ahead: 0, behind: 0, isClean: false, files }
    vi.stubGlobal('fetch', async () => Response.json(status))
    await fetchStatus('/files')
    // Compares by content, whereas the last line of the test compares by identity.
    expect(shown()).toEqual(files)
    return new Map(shown().map((file) => [file.path, file]))
  }
  useGitStore.getState().changeDirectory('/files', { isGitRepo: true })
  const before = await read({ gone: 'M', 'part-2': 'M', 'part-3': 'M', 'part-10': 'M', 'part-11': 'M' })
  // Walking both lists side by side, "gone" is passed over for part-1, part-2 is kept, part-3 is
  // new because M became D, and part-4 must stop at part-10 without passing it. Compared as plain
  // text, part-10 would come before part-4, be skipped and lose its identity.
  const after = await read({ 'part-1': 'M', 'part-2': 'M', 'part-3': 'D', 'part-4': 'M', 'part-10': 'M', 'part-11': 'M' })
  expect([...after.keys()].filter((path) => after.get(path) === before.get(path))).toEqual(['part-2', 'part-10', 'part-11'])
})
