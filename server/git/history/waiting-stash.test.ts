/*
 * Runs real git in a temporary project and calls the server over HTTP, to see that uncommitted
 * changes survive merges, rebases, picks, reverts and stashes. Each test gets a new room with the
 * same small history, and all helpers work on that shared room. Scripts put into .git as hooks or
 * as a signing program make git fail or wait at a chosen moment, and a file that they touch tells
 * the test when this is reached. The results are mostly compared as file contents, short status
 * and the list of stashes.
 */
import { chmodSync, existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CreatedWorktree, GitStatus } from '../../../src/contract/git'
import type { GitOperation, MergeResult } from '../../../src/contract/git-history'
import type { TestRoom } from '../../files/test-room'
import { fillOnce, serveGitRoom } from '../test-repositories'

// Whoever begins with changes has them again in the end, whatever came between.

let room: TestRoom

/**
 * Trimming also takes the leading space of the first status line. An unstaged change, " M
 * edited.txt", is therefore expected as "M edited.txt" when it comes first, but keeps its space on
 * later lines. Contents read by "git show" lose their last newline likewise.
 */
const git = (...args: string[]) => room.git(room.project, ...args).trim()
const post = async <Answer>(path: string, body: object) => {
  return room.call<Answer & { error?: string; code?: string }>('POST', `/api/git/${path}`, { directory: room.project }, body)
}
const readStatus = async () => (await room.call<GitStatus>('GET', '/api/git/status', { directory: room.project })).body
const put = (files: Record<string, string>) => {
  room.put(Object.fromEntries(Object.entries(files).map(([path, text]) => [`project/${path}`, text])))
}
/**
 * Adds everything in the working tree, not only the given files. With an empty object it commits
 * what a test has written before.
 */
const commit = (message: string, files: Record<string, string>) => {
  put(files)
  git('add', '.')
  git('commit', `--message=${message}`)
}

/**
 * From "First", main goes on with "Early" and "Late", and "clean" with "Theirs"; "conflict" adds
 * one commit to "clean". Main and "clean" change different files, so they merge by themselves.
 * With "conflict", both.txt is "early" on one side and "theirs" on the other.
 */
const fill = fillOnce(() => {
  git('init', '--initial-branch=main')
  commit('First', { 'both.txt': 'one\n', 'staged.txt': 'one\n', 'edited.txt': 'one\n' })
  git('switch', '--create=clean')
  // The changes of the user are in the way of all of them.
  commit('Theirs', { 'theirs.txt': 'theirs\n', 'edited.txt': 'one\nlast\n', 'staged.txt': 'one\nlast\n' })
  git('switch', '--create=conflict')
  commit('Conflict', { 'both.txt': 'theirs\n' })
  git('switch', 'main')
  commit('Early', { 'both.txt': 'early\n' })
  commit('Late', { 'late.txt': 'late\n' })
})
// The room has to be assigned first, because the commands in fill reach the project through that
// variable.
beforeEach(async () => {
  room = await serveGitRoom()
  fill(room)
})
afterEach(() => room.close())

/**
 * Inside .git the script stays out of the status and of "git add .". It must be executable, or git
 * would pass over it as a hook.
 */
const program = (path: string, script: string) => {
  put({ [`.git/${path}`]: `#!/bin/sh\n${script}\n` })
  chmodSync(join(room.project, '.git', path), 0o755)
}
const hook = 'hooks/prepare-commit-msg'
const removeHook = () => rmSync(join(room.project, '.git', hook))

type Branch = 'clean' | 'conflict'

/** With the call that begins it. */
const operations: [GitOperation, string, (branch: Branch) => object][] = [
  ['merge', 'merge', (branch) => ({ branch })],
  ['rebase', 'rebase', (branch) => ({ onto: branch })],
  ['cherry-pick', 'cherry-pick', (branch) => ({ hash: git('rev-parse', branch) })],
  ['revert', 'revert-commit', (branch) => ({ hash: git('rev-parse', branch === 'clean' ? 'main' : branch) })],
]

/**
 * What holds an operation up, how that is set up and removed, and how the operation then ends. A
 * conflict needs no preparation, since the branch itself brings it.
 */
type Hindrance = { branch: Branch; prepare?: () => void; mend: () => void; end: 'continue' | 'abort' }

const hindrances: Record<string, Hindrance> = {
  'a conflict': {
    branch: 'conflict',
    // The user's changes are put away at this point, so "git add ." stages the resolution and
    // nothing of theirs.
    mend() {
      put({ 'both.txt': 'both\n' })
      git('add', '.')
    },
    end: 'continue',
  },
  'a key that asks for its passphrase': {
    branch: 'clean',
    prepare() {
      program('sign', 'exit 2')
      git('config', 'gpg.program', join(room.project, '.git/sign'))
      git('config', 'commit.gpgSign', 'true')
    },
    // Git takes a signature only if the program reports SIG_CREATED on its status output, which is
    // the error stream here. Reading all input first keeps git from writing into a closed pipe.
    mend: () => program('sign', 'cat >/dev/null; echo "[GNUPG:] SIG_CREATED " >&2; echo signed'),
    end: 'continue',
  },
  'a hook that refuses': { branch: 'clean', prepare: () => program(hook, 'exit 1'), mend: removeHook, end: 'abort' },
  'somebody who stops it': {
    branch: 'clean',
    // Of these only a merge runs the first, before git has noted that it is one.
    prepare: () => ['hooks/pre-merge-commit', hook].forEach((name) => program(name, 'touch .git/waits; sleep 20')),
    mend: removeHook,
    end: 'abort',
  },
}

// Crosses the four operations with the four hindrances, which makes 16 cases. The two names stand
// first in each row because the title is filled from them in that order.
test.each(operations.flatMap((operation) => Object.keys(hindrances).map((name) => [operation[0], name, operation] as const)))(
  'a %s held up by %s loses no change that was there before',
  async (operation, name, [, path, bodyOf]) => {
    const { branch, prepare, mend, end } = hindrances[name]!
    const before = git('rev-parse', 'HEAD')
    prepare?.()
    // One file is staged, one is only edited and one is new, as git has to put away and bring back
    // each kind in its own way.
    put({ 'staged.txt': 'mine\none\n', 'edited.txt': 'mine\none\n', 'new.txt': 'mine\n' })
    git('add', 'staged.txt')
    const answer = post<MergeResult>(path, { ...bodyOf(branch), stash: 'Before' })
    // The file shows that a hook is running, so the stop hits git in the middle of its work. The
    // hook sleeps for 20 seconds, longer than the 10 allowed for this wait, and can't end by
    // itself before.
    if (name === 'somebody who stops it') {
      await vi.waitFor(() => expect(existsSync(join(room.project, '.git/waits'))).toBe(true), 10_000)
      await post('stop', {})
    }
    expect((await answer).body.conflict).toBe(branch === 'conflict' ? true : undefined)
    mend()
    const { attentionReason, waitingStash } = await readStatus()
    expect(attentionReason).toBe(operation)
    // Popping by hand is refused while the operation is in progress. Otherwise the stash would
    // land in a half-finished merge and be gone when the operation ends.
    expect((await post('stashes/pop', { commit: waitingStash })).body.code).toBe('operation-in-progress')
    expect((await post(`operation/${end}`, { operation })).body).not.toHaveProperty('error')
    const isDone = end === 'continue'
    // The line "last" comes with the commit "Theirs" and so only where that was brought in. A
    // revert never brings it, and a cherry-pick of "conflict" takes just the tip, which changes
    // nothing but both.txt. Picking "clean" does bring it: "mine" above and "last" below the old
    // line.
    const mine =
      isDone && operation !== 'revert' && !(operation === 'cherry-pick' && branch === 'conflict') ? 'mine\none\nlast\n' : 'mine\none\n'
    const text = (file: string) => readFileSync(join(room.project, file), 'utf8')
    expect([text('staged.txt'), text('edited.txt'), text('new.txt')]).toEqual([mine, mine, 'mine\n'])
    expect(git('status', '--porcelain').split('\n')).toEqual(['M edited.txt', 'M  staged.txt', '?? new.txt'])
    expect([(await readStatus()).attentionReason, git('stash', 'list')]).toEqual([undefined, ''])
    expect(git('rev-parse', 'HEAD') === before).toBe(!isDone)
  },
)

test.each([[['staged.txt']], [['staged.txt', 'both.txt']]])(
  'changes that a merged branch began with come back as what became of them there, with %j staged',
  async (staged) => {
    // The same half-done text is committed on "begun" and also lies uncommitted on main. After the
    // merge the files say "done" while the stash still says "half". Since "half" is found in the
    // commits that came in, the newer version is kept and no conflict is reported.
    const mine = { 'both.txt': 'early\nhalf\n', 'new.txt': 'half\n' }
    git('switch', '--create=begun')
    commit('What was not committed', mine)
    commit('Done', { 'both.txt': 'early\ndone\n', 'new.txt': 'done\n' })
    git('switch', 'main')
    put({ ...mine, 'edited.txt': 'mine\n', 'staged.txt': 'staged\n' })
    git('add', ...staged)
    // Edited once more after staging, so the file has one version in the index and another on
    // disk. Both have to return, which the "MM" and the staged text below show.
    put({ 'staged.txt': 'edited\n' })
    expect((await post<MergeResult>('merge', { branch: 'begun', stash: 'Before' })).body).toEqual({ conflict: false, conflictFiles: [] })
    expect([git('diff', '--name-only', 'begun'), git('status', '--porcelain'), git('show', ':staged.txt'), git('stash', 'list')]).toEqual([
      'edited.txt\nstaged.txt',
      'M edited.txt\nMM staged.txt',
      'staged',
      '',
    ])
  },
)

test('changes wait for the commit of a merge that git leaves to the user', async () => {
  // Git then merges without conflict but stops before the commit. The merge is still in progress
  // although the answer names no conflict, so the stash has to wait.
  git('config', 'branch.main.mergeOptions', '--no-commit')
  put({ 'staged.txt': 'mine\none\n' })
  git('add', 'staged.txt')
  const { body } = await post<MergeResult>('merge', { branch: 'clean', stash: 'Before' })
  expect([body, (await readStatus()).attentionReason]).toEqual([{ conflict: false, conflictFiles: [] }, 'merge'])
  await post('operation/continue', { operation: 'merge' })
  // One merge commit exists and staged.txt is still staged, so the user's change did not slip into
  // that commit.
  expect([git('rev-list', '--count', '--merges', 'HEAD'), git('status', '--porcelain'), git('stash', 'list')]).toEqual([
    '1',
    'M  staged.txt',
    '',
  ])
})

test('a merge that is stopped in its last hook has merged, and what git itself had put away is back', async () => {
  git('config', 'merge.autoStash', 'true')
  // Git runs this hook after the merge is complete. Stopping it there can't undo the merge, so the
  // answer has to be that of a success.
  program('hooks/post-merge', 'touch .git/waits; sleep 20')
  put({ 'edited.txt': 'mine\none\n' })
  const answer = post<MergeResult>('merge', { branch: 'clean' })
  await vi.waitFor(() => expect(existsSync(join(room.project, '.git/waits'))).toBe(true), 10_000)
  await post('stop', {})
  expect((await answer).body).toEqual({ conflict: false, conflictFiles: [] })
  expect([(await readStatus()).attentionReason, git('status', '--porcelain'), git('stash', 'list')]).toEqual([
    undefined,
    'M edited.txt',
    '',
  ])
})

test.each(['merge', 'rebase'] as const)(
  'what git itself had put away for a %s is back when that is aborted, or it is told why not',
  async (operation) => {
    git('config', `${operation}.autoStash`, 'true')
    git('switch', '--create=other')
    commit('Other', { 'both.txt': 'other\n' })
    git('switch', 'main')
    commit('Mine', { 'both.txt': 'mine\n' })
    // A merge reads "branch" and a rebase reads "onto", so one body serves both. No stash is asked
    // for, which leaves the putting away to git's own setting.
    const begin = () => post<MergeResult>(operation, { branch: 'other', onto: 'other' })
    const abort = async () => (await post<MergeResult>('operation/abort', { operation })).body.restoreFailure
    put({ 'late.txt': 'mine\n' })
    expect((await begin()).body.conflict).toBe(true)
    // All worktrees share the stashes.
    git('worktree', 'add', '../other', 'other')
    // Another worktree makes a stash while the operation waits. The newest stash is now a foreign
    // one: the abort must bring back "mine" and leave the other in the list.
    room.put({ 'other/late.txt': 'other\n' })
    room.git(join(room.disk, 'other'), 'stash')
    expect(await abort()).toBeUndefined()
    const text = () => readFileSync(join(room.project, 'late.txt'), 'utf8')
    expect([text(), git('stash', 'list', '--format=%gs')]).toEqual(['mine\n', expect.stringMatching(/^WIP on other: .*$/)])

    await begin()
    // The same file is changed while its old version is put away. The abort must not write over
    // "agent", so it names the file in restoreFailure and keeps "mine" as the newest stash.
    put({ 'late.txt': 'agent\n' })
    expect(await abort()).toContain('late.txt')
    expect([text(), git('show', 'stash:late.txt')]).toEqual(['agent\n', 'mine'])
  },
)

test.each(['operation/continue', 'commit'])(
  'what git itself had put away for a merge that ends by %s is back, or it is told why not',
  async (path) => {
    git('config', 'merge.autoStash', 'true')
    const end = async (change: Record<string, string>) => {
      put({ 'late.txt': 'mine\n' })
      await post('merge', { branch: 'conflict' })
      put({ 'both.txt': 'both\n' })
      git('add', '.')
      // Written after "git add", so this change is in the way on disk but not part of the merge
      // commit.
      put(change)
      const files = git('diff', '--cached', '--name-only').split('\n')
      return (await post<MergeResult>(path, { operation: 'merge', message: '', files, stage: false })).body.restoreFailure
    }
    expect([await end({}), git('status', '--porcelain'), git('stash', 'list')]).toEqual([undefined, 'M late.txt', ''])
    // Takes back the merge commit and the restored change, so the second round starts from the
    // same state as the first.
    git('reset', '--hard', 'HEAD~')
    expect([await end({ 'late.txt': 'agent\n' }), git('show', 'stash:late.txt')]).toEqual([expect.stringContaining('late.txt'), 'mine'])
  },
)

test('a hook that fails when all files are there holds up neither a switch nor a new worktree, a stash or the end of a conflict', async () => {
  git('bisect', 'start', 'HEAD', 'HEAD~2')
  // Git passes on the exit code of this hook although the files are all in place by then. Each
  // call below must look at what was reached and not at that code alone.
  program('hooks/post-checkout', 'echo "git-lfs was not found" >&2; exit 2')
  expect((await post('operation/abort', { operation: 'bisect' })).body).not.toHaveProperty('error')
  const { current, attentionReason } = await readStatus()
  expect([current, attentionReason]).toEqual(['main', undefined])
  for (const request of [{ newBranch: 'next' }, { branch: 'main' }])
    expect((await post('checkout', request)).body).not.toHaveProperty('error')
  const { body } = await post<CreatedWorktree>('worktrees', { mode: 'new', branchName: 'idea' })
  expect(body.bootstrapStatus.status).toBe('ready')
  put({ 'new.txt': 'mine\n', 'announced.txt': 'mine\n' })
  renameSync(join(room.project, 'late.txt'), join(room.project, 'renamed.txt'))
  // The index now knows these files by name but without content, and git refuses to stash such
  // entries. They are expected back as plain new files, with late.txt still missing.
  git('add', '--intent-to-add', 'announced.txt', 'renamed.txt')
  expect((await post('merge', { branch: 'clean', stash: 'Before' })).body).not.toHaveProperty('restoreFailure')
  expect([git('status', '--porcelain'), git('stash', 'list')]).toEqual(['D late.txt\n?? announced.txt\n?? new.txt\n?? renamed.txt', ''])
  expect((await post<MergeResult>('merge', { branch: 'conflict' })).body.conflictFiles).toEqual(['both.txt'])
  expect((await post('choose-side', { path: 'both.txt', side: 'incoming' })).body).not.toHaveProperty('error')
})

test('a stash is not applied to files in conflict, where git would bring only half of it', async () => {
  put({ 'edited.txt': 'mine\none\n', 'new.txt': 'mine\n' })
  const { commit: stash } = (await post<{ commit: string }>('stashes', {})).body
  put({ 'edited.txt': 'other\n' })
  commit('Other', {})
  expect((await post('stashes/apply', { commit: stash })).body.code).toBe('stash-conflict')
  // The first try brought the new file in spite of the conflict. It is removed so that the check
  // below can tell whether the refused pop has brought anything.
  rmSync(join(room.project, 'new.txt'))
  expect((await post('stashes/pop', { commit: stash })).body.code).toBe('conflicts-left')
  expect([existsSync(join(room.project, 'new.txt')), git('stash', 'list')]).toEqual([false, expect.stringContaining('WIP on main')])
})

/** Begins once git has stored the stash. Like any program it waits for the index, and then holds it for a while. */
const holdIndex = (work: string) => {
  // With "set -C" the shell creates the lock only if there is none, just as git does, so two
  // holders can't have it at once. The given work has to remove the lock, or git would wait in
  // vain.
  program('hold', `until (set -C; : >.git/index.lock) 2>/dev/null; do :; done; touch .git/held; sleep 0.4; ${work}`)
  // Acts once, when a change of refs/stash has been committed, and lets git go on only after the
  // lock is held. The last "true" makes the hook succeed in all other cases, since a failure could
  // end git's change of a ref.
  program(
    'hooks/reference-transaction',
    `[ "$1" = committed ] && [ ! -e .git/held ] && grep -q refs/stash && { .git/hold >/dev/null 2>&1 & until [ -e .git/held ]; do :; done; }\ntrue`,
  )
}

test('a program that holds the index for a moment tears no stash apart', async () => {
  holdIndex('rm .git/index.lock')
  put({ 'edited.txt': 'mine\none\n', 'new.txt': 'mine\n' })
  expect((await post<MergeResult>('merge', { branch: 'clean', stash: 'Before' })).body).toEqual({ conflict: false, conflictFiles: [] })
  // The first value proves that the lock was really taken. Without it the test would also pass if
  // the hook had never run.
  expect([existsSync(join(room.project, '.git/held')), git('status', '--porcelain'), git('stash', 'list')]).toEqual([
    true,
    'M edited.txt\n?? new.txt',
    '',
  ])
})

test('a file that an agent adds while a stash waits for the index is not lost', async () => {
  // The lock is still held here, so "git add" works on a copy of the index. The copy replaces the
  // real one before the lock goes, so whoever waited finds added.txt already staged.
  holdIndex(
    'echo agent >added.txt; cp .git/index .git/next; GIT_INDEX_FILE=.git/next git add added.txt; mv .git/next .git/index; rm .git/index.lock',
  )
  put({ 'edited.txt': 'mine\none\n' })
  expect((await post<MergeResult>('merge', { branch: 'clean', stash: 'Before' })).body).toEqual({ conflict: false, conflictFiles: [] })
  expect([existsSync(join(room.project, '.git/held')), git('status', '--porcelain')]).toEqual([true, 'A  added.txt\n M edited.txt'])
})
