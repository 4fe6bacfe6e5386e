import { expect, test } from 'vitest'
import {
  buildWorktreeOptions,
  groupWorktreesByProject,
  mergeWorktreeStatuses,
  replaceProjectWorktrees,
  sameWorktreeLists,
  type WorktreeRecord,
  type WorktreesByProject,
} from './worktree-records'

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
const lists = (map: WorktreesByProject) => {
  return Object.fromEntries([...map].map(([project, list]) => [project, list.map(({ path }) => path).join()]))
}
const projects = (...paths: string[]) => paths.map((path) => ({ path }))
const found = new Map([
  ['/late/', [worktree('/w1')]],
  ['/early', [worktree('/w1'), worktree('/w2')]],
])
const foundByMain = new Map([...found, ['/main', [worktree('/w3')]]])
const nested = new Map([['/early', [worktree('/w1'), worktree('/w1/x'), worktree('/w2'), worktree('/w2/')]]])

test.each([
  ['the main checkout owns them', projects('/early', '/late', '/main'), foundByMain, { '/main': '/w3' }],
  ['without it the first project does', projects('/early', '/late'), found, { '/early': '/w1,/w2' }],
  ['a project or a folder in one is no worktree', projects('/early', '/w1'), nested, { '/early': '/w2' }],
  ['projects that are closed count for nothing', projects('/other'), found, {}],
])('worktrees of one repository show once: %s', (_rule, known, raw, expected) => {
  expect(lists(groupWorktreesByProject(known, raw))).toEqual(expected)
})

test('a new list counts for every project of the repository', () => {
  const known = new Map([
    ['/one', [worktree('/w1')]],
    ['/two', [worktree('/w1')]],
    ['/other', [worktree('/x', '/other')]],
  ])
  expect(lists(replaceProjectWorktrees(known, '/one/', [worktree('/w2')]))).toEqual({ '/one': '/w2', '/two': '/w2', '/other': '/x' })
  expect(lists(replaceProjectWorktrees(known, '/one', []))).toEqual({ '/other': '/x' })
})

test('a worktree that this window knows to be unfinished stays so until it is told otherwise', () => {
  const pending = { worktreeStatus: 'pending', worktreeSource: 'created-for-session' } as const
  const previous = new Map([['/main', [worktree('/w1', '/main', pending), worktree('/w2')]]])
  const fresh = new Map([['/main', [worktree('/w1'), worktree('/w2')]]])
  expect(mergeWorktreeStatuses(fresh, previous, () => true).get('/main')?.[0]).toMatchObject(pending)
  expect(mergeWorktreeStatuses(fresh, fresh, () => true)).toBe(fresh)
  // Another window made it, and nobody would ever tell this one.
  expect(mergeWorktreeStatuses(fresh, previous, () => false)).toBe(fresh)
  expect([previous, new Map(fresh), new Map()].map((other) => sameWorktreeLists(fresh, other))).toEqual([false, true, false])
})

test('a session can work in the root of a project or in one of its worktrees', () => {
  const worktrees = [worktree('/main/'), worktree('/w/a/', '/main', { branch: ' ', label: 'A' }), worktree('/w/b')]
  expect(buildWorktreeOptions({ projectRoot: '/main', rootBranch: '', worktrees, pendingBootstrapDirectory: '/w/b/' })).toEqual([
    { value: '/main', label: 'main', kind: 'root' },
    { value: '/w/a', label: 'A', kind: 'worktree' },
    { value: '/w/b', label: '/w/b', kind: 'worktree', pending: true },
  ])
})
