/*
 * Checks that the work of a worktree can be counted, kept as a commit below refs/morvalen/ and
 * compared once the worktree is gone. Each test begins with a project of one commit and a worktree
 * on the branch lane, and start is the commit where both stand. The results are read from the
 * project's folder, as worktrees share one store of objects.
 */
import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CreatedWorktree } from '../../../src/contract/git'
import type { GitDiff } from '../../../src/contract/git-changes'
import type { RangeFiles } from '../../../src/contract/git-history'
import type { WorktreeDiffStat, WorktreeSnapshot } from '../../../src/contract/git-worktrees'
import type { TestRoom } from '../../files/test-room'
import { serveGitRoom } from '../test-repositories'

let room: TestRoom
let worktree: string
let start: string

beforeEach(async () => {
  room = await serveGitRoom()
  room.put({ 'project/a.txt': 'one\n', 'project/.gitignore': 'ignored\n' })
  git('init', '--initial-branch=main')
  git('add', '.')
  git('commit', '--message=First')
  start = git('rev-parse', 'HEAD')
  const { body } = await room.call<CreatedWorktree>(
    'POST',
    '/api/git/worktrees',
    { directory: room.project },
    { mode: 'new', branchName: 'lane' },
  )
  worktree = body.path
  expect(body.bootstrapStatus.startCommit).toBe(start)
})
afterEach(() => room.close())

const git = (...args: string[]) => room.git(room.project, ...args).trim()
const inWorktree = (...args: string[]) => room.git(worktree, ...args)
const put = (files: Record<string, string>) => {
  // room.put counts from room.disk, so that part is cut off. This holds only while the worktree
  // lies below it.
  return room.put(Object.fromEntries(Object.entries(files).map(([path, text]) => [join(worktree.slice(room.disk.length), path), text])))
}
const ask = async <Answer>(path: string, directory: string, query = {}) => {
  return (await room.call<Answer>('GET', `/api/git/${path}`, { directory, ...query })).body
}
const snapshot = (ref: string, directory = worktree) => {
  return room.call<WorktreeSnapshot>('POST', '/api/git/worktrees/snapshot', { directory }, { ref })
}

test('what a worktree has done since its beginning can be counted, kept and compared, and outlives it', async () => {
  put({ 'a.txt': 'one\ntwo\n' })
  inWorktree('commit', '--all', '--message=Second')
  put({ 'a.txt': 'two\n', 'staged.txt': 'x\n', 'new file.txt': 'y\n', ignored: 'z\n' })
  inWorktree('add', 'staged.txt')
  // A commit would run the first and a change of any ref the second. Taking a snapshot has to set
  // off neither.
  for (const hook of ['pre-commit', 'reference-transaction']) {
    room.put({ [`project/.git/hooks/${hook}`]: `#!/bin/sh\ntouch ${join(room.disk, 'ran')}\n` })
    chmodSync(join(room.project, '.git/hooks', hook), 0o755)
  }
  const before = inWorktree('status', '--porcelain')
  // Counted from start: a.txt went from "one" to "two", which is one line more and one less, and
  // the staged and the untracked file add a line each. The ignored file doesn't count.
  expect(await ask('worktrees/diff-stat', worktree)).toEqual({ stat: { files: 3, insertions: 3, deletions: 1 } satisfies WorktreeDiffStat })
  expect(await ask('worktrees/diff-stat', room.project)).toEqual({ stat: null })

  const { body } = await snapshot('refs/morvalen/runs/one/a')
  expect(body).toMatchObject({ head: inWorktree('rev-parse', 'HEAD').trim(), start })
  expect([inWorktree('status', '--porcelain'), existsSync(join(room.disk, 'ran'))]).toEqual([before, false])

  await room.call('DELETE', '/api/git/worktrees', { directory: room.project }, { directory: worktree, deleteLocalBranch: true })
  // With the branch deleted as well, only the snapshot's ref keeps these objects. body.head is
  // read after this, too, so it has to be reachable from there.
  git('gc', '--prune=now')
  const { files } = await ask<RangeFiles>('range-files', room.project, { base: body.head, head: body.commit })
  expect(files.map(({ path }) => path)).toEqual(['a.txt', 'new file.txt', 'staged.txt'])
  const [whole, single] = [
    await ask<GitDiff>('whole-diff', room.project, { since: start, until: body.commit }),
    await ask<GitDiff>('diff', room.project, { since: body.head, until: body.commit, path: 'a.txt' }),
  ]
  // From start, "one" became "two"; from head, where a.txt had both lines, "one" only goes. The
  // pattern wants something other than a plus in second place, which passes over the "+++"
  // headers.
  expect([whole.diff.match(/^\+[^+].*$/gm), single]).toEqual([
    ['+two', '+y', '+x'],
    { diff: expect.stringContaining('\n-one\n two\n'), isCut: false, reachesEnd: true },
  ])
})

test.each([
  ['goes along when the one in its place has its commits', ['precious'], false],
  ['stays when it alone has some', ['other', 'main'], true],
])('the branch that a worktree was made with %s', async (_name, next, isKept) => {
  // precious is created from here and has this commit, too, so lane can go. other begins at main,
  // and deleting lane would lose the commit.
  inWorktree('commit', '--allow-empty', '--message=More')
  inWorktree('switch', '--create', ...next)
  const body = { directory: worktree, deleteLocalBranch: false, deleteOwnBranch: true }
  await room.call('DELETE', '/api/git/worktrees', { directory: room.project }, body)
  expect(git('branch', '--format=%(refname:short)').split('\n').toSorted()).toEqual([...(isKept ? ['lane'] : []), 'main', next[0]])
})

test('a snapshot has a name of its own, and goes after a month', async () => {
  // The second name begins as it should but climbs out to a branch, so looking at the beginning
  // alone isn't enough.
  for (const ref of ['refs/heads/main', 'refs/morvalen/../heads/main']) expect((await snapshot(ref)).status).toBeGreaterThanOrEqual(400)
  git('update-ref', 'refs/morvalen/new', 'HEAD')
  // Git takes the committer date from here, so the commit behind old, and no other, is years of
  // age.
  vi.stubEnv('GIT_COMMITTER_DATE', '2020-01-01T00:00:00Z')
  git('update-ref', 'refs/morvalen/old', git('commit-tree', '-m', 'Old', 'HEAD^{tree}'))
  vi.unstubAllEnvs()
  // Taking a snapshot also clears away the old ones: old goes, while new, on a commit made just
  // now, stays.
  await snapshot('refs/morvalen/project', room.project)
  expect(git('for-each-ref', '--format=%(refname)', 'refs/morvalen/').split('\n')).toEqual(['refs/morvalen/new', 'refs/morvalen/project'])
})
