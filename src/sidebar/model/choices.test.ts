/*
 * Checks decisions of the sidebar by calling its functions with plain values, without drawing
 * anything: the order of projects, what a switch of project opens, the state of a folder, the
 * merging of session records and the places a session can move to. Tables of cases vary a few
 * inputs around a fixed set. Lists are compared in sequence, so a changed order fails as well as a
 * changed entry. The tests build their own data and share no state.
 */
import { expect, test } from 'vitest'
import { resolveGroupStatus, type StatusSources } from './group-status'
import { sortProjectsForSidebar, type ProjectSortOrder } from './project-order'
import { chooseProjectSwitchSelection } from './project-switch'
import { mergeLiveSessions } from './sidebar-structure'
import { session, worktree } from './test-sidebar'
import { folderInWorktree } from '../../sessions/worktrees/worktree-records'
import { buildWorktreeTargets } from './worktree-targets'

test.each<[ProjectSortOrder, string]>([
  ['manual', 'cab'],
  ['a-z', 'bca'],
  ['z-a', 'acb'],
  ['date-added', 'cba'],
  ['recent', 'bac'],
])('projects in the order %s', (order, ids) => {
  // Names compare without regard to case and by number: "app 2" comes before "App 10", then "Zoo".
  // A label wins over the folder name. Missing dates go last, and under "recent" a and c, both
  // never opened, keep their given order although c has an `addedAt`.
  const projects = [
    { id: 'a', path: '/Zoo' },
    { id: 'b', path: '/x', label: 'app 2', addedAt: 1, lastOpenedAt: 1 },
    { id: 'c', path: '/App 10', addedAt: 2 },
  ]
  // The manual order names only c; a and b follow as they were given.
  expect(
    sortProjectsForSidebar(projects, order, ['c'])
      .map(({ id }) => id)
      .join(''),
  ).toBe(ids)
})

test.each([
  ['the session that was last open there', {}, { kind: 'select-session', sessionId: 'second' }],
  ['the first one when that is gone', { rememberedSessionId: 'gone' }, { kind: 'select-session', sessionId: 'first' }],
  ['a draft when it has none', { projectSessionIds: [] }, { kind: 'open-draft' }],
  ['its own session that is on screen', { currentSessionOwnerProjectId: 'a' }, { kind: 'preserve-current' }],
  ['a session whose project is not known yet', { currentSessionOwnerProjectId: null }, { kind: 'preserve-current' }],
])('another project shows %s', (_name, facts, choice) => {
  const usual = { activeProjectId: 'a', currentSessionId: 'x', currentSessionOwnerProjectId: 'b', projectSessionIds: ['first', 'second'] }
  // `facts` is spread last, so that a case can replace the remembered session too.
  expect(chooseProjectSwitchSelection({ ...usual, rememberedSessionId: 'second', ...facts })).toEqual(choice)
})

test.each([
  ['complete', undefined, 'loading', 'ready'],
  ['running', undefined, 'loading', 'loading'],
  ['running', undefined, 'error', 'load-failed'],
  ['failed', undefined, 'ready', 'permission-denied'],
  ['complete', 'failed', 'ready', 'initialization-failed'],
] as const)('a folder that is %s (environment %s, list %s) is %s', (bootstrap, initialization, status, state) => {
  // Both failure reasons are present in every case, so a reason alone must not turn a folder into
  // a failed one.
  const childStores: StatusSources['childStores'] = {
    getBootstrapState: () => bootstrap,
    getBootstrapFailure: () => 'os-permission',
    getInitializationState: () => initialization,
    getInitializationFailure: () => 'generic',
  }
  const found = resolveGroupStatus('/a', { childStores, status, hasLoaded: status === 'ready', canGrantAccess: true })
  // `canGrantAccess` goes in as true every time, but may come out true only for a denied
  // permission.
  expect(found).toMatchObject({ state, canGrantAccess: state === 'permission-denied' })
})

test("a folder's record counts when it is newer or the only one, and brings no archived session back", () => {
  const [kept, renewed, archived] = [session('kept'), session('renewed'), session('archived')]
  const later = (id: string) => session(id, { title: 'live', time: { created: 0, updated: 2e6 } })
  const known = new Map([kept, renewed, archived].map((one) => [one.id, one]))
  // The live copy of "kept" has the same time, so the known record stays. "archived" is newer, but
  // is known and absent from the list, so it stays out.
  const merged = mergeLiveSessions([kept, renewed], known, [{ ...kept, title: 'live' }, later('renewed'), later('archived'), later('new')])
  expect(merged.map(({ id, title }) => `${id} ${title}`)).toEqual(['new live', 'kept kept', 'renewed live'])
})

test.each([
  ['git', { path: '/trees/lost', branch: 'lost' }],
  ['everybody', null],
])('a session can move to the main folder and to worktrees outside of it; its own folder is listed even when %s forgot it', (_, known) => {
  // "/a/nested" lies inside the project and is dropped; "/trees/z/" is the same folder as
  // "/trees/z", and the first label holds.
  const targets = buildWorktreeTargets({
    projectPath: '/a',
    discoveredWorktrees: [worktree('/trees/z', 'z'), worktree('/a/nested', 'nested'), worktree('/trees/z/', 'again')],
    sourceDirectory: '/trees/lost',
    currentWorktree: known,
    projectRootBranch: 'main',
  })
  expect(targets.map(({ metadata, isPrimary, isCurrent }) => [metadata.label, isPrimary, isCurrent])).toEqual([
    ['main', true, false],
    ['lost', false, true],
    ['z', false, false],
  ])
})

test('in a project that is a folder of its repository, sessions move between its own places', () => {
  const targets = buildWorktreeTargets({
    projectPath: '/mono/web',
    discoveredWorktrees: [{ ...worktree('/trees/z', 'z', '/mono'), folder: '/trees/z/web' }],
    sourceDirectory: '/trees/z/web/src',
    currentWorktree: null,
    projectRootBranch: 'main',
  })
  // The source lies deeper than the worktree's project folder, so it becomes an entry of its own
  // with the label "z", and only that one is current.
  expect(targets.map(({ metadata, ...state }) => [folderInWorktree(metadata), metadata.label, state.isPrimary, state.isCurrent])).toEqual([
    ['/mono/web', 'main', true, false],
    ['/trees/z/web', 'z', false, false],
    ['/trees/z/web/src', 'z', false, true],
  ])
})
