/*
 * Checks when a worktree counts as done, which lets the cleanup remove it. Each row lays a few
 * changed fields over one status that passes by itself.
 */
import { expect, test } from 'vitest'
import type { WorktreeGitStatus } from '../../git/worktrees/remove-worktree'
import { isDone } from './merged-worktrees'

/**
 * The same as `status.commit` below, which is why the first row passes although `ownCommits` is 3.
 */
const merged = { headSha: 'merged' }
const status: WorktreeGitStatus = {
  isDirty: false,
  ahead: 0,
  behind: 0,
  upstream: null,
  branch: 'lamp',
  commit: 'merged',
  ignored: { paths: [], count: 0 },
  state: 'x',
  // The host has made one commit of them, and its branch is gone.
  ownCommits: 3,
  submoduleCommits: 0,
  commands: [],
  unsavedCount: 0,
}

test.each<[string, Partial<WorktreeGitStatus>, boolean]>([
  ['holds what was merged', {}, true],
  ['has a commit since then', { commit: 'later' }, false],
  ['has only commits that are elsewhere', { commit: 'later', ownCommits: 0 }, true],
  ['can’t be compared', { commit: null, ownCommits: null }, false],
  ['has uncommitted changes', { isDirty: true }, false],
  ['has settings that git ignores', { ignored: { paths: ['.env'], count: 1, uniqueCount: 1 } }, false],
  ['has packages that can be installed again', { ignored: { paths: ['node_modules/'], count: 9, uniqueCount: 0 } }, true],
  ['has folders of which an older server says no more', { ignored: { paths: ['node_modules/'], count: 1 } }, false],
  ['runs a command', { commands: ['npm run dev'] }, false],
  ['has unsaved text', { unsavedCount: 1 }, false],
])('a worktree that %s', (_name, change, expected) => {
  // `change` comes last and replaces `ignored` whole. So the row without `uniqueCount` falls back
  // to its `count` of 1, and that keeps the worktree.
  expect(isDone({ ...status, ...change }, merged)).toBe(expected)
})
