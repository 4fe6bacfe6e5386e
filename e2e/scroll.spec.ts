/*
 * Measures the scrollbars that are drawn over the content, in a gallery page with named regions.
 * The helpers lead from a region to its bar and to the thumb in it; the tests then move the mouse,
 * press keys or set the scroll position. They compare boxes in pixels and read data-visible, which
 * tells whether a bar shows at the moment. As bars fade by themselves, it matters when a test
 * looks.
 */
import type { Locator, Page } from '@playwright/test'
import { expect, test } from './gallery'

const region = (page: Page, name: string) => page.getByRole('region', { name, exact: true })
/**
 * The bar is not inside the scrolling element but a sibling after it, so it has to be reached by
 * XPath from there.
 */
const overlay = (container: Locator) => container.locator('xpath=following-sibling::*[contains(@class, "overlay-scrollbar")]')
const thumb = (container: Locator, axis: 'vertical' | 'horizontal') => overlay(container).locator(`[data-overlay-scrollbar-thumb=${axis}]`)

async function boxOf(locator: Locator) {
  const box = await locator.boundingBox()
  // The box is null for an element that is not visible. Throwing here lets callers calculate with
  // the numbers directly.
  if (!box) throw new Error('The element is not on the page')
  return box
}

test('the thumb follows the content, fades by itself and can be dragged', async ({ page, openGallery }) => {
  await openGallery({ page: 'scroll' })
  const list = region(page, 'Files')
  const isShown = overlay(list)
  await expect(isShown).toHaveAttribute('data-visible', 'false')
  await list.hover()
  await expect(isShown).toHaveAttribute('data-visible', 'true')

  const [start, frame] = [await boxOf(thumb(list, 'vertical')), await boxOf(list)]
  // A few pixels inside the thumb, so the button goes down on it. The move to 500 below goes past
  // the end on purpose: the thumb has to stop 4 pixels above the lower edge.
  await page.mouse.move(start.x + 3, start.y + 5)
  await page.mouse.down()
  await page.mouse.move(start.x + 3, start.y + 500, { steps: 5 })
  const end = await boxOf(thumb(list, 'vertical'))
  expect(end.y + end.height).toBeCloseTo(frame.y + frame.height - 4, 0)
  // What is left to scroll is less than one pixel rather than zero, as scroll positions can be
  // fractions.
  expect(await list.evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop)).toBeLessThan(1)
  await page.mouse.move(start.x + 500, start.y + 100)
  // The mouse has left the thumb, but its button is still down. The bar must stay for longer than
  // it usually takes to fade, and go only after the release.
  await page.waitForTimeout(1200)
  await expect(isShown).toHaveAttribute('data-visible', 'true')
  await page.mouse.up()
  await expect(isShown).toHaveAttribute('data-visible', 'false')

  await page.getByRole('button', { name: 'Three files' }).click()
  await expect(thumb(list, 'vertical')).toBeHidden()
  await page.getByRole('button', { name: 'Many files' }).click()
  // The hidden property tells whether there is enough content for a thumb, while fading is told by
  // data-visible.
  await expect(thumb(list, 'vertical')).toHaveJSProperty('hidden', false)
})

test('the wheel scrolls the content also while the mouse is over the thumb', async ({ page, openGallery }) => {
  await openGallery({ page: 'scroll' })
  const list = region(page, 'Files')
  await list.hover()
  await expect(overlay(list)).toHaveAttribute('data-visible', 'true')
  await thumb(list, 'vertical').hover()
  // The thumb lies over the content, yet the 40 pixels have to arrive there in full.
  await page.mouse.wheel(0, 40)
  await expect.poll(() => list.evaluate((element) => element.scrollTop)).toBe(40)
})

test('edges fade where there is more to see', async ({ page, openGallery }) => {
  await openGallery({ page: 'scroll' })
  const list = region(page, 'Files')
  const fading = () => list.evaluate((element) => ['top', 'bottom'].filter((side) => element.hasAttribute(`data-shadow-${side}`)).join(' '))
  // One pixel from the top does not count as scrolled yet, two do. The browser cuts 10,000 down to
  // the end of the list, where nothing is left below. A list that fits has no fading edge at all.
  for (const [scrollTop, edges] of [
    [0, 'bottom'],
    [1, 'bottom'],
    [2, 'top bottom'],
    [10_000, 'top'],
  ] as const) {
    await list.evaluate((element, top) => element.scrollTo(0, top), scrollTop)
    await expect.poll(fading).toBe(edges)
  }
  await page.getByRole('button', { name: 'Three files' }).click()
  await expect.poll(fading).toBe('')
})

test('scrolling by the program shows no bar, a person’s own does', async ({ page, openGallery }) => {
  await openGallery({ page: 'scroll' })
  const transcript = region(page, 'Transcript')
  await transcript.evaluate((element) => element.scrollTo(0, 60))
  // Leaves time for a bar to show up by mistake, as it would not yet be there right after the
  // scrolling.
  await page.waitForTimeout(100)
  await expect(overlay(transcript)).toHaveAttribute('data-visible', 'false')
  await transcript.focus()
  const bar = await overlay(transcript).elementHandle()
  // The wait starts before the key is pressed, because the bar shows for a short time and could
  // have faded before a later look.
  const appears = page.waitForFunction((element) => element?.getAttribute('data-visible') === 'true', bar)
  await page.keyboard.press('PageDown')
  await appears
  await expect(overlay(transcript)).toHaveAttribute('data-visible', 'false')
})

test('from right to left, what runs sideways begins at the right', async ({ page, openGallery }) => {
  await openGallery({ page: 'scroll', locale: 'ar' })
  const code = region(page, 'Code')
  await code.hover()
  const [frame, bar, side] = [await boxOf(code), await boxOf(thumb(code, 'horizontal')), await boxOf(thumb(code, 'vertical'))]
  // At the start of the content the horizontal thumb sits at the right end, 4 pixels in, and the
  // vertical bar has moved to the left edge.
  expect(bar.x + bar.width).toBeCloseTo(frame.x + frame.width - 4, 0)
  expect(side.x - frame.x).toBeLessThan(8)
  const more = page.getByText('More to see:').getByRole('status')
  await expect(more).toHaveText('left')
  // From right to left, positions run from 0 into negative numbers, so this goes to the far left
  // end and what remains to be seen is on the right.
  await region(page, 'Tabs').evaluate((element) => element.scrollTo(-10_000, 0))
  await expect(more).toHaveText('right')
})

test('bars that always show stay below what covers their start', async ({ page, openGallery }) => {
  await openGallery({ page: 'scroll' })
  const settings = region(page, 'Settings')
  const choice = page.getByRole('button', { name: 'Always show scrollbars' })
  await choice.click()
  await expect(overlay(settings)).toHaveAttribute('data-visible', 'true')
  // The top 40 pixels of this region are covered, so the thumb begins below them.
  expect((await boxOf(thumb(settings, 'vertical'))).y).toBeCloseTo((await boxOf(settings)).y + 40, 0)
  // Longer than a bar takes to fade, to show that this one stays. The second click on the same
  // button brings the fading back.
  await page.waitForTimeout(1200)
  await expect(overlay(settings)).toHaveAttribute('data-visible', 'true')
  await choice.click()
  await expect(overlay(settings)).toHaveAttribute('data-visible', 'false')
})
