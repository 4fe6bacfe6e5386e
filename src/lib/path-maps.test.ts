import { expect, test } from 'vitest'
import { dedupeById } from './collections'
import { pickPathLabel } from './path-maps'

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
