/*
 * Checks the arithmetic of the diagram's box with numbers that can be followed by hand. Most cases
 * share a content of 200 by 100 in a square place of 400 by 400, so one unit of the fitted drawing
 * covers two pixels.
 */
import { expect, test } from 'vitest'
import { fitBoxToViewport, formatViewBox, panDiagramBox, parseSvgViewBox, zoomDiagramBox } from './diagram-box'

test.each([
  ['four numbers', { viewBox: ' 1,-2  30 40 ' }, { x: 1, y: -2, width: 30, height: 40 }],
  ['a size without a box', { viewBox: '0 0 30', width: '3e1px', height: ' 40.5 ' }, { x: 0, y: 0, width: 30, height: 40.5 }],
  ['a box without a size', { viewBox: '0 0 0 40', width: '30', height: '40' }, { x: 0, y: 0, width: 30, height: 40 }],
  ['a size that depends on the place', { width: '100%', height: '40' }, null],
  ['nothing at all', {}, null],
])('reads where a drawing lies: %s', (_name, attributes, box) => {
  // Attributes a case leaves out become null, as getAttribute gives for a missing one.
  expect(parseSvgViewBox({ viewBox: null, width: null, height: null, ...attributes })).toEqual(box)
})

test('writes short numbers and no negative zero', () => {
  expect(formatViewBox({ x: -0.000_000_1, y: 1 / 3, width: 100, height: 20.5 })).toBe('0 0.333333 100 20.5')
})

const content = { x: 0, y: 0, width: 200, height: 100 }
const square = { width: 400, height: 400 }

test('a diagram shows whole, in the middle, whatever the form of its place', () => {
  // The content is wider than its place, so the width stays 200 and the height grows to 200; half
  // of the extra 100 goes above, hence y is -50.
  expect(fitBoxToViewport(content, square)).toEqual({ x: 0, y: -50, width: 200, height: 200 })
  expect(fitBoxToViewport(content, { width: 400, height: 100 })).toEqual({ x: -100, y: 0, width: 400, height: 100 })
  // A place without width has no aspect, so the content comes back as it was.
  expect(fitBoxToViewport(content, { width: 0, height: 100 })).toEqual(content)
})

test('a diagram follows the pointer that drags it', () => {
  // 40 of 400 pixels is a tenth of the width 200, so x falls by 20; -20 of 400 is a twentieth of
  // the height 100, so y rises by 5.
  expect(panDiagramBox({ currentBox: content, viewport: square, delta: { x: 40, y: -20 } })).toEqual({ ...content, x: -20, y: 5 })
})

test('zooming keeps what lies under the pointer where it is, and ends at both limits', () => {
  const fitted = fitBoxToViewport(content, square)
  const zoom = (zoomFactor: number, pointer = { x: 200, y: 200 }, currentBox = fitted) =>
    zoomDiagramBox({ currentBox, contentBox: content, viewport: square, pointer, zoomFactor, minScale: 0.5, maxScale: 12 })

  // The width becomes 200 / 1.25 = 160. The pointer is in the middle, so half of the lost 40 is
  // added to x and to y.
  expect(zoom(1.25)).toEqual({ x: 20, y: -30, width: 160, height: 160 })
  expect(zoom(2, { x: 0, y: 400 })).toEqual({ x: 0, y: 50, width: 100, height: 100 })
  // Past the upper limit the scale stays at 12; the next case stops at 0.5, which doubles the box
  // to 400.
  expect(zoom(1_000).width).toBeCloseTo(200 / 12)
  expect(zoom(0.001)).toMatchObject({ width: 400, height: 400 })
  // A factor that isn't finite returns the very same object, hence toBe.
  expect(zoom(Infinity)).toBe(fitted)
})
