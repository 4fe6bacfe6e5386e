/*
 * Works the tab strip of the gallery page with mouse, keys and fingers, and reads the result from
 * the order, focus and selection of its tabs. Tests find tabs through shared locators and compare
 * the row as a whole, so a lost tab fails like a misplaced one. Drags run between measured
 * centres, which spares them fixed coordinates in either reading direction. Where timing decides,
 * as with holding a finger or hovering, the page's clock is replaced and moved by hand.
 */
import type { Locator, Page } from '@playwright/test'
import { openDevtools } from './engine'
import { expect, test } from './gallery'

type Point = { x: number; y: number }

/**
 * The page has a second tablist, which the scrolling test takes with nth(1).
 */
const documents = (page: Page) => page.getByRole('tablist').first()
/**
 * A string matches part of the accessible name, so errors.ts finds the tab that reads
 * storage/errors.ts.
 */
const tab = (page: Page, name: string) => documents(page).getByRole('tab', { name })

/** The order of the tabs, as their owner has it. */
function expectTabs(page: Page, names: string[]) {
  // With an array this compares number and order together, and retries until the row has settled.
  return expect(documents(page).getByRole('tab')).toHaveText(names)
}

async function centerOf(element: Locator): Promise<Point> {
  // Without a box there is no centre to compute, so a hidden element stops the test here.
  const box = await element.boundingBox()
  if (!box) throw new Error('Nothing to see there')
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 }
}

async function drag(page: Page, from: Locator, to: Point): Promise<void> {
  const start = await centerOf(from)
  await page.mouse.move(start.x, start.y)
  await page.mouse.down()
  // The moves in between show the strip a drag under way, not a single jump.
  await page.mouse.move(to.x, to.y, { steps: 12 })
  await page.mouse.up()
}

// In Arabic the next tab stands to the left, so the arrows swap while the expected order stays the
// same.
for (const [locale, forward, back] of [
  ['en', 'ArrowRight', 'ArrowLeft'],
  ['ar', 'ArrowLeft', 'ArrowRight'],
] as const) {
  test(`tabs are sorted with the mouse and with keys, ${locale}`, async ({ page, openGallery }) => {
    await openGallery({ page: 'tab-strip', locale })
    // The row begins with upload.ts, storage/errors.ts, README.md. Dropped on the centre of the
    // third, the first one ends at index 2 and the others move up.
    await drag(page, tab(page, 'upload.ts'), await centerOf(tab(page, 'README.md')))
    await expectTabs(page, ['storage/errors.ts', 'README.md', 'upload.ts', 'Notes', 'Terminal'])

    await tab(page, 'upload.ts').focus()
    await page.keyboard.press(`Alt+Shift+${forward}`)
    await expectTabs(page, ['storage/errors.ts', 'README.md', 'Notes', 'upload.ts', 'Terminal'])
    await expect(tab(page, 'upload.ts')).toBeFocused()
    await expect(page.getByRole('status').filter({ hasText: 'upload.ts' })).toHaveCount(1)

    // Notes now stands just before upload.ts, so one step back and Enter must select it.
    await page.keyboard.press(back)
    await page.keyboard.press('Enter')
    await expect(tab(page, 'Notes')).toHaveAttribute('aria-selected', 'true')
  })
}

test.describe('a tab', () => {
  test.beforeEach(({ openGallery }) => openGallery({ page: 'tab-strip' }))

  test('dropped outside has no new place', async ({ page }) => {
    const { x, y } = await centerOf(tab(page, 'Notes'))
    // The x is that of Notes and would name a place in the row, so the 90 pixels downwards alone
    // make this a drop outside.
    await drag(page, tab(page, 'upload.ts'), { x, y: y + 90 })
    await expect(page.getByText('upload was dragged out')).toBeVisible()
    await expectTabs(page, ['upload.ts', 'storage/errors.ts', 'README.md', 'Notes', 'Terminal'])
  })

  test('stays in the hand while another one closes', async ({ page }) => {
    const start = await centerOf(tab(page, 'Notes'))
    await page.mouse.move(start.x, start.y)
    await page.mouse.down()
    await page.mouse.move(start.x - 40, start.y, { steps: 3 })
    // A real click would need the mouse, which is holding Notes.
    await page.getByRole('button', { name: 'Close upload.ts tab' }).dispatchEvent('click')
    await expect(tab(page, 'upload.ts')).toBeHidden()
    // The closed tab leaves a gap that the others fill, but the held one must stay under the
    // pointer, 40 pixels left of its start.
    expect((await centerOf(tab(page, 'Notes'))).x).toBeCloseTo(start.x - 40, 0)
    // Measured only now, because errors.ts has moved up since the closing.
    const { x } = await centerOf(tab(page, 'errors.ts'))
    await page.mouse.move(x, start.y, { steps: 8 })
    await page.mouse.up()
    await expectTabs(page, ['Notes', 'storage/errors.ts', 'README.md', 'Terminal'])
  })

  test('closes by its control, the middle button and Delete, if at all', async ({ page }) => {
    // The control comes up under the pointer: a press that arrives with it is for the tab, and so is the second one of two.
    const close = page.getByRole('button', { name: 'Close errors.ts tab' })
    await page.clock.install()
    // A clock can only be paused ahead of its present time, hence the minute.
    await page.clock.pauseAt(Date.now() + 60_000)
    await close.click()
    await page.clock.runFor(400)
    // After 400 ms the control is long there, and 300 suffice for a first press below. So it is
    // the click count of 2 that keeps the tab open.
    await page.mouse.down({ clickCount: 2 })
    await page.mouse.up({ clickCount: 2 })
    await expect(tab(page, 'errors.ts')).toHaveAttribute('aria-selected', 'true')
    await tab(page, 'upload.ts').click()
    await close.hover()
    await page.clock.runFor(300)
    await close.click()
    await page.clock.resume()
    await expect(tab(page, 'upload.ts')).toHaveAttribute('aria-selected', 'true')
    await tab(page, 'Terminal').click({ button: 'middle' })
    // Notes goes, while Terminal, clicked the same way, stays.
    await tab(page, 'Notes').click({ button: 'middle' })
    await expectTabs(page, ['upload.ts', 'README.md', 'Terminal'])

    await tab(page, 'upload.ts').focus()
    await page.keyboard.press('Delete')
    await expectTabs(page, ['README.md', 'Terminal'])
    await expect(tab(page, 'README.md')).toBeFocused()
  })

  test('has a menu of its own', async ({ page }) => {
    await tab(page, 'README.md').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Copy path' }).click()
    await expect(page.getByText('Path of readme')).toBeVisible()
    await tab(page, 'Notes').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Close', exact: true }).click()
    await expectTabs(page, ['upload.ts', 'storage/errors.ts', 'README.md', 'Terminal'])
    await tab(page, 'Terminal').click({ button: 'right' })
    await expect(page.getByRole('menu')).toBeHidden()
  })

  test('comes into view when it becomes the active one', async ({ page }) => {
    const strip = page.getByRole('tablist').nth(1)
    await expect(strip).toHaveAttribute('data-shadow-right')
    await expect(strip).not.toHaveAttribute('data-shadow-left')
    await page.getByRole('button', { name: 'Go to session 30' }).click()
    await expect(strip.getByRole('tab', { name: 'Session 30' })).toBeInViewport({ ratio: 1 })
    await expect(strip).toHaveAttribute('data-shadow-left')

    // Titles and letters may come later and be wider. Whoever looks at other tabs by then keeps these in sight.
    const widen = (by: string) => strip.evaluate((list, spacing) => (list.style.letterSpacing = spacing), by)
    await widen('2px')
    await expect(strip.getByRole('tab', { name: 'Session 30' })).toBeInViewport({ ratio: 1 })
    // Scrolled away by hand, the strip must not jump back at the next widening.
    await strip.evaluate((list) => (list.scrollLeft = 40))
    await widen('4px')
    // Staying in place shows no event to wait for, so two frames give a wrong scroll time to
    // happen.
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
    expect(await strip.evaluate((list) => list.scrollLeft)).toBe(40)
  })
})

test.describe('with fingers', () => {
  test.use({ hasTouch: true })

  test('a tab that was held is sorted, and a quick finger only scrolls', async ({ page, openGallery }) => {
    await page.clock.install()
    await openGallery({ page: 'tab-strip' })
    const from = await centerOf(tab(page, 'README.md'))
    const to = await centerOf(tab(page, 'upload.ts'))
    await swipe(page, from, to, { hold: 0 })
    await expectTabs(page, ['upload.ts', 'storage/errors.ts', 'README.md', 'Notes', 'Terminal'])
    await swipe(page, from, to, { hold: 300 })
    await expectTabs(page, ['README.md', 'upload.ts', 'storage/errors.ts', 'Notes', 'Terminal'])
  })
})

/** The page's clock stands still meanwhile: held too long because the machine is busy, a tab would open its menu before it moves. */
async function swipe(page: Page, from: Point, to: Point, { hold }: { hold: number }): Promise<void> {
  const devtools = await openDevtools(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: Point[]) =>
    devtools.send('Input.dispatchTouchEvent', { type, touchPoints })
  // The page is asked for its own time, since its clock may differ from the test's.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000)
  await touch('touchStart', [from])
  await page.clock.runFor(hold)
  for (let step = 1; step <= 12; step++) await touch('touchMove', [{ x: from.x + ((to.x - from.x) * step) / 12, y: from.y }])
  // A finger that has moved may rest: no menu opens below it.
  await page.clock.runFor(600)
  // Time runs again before the finger leaves, so what the release sets off can finish.
  await page.clock.resume()
  await touch('touchEnd', [])
  await devtools.detach()
}
