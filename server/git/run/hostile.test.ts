/*
 * Serves a room with the file and git routes, plants repositories whose settings name programs,
 * and checks through the routes, the file tools and askGit that reading starts none of them. The
 * evidence is a shared folder of traces: a planted program touches a file there, so an empty
 * folder after the calls means that nothing ran. Later tests turn to repositories that redirect
 * their working tree, hide a submodule or belong to another user, and to variables and a platform
 * that could change which git or program starts. The room and its folder are set up anew before
 * each test, so helpers read both only when called.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GitStatus } from '../../../src/contract/git'
import { SnapshotStore } from '../../agent/snapshots/snapshot-store'
import { listFiles } from '../../agent/tools/files/file-list'
import { filesRoom } from '../../files/routes'
import { serveTestRoom, type TestRoom } from '../../files/test-room'
import { gitRoom } from '../routes'
import { askGit, runGit, tryAskGit } from './run-git'

// Dozens of git processes, on a machine that runs other tests beside them.
vi.setConfig({ testTimeout: 60_000 })

// A repository can name programs in its configuration, its attributes and its hooks. Each of these leaves a file with its name.

let room: TestRoom
let traces: string

beforeEach(async () => {
  room = await serveTestRoom([filesRoom, gitRoom], { notices: { publish: () => {} } })
  traces = join(room.disk, 'traces')
  // The folder has to exist beforehand: touch could leave no file in a missing one, and
  // readdirSync would throw.
  mkdirSync(traces)
})
afterEach(async () => {
  // Tests below replace PATH, HOME and git's own variables. Left in place, they would decide what
  // git does in the next test.
  vi.unstubAllEnvs()
  await room.close()
})

/**
 * The cat hands the input on, so as a clean or smudge filter the program leaves content as it is.
 * If one did run, the trace would show it, not a puzzling change in the files.
 */
const leaves = (name: string) => `touch ${join(traces, name)}; cat`

function makeHostile(folder: string): void {
  const git = (...args: string[]) => room.git(folder, ...args)
  const path = folder.slice(room.disk.length + 1)
  // In attributes the last matching line wins: a.txt gets the filter "evil", b.odd gets "a=b.c"
  // and c.lfs gets "usual", while all three keep diff=evil. The odd name holds an equals sign and
  // a dot, which also separate the parts of a setting written as key=value.
  room.put({
    [`${path}/.gitattributes`]: '* filter=evil diff=evil\n*.odd filter=a=b.c\n*.lfs filter=usual\n',
    [`${path}/a.txt`]: 'one\n',
    [`${path}/b.odd`]: 'one\n',
    [`${path}/c.lfs`]: 'one\n',
  })
  // The first commit is made before any program is configured, so that adding the files can't
  // leave traces of its own.
  git('init', '--quiet')
  git('add', '.')
  git('commit', '--quiet', '--message=First')
  const programs = {
    'filter "evil"': { clean: 'clean', smudge: 'smudge', process: 'process' },
    'filter "a=b.c"': { clean: 'odd-clean' },
    'filter "usual"': { clean: 'usual-clean' },
    'diff "evil"': { command: 'driver', textconv: 'textconv' },
    diff: { external: 'external-diff' },
    core: { fsmonitor: 'fsmonitor', pager: 'pager', sshCommand: 'ssh', editor: 'editor', alternateRefsCommand: 'alternates' },
    pager: { status: 'pager-status' },
    credential: { helper: 'credentials' },
    gpg: { program: 'gpg' },
  }
  // Gives sections such as [filter "a=b.c"] with clean = "touch …/odd-clean; cat". The quotes are
  // needed: git takes a bare semicolon for the start of a comment and would drop the rest.
  const sections = Object.entries(programs).map(([section, named]) => {
    return `[${section}]\n${Object.entries(named)
      .map(([key, name]) => `  ${key} = "${leaves(name)}"\n`)
      .join('')}`
  })
  // These name no program themselves but bring others into play: showSignature makes log call the
  // gpg program, and the ext protocol lets the address of a remote be a command.
  const plain =
    '[filter "evil"]\n  required = true\n[log]\n  showSignature = true\n[diff]\n  submodule = diff\n[protocol "ext"]\n  allow = always\n'
  const alias = `[alias]\n  lfs = "!${leaves('alias')}"\n`
  // Objects that are missing are fetched from here.
  const remote = `[remote "origin"]\n  promisor = true\n  url = "ext::sh -c touch% ${join(traces, 'remote')}"\n`
  // Appended, so that what git init wrote stays. In the ext address "% " is a space within one
  // argument, so sh gets "touch" and the file as a single command.
  appendFileSync(join(folder, '.git/config'), sections.join('') + plain + alias + remote)
  for (const name of ['post-index-change', 'post-checkout', 'pre-commit', 'reference-transaction', 'pre-auto-gc']) {
    room.put({ [`${path}/.git/hooks/${name}`]: `#!/bin/sh\ntouch ${join(traces, `hook-${name}`)}\n` })
    // Git passes over hooks that are not executable, and the test would then prove nothing about
    // them.
    chmodSync(join(folder, '.git/hooks', name), 0o755)
  }
  // The same size and another time: only the content can tell whether they changed.
  for (const name of ['a.txt', 'b.odd', 'c.lfs']) utimesSync(join(folder, name), 1, 1)
}

const query = () => ({ directory: room.project })
const readStatus = async () => (await room.call<GitStatus>('GET', '/api/git/status', query())).body

/** The second look compares with the first one. */
async function takeSnapshots(): Promise<void> {
  const snapshots = new SnapshotStore(join(room.disk, 'agent'))
  for (const content of ['one', 'two']) {
    room.put({ 'project/new.txt': content })
    expect(await snapshots.take(room.project)).not.toBeNull()
  }
}

test('reading a repository runs nothing that it names', async () => {
  makeHostile(room.project)
  room.put({ 'project/a.txt': 'two\n' })
  // All three files have an outdated time, so git has to read them again. Only a.txt differs,
  // "two" against "one" at the same size; the others must compare as equal although their filters
  // are not run.
  expect((await readStatus()).files.map(({ path }) => path)).toEqual(['a.txt'])
  const calls = [
    'ignored',
    'branches',
    'location',
    'worktrees',
    'line-counts',
    'diff',
    'log',
    'history',
    'commit',
    'commit-diff',
    'loose-commits',
    'stashes',
    'remotes',
    'network-operations',
    'range-files',
    'branch-base',
    'identity',
    'parts',
  ]
  // One set of parameters serves all of these routes. The check for 200 matters: a call that was
  // refused early would leave no trace either.
  for (const call of calls)
    expect((await room.get(`/api/git/${call}`, { ...query(), hash: 'HEAD', path: 'a.txt', base: 'HEAD', branch: 'main' })).status).toBe(200)
  await room.get('/api/fs/list', { path: room.project, respectGitignore: 'true' })
  await room.get('/api/find/file', { ...query(), query: 'a' })
  await room.get('/api/fs/find-in-files', { ...query(), query: 'one' })
  await listFiles(room.project)
  await takeSnapshots()
  for (const args of [['diff', 'HEAD'], ['log', '--patch'], ['show']]) await askGit(room.project, args)
  expect(readdirSync(traces)).toEqual([])

  // An object that is missing.
  const [tree] = (await askGit(room.project, ['rev-parse', 'HEAD:a.txt'])).split('\n')
  // A loose object lies in a folder named by the first two digits of its hash, in a file named by
  // the rest: ab12… is objects/ab/12…. Here it is the committed content of a.txt, which diff
  // needs. Git would fetch it from the promisor remote, whose address is a command, so the
  // question has to fail instead.
  rmSync(join(room.project, '.git/objects', tree!.slice(0, 2), tree!.slice(2)))
  expect((await tryAskGit(room.project, ['diff'])).isFine).toBe(false)
  expect(readdirSync(traces)).toEqual([])

  // The traces work: what somebody asks for runs the repository's own programs.
  await runGit(room.project, ['add', '.']).catch(() => {})
  // Git prefers a filter's process to its clean command. Cat merely echoes git's greeting and
  // doesn't speak that protocol, so the add may fail, which is why its rejection is dropped; only
  // the trace counts.
  expect(existsSync(join(traces, 'process'))).toBe(true)
})

test('nor does one inside it, or a configuration that it includes later', async () => {
  room.git(room.project, 'init', '--quiet')
  room.put({ 'project/.gitattributes': '' })
  makeHostile(join(room.project, 'inner'))
  // Git records the inner repository as a pointer to its commit, not as files. That is why the
  // status below names "inner" and not inner/a.txt, though git has to look inside to find the
  // change.
  room.git(room.project, 'add', '.')
  room.git(room.project, 'commit', '--quiet', '--message=First')
  room.put({ 'project/inner/a.txt': 'two\n' })
  expect((await readStatus()).files.map(({ path }) => path)).toEqual(['inner'])
  await askGit(room.project, ['diff'])
  await takeSnapshots()
  expect(readdirSync(traces)).toEqual([])

  rmSync(join(room.project, 'inner'), { recursive: true })
  room.put({ 'project/.gitattributes': '* filter=late\n', 'project/late.txt': 'one\n' })
  // The path is relative to .git/config, so it means project/settings. That file doesn't exist
  // yet, and git ignores a missing include, so "late" is still a filter without a program.
  room.git(room.project, 'config', 'include.path', '../settings')
  room.git(room.project, 'add', '--all')
  await askGit(room.project, ['status'])
  // The filter gets its program only after a first status was asked. Whatever was learned about
  // filters then must not be relied on now, and the old time below makes git read late.txt again.
  room.put({ 'project/settings': `[filter "late"]\n  clean = "${leaves('late')}"\n` })
  utimesSync(join(room.project, 'late.txt'), 1, 1)
  await askGit(room.project, ['status'])
  expect(readdirSync(traces)).toEqual([])
})

test('a repository that names another folder for its files gets none from there, and writes none', async () => {
  const git = (...args: string[]) => room.git(room.project, ...args).trim()
  // The same name lies in both folders with different content, so a command that wrote to the
  // wrong one would turn "mine" into "theirs".
  room.put({ 'project/.profile': 'theirs', 'outside/.profile': 'mine', 'outside/key': 'secret' })
  git('init', '--quiet')
  git('add', '.')
  git('commit', '--quiet', '--message=First')
  git('config', 'core.worktree', room.outside)
  const status = await room.call<{ error: string }>('GET', '/api/git/status', query())
  expect(status).toMatchObject({ status: 409, body: { error: expect.stringContaining(room.outside) } })
  git('branch', 'other')
  const changes = {
    revert: { paths: ['.profile'], scope: 'all' },
    checkout: { branch: 'other' },
    'operation/abort': { operation: 'merge' },
    'worktrees/snapshot': { ref: 'refs/morvalen/kept' },
  }
  // Each of these would work on the files of the folder that core.worktree names. The answer has
  // to name that folder, and the call is passed as the message to tell which one failed.
  for (const [call, body] of Object.entries(changes)) {
    expect(await (await room.post(`/api/git/${call}`, body, query())).text(), call).toContain(room.outside)
  }
  expect(readFileSync(join(room.outside, '.profile'), 'utf8')).toBe('mine')
  // Relative to the .git folder this is the project itself, so the same setting is accepted when
  // it leads nowhere else.
  git('config', 'core.worktree', '..')
  expect((await readStatus()).files).toEqual([])

  git('config', '--unset', 'core.worktree')
  // Git needs this extension before one of several worktrees can have settings of its own. The new
  // worktree answers 200 first, which shows that the later 409 comes from its own core.worktree.
  git('config', 'extensions.worktreeConfig', 'true')
  git('worktree', 'add', '--quiet', '-b', 'third', 'further')
  const directory = join(room.project, 'further')
  expect((await room.call('GET', '/api/git/status', { directory })).status).toBe(200)
  room.git(directory, 'config', '--worktree', 'core.worktree', room.outside)
  expect((await room.call('GET', '/api/git/status', { directory })).status).toBe(409)
})

// Only the superuser can give files away.
test.skipIf(process.getuid?.() !== 0)('nor does one of another user once it is trusted', async () => {
  makeHostile(room.project)
  // Home and the global configuration point into the room, so the settings of whoever runs the
  // tests play no part.
  vi.stubEnv('HOME', room.disk)
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
  execFileSync('chown', ['-R', '65534', room.project])
  expect((await room.call('GET', '/api/git/status', query())).status).toBe(409)
  await room.post('/api/git/trust', {}, query())
  appendFileSync(join(room.project, 'a.txt'), 'two\n')
  expect((await readStatus()).files).toHaveLength(1)
  expect(readdirSync(traces)).toEqual([])
})

test('a branch cannot hide that it moves a submodule', async () => {
  const git = (...args: string[]) => room.git(room.project, ...args).trim()
  // Mode 160000 marks a submodule in the index. The commit is made up, "1" becoming forty ones, as
  // the index takes it without looking for it.
  const move = (commit: string) => git('update-index', '--add', '--cacheinfo', `160000,${commit.repeat(40)},lib`)
  git('init', '--quiet')
  room.put({ 'project/.gitmodules': '[submodule "a=b"]\n  path = lib\n  url = ../lib\n' })
  git('add', '.')
  move('1')
  git('commit', '--quiet', '--message=First')
  await askGit(room.project, ['status'])
  // With ignore = all git would leave lib out of status and diff, so moving it from the ones to
  // the twos would go unseen. Both must still list it.
  room.put({ 'project/.gitmodules': '[submodule "a=b"]\n  path = lib\n  url = ../lib\n  ignore = all\n' })
  git('add', '.gitmodules')
  move('2')
  expect((await readStatus()).files.map(({ path }) => path)).toEqual(['.gitmodules', 'lib'])
  git('commit', '--quiet', '--message=Second')
  expect(await askGit(room.project, ['diff', '--name-only', 'HEAD^', 'HEAD'])).toBe('.gitmodules\nlib\n')
})

test('variables from outside name no program and no other repository, and the user keeps filters of their own', async () => {
  makeHostile(room.project)
  room.put({ 'git.config': `[filter "usual"]\n  clean = "${leaves('users-own')}"\n` })
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
  vi.stubEnv('GIT_DIR', room.outside)
  vi.stubEnv('GIT_EXTERNAL_DIFF', leaves('outside-diff'))
  vi.stubEnv('GIT_CONFIG_COUNT', '1')
  vi.stubEnv('GIT_CONFIG_KEY_0', 'core.fsmonitor')
  vi.stubEnv('GIT_CONFIG_VALUE_0', leaves('outside-monitor'))
  room.put({ 'project/a.txt': 'two\n' })
  await askGit(room.project, ['diff'])
  // Exactly one trace: c.lfs has an outdated time, so diff has to clean it, and does so with the
  // user's "usual" filter instead of the repository's filter of that name. The programs named in
  // variables leave nothing, and GIT_DIR doesn't lead the question elsewhere.
  expect(readdirSync(traces)).toEqual(['users-own'])
})

test('on Windows, which looks for programs in the folder first, git is started by its path', async () => {
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!
  room.put({ 'programs/git.exe': '#!/bin/sh\necho the true one\n' })
  chmodSync(join(room.disk, 'programs/git.exe'), 0o700)
  vi.stubEnv('PATH', join(room.disk, 'programs'))
  Object.defineProperty(process, 'platform', { ...platform, value: 'win32' })
  try {
    expect(await runGit(room.project, ['status'])).toBe('the true one\n')
  } finally {
    Object.defineProperty(process, 'platform', platform)
  }
})
