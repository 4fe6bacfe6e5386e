/*
 * Checks the thumb arithmetic without a DOM: which lengths give no thumb, how the least size and a
 * covered start change it, and where it ends.
 */
import { expect, test } from 'vitest'
import { measureThumb, trackInset } from './overlay-scrollbar-thumb'

// In the fourth case the track is 408 - 8 = 400, so the thumb is 400 * 408 / 816 = 200 and the
// other 200 pixels cover 408 of scrolling. In the last, half of the 40 pixel track caps the least
// size at 20.
test.each([
  { visible: 400, content: 400, thumb: null },
  { visible: 400, content: 401, thumb: null },
  { visible: 0, content: 500, thumb: null },
  { visible: 408, content: 816, thumb: { size: 200, ratio: 200 / 408 } },
  { visible: 408, content: 100_000, thumb: { size: 32, ratio: 368 / 99_592 } },
  { visible: 408, content: 816, trackStart: 100, thumb: { size: 150, ratio: 150 / 408 } },
  { visible: 48, content: 4_800, thumb: { size: 20, ratio: 20 / 4_752 } },
])('$visible of $content px, from $trackStart', ({ thumb, ...extent }) => {
  expect(measureThumb(extent, 32)).toEqual(thumb)
})

test('scrolled to the end, the thumb ends with its track', () => {
  for (const trackStart of [0, 60]) {
    const thumb = measureThumb({ visible: 300, content: 2_345, trackStart }, 32)
    expect(trackInset + trackStart + (2_345 - 300) * (thumb?.ratio ?? 0) + (thumb?.size ?? 0)).toBeCloseTo(300 - trackInset)
  }
})
