/*
 * Turns short rows of facts into session records, sorts them with buildSidebarSessionOrder and
 * compares the resulting ids. The table covers pins, ranks, children, a missing parent, a circle
 * and ties, while the last test passes a structure in place of parent ids. Each row names only
 * what matters to it, and everything else falls back to defaults.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { buildSidebarSessionOrder } from './sidebar-session-order'

type Facts = [id: string, updated: number, options?: { parentID?: string; created?: number }]
/**
 * `created` is 0 unless a row sets it, so age decides only where a row means it to. The cast lets
 * a record carry nothing but an id, a parent and two times.
 */
const make = ([id, updated, { parentID, created = 0 } = {}]: Facts) => ({ id, parentID, time: { created, updated } }) as SessionRecord

test.each<[string, Facts[], { pinned?: string[]; ranks?: Record<string, number> }, string]>([
  [
    'pinned ones first, the newest of them at the top',
    [
      ['a', 9],
      ['b', 1, { created: 1 }],
      ['c', 5, { created: 2 }],
    ],
    { pinned: ['b', 'c'] },
    'c b a',
  ],
  [
    'who began or ended to work last before who was only used',
    [
      ['a', 9],
      ['b', 1],
    ],
    { ranks: { b: 10 } },
    'b a',
  ],
  [
    'children behind their parent, in an order of their own',
    [
      ['a', 1],
      ['b', 5],
      ['c', 2, { parentID: 'a' }],
      ['d', 3, { parentID: 'a' }],
    ],
    { ranks: { c: 8 } },
    'b a c d',
  ],
  [
    'a child without its parent as any other',
    [
      ['a', 1],
      ['b', 5, { parentID: 'gone' }],
    ],
    {},
    'b a',
  ],
  [
    'sessions in a circle once each',
    [
      ['a', 1, { parentID: 'b' }],
      ['b', 2, { parentID: 'a' }],
      ['c', 0],
    ],
    {},
    'c b a',
  ],
  [
    'equal ones by age, then by id',
    [
      ['b', 1],
      ['a', 1],
      ['c', 1, { created: 1 }],
    ],
    {},
    'c a b',
  ],
])('lists %s', (_name, facts, { pinned = [], ranks = {} }, expected) => {
  // In the circle row c is the sole root and comes first although it was used least. Then b (2)
  // goes before a (1), and a is not repeated as the child of b.
  const order = buildSidebarSessionOrder(facts.map(make), ({ id }) => pinned.includes(id), new Map(Object.entries(ranks)))
  expect(order.map(({ id }) => id).join(' ')).toBe(expected)
})

test('follows a structure that is known, as far as its sessions are listed', () => {
  const sessions = [
    ['a', 1],
    ['b', 2],
    ['c', 3],
  ].map((facts) => make(facts as Facts))
  // 'missing' stands as a root and as a child, and is dropped in both places. c is not in the
  // structure and has no parent, so it becomes a root and, with 3 against 1, precedes a. b stays
  // behind a although it is newer.
  const structure = { rootIds: ['a', 'missing'], childrenByParentId: new Map([['a', ['b', 'missing']]]) }
  expect(buildSidebarSessionOrder(sessions, () => false, new Map(), structure).map(({ id }) => id)).toEqual(['c', 'a', 'b'])
})
