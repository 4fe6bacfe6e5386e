/*
 * Tables of inputs and expected labels for the pure functions in list-labels, followed by a lookup
 * in a small session tree.
 */
import { expect, test } from 'vitest'
import { findSessionAncestors, normalizeBranchLabel, worktreeDisplayLabel, worktreeGroupLabel } from './list-labels'

// Lowercasing comes first, so "OpenCode/" counts as the prefix; an "opencode" further back stays.
test.each([
  ['OpenCode/Feature_X-1', 'featurex1'],
  ['opencode-fix', 'fix'],
  ['opencodefix', 'fix'],
  ['fix-opencode', 'fixopencode'],
])('the branch label %s counts as %s', (text, label) => {
  expect(normalizeBranchLabel(text)).toBe(label)
})

// "opencode-fix" and "fix" both normalize to "fix", so that worktree follows the checked-out
// branch; "other" is a name of its own.
test.each([
  [{ label: 'opencode-fix', branch: 'fix' }, 'main', 'main'],
  [{ label: 'other', branch: 'fix' }, 'main', 'other'],
  [{ label: 'other' }, 'main', 'main'],
  [{ label: '', name: 'tree', branch: 'fix' }, 'fix', 'tree'],
  [{ label: 'other', branch: 'fix' }, null, 'other'],
  [{}, null, 'fallback'],
])('the worktree %j with the branch %j is called %s', (worktree, branch, label) => {
  expect(worktreeDisplayLabel(worktree, branch, 'fallback')).toBe(label)
})

// The root is passed as "/p/" but has to match "/p".
test.each([
  ['', 'unassigned'],
  ['/p', 'project root'],
  ['/p/wt/x', 'x'],
  ['/pq/y', 'y'],
])('a session in %j belongs to the group %s', (directory, label) => {
  expect(worktreeGroupLabel({ directory }, '/p/')).toBe(label)
})

// An empty list means a root, null an unknown session.
test('sessions are found below those that started them', () => {
  const node = (id: string, children: { session: { id: string }; children: never[] }[] = []) => ({ session: { id }, children })
  const roots = [{ node: node('a') }, { node: { session: { id: 'b' }, children: [node('c', [node('d') as never])] } }]
  expect(findSessionAncestors(roots, 'd')).toEqual(['b', 'c'])
  expect(findSessionAncestors(roots, 'a')).toEqual([])
  expect(findSessionAncestors(roots, 'e')).toBeNull()
})
