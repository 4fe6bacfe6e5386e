/*
 * Checks the pure functions of edge-swipe with plain numbers, so no page or real finger is needed.
 * The tables follow one touch in reverse: first whether its way counts as a swipe, then how the
 * things below the finger were classified, and last which edge it began at.
 */
import { expect, test } from 'vitest'
import { classifyEdgeTouch, findEdge, isSwipe } from './edge-swipe'

// A free touch needs 64 pixels inward and a slope of at most 0.7: at x 70 the limit for y is 49,
// so 40 passes and 60 fails. At the end of a scroller it needs 140 pixels and 0.4: 150 inward
// allows 60.
test.each([
  { what: 'a swipe into the page', edge: 'left', touch: 'free', way: { x: 70, y: 40 }, counts: true },
  { what: 'one that is half a scroll', edge: 'left', touch: 'free', way: { x: 70, y: 60 }, counts: false },
  { what: 'one that leaves the page', edge: 'right', touch: 'free', way: { x: 90, y: 0 }, counts: false },
  { what: 'a short one over a code block at its end', edge: 'right', touch: 'at-end', way: { x: -100, y: 0 }, counts: false },
  { what: 'a long one over a code block at its end', edge: 'right', touch: 'at-end', way: { x: -150, y: 50 }, counts: true },
  { what: 'one that scrolls a code block', edge: 'left', touch: 'scrolls', way: { x: 300, y: 0 }, counts: false },
] as const)('$what counts: $counts', ({ edge, touch, way, counts }) => {
  expect(isSwipe(edge, touch, way)).toBe(counts)
})

// From the left edge a scroller can go on while it stands above its least value, from the right
// while it is below its most.
test.each([
  { scrollers: [], edge: 'left', touch: 'free' },
  { scrollers: [{ scrollLeft: 0, least: 0, most: 200 }], edge: 'left', touch: 'at-end' },
  { scrollers: [{ scrollLeft: 0, least: 0, most: 200 }], edge: 'right', touch: 'scrolls' },
  // Written from right to left.
  {
    scrollers: [
      { scrollLeft: -200, least: -200, most: 0 },
      { scrollLeft: 0, least: 0, most: 9 },
    ],
    edge: 'left',
    touch: 'at-end',
  },
] as const)('a finger at the $edge edge over $scrollers is $touch', ({ scrollers, edge, touch }) => {
  expect(classifyEdgeTouch(scrollers, edge)).toBe(touch)
})

test('only Android leaves so much room for a swipe', () => {
  expect([findEdge(50, 390, true), findEdge(50, 390, false), findEdge(380, 390, false)]).toEqual(['left', null, 'right'])
})
