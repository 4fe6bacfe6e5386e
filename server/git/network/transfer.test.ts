/*
 * Drives fetch, pull, sync, push and delete through the HTTP routes of a test server, with real
 * git working between a project, a bare remote and a second clone. A target is built from what the
 * project and its remote look like at that moment, is posted as a plan, and the operation id that
 * comes back is then executed or cancelled. Tests that need something to happen between those
 * steps take them one by one; the others take them in one go. Each test gets a new room, and most
 * call share() first for a common history. The later parts open a second instance over the same
 * data, as after a restart, and serve the remote over HTTP.
 */
import { execFile, spawn } from 'node:child_process'
import { chmodSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GitStatus } from '../../../src/contract/git'
import type { GitRemote, Transfer, TransferTarget } from '../../../src/contract/git-network'
import type { TestRoom } from '../../files/test-room'
import { requireCheckout } from '../checkout'
import { fillOnce, serveGitRoom } from '../test-repositories'
import { NetworkOperations } from './network-operations'

// One project, a bare repository as its remote, and a second clone for the work of somebody else.

let room: TestRoom
/**
 * Both are set again before each test, as the folders belong to the room. The fill functions read
 * them only when they run, so they have to be assigned before fill(room).
 */
let remote: string
let theirs: string

// The order matters. The room provides the folders, and the config file and the variables that
// lead git to it must be there before fill makes a commit, which needs a name, an email and a
// first branch called main. With GIT_CONFIG_GLOBAL and HOME inside the room, the settings of
// whoever runs the tests have no say.
beforeEach(async () => {
  room = await serveGitRoom()
  ;[remote, theirs] = [join(room.outside, 'remote.git'), join(room.outside, 'theirs')]
  room.put({ 'git.config': '[user]\n  name = Mira\n  email = mira@example.org\n[init]\n  defaultBranch = main\n' })
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
  vi.stubEnv('HOME', room.disk)
  fill(room)
})
// Tests may stub variables such as GIT_SSH_COMMAND without putting them back, as this undoes them
// together with those of the setup.
afterEach(async () => {
  vi.unstubAllEnvs()
  await room.close()
})

/**
 * Trimming also takes a blank first column from a status: " M a.txt" arrives as "M a.txt". Later
 * lines keep theirs, which is why one test expects "UU a.txt\n M c.txt".
 */
const git = (folder: string, ...args: string[]) => room.git(folder, ...args).trim()
const tip = (folder: string, name = 'main') => git(folder, 'rev-parse', name)

/**
 * Stages everything in the folder, so changes that a test has left in other files go along. The
 * message is made of file and text, as in "a.txt: one", and tests that read the log count on that.
 * It returns HEAD and not main, so it also works on another branch or in another repository.
 */
function commit(folder: string, file: string, text: string): string {
  writeFileSync(join(folder, file), text)
  git(folder, 'add', '.')
  git(folder, 'commit', `--message=${file}: ${text.trim()}`)
  return tip(folder, 'HEAD')
}

/**
 * One commit and a remote by the name of origin, but nothing pushed: the first push is left to the
 * tests.
 */
const fill = fillOnce(() => {
  git(room.outside, 'init', '--bare', 'remote.git')
  git(room.project, 'init')
  commit(room.project, 'a.txt', 'one\n')
  git(room.project, 'remote', 'add', 'origin', remote)
})

/**
 * The push has to come before the clone, or the clone would find no main to check out. With
 * --set-upstream the project's main follows origin/main from the start.
 */
const fillShared = fillOnce(() => {
  git(room.project, 'push', '--set-upstream', 'origin', 'main')
  git(room.outside, 'clone', remote, 'theirs')
})

/** Before anything else in a test: both have the first commit from here on. */
const share = () => fillShared(room)

/**
 * A plain push, which git refuses while the remote holds commits that this clone lacks. Tests in
 * which the project has pushed in the meantime therefore let the clone pull first.
 */
function theyPush(file: string, text: string): string {
  const made = commit(theirs, file, text)
  git(theirs, 'push')
  return made
}

const calls = '/api/git/network-operations'
/**
 * A function, because the room is another one in each test.
 */
const here = () => ({ directory: room.project })

/**
 * Asks the server as a window would, so the endpoints carry the fingerprints of the addresses in
 * force right now. After a change of address it has to be called again.
 */
async function findRemote(): Promise<GitRemote> {
  const { body } = await room.call<{ remotes: GitRemote[] }>('GET', '/api/git/remotes', here())
  return body.remotes.find(({ name }) => name === 'origin')!
}

/**
 * Takes a snapshot: for a push, the commit is the tip of main at the time of this call, and the
 * endpoints are those of this moment. A pull has only "from", a push only "to", a sync both. What
 * is in "more" goes into the target itself, such as configureUpstream or forceWithLease; a fetch
 * ignores it.
 */
async function targetOf(operation: TransferTarget['operation'], more = {}): Promise<object> {
  const { name, fetch, push } = await findRemote()
  const from = { remote: name, endpoint: fetch, branch: 'main' }
  const to = { remote: name, endpoint: push, branch: 'main' }
  if (operation === 'fetch') return { operation, from: { remote: name, endpoint: fetch } }
  if (operation === 'push') return { operation, branch: 'main', commit: tip(room.project), to, ...more }
  return { operation, branch: 'main', from, ...(operation === 'sync' && { to }), ...more }
}

/**
 * Returns the whole response, so that tests can look at the status of a refusal. Here "more" lands
 * beside the target and not in it, as isHostConfirmed does.
 */
const plan = (target: object, more = {}) => room.call<Transfer>('POST', calls, here(), { target, transportMode: 'system', ...more })

/**
 * Executing answers only when the operation has ended, so tests that want to step in keep the
 * promise and await it later.
 */
async function act(action: string, id: string) {
  return (await room.call<Transfer>('POST', `${calls}/${id}/${action}`)).body
}

/**
 * For transfers that may be planned but can still fail. The plan must be accepted with 200; a
 * failure then shows in the state of the result, not in the status of a response.
 */
async function run(operation: TransferTarget['operation'], more = {}): Promise<Transfer> {
  const planned = await plan(await targetOf(operation, more))
  expect(planned).toMatchObject({ status: 200 })
  return act('execute', planned.body.operationId)
}

/**
 * What the repository still has to tell. It is null after a success or a cancelled push, while a
 * failed or conflicted operation stays until the repository shows that it is settled.
 */
const current = async () => (await room.call<{ operation: Transfer | null }>('GET', calls, here())).body.operation

// The name @{upstream} can be resolved only because configureUpstream was set: the setup adds the
// remote without letting main follow it.
test('a first push publishes the branch, which follows the remote from then on', async () => {
  expect(await run('push', { configureUpstream: true })).toMatchObject({ state: 'succeeded', completedSteps: ['push'] })
  expect([tip(remote), git(room.project, 'rev-parse', '--abbrev-ref', '@{upstream}')]).toEqual([tip(room.project), 'origin/main'])
  expect(await current()).toBeNull()
})

test('a push sends what the user saw, not what was committed since', async () => {
  share()
  const seen = commit(room.project, 'a.txt', 'two\n')
  // The target is fixed here, between the two commits. Although planning and executing both come
  // after "three", the remote must end at the commit with "two".
  const target = await targetOf('push')
  commit(room.project, 'a.txt', 'three\n')
  const { body } = await plan(target)
  expect([(await act('execute', body.operationId)).state, tip(remote)]).toEqual(['succeeded', seen])
})

// The last column counts the commits. A pull ends with the first one, theirs and the own one on
// top, which makes 3; a sync adds a merge commit, which makes 4.
test.each([
  ['pull', 'sets the own commit on top', ['fetch', 'pull'], 3],
  ['sync', 'merges and pushes', ['fetch', 'pull', 'push'], 4],
] as const)('%s of a branch that went two ways %s', async (operation, _name, completedSteps, count) => {
  share()
  const their = theyPush('b.txt', 'theirs\n')
  commit(room.project, 'a.txt', 'mine\n')
  expect(await run(operation)).toMatchObject({ state: 'succeeded', completedSteps })
  // The merge base of HEAD and their commit is their commit itself only if HEAD contains it.
  expect([Number(git(room.project, 'rev-list', '--count', 'HEAD')), git(room.project, 'merge-base', 'HEAD', their)]).toEqual([count, their])
  expect(tip(remote)).toBe(operation === 'sync' ? tip(room.project) : their)
  // A second sync shows what the first operation left to do: after a pull the own commit still has
  // to be pushed, after a sync there is nothing beyond the fetch.
  expect(await run('sync')).toMatchObject({ state: 'succeeded', completedSteps: operation === 'sync' ? ['fetch'] : ['fetch', 'push'] })
})

// A pull sets commits on top where that goes smoothly, but its conflict must end as a merge too,
// so that MERGE_HEAD exists and the user has one kind of conflict to deal with. The remote stays
// at their commit even for a sync.
test.each(['pull', 'sync'] as const)('a %s that conflicts leaves a merge to finish, and pushes nothing', async (operation) => {
  share()
  const their = theyPush('a.txt', 'theirs\n')
  commit(room.project, 'a.txt', 'mine\n')
  expect(await run(operation)).toMatchObject({ state: 'conflicted', error: { code: 'CONFLICT' } })
  expect(existsSync(join(room.project, '.git/MERGE_HEAD'))).toBe(true)
  expect([tip(remote), (await current())?.state]).toEqual([their, 'conflicted'])
})

// The file c.txt is pulled first so that it is tracked. The hook then writes into it when git
// checks something out, as an agent could at just that moment. Going from the rebase to the merge
// must not reset the work tree, or the line " M c.txt" would be missing in the end.
test('a pull that conflicts keeps what an agent writes while git tries a rebase', async () => {
  share()
  theyPush('c.txt', 'c\n')
  git(room.project, 'pull')
  theyPush('a.txt', 'theirs\n')
  commit(room.project, 'a.txt', 'mine\n')
  writeFileSync(join(room.project, '.git/hooks/post-checkout'), '#!/bin/sh\necho agent >c.txt\n', { mode: 0o755 })
  expect(await run('pull')).toMatchObject({ state: 'conflicted' })
  expect(git(room.project, 'status', '--porcelain')).toBe('UU a.txt\n M c.txt')
})

test('a pull leaves ignored files as they are, and merges where a rebase would write over one that was tracked once', async () => {
  share()
  commit(room.project, 'once.env', 'old\n')
  git(room.project, 'push')
  git(theirs, 'pull')
  // The file leaves the index but stays in the folder, and the next commit ignores it. Their
  // branch still tracks it with the text "old".
  git(room.project, 'rm', '--cached', 'once.env')
  const own = commit(room.project, '.gitignore', '*.env\n')
  writeFileSync(join(room.project, 'once.env'), 'mine\n')
  writeFileSync(join(room.project, 'new.env'), 'mine\n')
  theyPush('new.env', 'theirs\n')
  // Their new commit brings a file where an ignored one lies here. The pull has to name it and
  // stop, with the branch and the work tree as they were.
  expect(await run('pull')).toMatchObject({ state: 'failed', error: { message: expect.stringContaining('"new.env"') } })
  expect([tip(room.project), git(room.project, 'status', '--porcelain')]).toEqual([own, ''])
  renameSync(join(room.project, 'new.env'), join(room.project, 'kept.env'))
  // With new.env out of the way the pull goes through. A rebase would begin by checking out their
  // commit, which still has once.env, and put "old" in place of "mine". A merge leaves the file
  // alone.
  expect(await run('pull')).toMatchObject({ state: 'succeeded' })
  expect(readFileSync(join(room.project, 'once.env'), 'utf8')).toBe('mine\n')
})

test('what stands in the way is told with a code, and changes nothing', async () => {
  share()
  theyPush('a.txt', 'theirs\n')
  const own = commit(room.project, 'b.txt', 'mine\n')
  // The remote has a commit that the project lacks, so git would refuse this push as well. The
  // commit made just before stays the tip through all the failures that follow.
  expect(await run('push')).toMatchObject({ state: 'failed', error: { code: 'REJECTED' } })
  writeFileSync(join(room.project, 'a.txt'), 'half a thought\n')
  expect(await run('sync')).toMatchObject({ state: 'failed', error: { code: 'UNCOMMITTED_CHANGES' } })
  expect([tip(room.project), git(room.project, 'status', '--porcelain')]).toEqual([own, 'M a.txt'])
  git(room.project, 'restore', 'a.txt')
  // Both sides have a commit of their own, so pull and sync would each have to write a new one,
  // and git does not do that with an empty name.
  git(room.project, 'config', 'user.name', '')
  for (const operation of ['pull', 'sync'] as const)
    expect(await run(operation)).toMatchObject({ state: 'failed', error: { code: 'NO_IDENTITY' } })
  expect([tip(room.project), git(room.project, 'status', '--porcelain')]).toEqual([own, ''])
  git(theirs, 'push', 'origin', 'main:other')
  // The remote's HEAD is led to the other branch before main goes, so that the remote is left with
  // a HEAD that exists and only the branch that the project follows is gone.
  git(remote, 'symbolic-ref', 'HEAD', 'refs/heads/other')
  git(remote, 'branch', '--delete', '--force', 'main')
  expect(await run('sync')).toMatchObject({ state: 'failed', error: { code: 'BRANCH_GONE' } })
})

// The draft is pushed and then amended, so the remote's tip is the former version of a commit that
// the project now has in another form. Merging would bring both versions together. All three
// operations stop and report that tip, which a forced push can then name as the one to replace.
test('commits that were rewritten are not merged back in; the remote is replaced only as it was seen', async () => {
  share()
  const former = commit(room.project, 'b.txt', 'draft\n')
  git(room.project, 'push')
  git(room.project, 'commit', '--amend', '--message=Better')
  const stop = { state: 'failed', error: { code: 'REWRITTEN', remoteCommit: former } }
  for (const operation of ['sync', 'pull', 'push'] as const) expect(await run(operation)).toMatchObject(stop)
  // Neither beside changes that are not committed.
  room.put({ 'project/a.txt': 'half a thought\n' })
  expect(await run('sync')).toMatchObject(stop)
  const beside = { branch: 'remotes/origin/main', current: 'main', from: { remote: 'origin', branch: 'main' } }
  // The merge route refuses the same branch, but with a response of status 409 instead of an
  // operation that fails.
  expect(await room.call('POST', '/api/git/merge', here(), beside)).toMatchObject({ status: 409, body: { code: 'REWRITTEN' } })
  git(room.project, 'restore', 'a.txt')
  git(theirs, 'pull')
  const their = theyPush('c.txt', 'new\n')
  // The remote has moved on to their commit by now, so a lease on the former one no longer holds.
  // Only naming the commit that is really there lets the push replace it.
  expect(await run('push', { forceWithLease: former })).toMatchObject({ state: 'failed', error: { code: 'REJECTED' } })
  expect(await run('push', { forceWithLease: their })).toMatchObject({ state: 'succeeded' })
  expect(tip(remote)).toBe(tip(room.project))
})

// Unlike in the test before, the remote's tip is not the former commit but somebody's work on top
// of it. Replacing the remote would lose that work, hence a code of its own.
test('commits that were rewritten are not merged back in, either, where others have built upon them', async () => {
  share()
  commit(room.project, 'b.txt', 'draft\n')
  git(room.project, 'push')
  git(theirs, 'pull')
  const their = theyPush('c.txt', 'new\n')
  git(room.project, 'commit', '--amend', '--message=Better')
  // The push doesn't know theirs yet.
  for (const operation of ['push', 'sync', 'pull'] as const)
    expect(await run(operation)).toMatchObject({ state: 'failed', error: { code: 'BUILT_UPON' } })
  expect(tip(remote)).toBe(their)
})

// The hook amends while the push is under way: the remote receives the commit named in the target,
// and main no longer holds it afterwards. The amended commit is dated 2020, so it looks older than
// the one it replaces, and the dates of the commits can't tell which came later.
test('a commit that was amended while it was being pushed is not merged back in, either', async () => {
  share()
  const former = commit(room.project, 'b.txt', 'draft\n')
  const hook = join(room.project, '.git/hooks/pre-push')
  writeFileSync(hook, '#!/bin/sh\nGIT_COMMITTER_DATE=2020-01-01T00:00:00Z git commit --amend --message=Better\n', { mode: 0o755 })
  expect(await run('push')).toMatchObject({ state: 'succeeded' })
  expect(await run('sync')).toMatchObject({ state: 'failed', error: { code: 'REWRITTEN', remoteCommit: former } })
})

// The project has taken over a commit that is then amended away on the remote. It looks like one
// of the project's own commits that was not pushed yet, so a sync would bring it back. All three
// operations must stop with REPLACED instead.
test('commits that somebody else has taken off the remote are not published again', async () => {
  share()
  theyPush('b.txt', 'a secret\n')
  expect(await run('sync')).toMatchObject({ state: 'succeeded' })
  commit(room.project, 'c.txt', 'mine\n')
  writeFileSync(join(theirs, 'b.txt'), 'none\n')
  git(theirs, 'commit', '--all', '--amend', '--message=Better')
  git(theirs, 'push', '--force')
  for (const operation of ['push', 'sync', 'pull'] as const)
    expect(await run(operation)).toMatchObject({ state: 'failed', error: { code: 'REPLACED' } })
  expect(tip(remote)).toBe(tip(theirs))
  // The two ways out that the window names.
  git(room.project, 'rebase', '--fork-point')
  // Git looks up the fork point in the reflog of origin/main, so it knows that the removed commit
  // once came from there and leaves it out. Only the own commit remains above the remote.
  expect(git(room.project, 'log', '--format=%s', 'origin/main..')).toBe('c.txt: mine')
  // ORIG_HEAD is where the branch stood before the rebase, so the second way starts from the same
  // place. The strategy "ours" makes their tip a parent but keeps the files as they are here,
  // after which the sync finds a remote that is fully contained.
  git(room.project, 'reset', '--hard', 'ORIG_HEAD')
  git(room.project, 'merge', '--strategy=ours', 'origin/main')
  expect(await run('sync')).toMatchObject({ state: 'succeeded' })
})

// Here the remote merely goes back to an ancestor. For git itself a push would then be an ordinary
// fast-forward and bring the removed commit back without a word, so the refusal has to come from
// knowing what the remote held before.
test('neither are they where nothing has come in their place', async () => {
  share()
  theyPush('b.txt', 'a secret\n')
  expect(await run('sync')).toMatchObject({ state: 'succeeded' })
  git(theirs, 'reset', '--hard', 'HEAD^')
  git(theirs, 'push', '--force')
  const stop = { state: 'failed', error: { code: 'REPLACED', remoteCommit: tip(theirs) } }
  // The first one doesn't know that yet.
  for (const operation of ['push', 'push', 'sync'] as const) expect(await run(operation)).toMatchObject(stop)
  expect([tip(remote), await current()]).toEqual([tip(theirs), expect.objectContaining({ state: 'failed' })])
  git(room.project, 'rebase', '--fork-point')
  // The project has no commit of its own here, so the rebase drops the removed one and ends
  // exactly at the remote's tip. With that the failure is settled and no longer told.
  expect([tip(room.project), await current()]).toEqual([tip(remote), null])
  // Whoever wants them back says so.
  git(room.project, 'reset', '--hard', 'ORIG_HEAD')
  expect(await run('push', { forceWithLease: tip(theirs) })).toMatchObject({ state: 'succeeded' })
  expect(await run('sync')).toMatchObject({ state: 'succeeded' })
})

// The counterpart to the refusals above. First the remote moves to a commit that the project
// already has, without origin/main here knowing of it; then the branch vanishes from the remote
// altogether. Neither takes anything of somebody else's away, so a plain push goes through both
// times.
test('a push goes on where the remote has moved to what is here anyway, or has lost the branch', async () => {
  share()
  const first = commit(room.project, 'b.txt', 'mine\n')
  commit(room.project, 'c.txt', 'mine, too\n')
  // From another clone, say.
  git(theirs, 'fetch', room.project, first)
  git(theirs, 'push', 'origin', `${first}:main`)
  expect(await run('push')).toMatchObject({ state: 'succeeded', completedSteps: ['push'] })
  commit(room.project, 'd.txt', 'new\n')
  git(remote, 'update-ref', '-d', 'refs/heads/main')
  expect(await run('push')).toMatchObject({ state: 'succeeded' })
  expect(tip(remote)).toBe(tip(room.project))
})

// A commit is made on main, pushed as "idea" and then taken off main again. When somebody merges
// "idea", it returns by way of origin/main, either below a merge commit or as the tip itself. That
// it once left main here must not make it count as rewritten.
test.each(['--no-ff', '--ff-only'])('what left a branch for another one comes back with it, merged there by %s', async (way) => {
  share()
  // Git notes when a branch moves by the second.
  vi.stubEnv('GIT_COMMITTER_DATE', '2026-05-04T10:00:00Z')
  commit(room.project, 'b.txt', 'for a branch of its own\n')
  git(room.project, 'push', 'origin', 'main:idea')
  git(room.project, 'reset', '--hard', 'HEAD^')
  // From here on commits and moves of branches carry the real time again; only the detour over
  // "idea" shares one and the same second.
  vi.stubEnv('GIT_COMMITTER_DATE', undefined)
  git(theirs, 'fetch')
  git(theirs, 'merge', way, 'origin/idea')
  git(theirs, 'push')
  commit(room.project, 'a.txt', 'mine\n')
  expect(await run('sync')).toMatchObject({ state: 'succeeded' })
})

test('a failure is told until somebody has put it right', async () => {
  share()
  const hook = join(remote, 'hooks/pre-receive')
  writeFileSync(hook, '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  commit(room.project, 'a.txt', 'mine\n')
  await run('sync')
  expect(await current()).toMatchObject({ state: 'failed', error: { code: 'FAILED' } })
  // Git runs a hook only if it is executable, so without that bit the remote accepts pushes again.
  chmodSync(hook, 0o644)
  // Pushed past the server, as from a terminal. The failure must go away all the same, so it is
  // judged by the state of the repository and not only by what the server did itself.
  git(room.project, 'push')
  expect(await current()).toBeNull()

  git(theirs, 'pull')
  theyPush('b.txt', 'theirs\n')
  commit(room.project, 'c.txt', 'mine\n')
  room.put({ 'project/a.txt': 'half a thought\n' })
  for (const operation of ['sync', 'pull'] as const) {
    await run(operation)
    expect(await current()).toMatchObject({ target: { operation }, error: { code: 'UNCOMMITTED_CHANGES' } })
  }
  // Git can merge in spite of the edit in a.txt, as their commit only brings b.txt. Once
  // origin/main is part of the branch, the pull that failed has nothing left to do.
  git(room.project, 'merge', 'origin/main')
  expect(await current()).toBeNull()
})

// The edit in a.txt does not touch the file that their commit brings, so git alone might go ahead.
// Both operations must refuse nevertheless, and neither the branch nor the remote may move.
test('a sync merges into nothing that is not committed, and sets commits on top where git is told to', async () => {
  share()
  const their = theyPush('b.txt', 'theirs\n')
  const own = commit(room.project, 'a.txt', 'mine\n')
  room.put({ 'project/a.txt': 'half a thought\n' })
  for (const operation of ['pull', 'sync'] as const)
    expect(await run(operation)).toMatchObject({ state: 'failed', error: { code: 'UNCOMMITTED_CHANGES' } })
  expect([tip(room.project), tip(remote)]).toEqual([own, their])
  git(room.project, 'restore', 'a.txt')
  // With this setting the sync rebases: the log has three commits in a row and no merge commit,
  // where the same situation otherwise gives four.
  git(room.project, 'config', 'pull.rebase', 'true')
  expect(await run('sync')).toMatchObject({ state: 'succeeded' })
  expect([tip(remote), git(remote, 'log', '--format=%s', 'main').split('\n')]).toEqual([
    tip(room.project),
    ['a.txt: mine', 'b.txt: theirs', 'a.txt: one'],
  ])
})

test('a pull takes submodules along that nobody has worked in', async () => {
  share()
  // Git does not clone submodules from a local path unless this is allowed. Written to the file
  // that GIT_CONFIG_GLOBAL names, it holds for the project and the second clone alike.
  git(room.project, 'config', '--file', join(room.disk, 'git.config'), 'protocol.file.allow', 'always')
  const library = join(room.outside, 'library')
  git(room.outside, 'init', 'library')
  const first = commit(library, 'lib.txt', 'one\n')
  for (const name of ['lib', 'used']) git(theirs, 'submodule', 'add', library, name)
  theyPush('b.txt', 'with a library\n')
  expect(await run('pull')).toMatchObject({ state: 'succeeded' })
  // Nobody has asked for them.
  expect(existsSync(join(room.project, 'lib/.git'))).toBe(false)
  // Only now do the submodules have files here, both at the first commit of the library. From this
  // point a pull has something to take along.
  git(room.project, 'submodule', 'update', '--init')
  const second = commit(library, 'lib.txt', 'two\n')
  for (const name of ['lib', 'used']) git(join(theirs, name), 'pull')
  theyPush('b.txt', 'with a newer one\n')
  writeFileSync(join(room.project, 'used/lib.txt'), 'mine\n')
  expect(await run('pull')).toMatchObject({ state: 'succeeded' })
  // Both were asked to go to the second commit. "lib" was untouched and follows; "used" has an
  // edited file and stays at the first, so that the edit is not lost.
  expect(['lib', 'used'].map((name) => tip(join(room.project, name), 'HEAD'))).toEqual([second, first])
  // One that somebody has moved on is no gap, and neither stands in the way of the next pull.
  const third = commit(library, 'lib.txt', 'three\n')
  // The fetch makes the third commit known before it is checked out. No commit of the project has
  // ever named it for "lib", and that is how findGap tells a submodule that was moved on from one
  // that was left behind.
  git(join(room.project, 'lib'), 'fetch')
  git(join(room.project, 'lib'), 'checkout', third)
  theyPush('c.txt', 'theirs\n')
  expect(await run('pull')).toMatchObject({ state: 'succeeded' })
  expect(tip(join(room.project, 'lib'), 'HEAD')).toBe(third)
})

// A delete carries the commit that the user saw as the tip of the branch. When the branch has
// moved on since then, it fails with a message about other commits, and the branch stays.
test('a branch is deleted on the remote only as it was seen there', async () => {
  share()
  git(theirs, 'push', 'origin', 'main:idea')
  const { name, push } = await findRemote()
  const to = { remote: name, endpoint: push, branch: 'idea' }
  const remove = async (seen: string) => {
    const { body } = await plan({ operation: 'delete', to, commit: seen })
    return act('execute', body.operationId)
  }
  const seen = tip(theirs)
  commit(theirs, 'b.txt', 'theirs\n')
  git(theirs, 'push', 'origin', 'main:idea')
  expect(await remove(seen)).toMatchObject({ state: 'failed', error: { message: expect.stringContaining('other commits') } })
  // The elements run from left to right: the first removal deletes the branch, the second finds it
  // gone already and counts as a success, and then only main is left.
  expect([(await remove(tip(theirs))).state, (await remove(tip(theirs))).state, git(remote, 'branch')]).toEqual([
    'succeeded',
    'succeeded',
    '* main',
  ])
})

// The second row contains the text of the first one as well, so the changed key has to be
// recognised before the general sentence about verification.
test.each([
  ['Host key verification failed.', 'UNKNOWN_HOST'],
  ['Host key for code.example has changed and you have requested strict checking.\nHost key verification failed.', 'CHANGED_HOST'],
  ['git@code.example: Permission denied (publickey).', 'AUTHENTICATION_REQUIRED'],
  ['ERROR: Permission to harbor/quay.git denied to ada.', 'AUTHENTICATION_REQUIRED'],
  ['ssh: connect to host code.example port 22: Connection timed out', 'UNREACHABLE'],
  ["fatal: unable to access 'https://code.example/': SSL certificate problem: self-signed certificate", 'UNTRUSTED_SERVER'],
])('"%s" is told as %s', async (words, code) => {
  room.put({ words: `${words}\nfatal: Could not read from remote repository.\n` })
  // Takes the place of ssh: it prints the prepared words to stderr and ends with 255, as ssh does
  // when it fails. Git appends the host and its command to this line, and the "#" turns them into
  // a comment for the shell.
  vi.stubEnv('GIT_SSH_COMMAND', `cat ${join(room.disk, 'words')} >&2; exit 255 #`)
  git(room.project, 'remote', 'set-url', 'origin', 'git@code.example:a.git')
  // The end of git's first line, twenty characters of it, must be found in the message: the user
  // gets the actual words and not just a code.
  expect(await run('push')).toMatchObject({
    state: 'failed',
    error: { code, message: expect.stringContaining(words.split('\n')[0]!.slice(-20)) },
  })
})

// The new branch follows nothing, so tracking is null and the comparison falls to main of the
// remote called "upstream". The project has one commit that is missing there and lacks the one
// that was pushed by theirs, hence 1 and 1.
test('a fork is compared with its original', async () => {
  share()
  theyPush('b.txt', 'theirs\n')
  git(room.project, 'remote', 'add', 'upstream', remote)
  git(room.project, 'fetch', 'upstream')
  git(room.project, 'switch', '--create=idea')
  commit(room.project, 'a.txt', 'mine\n')
  const status = async () => (await room.call<GitStatus>('GET', '/api/git/status', here())).body
  expect(await status()).toMatchObject({ tracking: null, upstreamComparison: { remote: 'upstream', branch: 'main', ahead: 1, behind: 1 } })
})

// Worktrees share the refs and objects of one repository. In each of the three rounds 80 branches
// move to a new commit, so four fetches at once want to update the same 80 refs, and each of them
// still has to succeed.
test('worktrees that fetch side by side do not get into each other’s way', async () => {
  share()
  const folders = [room.project, ...['one', 'two', 'three'].map((name) => join(room.project, name))]
  for (const folder of folders.slice(1)) git(room.project, 'worktree', 'add', folder)
  const fetchIn = async (directory: string, target: object) => {
    const { body } = await room.call<Transfer>('POST', calls, { directory }, { target, transportMode: 'system' })
    return (await act('execute', body.operationId)).state
  }
  for (const text of ['a', 'b', 'c']) {
    const made = commit(theirs, 'news.txt', text)
    const branches = Array.from({ length: 80 }, (_, index) => `${made}:refs/heads/b${index}`)
    git(theirs, 'push', 'origin', ...branches)
    const target = await targetOf('fetch')
    expect(await Promise.all(folders.map((folder) => fetchIn(folder, target)))).toEqual(folders.map(() => 'succeeded'))
  }
})

// The hook writes a line when the push begins and then waits for a second file, which keeps the
// operation running for as long as the test needs. Both plans have the same target, so they get
// the same id, and both calls to execute wait for the same end.
test('the same click in two windows is one push; another operation waits its turn', async () => {
  share()
  commit(room.project, 'a.txt', 'two\n')
  const log = join(room.disk, 'pushes')
  writeFileSync(
    join(room.project, '.git/hooks/pre-push'),
    `#!/bin/sh\necho push >> ${log}\nwhile [ ! -e ${log}.go ]; do sleep 0.05; done\n`,
    { mode: 0o755 },
  )
  const target = await targetOf('push')
  const [first, second] = [await plan(target), await plan(target)]
  expect(second.body.operationId).toBe(first.body.operationId)
  const ends = [act('execute', first.body.operationId), act('execute', second.body.operationId)]
  await expect.poll(() => existsSync(log)).toBe(true)
  expect(await current()).toMatchObject({ state: 'running' })
  const other = await plan(await targetOf('fetch'))
  // Planning is allowed while something runs; it is the execution that is turned away with "busy".
  expect(await room.call('POST', `${calls}/${other.body.operationId}/execute`)).toMatchObject({ status: 409, body: { code: 'busy' } })
  writeFileSync(`${log}.go`, '')
  expect((await Promise.all(ends)).map(({ state }) => state)).toEqual(['succeeded', 'succeeded'])
  // A single line in the log proves that git pushed once for the two clicks.
  expect((await promisify(execFile)('cat', [log])).stdout).toBe('push\n')
})

// The first push goes to a file address and is remembered as the last place. A target from before
// the change carries the old fingerprint and is refused as moved. A fresh one has the right
// fingerprint, but the host differs, so it passes only with isHostConfirmed. Nothing is executed
// at the new address; the plans are enough.
test('a push to another host than the last one is asked about, and one to a changed address is refused', async () => {
  git(room.project, 'remote', 'set-url', 'origin', `file://${remote}`)
  await run('push', { configureUpstream: true })
  const old = await targetOf('push')
  git(room.project, 'remote', 'set-url', 'origin', 'ssh://git@elsewhere.example/a.git')
  expect(await plan(old)).toMatchObject({ status: 409, body: { code: 'remote-moved' } })
  const target = await targetOf('push')
  expect(await plan(target)).toMatchObject({ status: 409, body: { code: 'other-host', last: `file://${remote}` } })
  expect(await plan(target, { isHostConfirmed: true })).toMatchObject({ status: 200 })
})

test('nothing is sent to a remote that nobody signs in to', async () => {
  await run('push', { configureUpstream: true })
  git(room.project, 'remote', 'set-url', 'origin', 'https://code.example/a.git')
  const { bindings } = room.services
  const checkout = await requireCheckout(room.project)
  const {
    repository,
    revision,
    remotes: [origin],
  } = await bindings.read(checkout)
  // The choice is stored with the fingerprints of both addresses. They are read after the address
  // was set, so they belong to the one in force. The revision that was read along with them goes
  // into the change as the expected one.
  const bound = { choice: { transport: 'anonymous' }, fetch: origin!.fetch.fingerprint, push: origin!.push.fingerprint } as const
  await bindings.change(checkout, { expectedRepositoryId: repository.repositoryId, expectedRevision: revision }, (held) => ({
    ...held,
    remotes: { origin: bound },
  }))
  expect(await findRemote()).toMatchObject({ isReadOnly: true })
  for (const operation of ['push', 'sync'] as const)
    expect(await plan(await targetOf(operation))).toMatchObject({ status: 409, body: { code: 'read-only' } })
  // Reading remains possible without an account, so a pull may be planned where push and sync are
  // not. It is not executed.
  expect(await plan(await targetOf('pull'))).toMatchObject({ status: 200 })
})

// To git, a name that begins with a dash is an option, and a colon in a branch makes it a refspec
// that leads to another branch. Such names must be turned away at the plan, before git gets to see
// them.
test.each([
  ['--upload-pack=touch x', 'main'],
  ['origin', '--all'],
  ['origin', 'main:refs/heads/other'],
])('the names "%s" and "%s" are refused', async (name, branch) => {
  const { push } = await findRemote()
  const target = { operation: 'push', branch: 'main', commit: tip(room.project), to: { remote: name, endpoint: push, branch } }
  expect((await plan(target)).status).toBeGreaterThanOrEqual(400)
})

// ---- the server is stopped in the middle

const open = () => NetworkOperations.open(room.services)

/**
 * Looks up the process that the server has noted for this operation in its data folder. The number
 * is used as a process group, hence the minus sign. Signal 0 sends nothing and only checks whether
 * the group exists; if it doesn't, kill throws and the answer is false. The operation must already
 * be in the file.
 */
function isNotedProcessRunning(id: string): boolean {
  const noted = JSON.parse(readFileSync(join(room.services.environment.dataDirectory, 'network-operations.json'), 'utf8')) as {
    plan: { process: number }
    operation: { operationId: string }
  }[]
  const { process: group } = noted.find(({ operation }) => operation.operationId === id)!.plan
  try {
    return process.kill(-group, 0)
  } catch {
    return false
  }
}

test('a push that a restart cut off is looked for at the remote', async () => {
  share()
  commit(room.project, 'a.txt', 'two\n')
  const go = join(room.disk, 'go')
  // The remote takes the commits, and the answer does not come.
  writeFileSync(join(remote, 'hooks/post-receive'), `#!/bin/sh\ntouch ${go}\nsleep 600\n`, { mode: 0o755 })
  const {
    body: { operationId },
  } = await plan(await targetOf('push'))
  const running = act('execute', operationId)
  await expect.poll(() => existsSync(go)).toBe(true)
  // The first server is still running. The second instance reads the same notes, as one would
  // after a restart, and has to find the operation there as running.
  const afterRestart = await open()
  expect(afterRestart.read(operationId).state).toBe('running')
  const joined = afterRestart.execute(operationId)
  // The old server's git ends with it.
  expect(await act('cancel', operationId)).toMatchObject({ state: 'succeeded' })
  // The remote had already taken the commits when the operation was cancelled, and that can't be
  // undone. So the cancelling, the first call and the one after the restart all have to report
  // success.
  expect([(await running).state, (await joined).state]).toEqual(['succeeded', 'succeeded'])
})

test('git finishes a merge that a restart left alone, and its end is told', async () => {
  share()
  const [begun, go] = [join(room.disk, 'begun'), join(room.disk, 'go')]
  // The filter runs while git writes a.slow into the work tree, so the merge stops half way until
  // the second file appears. Then cat hands the content on unchanged. It is configured only in the
  // project, so the other clone commits the file without delay.
  git(room.project, 'config', 'filter.slow.smudge', `touch ${begun}; while [ ! -e ${go} ]; do sleep 0.05; done; cat`)
  writeFileSync(join(theirs, '.gitattributes'), '*.slow filter=slow\n')
  const their = theyPush('a.slow', 'theirs\n')
  const {
    body: { operationId },
  } = await plan(await targetOf('pull'))
  const running = act('execute', operationId)
  await expect.poll(() => existsSync(begun)).toBe(true)
  // A server stopped before it has noted its git would not find it again.
  await expect.poll(() => isNotedProcessRunning(operationId)).toBe(true)
  const joined = (await open()).execute(operationId)
  writeFileSync(go, '')
  expect(await joined).toMatchObject({ state: 'succeeded', completedSteps: ['fetch', 'pull'] })
  expect([tip(room.project), git(room.project, 'status', '--porcelain')]).toEqual([their, ''])
  await running
})

test('a push that waits for a server that does not answer is cancelled at once', async () => {
  // Instead of ssh, this leaves a mark and then sleeps for ten minutes. The test can pass only if
  // cancelling ends the waiting process as well.
  vi.stubEnv('GIT_SSH_COMMAND', `touch ${join(room.disk, 'asked')}; sleep 600 #`)
  git(room.project, 'remote', 'set-url', 'origin', 'git@code.example:a.git')
  const {
    body: { operationId },
  } = await plan(await targetOf('push'))
  const running = act('execute', operationId)
  await expect.poll(() => existsSync(join(room.disk, 'asked'))).toBe(true)
  expect([(await act('cancel', operationId)).state, (await running).state, await current()]).toEqual(['cancelled', 'cancelled', null])
})

/** Begins, and is cancelled in a hook that hangs. Until then somebody stages a new file. */
async function cancelInHook(operation: 'pull' | 'sync', hook: string): Promise<Transfer> {
  const begun = join(room.disk, 'begun')
  // One test calls this twice. A mark left by the first round would end the wait below before the
  // second hook has even begun.
  rmSync(begun, { force: true })
  writeFileSync(join(room.project, '.git/hooks', hook), `#!/bin/sh\ntouch ${begun}\nsleep 600\n`, { mode: 0o755 })
  const { operationId } = (await plan(await targetOf(operation))).body
  const running = act('execute', operationId)
  await expect.poll(() => existsSync(begun), { timeout: 10_000 }).toBe(true)
  writeFileSync(join(room.project, 'new.txt'), 'mine\n')
  git(room.project, 'add', 'new.txt')
  // Whoever cancels and whoever waits for the execution must get the same account of how it ended.
  expect(await act('cancel', operationId)).toEqual(await running)
  return running
}
const isMerging = () => existsSync(join(room.project, '.git/MERGE_HEAD'))

// This hook runs when the merge is complete, so the step "pull" counts as done in both cases. A
// pull has nothing more to do and has succeeded. A sync would still have to push, so it is
// cancelled and the remote stays at their commit.
test.each([
  ['pull', 'succeeded'],
  ['sync', 'cancelled'],
] as const)('a %s that is cancelled in a hook after its merge has merged', async (operation, state) => {
  share()
  if (operation === 'sync') commit(room.project, 'a.txt', 'two\n')
  const their = theyPush('b.txt', 'theirs\n')
  expect(await cancelInHook(operation, 'post-merge')).toMatchObject({ state, completedSteps: ['fetch', 'pull'] })
  expect([isMerging(), git(room.project, 'status', '--porcelain'), tip(remote)]).toEqual([false, 'A  new.txt', their])
  // Git answers this with its exit code alone, so there is no output to compare.
  git(room.project, 'merge-base', '--is-ancestor', their, 'HEAD')
})

// Both hooks run before the merge commit is written. Only the fetch is complete, and the merge
// stays open with the files of both sides in the index.
test.each(['pre-merge-commit', 'commit-msg'])(
  'a sync that is cancelled in the hook %s leaves a merge to finish or to abort',
  async (hook) => {
    share()
    const own = commit(room.project, 'a.txt', 'two\n')
    const their = theyPush('b.txt', 'theirs\n')
    const end = (action: string) => room.call('POST', `/api/git/operation/${action}`, here(), { operation: 'merge' })
    expect(await cancelInHook('sync', hook)).toMatchObject({ state: 'cancelled', completedSteps: ['fetch'] })
    expect(await end('abort')).toMatchObject({ status: 200 })
    // Aborting brings the branch back to the own commit. The file that somebody staged in the
    // meantime must survive, although it is no longer staged.
    expect([isMerging(), git(room.project, 'status', '--porcelain'), tip(room.project)]).toEqual([false, '?? new.txt', own])

    await cancelInHook('sync', hook)
    // With the hook emptied, the merge can be continued without hanging again.
    writeFileSync(join(room.project, '.git/hooks', hook), '')
    expect(await end('continue')).toMatchObject({ status: 200 })
    // The parents come before the subject, so their commit has to be the last parent, followed
    // directly by the merge message that names origin/main.
    expect(git(room.project, 'log', '-1', '--format=%P %s')).toMatch(new RegExp(` ${their} Merge .*origin/main`))
  },
)

// ---- over http

let web: Server | undefined
afterEach(() => void web?.close())

/** Git's own server behind a password. `cut` ends the connection in the middle of a push. */
async function serveOverHttp({ cut = false } = {}): Promise<string> {
  const backend = join(git(room.project, '--exec-path'), 'git-http-backend')
  git(remote, 'config', 'http.receivepack', 'true')
  // Passes requests on to git's CGI program: method, path and some headers go in as variables, the
  // body through stdin. Without the right password the answer is 401 with a challenge, upon which
  // git looks for credentials.
  web = createServer((request, response) => {
    const [path = '', query = ''] = request.url!.split('?')
    if (request.headers.authorization !== `Basic ${btoa('mira:secret')}`) {
      response.writeHead(401, { 'www-authenticate': 'Basic realm="git"' }).end()
      return
    }
    const child = spawn(backend, {
      env: {
        ...process.env,
        GIT_PROJECT_ROOT: room.outside,
        GIT_HTTP_EXPORT_ALL: '1',
        PATH_INFO: path,
        QUERY_STRING: query,
        REMOTE_USER: 'mira',
        REQUEST_METHOD: request.method,
        CONTENT_TYPE: request.headers['content-type'],
        HTTP_CONTENT_ENCODING: request.headers['content-encoding'],
        GIT_PROTOCOL: request.headers['git-protocol'] as string | undefined,
      },
    })
    request.pipe(child.stdin)
    const parts: Buffer[] = []
    child.stdout.on('data', (part: Buffer) => parts.push(part))
    child.on('close', () => {
      // The program has ended by now, so the remote already holds the commits when the socket is
      // destroyed. This applies only to the POST that carries them; the requests before it are
      // answered as usual.
      if (cut && path.endsWith('receive-pack') && request.method === 'POST') return void request.socket.destroy()
      const answer = Buffer.concat(parts)
      const end = answer.indexOf('\r\n\r\n')
      const headers = answer
        .subarray(0, end)
        .toString()
        .split('\r\n')
        .map((line) => line.split(': ') as [string, string])
      // CGI reports the status as a header among the others, and none at all means 200. It is
      // taken out and parsed, so "404 Not Found" becomes 404. The body begins four bytes after the
      // end of the headers, behind the blank line.
      const { Status: status, ...others } = Object.fromEntries(headers)
      response.writeHead(Number.parseInt(status ?? '200', 10), others).end(answer.subarray(end + 4))
    })
  })
  // Port 0 lets the system pick a free one, so the address is known only after the server listens.
  await new Promise<void>((resolve) => web!.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(web.address() as AddressInfo).port}/remote.git`
  git(room.project, 'remote', 'set-url', 'origin', address)
  return address
}

/**
 * The store expects one address per line with name and password before the host. The path is cut
 * off, as git asks for credentials by host unless it is told to include the path.
 */
function keepPassword(address: string): void {
  room.put({ passwords: `${address.replace('//', '//mira:secret@').replace('/remote.git', '')}\n` })
  git(room.project, 'config', 'credential.helper', `store --file=${join(room.disk, 'passwords')}`)
}

test('a server that wants a password fails at once, and the stored one is used', async () => {
  // A program of the desktop that would ask on its screen.
  room.put({ ask: '#!/bin/sh\nsleep 600\n' })
  // If git did start this program, the push would wait for ten minutes and the test would run out
  // of time. So the failure has to come without anybody being asked.
  chmodSync(join(room.disk, 'ask'), 0o755)
  vi.stubEnv('SSH_ASKPASS', join(room.disk, 'ask'))
  const address = await serveOverHttp()
  expect(await run('push')).toMatchObject({ state: 'failed', error: { code: 'AUTHENTICATION_REQUIRED' } })
  keepPassword(address)
  expect(await run('push')).toMatchObject({ state: 'succeeded' })
})

test('a push whose connection broke after the remote took it has succeeded', async () => {
  keepPassword(await serveOverHttp({ cut: true }))
  const first = tip(room.project)
  const ended = await run('push')
  expect([tip(remote), ended.state]).toEqual([first, 'succeeded'])
  // Git moves this ref after a push only when it hears from the remote that it was accepted. That
  // answer was lost here, and the ref must be right nevertheless.
  expect(git(room.project, 'rev-parse', 'refs/remotes/origin/main')).toBe(first)
})
