/*
 * Checks where placePopover puts a popover. Each case changes only some fields of a common base,
 * and toMatchObject compares just the fields it lists.
 */
import { expect, test } from 'vitest'
import { placePopover } from './place-popover'

const frame = { left: 100, top: 100, width: 400, height: 300, clientWidth: 400, clientHeight: 300 }
const anchor = { x: 200, y: 100, width: 20, height: 20 }
/**
 * On screen the anchor spans 300 to 320 across and 200 to 220 down. That gives left 300 - 6 - 100
 * = 194 and top (200 + 220 - 60) / 2 = 180.
 */
const base = { anchor, width: 100, height: 60, side: 'left' as const, frame, viewport: { width: 1000, height: 600 } }

test.each([
  ['beside its place', {}, { left: 194, top: 180, side: 'left' }],
  ['on the other side where there is more room', { anchor: { ...anchor, x: 0 } }, { left: 126, side: 'right' }],
  ['within the window where neither side has room', { anchor: { ...anchor, x: 0 }, width: 950 }, { left: 8, side: 'left' }],
  ['beside its place in a zoomed page', { frame: { ...frame, clientWidth: 800, clientHeight: 600 } }, { left: 94, top: 125 }],
  [
    'below what is cut off by the frame',
    { anchor: { x: 0, y: -50, width: 400, height: 60 }, side: 'bottom' as const },
    { top: 116, side: 'bottom' },
  ],
])('stands %s', (_name, more, place) => expect(placePopover({ ...base, ...more })).toMatchObject(place))

// The anchor ends at 100 - 40 + 20 = 80, above the frame, which begins at 100.
test('does not stand beside what is scrolled away', () => expect(placePopover({ ...base, anchor: { ...anchor, y: -40 } })).toBeNull())
