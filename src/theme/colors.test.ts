/*
 * Holds the colour functions to exact results: texts read into channels, texts handed back
 * untouched, mixes, contrast and OKLab distance. The inputs are plain strings and the tests share
 * no state, so each stands by itself. Where a search decides the outcome, a range of contrast is
 * checked instead of one colour.
 */
import { expect, test } from 'vitest'
import { colorDistance, contrastRatio, ensureReadableColor, mixColors, parseColor, srgbToOklab, withAlpha } from './colors'

// The pattern lets 1.2.3 through as digits and dots; Number then makes it NaN, which fails the
// range check.
test.each([
  ['#ABC', { r: 170, g: 187, b: 204, a: 1 }],
  [' #abcd ', { r: 170, g: 187, b: 204, a: 221 / 255 }],
  ['#01020380', { r: 1, g: 2, b: 3, a: 128 / 255 }],
  [' rgb( 10 20 30 / 0.5 ) ', { r: 10, g: 20, b: 30, a: 0.5 }],
  ['RGBA(1.5, 2, 3, 0)', { r: 1.5, g: 2, b: 3, a: 0 }],
  ['#abcde', null],
  ['rgb(300, 0, 0)', null],
  ['rgba(0,0,0,2)', null],
  ['rgb(10%, 0%, 0%)', null],
  ['rgb(1.2.3, 0, 0)', null],
  ['transparent', null],
])('reads the colour %s', (text, color) => {
  expect(parseColor(text)).toEqual(color)
})

test('leaves readable text alone and moves other text no further than needed', () => {
  const contrastOn = (text: string, backdrop: string) => contrastRatio(parseColor(text)!, parseColor(backdrop)!)
  expect(ensureReadableColor('#767676', '#FFF')).toBe('#767676')
  expect(ensureReadableColor('#AAbbcc', 'transparent')).toBe('#AAbbcc')

  const moved = ensureReadableColor('#edb449', '#fffdf4')
  expect(contrastOn(moved, '#fffdf4')).toBeGreaterThanOrEqual(4.5)
  // The search aims at 4.6, so this upper bound leaves room for little more than rounding to whole
  // channels.
  expect(contrastOn(moved, '#fffdf4')).toBeLessThan(4.75)
  // Over a translucent area what counts is what is seen, and there white may be the way out.
  expect(contrastOn(ensureReadableColor('#555555', '#00000080', '#808080'), '#404040')).toBeGreaterThanOrEqual(4.5)
})

test('mixes colours as they are seen over the base', () => {
  // 0.125 × 255 is 31.875, which rounds to 32, or 20 in hex.
  expect(withAlpha('#6796f5', 0.125)).toBe('#6796f520')
  expect(withAlpha('#6796f5', 0.314)).toBe('#6796f550')
  expect(mixColors('#ffffff', '#000000', 0.2)).toBe('#333333')
  expect(mixColors('#ffffff80', '#000000', 1, '#000000')).toBe('#808080')
})

test('measures in OKLab', () => {
  const red = srgbToOklab({ r: 255, g: 0, b: 0, a: 1 })
  expect([red.l, red.a, red.b].map((value) => value.toFixed(4))).toEqual(['0.6280', '0.2249', '0.1258'])
  // Wholly transparent white over black is seen as black, so the distance is the full lightness
  // range of 1.
  expect(colorDistance('#ffffff', '#ffffff00', '#000000', '#ffffff')).toBeCloseTo(1, 3)
  expect(colorDistance('#ffffff', 'inherit', '#000000', '#ffffff')).toBeNull()
})
