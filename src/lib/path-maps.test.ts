import { expect, test } from 'vitest'
import { dedupeById } from './collections'
import { findLongestPathPrefixMatch, mapWorktreePathsToProjects, pickPathLabel } from './path-maps'

test.each([
  ['/a/b/c', 'b'],
  ['/a/b', 'b'],
  ['/a/bc', 'a'],
  ['/ab', 'root'],
])('%s belongs to %s', (path, nearest) => {
  expect(
    findLongestPathPrefixMatch(
      path,
      new Map([
        ['/a', 'a'],
        ['/', 'root'],
        ['/a/b', 'b'],
      ]),
    ),
  ).toBe(nearest)
})

test('worktrees are found by their path, each once and without the main checkout', () => {
  const worktrees = new Map([
    ['/p', [{ path: '/p' }, { path: '/wt/one/' }, { path: '' }]],
    ['/q', [{ path: '/wt/one' }, { path: '/wt/two' }]],
    ['/closed', [{ path: '/wt/three' }]],
  ])
  const found = mapWorktreePathsToProjects(worktrees, [{ normalizedPath: '/q' }, { normalizedPath: '/p' }])
  expect([...found].map(([path, { project }]) => [path, project.normalizedPath])).toEqual([
    ['/wt/one', '/p'],
    ['/wt/two', '/q'],
  ])
})

test('the label of a path counts before those of others', () => {
  const labels = new Map([
    ['/a', ' one '],
    ['/b', ' '],
    ['/c', 'three'],
  ])
  expect(pickPathLabel('/a', '/c', 'none', labels)).toBe('one')
  expect(pickPathLabel('/b', '/c', 'none', labels)).toBe('three')
  expect(pickPathLabel('/b', null, ' none ', labels)).toBe('none')
})

test('of two items with one id the last counts, in the place of the first', () => {
  expect(
    dedupeById([
      { id: 'a', at: 1 },
      { id: 'b', at: 2 },
      { id: 'a', at: 3 },
    ]),
  ).toEqual([
    { id: 'a', at: 3 },
    { id: 'b', at: 2 },
  ])
})
