/*
 * Calls the worktree routes on a temporary repository and compares their answers with what git and
 * the disk then hold. Each test begins with a branch `main` that has one empty commit. The helpers
 * `git` and `create` read `room` when they are called, so a test can close the first room and
 * serve another one with services of its own, after which it has to set up the repository again.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CreatedWorktree, GitBranches, ProjectRepository, WorktreeBootstrap } from '../../../src/contract/git'
import type { WorktreeProblem } from '../../../src/contract/git-worktrees'
import type { TestRoom } from '../../files/test-room'
import { requireCheckout } from '../checkout'
import { pause } from '../../../src/lib/pause'
import { serveGitRoom } from '../test-repositories'
import { Worktrees } from './worktrees'

let room: TestRoom

beforeEach(async () => {
  room = await serveGitRoom()
  git('init', '--initial-branch=main')
  git('commit', '--allow-empty', '--message=First')
})
afterEach(() => room.close())

const git = (...args: string[]) => room.git(room.project, ...args).trim()
const create = (request: object) => {
  return room.call<CreatedWorktree>('POST', '/api/git/worktrees', { directory: room.project }, { mode: 'new', ...request })
}

test('a page that asks again for the worktree whose answer it lost gets the same one', async () => {
  const request = { branchName: 'idea', requestId: 'one' }
  // Both requests are under way before either has an answer, so the second can't rely on a
  // finished worktree.
  const [first, second] = await Promise.all([create(request), create(request)])
  expect(second.body).toEqual(first.body)
  expect((await create(request)).body.path).toBe(first.body.path)
  expect((await create({ ...request, requestId: 'two' })).body.branch).toBe('idea-2')
  // One line each for the project, `idea` and `idea-2`: the repeated requests added none.
  expect(git('worktree', 'list').split('\n')).toHaveLength(3)
})

test('after a restart the same request finds its worktree, and one that was cut off is made anew', async () => {
  const request = { mode: 'new' as const, branchName: 'idea', requestId: 'one' }
  const first = (await create(request)).body
  const book = join(room.services.environment.dataDirectory, 'worktrees.json')
  // A second `Worktrees` over the same services knows of the first one's work only by what was
  // stored, as after a restart.
  const createAfterRestart = async () => (await Worktrees.open(room.services)).create(await requireCheckout(room.project), request)
  // This file is no part of the branch. It survives when the folder is reused and vanishes when
  // the folder is made anew.
  writeFileSync(join(first.path, 'started'), '')
  expect((await createAfterRestart()).path).toBe(first.path)
  expect(existsSync(join(first.path, 'started'))).toBe(true)
  // Puts the record into the state that a process leaves when it ends before the worktree is
  // ready.
  writeFileSync(book, readFileSync(book, 'utf8').replace(/"status":\s*"ready"/, '"status": "pending"'))
  expect(await createAfterRestart()).toMatchObject({ path: first.path, branch: 'idea', bootstrapStatus: { status: 'ready' } })
  expect(existsSync(join(first.path, 'started'))).toBe(false)
  // The project and one worktree: the unfinished one was replaced, with no `idea-2` beside it.
  expect(git('worktree', 'list').split('\n')).toHaveLength(2)
})

test('what stands in the way of a worktree is told before it is made', async () => {
  git('branch', 'fix/login')
  // A name with a dash at its end shows that an existing branch is taken by its exact name and not
  // by a tidied one.
  git('branch', 'free-')
  // Branch and folder have different names, so the third request below meets one problem with
  // each.
  await create({ branchName: 'taken', worktreeName: 'folder' })
  const check = async (request: object) => {
    const path = '/api/git/worktrees/validate'
    const { body } = await room.call<{ errors: WorktreeProblem[] }>('POST', path, { directory: room.project }, request)
    return body.errors.map(({ code }) => code).join()
  }
  // `fix` and `fix/login/again` collide with `fix/login` from either side. `main` is in use
  // because the project itself has it checked out. The answers keep the order of these requests,
  // and an empty text stands for no problem.
  const requests = [
    ['new', 'idea', 'idea'],
    ['new', 'a..b'],
    ['new', 'taken', 'folder'],
    ['new', 'fix'],
    ['new', 'fix/login/again'],
    ['existing', 'free-'],
    ['existing', 'taken'],
    ['existing', 'main'],
  ]
  const codes = await Promise.all(requests.map(([mode, branchName, worktreeName]) => check({ mode, branchName, worktreeName })))
  expect(codes).toEqual([
    '',
    'invalid_branch',
    'branch_exists,worktree_exists',
    'branch_exists',
    'branch_exists',
    '',
    'branch_in_use',
    'branch_in_use',
  ])
  expect((await create({ mode: 'existing', existingBranch: 'free-' })).body.branch).toBe('free-')

  // The new branch has no commit yet, so there is nothing that a worktree could start from.
  git('checkout', '--orphan', 'empty')
  expect(await create({ branchName: 'idea' })).toMatchObject({ status: 404, body: { code: 'no-commit' } })
})

// In both cases the call still answers with a path, and the outcome is in `bootstrapStatus`. What
// decides between `ready` and `failed` is whether the files arrived, not whether git reported a
// failure.
test.each([
  [
    'a hook that fails after it leaves all files there',
    () => room.put({ 'project/.git/hooks/post-checkout': '#!/bin/sh\nexit 2\n' }),
    'ready',
    true,
  ],
  ['a file that can’t be written leaves it without', () => git('config', 'filter.store.smudge', 'exit 1'), 'failed', false],
])('of a checkout that fails: %s', async (_rule, spoil, status, hasFiles) => {
  room.put({ 'project/.gitattributes': 'a.txt filter=store\n', 'project/a.txt': 'a' })
  // Without this, git would write the unfiltered content when the filter fails, and the checkout
  // would succeed.
  git('config', 'filter.store.required', 'true')
  git('config', 'filter.store.clean', 'cat')
  git('config', 'filter.store.smudge', 'cat')
  git('add', '.')
  git('commit', '--message=Files')
  // This has to follow the commit, so that the trouble first shows in the checkout of the new
  // worktree.
  spoil()
  // Git passes over a hook that isn't executable. `hasFiles` is true just for the case that has
  // the hook.
  if (hasFiles) chmodSync(join(room.project, '.git/hooks/post-checkout'), 0o755)
  const { path, bootstrapStatus } = (await create({ branchName: 'idea' })).body
  expect([bootstrapStatus.status, existsSync(join(path, 'a.txt'))]).toEqual([status, hasFiles])
})

test('the commits of a worktree are its own until another branch has them', async () => {
  const { path } = (await create({ branchName: 'idea' })).body
  const countOwn = async () => {
    return (await room.call<{ ownCommits: number }>('GET', '/api/git/worktrees/state', { directory: path })).body.ownCommits
  }
  const counts = [await countOwn()]
  room.git(path, 'commit', '--allow-empty', '--message=Try')
  counts.push(await countOwn())
  // On no branch any more, the worktree sees `idea` as another branch that holds `Try`. Only
  // `Further` is its own, so the count stays at 1 and doesn't become 2.
  room.git(path, 'checkout', '--detach')
  room.git(path, 'commit', '--allow-empty', '--message=Further')
  counts.push(await countOwn())
  // `main` has nothing new, so it moves forward to the very commit of the worktree, which leaves
  // 0.
  git('merge', room.git(path, 'rev-parse', 'HEAD').trim())
  expect([...counts, await countOwn()]).toEqual([0, 1, 1, 0])
})

test('commits of which other branches have copies are no longer a worktree’s own, but similar ones and merges are', async () => {
  const { path } = (await create({ branchName: 'idea' })).body
  const commit = (folder: string, name: string, text = name, ...options: string[]) => {
    writeFileSync(join(folder, name), text)
    room.git(folder, 'add', '.')
    room.git(folder, 'commit', `--message=${name}`, ...options)
  }
  const counts: number[] = []
  const count = async () => {
    counts.push((await room.call<{ ownCommits: number }>('GET', '/api/git/worktrees/state', { directory: path })).body.ownCommits)
  }
  commit(path, 'first')
  git('switch', '--create=release')
  // This differs from the worktree's commit by two leading spaces. Git's patch ids ignore
  // whitespace, so a comparison by them alone would take it for a copy. The count has to stay at
  // 1.
  commit(room.project, 'first', '  first', '--date=2001-01-01T00:00')
  await count()
  git('switch', 'main')
  // Gives the picked commit another parent, so it is sure to be a copy with a hash of its own. The
  // count falls to 0 all the same.
  commit(room.project, 'meanwhile')
  git('cherry-pick', 'idea')
  await count()
  // Git knows full seconds.
  await pause(1_000)
  // Now the worktree's version differs from the copy on `main` by the two spaces, and counts as
  // its own again.
  commit(path, 'first', '  first', '--amend')
  await count()
  // Goes back to the commit before the amending, which has its copy on `main`. The 1 that follows
  // comes from `second` alone.
  room.git(path, 'reset', '--hard', 'HEAD@{1}')
  commit(path, 'second')
  await count()
  // The branch that it came from need not be checked out anywhere.
  git('switch', 'release')
  git('cherry-pick', 'idea')
  git('switch', 'main')
  // Names `release` as the branch that `idea` came from. `first` has its copy on `main` and
  // `second` on `release`, so nothing is left to count.
  git('config', 'branch.idea.createdFromBranch', 'release')
  await count()
  expect(counts).toEqual([1, 0, 1, 1, 0])
  // The merge stays open until the helper commits it together with a further file. Such a commit
  // holds content that neither parent has, so it must count. The exact number is left open.
  room.git(path, 'merge', '--no-commit', 'main')
  commit(path, 'by hand')
  await count()
  expect(counts.at(-1)).toBeGreaterThan(0)
})

test('the branch that a worktree was begun from is kept, until another one is chosen', async () => {
  // `release` and `main` point to the same commit, so history can't tell which one a worktree was
  // begun from. The name has to be remembered.
  git('branch', 'release')
  const { path, bootstrapStatus } = (await create({ branchName: 'idea', startRef: 'release' })).body
  const readBases = async () => {
    const {
      body: { createdFromBranch },
    } = await room.call<GitBranches>('GET', '/api/git/branches', { directory: path })
    const {
      body: { base },
    } = await room.call<{ base: string }>('GET', '/api/git/branch-base', { directory: path, branch: 'idea' })
    return [createdFromBranch, base]
  }
  expect(await readBases()).toEqual(['release', 'release'])
  // The choice is made through one call and must show in the answers of both calls that
  // `readBases` makes.
  await room.call('PUT', '/api/git/branch-base', { directory: path }, { branch: 'idea', base: 'main' })
  expect(await readBases()).toEqual(['main', 'main'])
  // A commit alone doesn't tell.
  const { startCommit, createdFrom } = bootstrapStatus
  // The start is a bare hash here, which fits `main` as well. `createdFrom` carries the name
  // `release` over to the twin.
  const { path: twin } = (await create({ branchName: 'twin', startRef: startCommit, createdFrom })).body
  expect((await room.call<GitBranches>('GET', '/api/git/branches', { directory: twin })).body.createdFromBranch).toBe('release')
  // The branch that is checked out is meant where none was chosen.
  const { path: second } = (await create({ branchName: 'second' })).body
  expect((await room.call<GitBranches>('GET', '/api/git/branches', { directory: second })).body.createdFromBranch).toBe('main')
})

test('a project in a folder of its repository has its place in each worktree, and is set up there', async () => {
  room.put({ 'project/apps/web/a.ts': '', 'project/apps/api/b.ts': '' })
  // Branched off before the apps are committed, so neither project has a folder in `empty`.
  git('branch', 'empty')
  git('add', '.')
  git('commit', '--message=Apps')
  const [web, api] = [join(room.project, 'apps/web'), join(room.project, 'apps/api')]
  await room.services.settings.change({ projects: [web, api].map((path) => ({ id: path, path })) })
  const createFor = async (project: string, request: object) => {
    return (await room.call<CreatedWorktree>('POST', '/api/git/worktrees', { directory: project }, { mode: 'new', ...request })).body
  }
  // Where `root.txt` appears tells in which folder the setup ran, and its content tells which
  // project it was given.
  const setupCommands = ['echo "$ROOT_PROJECT_PATH" > root.txt']
  const made = await createFor(web, { branchName: 'idea', setupCommands })
  const folder = join(made.path, 'apps/web')
  expect(made.folder).toBe(folder)
  // The setup may still be running after the answer, so this asks repeatedly. The check for the
  // file keeps an early read from throwing.
  await expect.poll(() => existsSync(join(folder, 'root.txt')) && readFileSync(join(folder, 'root.txt'), 'utf8').trim()).toBe(web)
  // `empty` has neither `apps/api` nor `apps`, so the search for the nearest folder ends at the
  // top of the worktree.
  const without = await createFor(api, { branchName: 'bare', startRef: 'empty' })
  expect(without.folder).toBe(without.path)

  // Also where only the folder of a session is known.
  const { bootstrap } = (await room.call<{ bootstrap: object }>('GET', '/api/git/worktrees/bootstrap', { directory: folder })).body
  expect(bootstrap).toMatchObject({ status: 'ready', ownBranch: 'idea' })

  // One directory lies in the main checkout and the other in the worktree `idea`, so the two
  // answers disagree about which worktree is their own.
  const ask = { directories: [api, folder] }
  const { projects } = (await room.call<{ projects: ProjectRepository[] }>('POST', '/api/git/project-repositories', {}, ask)).body
  const listed = projects.map(({ repository }) =>
    repository!.worktrees.map(({ path, isMain, isOwn, isForFolder, folder: place }) => {
      // The folder is cut down to its part below the worktree: `/apps/api` for a place within, and
      // an empty text for the top.
      return [path, place?.slice(path.length), isMain, isOwn, isForFolder]
    }),
  )
  // `isOwn` follows the directory that asked: the main checkout in the first list, `idea` in the
  // second. `isForFolder` marks the worktree on `empty` only in the list for `apps/api`, the
  // project that it was made for.
  expect(listed).toEqual([
    [
      [room.project, '/apps/api', true, true, undefined],
      [without.path, '', undefined, undefined, true],
      [made.path, '/apps/api', undefined, undefined, undefined],
    ],
    [
      [room.project, '/apps/web', true, undefined, undefined],
      [without.path, '', undefined, undefined, undefined],
      [made.path, '/apps/web', undefined, true, undefined],
    ],
  ])
})

test('a project that was never committed has a folder of its own in a new worktree, not that of its neighbours', async () => {
  room.put({ 'project/apps/web/a.ts': '' })
  git('add', '.')
  git('commit', '--message=Apps')
  room.put({ 'project/apps/new/b.ts': '', 'project/first/c.ts': '' })
  // `apps/new` has the committed folder `apps` above it, which must not be taken in its place.
  // `first` has nothing committed above it. Each gets an empty folder at its own path.
  for (const place of ['apps/new', 'first']) {
    const directory = join(room.project, place)
    const request = { mode: 'new', branchName: `idea-${place}` }
    const made = (await room.call<CreatedWorktree>('POST', '/api/git/worktrees', { directory }, request)).body
    const ask = { directories: [directory] }
    const { projects } = (await room.call<{ projects: ProjectRepository[] }>('POST', '/api/git/project-repositories', {}, ask)).body
    const listed = projects[0]!.repository!.worktrees.find(({ path }) => path === made.path)
    expect([made.folder, listed?.folder, existsSync(made.folder!)]).toEqual([join(made.path, place), join(made.path, place), true])
  }

  // A branch may have something else in that place.
  git('checkout', '--quiet', '-b', 'strange')
  rmSync(join(room.project, 'first'), { recursive: true })
  // In the branch `strange` the project's place is a link to the root of the disk. A folder made
  // or looked up through it would lie outside the worktree.
  symlinkSync('/', join(room.project, 'first'))
  git('add', 'first')
  git('commit', '--message=Link')
  git('checkout', '--quiet', 'main')
  // Going back to `main` took the link away, so the project needs its folder again. It is still
  // not committed there.
  room.put({ 'project/first/c.ts': '' })
  const request = { mode: 'new', branchName: 'on-strange', startRef: 'strange' }
  const directory = join(room.project, 'first')
  const { path, folder } = (await room.call<CreatedWorktree>('POST', '/api/git/worktrees', { directory }, request)).body
  const ask = { directories: [directory] }
  const { projects } = (await room.call<{ projects: ProjectRepository[] }>('POST', '/api/git/project-repositories', {}, ask)).body
  const listed = projects[0]!.repository!.worktrees.find((worktree) => worktree.path === path)
  // The link occupies the place, so both the creation and the later listing fall back to the top
  // of the worktree.
  expect([folder, listed?.folder]).toEqual([path, path])
})

test('a worktree whose files somebody has deleted still tells which of several projects worked where in it', async () => {
  room.put({ 'project/apps/web/a.ts': '', 'project/apps/api/b.ts': '' })
  git('add', '.')
  git('commit', '--message=Apps')
  const worktree = join(room.disk, 'idea')
  // Made by git directly and then deleted from the disk, so git still lists the worktree but there
  // are no folders in it to look at.
  git('worktree', 'add', worktree)
  rmSync(worktree, { recursive: true })
  const ask = { directories: ['apps/web', 'apps/api'].map((place) => join(room.project, place)) }
  const { projects } = (await room.call<{ projects: ProjectRepository[] }>('POST', '/api/git/project-repositories', {}, ask)).body
  const folders = projects.map(({ repository }) => repository!.worktrees.find(({ path }) => path === worktree)?.folder)
  expect(folders).toEqual([join(worktree, 'apps/web'), join(worktree, 'apps/api')])
})

test('a worktree that goes unasked stays while a session works in it', async () => {
  // Reports session `one` as active and as working below the new worktree. `made` gets its value
  // only further down, so a request for the session itself must not come before that.
  const openCode = {
    request: async (path: string) => {
      asked.push(path)
      return Response.json({
        data: path.endsWith('/active') ? { one: {} } : { id: 'one', location: { directory: join(made.path, 'src') } },
      })
    },
  } as never
  const asked: string[] = []
  await room.close()
  room = await serveGitRoom({ openCode })
  git('init', '--initial-branch=main')
  git('commit', '--allow-empty', '--message=First')
  const made = (await create({ branchName: 'idea' })).body
  const remove = async (request: object) => {
    const body = { directory: made.path, deleteLocalBranch: true, ...request }
    return (await room.call('DELETE', '/api/git/worktrees', { directory: room.project }, body)).status
  }
  // With `onlyIfIdle` the active session leads to a refusal and is not interrupted. Without it the
  // session is interrupted once and the worktree goes.
  expect([await remove({ onlyIfIdle: true }), asked.filter((path) => path.endsWith('/interrupt'))]).toEqual([409, []])
  expect([await remove({}), asked.filter((path) => path.endsWith('/interrupt')).length]).toEqual([200, 1])
})

test('whoever waits for the setup of a worktree that is removed hears that it is gone, and of no failure', async () => {
  const { path } = (await create({ branchName: 'idea', setupCommands: ['sleep 60'] })).body
  // Not awaited yet, so that the questions below overlap with the removal. The long sleep keeps
  // the setup running until then.
  const removal = room.call('DELETE', '/api/git/worktrees', { directory: room.project }, { directory: path, deleteLocalBranch: true })
  const told: unknown[] = []
  do {
    const { body } = await room.call<{ bootstrap: WorktreeBootstrap | null }>('GET', '/api/git/worktrees/bootstrap', { directory: path })
    told.push(body.bootstrap && `${body.bootstrap.status}, ${body.bootstrap.setup}`)
  } while (told.at(-1) !== null)
  // How often the loop asks depends on timing, so repeats are dropped. A `failed` in between would
  // show as a third entry.
  expect(new Set(told)).toEqual(new Set(['ready, running', null]))
  expect((await removal).status).toBe(200)
})

test('with a worktree go the sessions that the user was told of, unless they work elsewhere by now', async () => {
  const records: Record<string, object> = {}
  // The last part of the path is taken as the id of a session, and an unknown one gets an empty
  // record.
  const request = async (path: string) => Response.json({ data: records[path.split('/').at(-1)!] ?? {} })
  const archive = vi.fn(async () => [])
  await room.close()
  room = await serveGitRoom({
    openCode: { request } as never,
    sessions: { knownDirectories: () => [], metadata: () => ({}), archive } as never,
  })
  git('init', '--initial-branch=main')
  git('commit', '--allow-empty', '--message=First')
  const { path } = (await create({ branchName: 'idea' })).body
  const enter = (id: string, directory: string, parentID?: string) => (records[id] = { id, parentID, location: { directory } })
  enter('here', join(path, 'src'))
  // Works in the project itself, but belongs to `here` and so goes with it. `left` is in the same
  // folder without a parent, and stays.
  enter('helper', room.project, 'here')
  enter('left', room.project)
  const body = { directory: path, deleteLocalBranch: true, sessions: ['helper', 'here', 'left'] }
  expect((await room.call('DELETE', '/api/git/worktrees', { directory: room.project }, body)).status).toBe(200)
  // One call archives both, in the order of the request and not in that of the records.
  expect(archive.mock.calls).toEqual([[['helper', 'here'], expect.any(Number), undefined]])
})

test('only a worktree that is no longer whole counts as removed by somebody else', async () => {
  const { path } = (await create({ branchName: 'idea' })).body
  const remove = async () => {
    const body = { directory: path, deleteLocalBranch: false }
    return (await room.call<{ code?: string }>('DELETE', '/api/git/worktrees', { directory: room.project }, body)).body.code
  }
  git('worktree', 'remove', path)
  const removed = await remove()
  mkdirSync(path)
  // Something stands in that place again, though its `.git` leads elsewhere, so the answer must
  // not be `gone` this time.
  writeFileSync(join(path, '.git'), 'gitdir: /elsewhere')
  expect([removed, await remove()]).toEqual(['gone', undefined])
})
