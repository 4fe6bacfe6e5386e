/*
 * Checks how listings of worktrees reach the session store, and what depends on them: drafts in a
 * removed worktree, the projects that a change concerns and the targets a session can move to. The
 * listing and the directory check are mocked; the stores are real and shared, so the tests set the
 * projects and worktrees they rely on. Importing `follow-removed-worktrees` is enough to make
 * drafts follow a removal.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { changeComposerText, getComposerText } from '../chat/composer/content/composer-texts'
import { readLeftPlace } from '../git/worktrees/left-places'
import { pause } from '../lib/pause'
import { getRuntimeKey, setRuntimeEndpoint } from '../runtime/endpoint'
import { getDirectoryAvailability } from '../runtime/opencode/directory-availability'
import { writeDraft } from '../sessions/drafts/composer-drafts'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { recordWorktreeBootstrapStatus } from '../sessions/worktrees/worktree-bootstrap'
import { discoverProjectCheckouts } from '../sessions/worktrees/worktree-discovery'
import { folderInWorktree, type ProjectCheckouts } from '../sessions/worktrees/worktree-records'
import { createTestBrowser } from '../shell/test-browser'
import './follow-removed-worktrees'
import { worktree } from './model/test-sidebar'
import { loadSessionWorktreeTargets } from './move-targets'
import { discoverAllWorktrees, listConcernedProjects, refreshWorktrees } from './worktree-topology'

vi.mock('../sessions/worktrees/worktree-discovery')
vi.mock('../runtime/opencode/directory-availability')

/**
 * The main checkout of the repository in most tests; `withWorktrees` answers for exactly this
 * folder.
 */
const project = { id: 'a', path: '/a' }
/**
 * "old" is what the store knows at the start and "fresh" is what a listing finds, so the published
 * name tells which of the two won.
 */
const [old, fresh] = [worktree('/trees/old', 'old'), worktree('/trees/fresh', 'fresh')]
const list = vi.mocked(discoverProjectCheckouts)
const withWorktrees = (...worktrees: ProjectCheckouts['worktrees'][number][]): ProjectCheckouts => ({
  repository: '/a',
  root: '/a',
  folder: '/a',
  folderInMain: '/a',
  worktrees,
})
/**
 * Name and status in one string, such as "old ready".
 */
const published = () => useSessionUiStore.getState().availableWorktrees.map(({ name, worktreeStatus }) => `${name} ${worktreeStatus}`)

/** The next listing waits until the test answers it. */
function holdListing(): (checkouts: ProjectCheckouts) => void {
  // A promise runs its executor at once, so `answer` is assigned before the function returns it.
  let answer: (checkouts: ProjectCheckouts) => void
  const listing = new Promise<ProjectCheckouts>((resolve) => (answer = resolve))
  // This covers one call only. Later calls get the default answer again, which lets a second
  // listing overtake the held one.
  list.mockReturnValueOnce(listing)
  return answer!
}

// `mockReset` also drops answers that an earlier test queued but never used.
beforeEach(() => {
  list.mockReset().mockResolvedValue(withWorktrees(fresh))
  useProjectsStore.setState({ projects: [project, { id: 'plain', path: '/plain' }] })
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/a', [old]]]))
})

// A thrown error and a null are different answers: the error keeps "old" and marks the project
// "error", while null means no repository and counts as "ready".
test('a project that cannot be read keeps its worktrees, and a plain folder is ready without any', async () => {
  list.mockImplementation(async ({ path }) => {
    if (path === '/a') throw new Error('offline')
    return null
  })
  await discoverAllWorktrees(() => true)
  expect(published()).toEqual(['old ready'])
  expect([...useSessionUiStore.getState().worktreeDiscoveryByProject]).toEqual([
    ['/a', 'error'],
    ['/plain', 'ready'],
  ])
})

// The slow run asks first and is answered last. Its "old" arrives after the refresh has published
// "fresh" and must be dropped.
test.each([
  ['discovery', () => discoverAllWorktrees(() => true)],
  ['refresh', () => refreshWorktrees([project])],
])('a slow %s does not take back what a later refresh found', async (_name, begin) => {
  const answer = holdListing()
  const slow = begin()
  // The slow run has to take the held listing first. Otherwise the refresh could take it and wait
  // forever.
  await vi.waitFor(() => expect(list).toHaveBeenCalled())
  await refreshWorktrees([project])
  answer(withWorktrees(old))
  await slow
  expect(published()).toEqual(['fresh ready'])
})

// The same listing is published as "fresh ready" in the test above. Here the recorded setup has to
// outweigh it.
test('a worktree that this window is setting up stays so through a refresh', async () => {
  recordWorktreeBootstrapStatus(fresh.path, { status: 'pending', setup: 'none', lifecycleVersion: 1 })
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/a', [{ ...fresh, worktreeStatus: 'pending' }]]]))
  await refreshWorktrees([project])
  expect(published()).toEqual(['fresh pending'])
})

// `texts` holds the text in the worktree first and the one in the project second. `mark` is what
// is noted for the project about the worktree that was lost.
test.each([
  ['removed in a terminal goes on in the project, once the user agrees', 'missing', ['', 'Half a task'], { hasLostWorktree: true }],
  ['only left out of the list stays there', 'available', ['Half a task', ''], undefined],
] as const)('what is half written for a worktree that was %s', async (_rule, availability, texts, mark) => {
  createTestBrowser().openWindow()
  // The runtime key differs in each case, so the drafts of one case are not found in the other.
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: availability })
  // The listing lacks "old" in both cases. Only this answer tells a removed folder from one that
  // was merely left out.
  vi.mocked(getDirectoryAvailability).mockResolvedValue(availability)
  const wordsIn = (directory: string) => ({ runtimeKey: getRuntimeKey(), directory, sessionId: null })
  useProjectsStore.setState({ projects: [project] })
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/a', [old]]]))
  changeComposerText(wordsIn(old.path), { text: 'Half a task' })
  await refreshWorktrees([project])
  await vi.waitFor(() => expect(getDirectoryAvailability).toHaveBeenCalled())
  // In the "available" case the expected state is already there from the start, so without the
  // pause the check would pass before a wrong move could happen.
  await pause(5)
  // Reads the text in the worktree, the text in the project and the project's mark together, so
  // that they are compared at the same moment.
  const told = () => [[old.path, '/a'].map((folder) => getComposerText(wordsIn(folder)).text), readLeftPlace('/a')]
  await vi.waitFor(() => expect(told()).toEqual([texts, mark]))
  vi.unstubAllGlobals()
})

// The worktree is gone, as in the case above, but this window has written nothing in it. The draft
// for the project comes from elsewhere and must not turn up here.
test('the removal of a worktree brings nothing here that another window is writing for the project', async () => {
  createTestBrowser().openWindow()
  setRuntimeEndpoint({ apiBaseUrl: 'http://server.invalid', runtimeKey: 'two windows' })
  // The reset forgets earlier calls, so the wait below can only be met by a check made in this
  // test.
  vi.mocked(getDirectoryAvailability).mockReset().mockResolvedValue('missing')
  useProjectsStore.setState({ projects: [project] })
  useSessionUiStore.getState().setAvailableWorktrees(new Map([['/a', [old]]]))
  const next = { runtimeKey: getRuntimeKey(), directory: '/a', sessionId: null }
  // This window reads the empty text before the draft is written, so anything that shows later was
  // brought in by the removal.
  expect(getComposerText(next).text).toBe('')
  writeDraft(next, 'Of another window', [])
  await refreshWorktrees([project])
  await vi.waitFor(() => expect(getDirectoryAvailability).toHaveBeenCalledWith(old.path))
  await pause(5)
  expect(getComposerText(next).text).toBe('')
  vi.unstubAllGlobals()
})

// The project closes while its listing is under way. Neither the "fresh" that arrives nor the
// "old" from the setup may be published.
test('nothing is published for a project that was closed meanwhile', async () => {
  const refresh = refreshWorktrees([project])
  useProjectsStore.setState({ projects: [] })
  await refresh
  expect(published()).toEqual([])
})

// "/mono" itself is not open as a project, yet both folders inside it belong to the repository.
test('a change concerns all projects of the repository, also when none is its main checkout', async () => {
  const projects = ['/mono/web', '/mono/api', '/plain'].map((path) => ({ id: path, path }))
  useProjectsStore.setState({ projects })
  const found = { repository: '/mono', root: '/mono', worktrees: [fresh] }
  list.mockImplementation(async ({ path }) => (path === '/plain' ? null : { ...found, folder: path, folderInMain: path }))
  // `listConcernedProjects` is given nothing but folders, so the discovery has to find out first
  // which projects share a repository.
  await discoverAllWorktrees(() => true)
  const concerned = (...folders: string[]) => listConcernedProjects(folders).map(({ path }) => path)
  // "/trees/new" is in no listing; "/mono" is what leads to the two projects.
  expect(concerned('/mono', '/trees/new')).toEqual(['/mono/web', '/mono/api'])
  // A folder deep inside one project concerns its sibling as well, through the common repository.
  expect(concerned('/mono/api/src')).toEqual(['/mono/web', '/mono/api'])
  expect(concerned('/plain')).toEqual(['/plain'])
})

// Each direction should offer the checkout that the session is in first, marked as primary, and
// then the other one.
test('between two projects that are checkouts of one repository a session can be moved to and fro', async () => {
  const fix = worktree('/trees/fix', 'fix')
  useProjectsStore.setState({ projects: [project, { id: 'fix', path: fix.path }] })
  // Only the listing for "/a" names the worktree. The one for "fix" has no worktrees, so the way
  // back to "/a" has to come from what it says about the main checkout.
  list.mockImplementation(async ({ path }) => ({ ...withWorktrees(...(path === '/a' ? [fix] : [])), root: path, folder: path }))
  const targetsOf = async (projectId: string, sourceDirectory: string) => {
    const targets = await loadSessionWorktreeTargets({ projectId, sourceDirectory, currentWorktree: null }).refreshTargets
    return targets.map(({ metadata, isPrimary }) => [metadata.path, isPrimary])
  }
  const [there, back] = [await targetsOf('a', '/a'), await targetsOf('fix', fix.path)]
  expect([there, back]).toEqual([
    [
      ['/a', true],
      [fix.path, false],
    ],
    [
      [fix.path, true],
      ['/a', false],
    ],
  ])
})

// The project is the folder "web" inside the checkout "/trees/fix". Its counterpart in the main
// checkout is "/a/web", not the root "/a", although both are open as projects.
test('a project within another checkout has its place in the main one, where it is open, too', async () => {
  useProjectsStore.setState({ projects: ['/a', '/a/web', '/trees/fix/web'].map((path) => ({ id: path, path })) })
  list.mockImplementation(async ({ path }) => {
    // The root depends on the path that is asked for, while `folderInMain` is the same for all
    // three projects.
    return { ...withWorktrees(), root: path.startsWith('/a') ? '/a' : '/trees/fix', folder: path, folderInMain: '/a/web' }
  })
  const request = { projectId: '/trees/fix/web', sourceDirectory: '/trees/fix/web', currentWorktree: null }
  const targets = await loadSessionWorktreeTargets(request).refreshTargets
  expect(targets.map(({ metadata }) => folderInWorktree(metadata))).toEqual(['/trees/fix/web', '/a/web'])
})
