/*
 * Pins down when a popup keeps its wanted height and when the space or the least height decides.
 */
import { expect, test } from 'vitest'
import { fitPopoverHeight } from './popover-sizing'

test.each([
  { space: 400, wanted: 256, height: undefined },
  { space: 264, wanted: 256, height: undefined },
  { space: 200, wanted: 256, height: 192 },
  { space: 100, wanted: 256, height: 120 },
  { space: -50, wanted: 256, height: 120 },
  { space: 400, wanted: 568, height: 392 },
])('$space px hold a popup of $wanted px', ({ space, wanted, height }) => {
  // The boundary lies at 50, so a space of 264 less 8 leaves exactly the wanted 256.
  expect(fitPopoverHeight(50 + space, 50, wanted)).toBe(height)
})
