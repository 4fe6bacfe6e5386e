/*
 * Checks the selection rules against the real selection store: each test presses rows of one small
 * list and then reads which ids and scope key are left. The store is shared, so it is disabled
 * before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { useSidebarSelectionStore } from '../../../sessions/lists/sidebar-selection-store'
import { dropUnlisted, pickAllRows, pickRow, type SelectionSource } from './selection-rules'

const entry = (id: string, scopeKey: string, more = {}) => ({
  id,
  rowKey: `row-${id}`,
  scopeKey,
  groupDirectory: null,
  archived: false,
  ...more,
})
/**
 * The range [1, 2] cuts "b-child" out of `descendantIds`; its end is exclusive, as in `slice`.
 */
const source: SelectionSource = {
  entries: [
    entry('a', 'harbor'),
    entry('b', 'harbor', { descendantRange: [1, 2] }),
    entry('old', 'harbor', { archived: true }),
    entry('c', 'sundial'),
  ],
  descendantIds: ['b', 'b-child'],
}

const without = (...ids: string[]) => ({ ...source, entries: source.entries.filter(({ id }) => !ids.includes(id)) })

beforeEach(() => useSidebarSelectionStore.getState().disable())

// In the presses, "+" marks a range and "all" picks all rows. For "a", "+c" the range covers all
// four rows, "old" drops out as archived, and two scope keys give null.
test.each([
  ['a session takes its sub-sessions along', ['b'], 'b b-child', 'harbor'],
  ['and out again', ['a', 'b', 'b'], 'a', 'harbor'],
  ['a range runs upwards, too', ['b', '+a'], 'a b b-child', 'harbor'],
  ['a range passes over archived rows, and over two projects has no folders', ['a', '+c'], 'a b b-child c', null],
  ['a range without an anchor is one row', ['+c'], 'c', 'sundial'],
  ['all means all of the project', ['a', 'all'], 'a b b-child', 'harbor'],
  ['all of nothing is everything that is not archived', ['all'], 'a b b-child c', null],
  ['an emptied selection forgets its project', ['a', 'a', 'c'], 'c', 'sundial'],
])('%s', (_, presses, ids, scopeKey) => {
  for (const press of presses) {
    if (press === 'all') pickAllRows(source)
    else pickRow(source, `row-${press.replace('+', '')}`, press.startsWith('+'))
  }
  const selection = useSidebarSelectionStore.getState()
  // Sorted, because a set keeps the order in which ids were picked.
  expect([[...selection.selectedIds].sort().join(' '), selection.scopeKey]).toEqual([ids, scopeKey])
})

test('what leaves the list leaves the selection, with its sub-sessions', () => {
  for (const id of ['a', 'b', 'c']) pickRow(source, `row-${id}`, false)
  dropUnlisted(without('b', 'c'))
  // The full list returns, yet "b" and "c" must not come back with it.
  dropUnlisted(source)
  expect([...useSidebarSelectionStore.getState().selectedIds]).toEqual(['a'])
})
