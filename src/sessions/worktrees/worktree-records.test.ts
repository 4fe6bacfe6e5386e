/*
 * Checks the rules for grouping, merging and offering worktrees on plain records, without a server
 * or a store. Most cases start from `found`, one repository seen from six project paths, and pick
 * the projects that are open. The tests share it, so a case that needs other data copies it first.
 */
import { expect, test } from 'vitest'
import {
  buildWorktreeOptions,
  folderInWorktree,
  groupWorktreesByProject,
  listWorktreesOf,
  mergeWorktreeStatuses,
  type ProjectCheckouts,
  sameWorktreeLists,
  type WorktreeRecord,
} from './worktree-records'

/**
 * Path, name, branch and label are all the same unless `fields` says otherwise, so a result can be
 * read by its paths.
 */
const worktree = (path: string, projectDirectory = '/main', fields: Partial<WorktreeRecord> = {}): WorktreeRecord => ({
  source: 'sdk',
  name: path,
  path,
  projectDirectory,
  branch: path,
  label: path,
  worktreeRoot: path,
  worktreeStatus: 'ready',
  headState: 'branch',
  worktreeSource: 'existing',
  ...fields,
})
const projects = (...paths: string[]) => paths.map((path) => ({ path }))

/** Of a repository /main with the worktrees /w1 and /w2. `place`: of the project in its checkout. */
const checkoutsOf = (root: string, place = ''): ProjectCheckouts => ({
  repository: '/main',
  root,
  folder: root + place,
  folderInMain: `/main${place}`,
  worktrees: ['/w1', '/w2', '/main/inner'].filter((path) => path !== root).map((path) => worktree(path, '/main', { folder: path + place })),
})
/**
 * The key is the path as the project was opened, the root is where it really lies: `/link` leads
 * to `/w1`, `/linked-main` to `/main`. Each lists the worktrees other than its own root.
 */
const found = new Map([
  ['/main', checkoutsOf('/main')],
  ['/w1', checkoutsOf('/w1')],
  ['/link', checkoutsOf('/w1')],
  ['/linked-main', checkoutsOf('/main')],
  ['/main/web', checkoutsOf('/main', '/web')],
  ['/main/api', checkoutsOf('/main', '/api')],
])

// `/main/inner` is missing under `/main` because it lies inside an open project, but shows under
// `/linked-main`, whose path doesn't contain it. `/link` takes `/w1` off the list by its root, not
// by its path. `/main` owns the list even as the second project, since the repository lies in its
// folder.
test.each([
  ['the main checkout', ['/main/web', '/main'], { '/main': '/w1 /w2' }],
  ['the main checkout behind a link', ['/main/web', '/linked-main'], { '/linked-main': '/w1 /w2 /main/inner' }],
  ['else the first project', ['/main/web', '/main/api'], { '/main/web': '/w1 /w2 /main/inner' }],
  ['none that is a project', ['/main', '/w1'], { '/main': '/w2' }],
  ['none that is a project behind a link', ['/main', '/link'], { '/main': '/w2' }],
  ['nor the main checkout for a project in a worktree', ['/link'], { '/link': '/w2 /main/inner' }],
  ['nobody when the project is closed', ['/other'], {}],
])('worktrees of one repository show once, with %s', (_rule, paths, expected) => {
  const grouped = [...groupWorktreesByProject(projects(...paths), found)]
  expect(Object.fromEntries(grouped.map(([project, list]) => [project, list.map(({ path }) => path).join(' ')]))).toEqual(expected)
})

test('each project has its own place in every worktree, whichever project shows that', () => {
  const grouped = groupWorktreesByProject(projects('/main/web', '/main/api'), found)
  const placesOf = (project: string) => listWorktreesOf(grouped, project).map(folderInWorktree).join(' ')
  // Only `/main/web`, the first project, holds the list. `/main/api` finds its folders through
  // `places`, with or without a trailing slash; `/other` has no place there and gets nothing.
  expect(placesOf('/main/web')).toBe('/w1/web /w2/web /main/inner/web')
  expect(placesOf('/main/api/')).toBe('/w1/api /w2/api /main/inner/api')
  expect(placesOf('/other')).toBe('')
})

test('a worktree is known to be made for one project, also where another one lists it', () => {
  const api = found.get('/main/api')!
  // The mark is only on the list of `/main/api`, in a copy. `/main/web` shows the worktrees and
  // has to pick it up from there.
  const madeHere = api.worktrees.map((each) => (each.path === '/w2' ? { ...each, madeFor: '/main/api' } : each))
  const grouped = groupWorktreesByProject(
    projects('/main/web', '/main/api'),
    new Map([...found, ['/main/api', { ...api, worktrees: madeHere }]]),
  )
  expect(grouped.get('/main/web')?.map(({ path, madeFor }) => [path, madeFor])).toEqual([
    ['/w1', undefined],
    ['/w2', '/main/api'],
    ['/main/inner', undefined],
  ])
})

test('a worktree that this window knows to be unfinished stays so until it is told otherwise', () => {
  const pending = { worktreeStatus: 'pending', worktreeSource: 'created-for-session' } as const
  // The earlier lists have `/w1` pending while the fresh ones call it ready. As long as it is
  // watched, the earlier status and source win.
  const previous = new Map([['/main', [worktree('/w1', '/main', pending), worktree('/w2')]]])
  const fresh = new Map([['/main', [worktree('/w1'), worktree('/w2')]]])
  expect(mergeWorktreeStatuses(fresh, previous, () => true).get('/main')?.[0]).toMatchObject(pending)
  // Nothing here is pending or invalid, so the fresh map itself comes back, not a copy.
  expect(mergeWorktreeStatuses(fresh, fresh, () => true)).toBe(fresh)
  // Another window made it, and nobody would ever tell this one.
  expect(mergeWorktreeStatuses(fresh, previous, () => false)).toBe(fresh)
  // In turn: `/w1` differs in status and source, a new map with the same lists counts as equal,
  // and an empty one differs in size.
  expect([previous, new Map(fresh), new Map()].map((other) => sameWorktreeLists(fresh, other))).toEqual([false, true, false])
})

test('a session can work in the root of a project or in one of its worktrees', () => {
  // `/main/` is the root again and is not offered twice. The blank branch of `/w/a/` gives way to
  // the label `A`, and its value is the project's folder there. `/w/b` is pending although the
  // directory was given with a slash.
  const worktrees = [worktree('/main/'), worktree('/w/a/', '/main', { branch: ' ', label: 'A', folder: '/w/a/web' }), worktree('/w/b')]
  expect(buildWorktreeOptions({ projectRoot: '/main', rootBranch: '', worktrees, pendingBootstrapDirectory: '/w/b/' })).toEqual([
    { value: '/main', label: 'main', kind: 'root' },
    { value: '/w/a/web', label: 'A', kind: 'worktree' },
    { value: '/w/b', label: '/w/b', kind: 'worktree', pending: true },
  ])
})
