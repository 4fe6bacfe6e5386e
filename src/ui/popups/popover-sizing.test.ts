import { expect, test } from 'vitest'
import { chooseDropdownSide, fitPopoverHeight } from './popover-sizing'

test.each([
  { space: 400, wanted: 256, height: undefined },
  { space: 264, wanted: 256, height: undefined },
  { space: 200, wanted: 256, height: 192 },
  { space: 100, wanted: 256, height: 120 },
  { space: -50, wanted: 256, height: 120 },
  { space: 400, wanted: 568, height: 392 },
])('$space px hold a popup of $wanted px', ({ space, wanted, height }) => {
  expect(fitPopoverHeight(50 + space, 50, wanted)).toBe(height)
})

const boundary = { top: 0, bottom: 800 }

test.each([
  { preferred: 'bottom', top: 100, side: 'bottom' },
  { preferred: 'bottom', top: 400, side: 'bottom' },
  { preferred: 'bottom', top: 500, side: 'top' },
  { preferred: 'top', top: 700, side: 'top' },
  { preferred: 'top', top: 100, side: 'bottom' },
] as const)('a dropdown at $top px that likes the $preferred opens at the $side', ({ preferred, top, side }) => {
  expect(chooseDropdownSide(preferred, { top, bottom: top + 30 }, boundary)).toBe(side)
})
