/*
 * Drives the gallery's 'sheets' page on a touch screen of 390 by 800 and checks how sheets, menus
 * and dialogs move, stack and close. A test opens the page, taps 'Aria 3' to bring up the sheet
 * 'Model', and then drags it or peels off one layer at a time, asserting that the layer below is
 * still there. The fixed points for taps and swipes, such as y 60 for a place beside the sheet,
 * hold only for this viewport.
 */
import type { Page } from '@playwright/test'
import { skipFirefox } from './engine'
import { expect, test } from './gallery'
import { compose } from './input-method'
import { swipe } from './swipe'

test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })
test.beforeEach(({ page }) => skipFirefox(page, 'it takes no taps from tests'))

/**
 * The locator is resolved anew at each use, so the same call serves for a sheet that is open,
 * hidden or gone.
 */
const sheet = (page: Page, title: string) => page.getByRole('dialog', { name: title })

/** What the rest of the page hears of sheets, in order. */
async function listen(page: Page): Promise<() => Promise<string[]>> {
  // Has to run before the first tap, since events sent earlier are not recorded. The array hangs
  // on window because that is all the two evaluate calls share, and a reload would lose it.
  await page.evaluate(() => {
    const heard: string[] = []
    Reflect.set(window, 'heard', heard)
    for (const name of ['opened', 'closed']) window.addEventListener(`mv:mobile-overlay-${name}`, () => heard.push(name))
  })
  return () => page.evaluate(() => Reflect.get(window, 'heard') as string[])
}

test('a sheet follows the finger, comes back from a short drag and closes after a long one', async ({ page, openGallery }) => {
  await openGallery({ page: 'sheets' })
  const heard = await listen(page)
  const opener = page.getByRole('button', { name: 'Aria 3' })
  await opener.tap()
  const heading = sheet(page, 'Model').getByRole('heading')
  // A heading without a box counts as 0. Rounding keeps fractions of a pixel from failing the
  // exact comparison with rest.
  const top = async () => Math.round((await heading.boundingBox())?.y ?? 0)
  await expect(heading).toBeVisible()
  // Gives the sheet time to stop moving: the swipes and comparisons below all start from rest.
  await page.waitForTimeout(300)
  const rest = await top()

  // The callback must find the sheet displaced, by more than 30 for a drag of 60, or the return to
  // rest would prove nothing.
  await swipe(page, { x: 150, y: rest + 5 }, { y: 60 }, async () => expect(await top()).toBeGreaterThan(rest + 30))
  await expect.poll(top).toBe(rest)
  await swipe(page, { x: 150, y: rest + 5 }, { y: 420 })
  await expect(sheet(page, 'Model')).toBeHidden()
  await expect(page.locator('#mobile-overlay-root > *')).toHaveCount(0)
  // One pair for the whole test: the short drag may announce neither a closing nor another
  // opening.
  expect(await heard()).toEqual(['opened', 'closed'])
})

test('a list in a sheet scrolls by itself, and moves the sheet only from its top', async ({ page, openGallery }) => {
  await openGallery({ page: 'sheets' })
  await page.getByRole('button', { name: 'Aria 3' }).tap()
  const list = sheet(page, 'Model').locator('.overlay-scrollbar-container')
  await page.waitForTimeout(300)
  await swipe(page, { x: 150, y: 600 }, { y: -200 })
  await expect.poll(() => list.evaluate((element) => element.scrollTop)).toBeGreaterThan(100)
  // The list is now more than 100 away from its top, so this downward swipe belongs to the list
  // and the sheet stays.
  await swipe(page, { x: 150, y: 400 }, { y: 60 })
  await expect(sheet(page, 'Model')).toBeVisible()
})

test('a tap beside it, Escape and the close button each close one layer', async ({ page, openGallery }) => {
  await openGallery({ page: 'sheets' })
  const opener = page.getByRole('button', { name: 'Aria 3' })
  await opener.tap()
  await expect(page.locator('body')).toHaveCSS('overflow', 'hidden')

  await sheet(page, 'Model').getByRole('combobox', { name: 'Thinking' }).tap()
  await expect(page.getByRole('option', { name: 'low' })).toBeVisible()
  // The same point is tapped twice in this test. Here the open options take the tap and the sheet
  // survives; at the end nothing lies above the sheet, and it closes.
  await page.touchscreen.tap(200, 60)
  await expect(page.getByRole('option', { name: 'low' })).toBeHidden()
  await expect(sheet(page, 'Model')).toBeVisible()

  await sheet(page, 'Model').getByRole('button', { name: 'About models' }).tap()
  await expect(sheet(page, 'About models')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(sheet(page, 'About models')).toBeHidden()
  await expect(sheet(page, 'Model')).toBeVisible()

  await sheet(page, 'Model').getByRole('textbox', { name: 'Search' }).focus()
  await compose(page, 'あ')
  // With text under composition in the field, Escape must not reach the sheet.
  await page.keyboard.press('Escape')
  await expect(sheet(page, 'Model')).toBeVisible()

  await page.touchscreen.tap(200, 60)
  await expect(sheet(page, 'Model')).toBeHidden()
  await expect(opener).toBeFocused()
  await expect(page.locator('body')).not.toHaveCSS('overflow', 'hidden')
})

test('a dialog that a sheet asks for lies above it', async ({ page, openGallery }) => {
  await openGallery({ page: 'sheets' })
  await page.getByRole('button', { name: 'Aria 3' }).tap()
  await sheet(page, 'Model').getByRole('button', { name: 'Forget the model' }).tap()
  await expect(page.getByRole('dialog', { name: 'Forget Aria 3?' })).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(page.getByRole('dialog', { name: 'Forget Aria 3?' })).toBeHidden()
  await expect(sheet(page, 'Model')).toBeVisible()
  await sheet(page, 'Model').getByRole('button', { name: 'Forget the model' }).tap()
  // Names match by substring unless exact is set, and 'Forget' is also part of 'Forget the model'.
  await page.getByRole('button', { name: 'Forget', exact: true }).tap()
  await sheet(page, 'Model').getByRole('button', { name: 'Done' }).tap()
  await expect(page.getByRole('button', { name: 'No model' })).toBeVisible()
})

test('a sheet that such a dialog asks for lies above both', async ({ page, openGallery }) => {
  await openGallery({ page: 'sheets' })
  await page.getByRole('button', { name: 'Aria 3' }).tap()
  await sheet(page, 'Model').getByRole('button', { name: 'Limit' }).tap()
  const dialog = page.getByRole('dialog', { name: 'Limit' })
  await dialog.getByRole('button', { name: 'Why a limit?' }).tap()
  // Three layers are open here, and they go in reverse order: this sheet, then the dialog, with
  // 'Model' left at the end.
  await sheet(page, 'About models').getByRole('button', { name: 'Close' }).tap()
  await expect(sheet(page, 'About models')).toBeHidden()
  await expect(dialog).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(dialog).toBeHidden()
  await expect(sheet(page, 'Model')).toBeVisible()
})
