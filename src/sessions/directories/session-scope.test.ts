/*
 * Pins down how folders and sessions get their project, from one folder up to whole lists. The
 * first tests ask `findProjectForDirectory`, the next put the same projects and worktrees into a
 * `ScopeQuestion` for `resolveScopeProject`, where chats and the active project also count. The
 * last ones have their own roots, worktrees, OpenCode projects and spaces, which `own` passes to
 * `buildSessionOwnership`. Expected values depend on the order and nesting of these records, so a
 * changed path can affect several rows. The store of real folders is shared state, which one test
 * sets and empties again.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { chatsProjectId } from './chat-directories'
import { findProjectForDirectory } from '../projects/find-project'
import type { ProjectRecord } from '../projects/project-records'
import { useRealFolders } from '../projects/real-folders'
import { buildSessionOwnership, resolveScopeProject, type ScopeQuestion } from './session-scope'
import type { WorktreesByProject } from '../worktrees/worktree-records'

const projects: ProjectRecord[] = [
  { id: 'app', path: '/code/app' },
  { id: 'api', path: '/code/app/api' },
  { id: 'site', path: '/site' },
]
/**
 * Builds one map entry: the folder of a project with its worktrees. They carry just these two
 * fields, hence the casts where the maps are made.
 */
const treesOf = (projectDirectory: string, ...paths: string[]) =>
  [projectDirectory, paths.map((path) => ({ path, projectDirectory }))] as const
/**
 * /code/app/api is listed as a worktree of app and is a project itself; the project wins. /closed
 * is no project here, so its worktree has no owner.
 */
const worktrees = new Map([
  treesOf('/code/app', '/trees/app-fix', '/code/app/api'),
  treesOf('/closed', '/trees/closed'),
]) as unknown as WorktreesByProject

// /code/application begins with the same letters as /code/app but is not inside it: paths are
// compared by whole segments.
test.each([
  ['/code/app', 'app'],
  ['/code/app/src/', 'app'],
  ['/code/application', undefined],
  ['/code/app/api/src', 'api'],
  ['/trees/app-fix/src', 'app'],
  ['/trees/closed', undefined],
  ['', undefined],
  [null, undefined],
])('the folder %s belongs to %s', (directory, projectId) => {
  expect(findProjectForDirectory(projects, worktrees, directory)?.project.id).toBe(projectId)
})

test.each([
  ['its own place in the worktree', '/trees/fix/api/src', 'api'],
  ['its own place in the worktree', '/trees/fix/web', 'web'],
  ['all else, with the project that lists the worktree', '/trees/fix/docs', 'web'],
  ['a place that both have, with the same', '/trees/bare', 'web'],
  ['a place that both have in a worktree that was made for it', '/trees/for-api', 'api'],
  ['the top of a worktree, where that is its place', '/trees/top/docs', 'top'],
  ['its own folder, which another one has as a place', '/trees/fix/api/inner', 'inner'],
  ['its own folder, on Windows however the drive is written', 'c:/code/Site/src', 'windows'],
])('of several projects in one repository each has %s', (_rule, directory, projectId) => {
  const monorepo = [
    { id: 'web', path: '/mono/web' },
    { id: 'api', path: '/mono/api' },
    { id: 'inner', path: '/trees/fix/api/inner' },
    { id: 'top', path: '/mono-by-hand' },
    { id: 'windows', path: 'C:/Code/Site' },
  ]
  // All four worktrees are listed under /mono/web, so web gets what no place claims, such as
  // /trees/fix/docs. /trees/fix/api/src goes to api because its place there contains the folder.
  const fix = { path: '/trees/fix', places: { '/mono/web': '/trees/fix/web', '/mono/api': '/trees/fix/api' } }
  const bare = { path: '/trees/bare', places: { '/mono/web': '/trees/bare', '/mono/api': '/trees/bare' } }
  // Both projects have the same place, as in `bare`, but here `madeFor` settles the tie for api
  // instead of the project that lists the worktree.
  const forApi = { path: '/trees/for-api', places: { '/mono/web': '/trees/for-api', '/mono/api': '/trees/for-api' }, madeFor: '/mono/api' }
  // The place of /mono-by-hand is the whole worktree, so it gets /trees/top/docs before web, which
  // lists the worktree but has only /trees/top/web.
  const top = { path: '/trees/top', places: { '/mono/web': '/trees/top/web', '/mono-by-hand': '/trees/top' } }
  const listed = new Map([['/mono/web', [fix, bare, forApi, top]]]) as unknown as WorktreesByProject
  const place = findProjectForDirectory(monorepo, listed, directory)
  expect(place?.project.id).toBe(projectId)
  // Only worktree matches are compared as text. The Windows row matches a project whose path
  // differs in case, where `startsWith` would fail.
  if (place?.kind === 'worktree') expect(directory.startsWith(place.scopeDirectory)).toBe(true)
})

test('a project behind a link has what works in the folder itself, unless that is a project, too', () => {
  const linked = [
    { id: 'link', path: '/link' },
    { id: 'inner', path: '/real/web' },
    { id: 'again', path: '/other-link' },
  ]
  // /real/web is both the target of /other-link and the path of inner. The project that has the
  // path itself wins over the link, while the rest of /real goes to /link.
  useRealFolders.setState({ folders: { '/link': '/real', '/other-link': '/real/web' } })
  onTestFinished(() => useRealFolders.setState({ folders: {} }))
  const find = (folder: string) => findProjectForDirectory(linked, new Map(), folder)?.project.id
  expect(['/link/src', '/real/src', '/real/web/src', '/realm'].map(find)).toEqual(['link', 'link', 'inner', undefined])
})

/**
 * The chats root lies inside the site project, so the rows show which of the two comes first. Each
 * row replaces only the fields it is about.
 */
const question: ScopeQuestion = {
  projects,
  worktreesByProject: worktrees,
  directory: '/site/docs',
  activeProjectId: 'app',
  chatDraftOpen: false,
  chatDraftTarget: 'project',
  chatsRoot: '/site/chats',
}

// An open draft decides by its target alone: with target "project", even /site/chats belongs to
// site. A chat draft without any chats root falls through to the folder, /site/docs, and so to
// site.
test.each<[string, Partial<ScopeQuestion>, string | undefined]>([
  ['a folder has its project', {}, 'site'],
  ['chats come before the project they lie in', { directory: '/site/chats/today' }, chatsProjectId],
  ['a new chat belongs to the chats wherever the window is', { chatDraftOpen: true, chatDraftTarget: 'chat' }, chatsProjectId],
  ['unless nobody knows where chats live', { chatDraftOpen: true, chatDraftTarget: 'chat', chatsRoot: null }, 'site'],
  ['a new session of a project is no chat', { chatDraftOpen: true, directory: '/site/chats' }, 'site'],
  ['an unknown folder has none', { directory: '/elsewhere' }, undefined],
  ['without a folder the active project counts', { directory: '' }, 'app'],
])('%s', (_rule, changes, projectId) => {
  expect(resolveScopeProject({ ...question, ...changes })?.id).toBe(projectId)
})

// ---- many sessions

const roots = [
  { id: 'b', path: '/b' },
  { id: 'inner', path: '/b/inner' },
  { id: 'twin', path: '/b/inner' },
  { id: 'web', path: '/mono/web' },
  { id: 'library', path: '/outer/library' },
]
/**
 * /trees/x is listed under both /b and /b/inner, and the longer root gets it.
 */
const trees = new Map([
  treesOf('/b', '/trees/x', '/b/inner'),
  treesOf('/b/inner', '/trees/x'),
  treesOf('/unknown', '/u'),
]) as unknown as WorktreesByProject
/**
 * The id "two" points to two different folders and so is located nowhere. The submodule entry lies
 * inside /outer, which keeps library from receiving sessions at the top of /outer.
 */
const openCodeProjects = [
  { id: 'moved', worktree: '/b' },
  { id: 'two', worktree: '/b' },
  { id: 'two', worktree: '/b/inner' },
  { id: 'far', worktree: '/far' },
  { id: 'mono', worktree: '/mono' },
  { id: 'outer', worktree: '/outer' },
  { id: 'submodule', worktree: '/outer/library' },
]
/**
 * The space lies outside /b, so only this record ties its sessions to b.
 */
const spaces = [{ id: 'space1', projectDirectory: '/b', directory: '/spaces/space1' }]

const session = (id: string, directory: string, fields: object = {}) => ({ id, directory, ...fields }) as SessionRecord
const own = (sessions: SessionRecord[], exactOnly = false, archived: SessionRecord[] = []) => {
  return buildSessionOwnership(sessions, roots, trees, exactOnly, archived, openCodeProjects, spaces)
}

// Rows with /gone match no folder and depend on the ids. With `subpath` "inner/src", the
// repository /b gives /b/inner/src, hence inner. /mono is no project, but a session at its very
// top goes to web, the first project below it; /mono/api is not the top and gets none.
test.each<[string, string, object, string | null]>([
  ['the nearest project', '/b/inner/src', {}, 'project inner /b/inner'],
  ['a worktree, for the longer root', '/trees/x/deep', {}, 'worktree inner /trees/x'],
  ['a space', '/spaces/space1', {}, 'space b /spaces/space1'],
  ['a worktree of an unknown project', '/u', {}, null],
  ['the project that OpenCode names', '/gone', { projectID: 'moved' }, 'project b /b'],
  [
    'the project that has its place in the repository',
    '/gone/inner',
    { projectID: 'moved', subpath: 'inner/src' },
    'project inner /b/inner',
  ],
  ['a project of OpenCode in two places', '/gone', { projectID: 'two' }, null],
  ['a project of OpenCode that is none here', '/gone', { projectID: 'far' }, null],
  ['a project that only the session names', '/gone', { project: { id: 'new', worktree: '/b' } }, 'project b /b'],
  ['the first folder that is open of its repository, for its very top', '/mono', { projectID: 'mono' }, 'project web /mono/web'],
  ['no submodule, although that is open', '/outer', { projectID: 'outer' }, null],
  ['no project, elsewhere in such a repository', '/mono/api', { projectID: 'mono' }, null],
  ['no repository', '/gone', { project: { id: 'global', worktree: '/b' } }, null],
])('a session belongs to %s', (_owner, directory, fields, expected) => {
  const owner = own([session('s', directory, fields)]).bySessionId.get('s')
  expect(owner ? `${owner.kind} ${owner.projectId} ${owner.scopeDirectory}` : null).toBe(expected)
})

// Session 4 names no project, so it appears in no group. Session 6 has a parent and is dropped
// before grouping.
test('sessions are grouped by project and scope, each folder is looked at once', () => {
  const sessions = [session('1', '/b/x/y'), session('2', '/b/x/z'), session('3', '/trees/x'), session('4', '/gone')]
  const archived = [session('5', '/b'), session('6', '/b', { parentID: '5' })]
  const ownership = own(sessions, false, archived)
  const ids = (map: ReadonlyMap<string, readonly SessionRecord[]>) => [...map].map(([key, list]) => [key, ...list.map(({ id }) => id)])
  expect(ids(ownership.sessionsByProject)).toEqual([
    ['b', '1', '2'],
    ['inner', '3'],
  ])
  expect(ids(ownership.archivedSessionsByProject)).toEqual([['b', '5']])
  // Session 5 also has the scope /b, but it is archived, and scopes hold only active sessions.
  expect([...ownership.sessionsByScope]).toEqual([
    ['/b', new Set(['1', '2'])],
    ['/trees/x', new Set(['3'])],
  ])
  // The finder's own count: the sessions looked at have five different folders, so this is not one
  // lookup per session.
  expect(ownership.directoryResolutions).toBe(7)
  // With `exactOnly` worktrees are ignored, and only session 5 sits in the very root of a project.
  // Archived sessions count in `bySessionId`, too.
  expect(own(sessions, true, archived).bySessionId.size).toBe(1)
})
