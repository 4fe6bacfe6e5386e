/*
 * Pins down two decisions about worktrees: where a new one begins and which may be removed without
 * a question. Both functions are given plain objects, so neither git nor a server is needed.
 */
import { expect, test } from 'vitest'
import { buildWorktreeCreateRequest } from './create-worktree'
import { isWorktreeSafeToRemove } from './remove-worktree'

/**
 * The remote's name has a slash of its own, so the branch cannot be found by cutting at the first
 * one.
 */
const root = { current: 'main', tracking: 'team/web/main', trackedRemote: 'team/web', ahead: 0 }

test.each([
  ['follows its remote', root, undefined, 'remotes/team/web/main'],
  ['has commits of its own', { ...root, ahead: 1 }, 'HEAD', 'HEAD'],
  ['is not the start', root, 'release', 'release'],
  ['follows nothing', { ...root, tracking: null, trackedRemote: undefined }, undefined, undefined],
  ['follows a local branch', { ...root, tracking: 'feature/new', trackedRemote: undefined }, undefined, undefined],
])('where a worktree begins when the main checkout %s', (_name, status, startRef, expected) => {
  const request = buildWorktreeCreateRequest({ preferredName: 'my idea', startRef }, status)
  // The upstream depends on the tracked remote alone: even a start at `release` expects true.
  expect([request.startRef, request.branchName, request.setUpstream]).toEqual([expected, 'my-idea', status.trackedRemote && true])
})

test('only a worktree with nothing of its own goes without a question', () => {
  const pushed = {
    isDirty: false,
    ahead: 0,
    behind: 2,
    upstream: 'origin/a',
    branch: 'a',
    commit: 'c',
    ignored: { paths: [], count: 0 },
    state: 'x',
    ownCommits: 0,
    commands: [] as string[],
    unsavedCount: 0,
    submoduleCommits: 0,
  }
  // Each entry spoils one field of `pushed`. A count of null is unknown and must not pass for
  // zero.
  const unsafe = [
    { isDirty: true },
    { ownCommits: 1 },
    { ownCommits: null },
    { ignored: { paths: ['.env'], count: 1 } },
    { commands: ['npm'] },
    { unsavedCount: 1 },
    { submoduleCommits: 1 },
  ]
  // Seven changes and the missing state make the eight refusals; being two commits behind is no
  // obstacle.
  const states = [pushed, ...unsafe.map((change) => ({ ...pushed, ...change })), null]
  expect(states.map(isWorktreeSafeToRemove)).toEqual([true, ...Array(8).fill(false)])
})
