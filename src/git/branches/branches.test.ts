/*
 * Tables of cases for the pure functions that clean up a typed branch name, guess the base of a
 * branch and turn a base into a ref.
 */
import { expect, test } from 'vitest'
import { resolveBaseRef, resolveDefaultBaseBranch } from './base-branch'
import { normalizeBranchName } from './branch-name'

// An empty result means that no usable name is left, as for blanks alone or "HEAD"; the rename
// field relies on it to refuse saving.
test.each([
  ['  fix the login ', 'fix-the-login'],
  ['feature//a..b', 'feature/a.b'],
  ['-x', 'x'],
  ['a~1^:b', 'a1b'],
  ['x.lock', 'x'],
  ['über/ß', 'über/ß'],
  ['.hidden/.x', 'hidden/x'],
  ['   ', ''],
  ['HEAD', ''],
  ['a@{b', 'ab'],
  ['refs/heads/fix/a b', 'fix/a-b'],
])('"%s" becomes the branch "%s"', (typed, name) => expect(normalizeBranchName(typed)).toBe(name))

const remoteNames = new Set(['origin'])
test.each([
  ['created from', { worktreeCreatedFromBranch: 'refs/heads/main' }, 'main'],
  ['the current branch is no base', { worktreeCreatedFromBranch: 'topic', rootBranchHint: 'remotes/origin/next' }, 'next'],
  [
    'another remote',
    { worktreeCreatedFromBranch: 'fork/x', defaultBranch: 'trunk', knownRemoteNames: new Set(['origin', 'fork']) },
    'trunk',
  ],
  ['a remote with a slash', { rootBranchHint: 'team/fork/fix/login', remoteNames: new Set(['team', 'team/fork']) }, 'fix/login'],
  ['a slash is no remote', { rootBranchHint: 'feature/login' }, 'feature/login'],
  ['by convention', { localBranches: ['master', 'develop'] }, 'master'],
  ['nothing at all', { localBranches: [] }, 'main'],
  ['nothing but itself', { headBranch: 'main' }, ''],
  ['nothing, and no guess', { localBranches: [], fallbackToConventional: false }, ''],
])('the base of a branch: %s', (_name, inputs, base) => {
  // The inputs of a row are spread last and replace these defaults. With "main" as the head, the
  // conventional base would be the branch itself, so the answer is empty and not "topic".
  expect(resolveDefaultBaseBranch({ remoteNames, localBranches: ['main', 'topic'], headBranch: 'topic', ...inputs })).toBe(base)
})

test.each([
  ['main', 'origin/main'],
  ['local', 'refs/heads/local'],
  ['upstream/main', null],
  ['refs/heads/gone', null],
  ['remotes/origin/main', 'origin/main'],
  ['origin/odd', 'refs/heads/origin/odd'],
  ['', null],
])('the base "%s" is the ref %s', (name, ref) => {
  // "main" exists on both sides, and the remote one wins. "origin/odd" looks like a remote branch
  // but is listed as a local one only, so it becomes "refs/heads/origin/odd".
  const options = { localBranches: ['main', 'local', 'origin/odd'], remoteBranches: ['origin/main'], primaryRemote: 'origin' }
  expect(resolveBaseRef(name, { ...options, remoteNames: new Set(['origin', 'upstream']) })).toBe(ref)
})
