/*
 * Runs the server's git calls against real repositories on disk and checks the answers as well as
 * what git and the file system say afterwards. Every test begins in a fresh room whose project has
 * one commit on main. Git run directly brings about the state in question, a call to the server
 * follows, and git or a second call shows the outcome. Making a worktree is answered before its
 * setup has ended, so a test that needs the setup polls for it first. What lies in the outside
 * folder is beyond the workspace until the settings name it as a project.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type {
  ChangedLines,
  CreatedWorktree,
  GitBranches,
  GitStatus,
  ProjectRepository,
  WorktreeBootstrap,
  WorktreeEntry,
  WorktreeState,
} from '../../src/contract/git'
import type { TestRoom } from '../files/test-room'
import { requireCheckout } from './checkout'
import { remember } from './remember'
import { fillOnce, serveGitRoom } from './test-repositories'
import { WorktreeBook } from './worktrees/worktree-book'

let room: TestRoom
/**
 * Takes the place of the server's notices. One mock serves all tests, so its calls are cleared
 * before each of them.
 */
const publish = vi.fn()

beforeEach(async () => {
  publish.mockClear()
  room = await serveGitRoom({ notices: { publish } })
  fill(room)
})
afterEach(() => room.close())

/**
 * Both files are committed, so tests can edit or rename something that git already tracks. The two
 * lines of a.txt are the base for the line counts below.
 */
const fill = fillOnce(() => {
  room.put({ 'project/a.txt': 'one\ntwo\n', 'project/old name.txt': 'the same\n' })
  git('init', '--initial-branch=main')
  git('add', '.')
  git('commit', '--message=First')
})

/**
 * Trimmed, so that a hash or a name can be compared as it is. Other folders are reached with
 * room.git or with -C.
 */
const git = (...args: string[]) => room.git(room.project, ...args).trim()
/**
 * Gives the body alone. A refused call does not throw here: its body holds an error, and a test
 * that cares for the status uses room.call instead.
 */
const read = async <Answer>(path: string, directory = room.project) => {
  return (await room.call<Answer>('GET', `/api/git/${path}`, { directory })).body
}
/**
 * The usual mode stands before the request, so a request can replace it with its own.
 */
const create = (request: object, directory = room.project) => {
  return room.call<CreatedWorktree>('POST', '/api/git/worktrees', { directory }, { mode: 'new', ...request })
}
/**
 * The call is made from the project, and the body names the worktree that is to go.
 */
const remove = (directory: string, deleteLocalBranch = false) => {
  return room.call('DELETE', '/api/git/worktrees', { directory: room.project }, { directory, deleteLocalBranch })
}
const bootstrapOf = async (path: string) => (await read<{ bootstrap: WorktreeBootstrap | null }>('worktrees/bootstrap', path)).bootstrap

/**
 * The remote is a clone with files of its own, so tests can commit in it directly. It knows the
 * commits that exist at the time of the call: whatever is committed in the project later is ahead
 * of it.
 */
function addRemote(): string {
  const remote = join(room.outside, 'remote')
  git('clone', '.', remote)
  git('remote', 'add', 'origin', remote)
  git('fetch', 'origin')
  git('branch', '--set-upstream-to=origin/main')
  return remote
}

test('ignored files are named before ignored folders, which count as one', async () => {
  room.put({ 'project/.gitignore': '.env\nbuild/\ndata/\n', 'project/build/a': '', 'project/data/b': '', 'project/new/.env': '' })
  // Three entries are ignored: one file and two folders. Git ends folders with a slash, which puts
  // them behind the file. Of the three, build/ is a folder that a build makes again, so two are
  // left as unique.
  expect(await read('ignored')).toEqual({ paths: ['new/.env', 'build/', 'data/'], count: 3, uniqueCount: 2 })
})

test('the status names every change from the top of the repository, and runs nothing of it', async () => {
  addRemote()
  // Made after the remote was cloned, which is why the status below is one ahead.
  git('commit', '--allow-empty', '--message=Second')
  git('mv', 'old name.txt', 'new name.txt')
  // The text without a final line break still counts as two lines, while the zero byte makes the
  // image binary and keeps it out of the counts.
  room.put({ 'project/a.txt': 'one\n2\n3\n', 'project/deep/ü.txt': 'x\ny', 'project/deep/image': new Uint8Array([0, 1]) })
  // Git runs the program named here when it looks for changes. If the server let it, a file called
  // "ran" would appear outside, and its absence is checked below.
  git('config', 'core.fsmonitor', `touch ${join(room.outside, 'ran')}`)
  // Asked from a folder further down, yet the paths in the answer begin at the top.
  const status = await read<GitStatus>('status', join(room.project, 'deep'))
  expect(status).toEqual({
    refs: expect.any(String),
    linesVersion: expect.any(String),
    current: 'main',
    commit: git('rev-parse', 'HEAD'),
    tracking: 'origin/main',
    ahead: 1,
    behind: 0,
    pushPlace: { remote: 'origin', branch: 'main', distance: { ahead: 1, behind: 0 } },
    isClean: false,
    files: [
      { path: 'a.txt', index: ' ', working_dir: 'M' },
      { path: 'deep/image', index: '?', working_dir: '?' },
      { path: 'deep/ü.txt', index: '?', working_dir: '?' },
      { path: 'new name.txt', index: 'R', working_dir: ' ', from: 'old name.txt' },
    ],
  })
  // Against the committed "one, two", the text "one, 2, 3" takes away one line and adds two. A
  // mere rename changes no line, but still has its entry.
  expect(await read<ChangedLines>('line-counts')).toEqual({
    staged: { 'new name.txt': { insertions: 0, deletions: 0 } },
    working: { 'a.txt': { insertions: 2, deletions: 1 }, 'deep/ü.txt': { insertions: 2, deletions: 0 } },
  })
  expect(existsSync(join(room.outside, 'ran'))).toBe(false)
  expect(await read<GitBranches>('branches')).toMatchObject({ all: ['main', 'remotes/origin/main'], branches: { main: { ahead: 1 } } })
  expect(await read<GitStatus>('status')).toEqual(status)
  // The new text is as long as the one before, so the size can't give the edit away. The version
  // of the lines must differ all the same, and nothing else in the status may.
  room.put({ 'project/a.txt': 'one\n2\n4\n' })
  const edited = await read<GitStatus>('status')
  expect(edited.linesVersion).not.toBe(status.linesVersion)
  expect({ ...edited, linesVersion: status.linesVersion }).toEqual(status)
  git('branch', 'other')
  expect((await read<GitStatus>('status')).refs).not.toBe(status.refs)
})

// Git can read neither of the two: one is too short to have a header, the other has zeros where
// the signature belongs.
test.each([0, 200])('an index of which a power cut left %i empty bytes is told with the way out', async (size) => {
  writeFileSync(join(room.project, '.git/index'), new Uint8Array(size))
  expect(await read('status')).toMatchObject({ error: expect.stringContaining('run "git reset" in a terminal') })
})

test('where Git LFS is missing, a changed large file says so', async () => {
  // A global configuration within the room, so that the user's own plays no part. Its filter names
  // a program that does not exist, and being required it makes git fail instead of passing the
  // file through unfiltered.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
  onTestFinished(() => void vi.unstubAllEnvs())
  room.put({ 'git.config': '[filter "lfs"]\n  process = gone/git-lfs filter-process\n  required = true\n' })
  // Both the committed and the new text have 8 bytes. With another size git would know of the
  // change at once, and would not need the filter to compare the content.
  room.put({ 'project/.gitattributes': 'a.txt filter=lfs\n', 'project/a.txt': 'one\nten\n' })
  expect(await read('status')).toEqual({ error: expect.stringMatching(/^This repository keeps large files with Git LFS.*PATH\.$/) })
})

test('one folder that fails does not fail the others', async () => {
  room.put({ 'data/chats/note.txt': '' })
  // A repository, a folder without one, and a folder outside the workspace. The slash at the end
  // of the first must come back as it was sent, since callers find their answer by it.
  const directories = [`${room.project}/`, join(room.disk, 'data/chats'), room.outside]
  const { body } = await room.call<{ projects: ProjectRepository[] }>('POST', '/api/git/project-repositories', {}, { directories })
  expect(body.projects).toMatchObject([
    { directory: directories[0], repository: { branch: 'main', worktrees: [{ path: room.project, branch: 'main' }] } },
    { directory: directories[1], realFolder: directories[1] },
    { error: 'This path lies outside the workspace.' },
  ])
})

test('a repository is named by the way that leads to the folder', async () => {
  room.put({ 'project/web/app/a.ts': '' })
  const [link, inner] = [join(room.outside, 'link'), join(room.outside, 'inner')]
  symlinkSync(room.project, link)
  symlinkSync(join(room.project, 'web/app'), inner)
  const directories = [link, join(link, 'web/app'), inner]
  // The links lie outside the workspace, and would be refused if they were not projects
  // themselves.
  await room.services.settings.change({ projects: directories.map((path) => ({ id: path, path })) })
  const { body } = await room.call<{ projects: ProjectRepository[] }>('POST', '/api/git/project-repositories', {}, { directories })
  // Going up from the second folder one passes the link to the root, so the root keeps the link's
  // name. The third link leads straight to a folder further down: nothing on its way stands for
  // the root, and the real path is given.
  expect(body.projects.map(({ repository }) => [repository?.worktreeRoot, repository?.pathInWorktree])).toEqual([
    [link, ''],
    [link, 'web/app'],
    [room.project, 'web/app'],
  ])
  const app = join(room.project, 'web/app')
  expect(body.projects.map(({ realFolder }) => realFolder)).toEqual([room.project, app, app])
})

test('for a caller who may be any page git looks only into the workspace, and a project that was just added belongs to it', async () => {
  room.git(room.outside, 'init')
  const calls = ['git/status', 'git/ignored', 'git/branches', 'git/location', 'git/worktrees', 'vcs', 'vcs/diff']
  const ask = () =>
    Promise.all(
      calls.map(async (call) => {
        return (await room.call('GET', `/api/${call}`, { directory: room.outside })).status
      }),
    )
  expect(await ask()).toEqual(calls.map(() => 403))
  // A browser sets this header by itself and lets no script change it, so it tells the server's
  // own window from a foreign page.
  const window = { headers: { 'sec-fetch-site': 'same-origin' } }
  expect((await room.get('/api/git/status', { directory: room.outside }, window)).status).toBe(200)
  // Not awaited on purpose: the calls are already on their way when the project is added, and must
  // be allowed nevertheless.
  const asked = ask()
  await room.services.settings.change({ projects: [{ path: room.outside }] })
  // Nothing here answers for OpenCode.
  expect(await asked).toEqual([200, 200, 200, 200, 200, 404, 404])
})

test('an answer is remembered until something has changed the repository', async () => {
  const inner = join(room.outside, 'inner')
  // These touch different places in which git keeps its state: single and packed refs, HEAD, the
  // data of a worktree, a worktree's folder and the configuration. The order matters, as later
  // steps need the branch or the worktree of earlier ones.
  const changes = [
    () => git('branch', 'topic/one'),
    () => git('switch', '--create', 'two'),
    () => git('commit', '--allow-empty', '--message=Second'),
    () => git('pack-refs', '--all'),
    () => git('worktree', 'add', inner),
    () => room.git(inner, 'switch', '--create', 'three'),
    () => rmSync(inner, { recursive: true }),
    () => git('config', 'branch.two.merge', 'refs/heads/main'),
  ]
  onTestFinished(() => void vi.restoreAllMocks())
  const checkout = await requireCheckout(room.project)
  let count = 0
  // Gives a new number whenever it really runs, so two equal answers mean that the second was
  // remembered.
  const ask = () => remember(checkout, 'count', async () => (count += 1))
  for (const change of changes) {
    change()
    const later = Date.now() + 10_000
    // The clock stands still for both questions, so time passing between them can't be what makes
    // the answers differ.
    const now = vi.spyOn(Date, 'now').mockReturnValue(later)
    const answer = await ask()
    expect(await ask()).toBe(answer)
    now.mockRestore()
  }
  // Eight changes, and one run for each. A higher count would mean that something was forgotten
  // too early, a lower one that a change went unnoticed.
  expect(count).toBe(changes.length)
})

test('a worktree is made, set up, listed and removed with its branch', async () => {
  const {
    body: { path, branch },
  } = await create({ branchName: 'fix/login', setupCommands: ['echo "$ROOT_PROJECT_PATH" > root.txt'] })
  // Only after this may root.txt be read, because the setup command that writes it runs on after
  // the answer.
  await expect.poll(() => bootstrapOf(path)).toMatchObject({ status: 'ready', setup: 'done' })
  expect([branch, existsSync(join(path, 'a.txt'))]).toEqual(['fix/login', true])
  expect(readFileSync(join(path, 'root.txt'), 'utf8').trim()).toBe(room.project)
  // The first entry is the project itself. The slash of the branch becomes a dash in the name of
  // the worktree.
  expect((await read<{ worktrees: WorktreeEntry[] }>('worktrees')).worktrees[1]).toMatchObject({
    name: 'fix-login',
    worktreeSource: 'created-for-session',
  })
  expect(await read('location', path)).toEqual({ projectDirectory: room.project, worktreeRoot: path, branch })

  expect((await remove(path, true)).status).toBe(200)
  expect([existsSync(path), git('branch', '--list', branch), await bootstrapOf(path)]).toEqual([false, '', null])
})

test('a worktree goes on working when the folder of its repository was renamed', async () => {
  const {
    body: { path },
  } = await create({ branchName: 'topic' })
  const renamed = join(room.outside, 'renamed')
  renameSync(room.project, renamed)
  await room.services.settings.change({ projects: [{ id: 'r', path: renamed }] })
  // The .git file of a worktree names its repository by a full path, which the rename has made
  // wrong. So the list is asked from the new place before the worktree itself is.
  await read('worktrees', renamed)
  expect(await read<GitStatus>('status', path)).toMatchObject({ current: 'topic', isClean: true })
})

test('a worktree without its submodules is made and switched also where git is to go on into them', async () => {
  // Git refuses to clone a submodule from a local path unless this is allowed. The remote is made
  // first, as an argument, and so does not know the commit below.
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', addRemote(), 'lib')
  git('commit', '--message=Use the library')
  // As many have it for all their repositories.
  git('config', 'submodule.recurse', 'true')
  const { path } = (await create({ branchName: 'topic' })).body
  expect(await read<GitStatus>('status', path)).toMatchObject({ current: 'topic', isClean: true })
  // First back to the commit that has no submodule yet, then forward again to the one that has it.
  // The submodule was never fetched in this worktree, and neither way may fail for that.
  for (const target of [{ hash: git('rev-parse', 'HEAD~') }, { branch: 'topic' }]) {
    expect((await room.call('POST', '/api/git/checkout', { directory: path }, target)).status).toBe(200)
  }
  expect(await read<GitStatus>('status', path)).toMatchObject({ current: 'topic', isClean: true })
})

test.each([
  ['where only one is here', 'one'],
  ['where the only fetch has failed', 'none'],
  ['where only a worktree has them', 'elsewhere'],
  ['where all were cloned, and another branch has a new one', 'new'],
])('a switch goes into submodules, and past those that are missing, %s', async (_place, kind) => {
  const files = ['-c', 'protocol.file.allow=always']
  const library = addRemote()
  const add = (name: string) => {
    git(...files, 'submodule', 'add', '--force', library, name)
    git('commit', `--message=Use ${name}`)
  }
  // The commit before there were submodules. Switching to it and back is what takes them away and
  // brings them again.
  const before = git('rev-parse', 'HEAD')
  add('lib')
  add('more')
  git('config', 'submodule.recurse', 'true')
  const { path: worktree } = (await create({ branchName: 'topic' })).body
  // The library is fetched and the other submodule is not, so a single switch meets both kinds.
  if (kind === 'one') room.git(worktree, ...files, 'submodule', 'update', 'lib')
  // An empty folder for the submodules' data, with none of them in it.
  if (kind === 'none') mkdirSync(join(git('-C', worktree, 'rev-parse', '--absolute-git-dir'), 'modules'))
  // The worktree gets both submodules, while the project gives up its own. There they are still
  // registered, but their data is gone.
  if (kind === 'elsewhere') {
    room.git(worktree, ...files, 'submodule', 'update')
    git('submodule', 'deinit', '--all', '--force')
    git('submodule', 'init')
    rmSync(join(room.project, '.git/modules'), { recursive: true })
  }
  // The library stays cloned. The other one loses its entry in the configuration, its data and its
  // files, but all paths count as active, so git would still go into it. The empty folder is what
  // git leaves for a submodule that was not fetched.
  if (kind === 'new') {
    git('config', 'submodule.active', '.')
    git('config', '--remove-section', 'submodule.more')
    rmSync(join(room.project, '.git/modules/more'), { recursive: true })
    rmSync(join(room.project, 'more'), { recursive: true })
    mkdirSync(join(room.project, 'more'))
  }
  // The first two cases were prepared in the worktree, the others in the project.
  const directory = kind === 'one' || kind === 'none' ? worktree : room.project
  const branch = directory === worktree ? 'topic' : 'main'
  const isThere = () => existsSync(join(directory, 'lib/a.txt'))
  const wasThere = isThere()
  // Checks the preparation itself. Without it, a library missing by mistake would make the
  // comparison after the switch pass for nothing.
  expect(wasThere).toBe(kind === 'one' || kind === 'new')
  expect((await room.call('POST', '/api/git/checkout', { directory }, { hash: before })).status).toBe(200)
  expect(isThere()).toBe(false)
  expect((await room.call('POST', '/api/git/checkout', { directory }, { branch })).status).toBe(200)
  // A library that was there comes back, and one that was missing stays missing without failing
  // the switch.
  expect(isThere()).toBe(wasThere)
  expect(await read<GitStatus>('status', directory)).toMatchObject({ current: branch, isClean: true })
})

test('a hook that fetches the submodules of a new commit has them after a switch', async () => {
  const before = git('rev-parse', 'HEAD')
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', addRemote(), 'lib')
  git('commit', '--message=Use the library')
  git('checkout', '--quiet', before)
  // With its data and files gone, the submodule is as unknown here as one that a commit from
  // elsewhere has just brought.
  rmSync(join(room.project, '.git/modules'), { recursive: true })
  rmSync(join(room.project, 'lib'), { recursive: true, force: true })
  const hook = '#!/bin/sh\ngit -c protocol.file.allow=always submodule update --init --recursive\n'
  // Git runs this after a checkout, and only if it is executable, hence the mode.
  writeFileSync(join(room.project, '.git/hooks/post-checkout'), hook, { mode: 0o755 })
  expect((await room.call('POST', '/api/git/checkout', { directory: room.project }, { branch: 'main' })).status).toBe(200)
  expect(existsSync(join(room.project, 'lib/a.txt'))).toBe(true)
})

test('commits that only a submodule of a worktree has are told before they go with it', async () => {
  const library = join(room.outside, 'library')
  room.put({ 'outside/library/lib.txt': 'lib\n' })
  const inLibrary = (...args: string[]) => room.git(library, ...args)
  inLibrary('init', '--initial-branch=main')
  inLibrary('add', '.')
  inLibrary('commit', '--message=Library')
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', library, 'lib')
  git('commit', '--message=Use the library')
  const {
    body: { path },
  } = await create({ branchName: 'topic' })
  // Counts anew at each call: nothing while the submodule has not been fetched, and one after a
  // commit was made in it that no other repository has.
  const count = async () => (await read<WorktreeState>('worktrees/state', path)).submoduleCommits
  expect(await count()).toBe(0)
  room.git(path, '-c', 'protocol.file.allow=always', 'submodule', 'update', '--init')
  room.git(join(path, 'lib'), 'commit', '--allow-empty', '--message=Only here')
  expect(await count()).toBe(1)
})

test('a submodule is the main checkout of its worktrees', async () => {
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', addRemote(), 'lib')
  const lib = join(room.project, 'lib')
  await room.services.settings.change({ projects: [{ id: 'lib', path: lib }] })
  const { path } = (await create({ branchName: 'topic' }, lib)).body
  const entries = async (directory: string) => (await read<{ worktrees: WorktreeEntry[] }>('worktrees', directory)).worktrees
  expect((await entries(lib)).map((entry) => [entry.path, entry.isMain, entry.isOwn])).toEqual([
    [lib, true, true],
    [path, undefined, undefined],
  ])
  expect(await read('location', path)).toMatchObject({ projectDirectory: lib, worktreeRoot: path })
  const branches = { sourceBranch: 'topic', targetBranch: 'main' }
  expect((await room.call('GET', '/api/git/integration', { directory: path, ...branches })).body).toMatchObject({ targetDirectory: lib })
  const removal = await room.call('DELETE', '/api/git/worktrees', { directory: lib }, { directory: path, deleteLocalBranch: true })
  // Only main is left in the submodule, so the branch of the worktree went too.
  expect([removal.status, existsSync(path), room.git(lib, 'branch').trim()]).toEqual([200, false, '* main'])
})

test('a worktree of a bare repository says why it stays', async () => {
  const [bare, own] = ['shared.git', 'own'].map((name) => join(room.disk, name)) as [string, string]
  git('clone', '--bare', '.', bare)
  // The bare repository has no files, so this worktree with main is the place from which the
  // others are made and removed.
  room.git(bare, 'worktree', 'add', own, 'main')
  await room.services.settings.change({ projects: [{ id: 'own', path: own }] })
  const { path } = (await create({ branchName: 'topic' }, own)).body
  room.git(own, 'worktree', 'lock', path)
  const ask = () => room.call('DELETE', '/api/git/worktrees', { directory: own }, { directory: path, deleteLocalBranch: true })
  // The lock has to be given as the reason. Once it is gone, the same request succeeds.
  expect((await ask()).body.error).toContain('locked')
  room.git(own, 'worktree', 'unlock', path)
  expect([(await ask()).status, existsSync(path)]).toEqual([200, false])
})

test('names that are taken get a number, also when asked for at the same moment', async () => {
  git('branch', 'topic/one')
  const made = await Promise.all(['same', 'same', 'topic', 'main/below'].map((branchName) => create({ branchName })))
  // Git can't have both "topic" and "topic/one", nor "main" and "main/below", because one name
  // would have to be file and folder at once. So the number goes to the part that is in the way:
  // main-2/below. Sorted, as either of the two equal requests may come first.
  expect(made.map(({ body }) => body.branch).sort()).toEqual(['main-2/below', 'same', 'same-2', 'topic-2'])
})

test('a branch that was never pushed has no upstream to rely on, and begins at the newest state of the remote', async () => {
  const remote = addRemote()
  // The project has not fetched this commit. Finding it in the new branch proves that the creation
  // fetched by itself.
  room.git(remote, 'commit', '--allow-empty', '--message=Newer')
  const request = {
    branchName: 'next',
    startRef: 'remotes/origin/main',
    setUpstream: true,
    upstreamBranch: 'next',
  }
  const {
    body: { path },
  } = await create(request)
  expect([git('log', '-1', '--format=%s', 'next'), git('config', 'branch.next.merge')]).toEqual(['Newer', 'refs/heads/next'])
  // The upstream is configured but does not exist at the remote yet, so there is nothing to track.
  expect(await read<GitStatus>('status', path)).toMatchObject({ tracking: null, isClean: true })

  // With this setting git arranges the upstream at the first push. Until then none may be written,
  // or git would call it gone.
  git('config', 'push.autoSetupRemote', 'true')
  const later = (await create({ ...request, branchName: 'later', upstreamBranch: 'later' })).body.path
  expect(room.git(later, 'status')).not.toContain('gone')
  room.git(later, 'push')
  expect(git('config', 'branch.later.merge')).toBe('refs/heads/later')

  rmSync(remote, { recursive: true })
  // Without its remote the worktree is still made from what was fetched before, and the answer
  // says so. The name "next" is taken by now, hence the number.
  expect((await create(request)).body).toMatchObject({ branch: 'next-2', sourceFetchFailed: true })
})

test('a local branch in the way of a remote one keeps its commits under another name', async () => {
  // The remote's topic stands at the first commit and the local one at a commit of its own, so
  // neither name may swallow the other.
  room.git(addRemote(), 'branch', 'topic')
  git('commit', '--allow-empty', '--message=Mine')
  git('branch', 'topic')
  expect((await create({ mode: 'existing', existingBranch: 'remotes/origin/topic' })).body).toMatchObject({ branchBackup: 'topic-backup' })
  expect(['topic', 'topic-backup'].map((name) => git('log', '-1', '--format=%s', name))).toEqual(['First', 'Mine'])
})

test.each([
  ['a name that is an option', { branchName: '--detach' }, 400],
  ['a name that git refuses', { branchName: 'a..b' }, 400],
  ['a start that is an option', { branchName: 'x', startRef: '--all' }, 404],
  ['a branch that is checked out', { mode: 'existing', existingBranch: 'main' }, 409],
])('%s makes nothing', async (_name, request, status) => {
  expect((await create(request)).status).toBe(status)
  // One line for the project and one branch: a refused request must leave neither a folder nor a
  // branch behind.
  expect([git('worktree', 'list').split('\n').length, git('branch')]).toEqual([1, '* main'])
})

test('a folder that is removed while git is looked for counts as gone, and not as one that may not be read', async () => {
  // Many levels, because the search goes up one folder at a time and the removal has to fall into
  // that time.
  const folder = join(room.outside, 'a/deep/folder/with/many/above/it')
  mkdirSync(folder, { recursive: true })
  const checkout = requireCheckout(folder)
  // Looking up the same path gives the search time to get past its own first lookup. Removed
  // before that, the folder would be missing from the start, which is another case.
  await realpath(folder)
  rmSync(folder, { recursive: true })
  await expect(checkout).rejects.toMatchObject({ status: 404 })
})

test('only worktrees of the workspace are made and removed', async () => {
  const foreign = addRemote()
  const answers = [await create({ branchName: 'x' }, foreign), await remove(room.project), await remove(foreign)]
  // Making one in a foreign repository is refused for its place, the project itself is no worktree
  // to remove, and the foreign folder is unknown among the project's worktrees.
  expect(answers.map(({ status }) => status)).toEqual([403, 400, 404])
  expect(existsSync(join(foreign, 'a.txt'))).toBe(true)
})

test('a worktree stays while it is locked or holds another one; one whose folder is gone can still be removed', async () => {
  const { path } = (await create({ branchName: 'outer' })).body
  git('worktree', 'add', join(path, 'inner'))
  expect((await remove(path, true)).status).toBe(409)
  git('worktree', 'lock', join(path, 'inner'))
  expect((await remove(join(path, 'inner'), true)).status).toBe(409)
  // Three branches: main, outer and inner. The refused removals asked for the branch to go as
  // well, and must not have begun with it.
  expect([existsSync(join(path, 'inner/a.txt')), git('branch').split('\n').length]).toEqual([true, 3])

  git('worktree', 'unlock', join(path, 'inner'))
  rmSync(path, { recursive: true })
  expect((await remove(path)).status).toBe(200)
})

test('a worktree goes whole although something writes in it until git has let go of it', async () => {
  const { path } = (await create({ branchName: 'busy' })).body
  // Git's own entry for the worktree. It vanishes when git lets go, which is the sign for the
  // writing to end.
  const entry = git('-C', path, 'rev-parse', '--absolute-git-dir').trim()
  let count = 0
  const writing = setInterval(() => {
    if (!existsSync(entry)) return clearInterval(writing)
    // The folders above are made too, so a write after the removal would bring the worktree's
    // folder back.
    for (const _ of Array(20)) mkdirSync(join(path, 'cache', String(count++)), { recursive: true })
  }, 0)
  expect(await remove(path)).toMatchObject({ status: 200, body: { success: true } })
  expect([existsSync(path), git('worktree', 'list').trim().split('\n').length]).toEqual([false, 1])
})

test('a setup that fails says why; one that never ends is failed by a restart and stopped by the removal', async () => {
  const failing = (await create({ branchName: 'a', setupCommands: ['echo No such package >&2; exit 3'] })).body.path
  await expect.poll(() => bootstrapOf(failing)).toMatchObject({ status: 'failed', setup: 'failed', error: 'No such package' })

  const endless = (await create({ branchName: 'b', setupCommands: ['sleep 600'] })).body.path
  // Opening the book again from the same data stands for a restart: a setup that was still running
  // is found as failed.
  expect((await WorktreeBook.open(room.services.environment.dataDirectory)).find(endless)).toMatchObject({ status: 'failed' })
  // The command would sleep for ten minutes, so the removal can't wait for its end.
  expect((await remove(endless)).status).toBe(200)
})

test('a worktree in which something changed since the user was asked stays; a second answer removes it', async () => {
  const { path } = (await create({ branchName: 'topic' })).body
  await expect.poll(() => bootstrapOf(path)).toMatchObject({ status: 'ready' })
  const readState = async () => (await read<{ state: string | null }>('worktrees/state', path)).state
  const answer = async (state: string | null) => {
    return (
      await room.call('DELETE', '/api/git/worktrees', { directory: room.project }, { directory: path, deleteLocalBranch: true, state })
    ).status
  }
  // A new file of 5 bytes, the same file with 6, and a tracked file with 7. The second matters
  // most: git lists the same untracked name before and after it.
  const changes = ['notes.txt', 'notes.txt', 'a.txt'].map((name, index) => () => writeFileSync(join(path, name), 'x'.repeat(index + 5)))
  for (const change of changes) {
    const shown = await readState()
    change()
    // Neither the state that was shown before the change nor none at all is enough, and the files
    // must still be there after both refusals.
    expect([await answer(shown), await answer(null), existsSync(join(path, 'a.txt'))]).toEqual([409, 409, true])
  }
  expect(await answer(await readState())).toBe(200)
  expect(existsSync(path)).toBe(false)
  // A window that has not heard of it yet goes on asking.
  expect(await read('network-operations', path)).toEqual({ operation: null })
})

test('a worktree that is made elsewhere is announced', async () => {
  await read('worktrees')
  // Made by git directly, so no call tells the server about it. The notice may come a while later
  // and is therefore polled for.
  git('worktree', 'add', join(room.outside, 'by-hand'))
  await expect
    .poll(() => publish.mock.lastCall, { timeout: 5_000 })
    .toMatchObject(['morvalen:worktree-changed', { directories: [room.project] }])
})
