/*
 * Checks the drop zones for closed panels, for open ones and for a mirrored layout, comparing
 * rounded edges instead of widths.
 */
import { expect, test } from 'vitest'
import { computeDropTargets, mirror, type Rectangle } from './drop-targets'

const row: Rectangle = { left: 272, top: 0, width: 1124, height: 900 }

/** Left, top, right, bottom. */
function edges({ left, top, width, height }: Rectangle) {
  return [left, top, left + width, top + height].map(Math.round)
}

test('closed panels take a surface along the edge they would open at', () => {
  // Chat and row are the same, so both sides are closed. The side band is a quarter of 1124, 281;
  // the bottom band is 260, as 35% of 900 would be 315.
  const targets = computeDropTargets(row, row, null)
  expect(edges(targets.left)).toEqual([272, 0, 553, 640])
  expect(edges(targets.right)).toEqual([1115, 0, 1396, 640])
  expect(edges(targets.bottom)).toEqual([272, 640, 1396, 900])
})

test('open panels take it all over', () => {
  const chat = { left: 812, top: 44, width: 584, height: 856 }
  const bottom = { left: 812, top: 600, width: 584, height: 300 }
  // Left and bottom are open, right is closed: its band is a quarter of the chat's 584, 146, and
  // ends where the bottom panel starts.
  const targets = computeDropTargets(row, chat, bottom)
  expect(edges(targets.left)).toEqual([272, 0, 812, 900])
  expect(edges(targets.right)).toEqual([1250, 0, 1396, 600])
  expect(edges(targets.bottom)).toEqual([812, 600, 1396, 900])
})

test('seen in a mirror, the left zone is on the right', () => {
  const targets = computeDropTargets(mirror(row), mirror(row), null)
  expect(edges(mirror(targets.left))).toEqual([1115, 0, 1396, 640])
})
