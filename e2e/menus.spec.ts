/*
 * Drives the menus, selects, command lists and text areas of a gallery by keyboard and pointer,
 * and checks where highlight, focus and frames end up. Keys go out through `press`, `highlighted`
 * reads where they led, and `settledBox` measures once motion has ended. The assertions between
 * key presses also pace the tests: they retry until the page has caught up, so that the next key
 * meets the state it is meant for.
 */
import type { Locator, Page } from '@playwright/test'
import { expect, test } from './gallery'
import { compose } from './input-method'

/**
 * Sends the keys one by one in the given order, without waiting for the page to show their effect.
 */
const press = async (page: Page, ...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}

/** The choice that the arrow keys have reached. */
const highlighted = (page: Page) => page.locator('[data-highlighted]').last()

test.describe('menus', () => {
  // Arabic runs from right to left, so a submenu opens to the left and the two arrows swap their
  // parts.
  for (const { locale, inwards, outwards } of [
    { locale: 'en', inwards: 'ArrowRight', outwards: 'ArrowLeft' },
    { locale: 'ar', inwards: 'ArrowLeft', outwards: 'ArrowRight' },
  ]) {
    test(`work with the keyboard alone, ${locale}`, async ({ page, openGallery }) => {
      await openGallery({ page: 'menus', locale })
      const trigger = page.getByRole('button', { name: 'Session' })
      await trigger.focus()
      await press(page, 'Enter')
      await expect(page.locator('html')).toHaveClass(/mv-menu-open/)
      await expect(highlighted(page)).toHaveText('Rename')
      // The blank in a name that is not there chooses nothing.
      await page.keyboard.type('x y')
      // Had the blank chosen `Rename`, the menu would be closed by now. Instead the highlight goes
      // on from there to `Pin`.
      await press(page, 'Control+n')
      await expect(highlighted(page)).toHaveText('Pin')
      // `Control+p` goes back up to `Rename`, and `m` then jumps to the item that begins with it.
      await press(page, 'Control+p', 'm')
      await expect(highlighted(page)).toHaveText('Move to')
      await press(page, inwards)
      await expect(highlighted(page)).toHaveText('harbor-api')
      await expect(highlighted(page)).toBeFocused()
      await press(page, outwards)
      await expect(page.getByRole('menuitem', { name: 'harbor-api' })).toBeHidden()
      // Opened a second time because the focus has to move into the submenu again after it was
      // closed, not just on the first visit.
      await press(page, inwards)
      await expect(highlighted(page)).toHaveText('harbor-api')
      await expect(highlighted(page)).toBeFocused()
      // One down from `harbor-api` is `sundial-web`. Choosing it has to close the parent menu too,
      // give the focus back and take the class off the root.
      await press(page, 'ArrowDown', 'Enter')
      await expect(page.getByText('Move to sundial-web')).toBeVisible()
      await expect(trigger).toBeFocused()
      await expect(page.locator('html')).not.toHaveClass(/mv-menu-open/)
    })
  }

  test('open at the pointer and close when the window loses the focus', async ({ page, openGallery }) => {
    await openGallery({ page: 'menus' })
    const row = page.getByRole('button', { name: 'upload.ts' })
    await row.click({ button: 'right' })
    const menu = page.getByRole('menu')
    await expect(menu).toBeVisible()
    // Only the event is sent; the browser window itself need not lose its focus.
    await page.evaluate(() => window.dispatchEvent(new Event('blur')))
    await expect(menu).toBeHidden()
    await expect(page.locator('html')).not.toHaveClass(/mv-menu-open/)
    await row.click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Copy path' }).click()
    await expect(row).toContainText('Chosen: Copy path')
  })

  test('have all their items soon, however many', async ({ page, openGallery }) => {
    await openGallery({ page: 'menus' })
    await page.getByRole('button', { name: 'Branch' }).click()
    // The count comes before `End`, which in a list still being filled could stop at an earlier
    // item.
    await expect(page.getByRole('menuitem')).toHaveCount(500)
    await press(page, 'End')
    await expect(highlighted(page)).toHaveText('feature/500')
  })

  test('in a dialog leave its layout alone, and Escape closes one after the other', async ({ page, openGallery }) => {
    await openGallery({ page: 'menus' })
    const opener = page.getByRole('button', { name: 'Open dialog' })
    await opener.click()
    const dialog = page.getByRole('dialog')
    const trigger = dialog.getByRole('button', { name: 'Project' })
    await expect(trigger).toBeVisible()
    // The mark for both checks below: the last item starts beneath the lower edge of the dialog,
    // yet the dialog has neither moved nor grown.
    const before = await settledBox(dialog)
    await trigger.click()
    const lastItem = dialog.getByRole('menuitem').last()
    await expect(lastItem).toBeInViewport({ ratio: 1 })
    expect((await settledBox(lastItem)).y).toBeGreaterThan(before.y + before.height)
    expect(await settledBox(dialog)).toEqual(before)
    // The menu lies within the dialog, so one Escape must not close both. Each layer hands the
    // focus back to the button that opened it.
    await press(page, 'Escape')
    await expect(lastItem).toBeHidden()
    await expect(trigger).toBeFocused()
    await press(page, 'Escape')
    await expect(dialog).toBeHidden()
    await expect(opener).toBeFocused()
  })
})

/** Where an element lies once it has stopped moving. */
async function settledBox(locator: Locator) {
  // Waits for the animations of the whole document, since a moving ancestor shifts the element as
  // well. A cancelled one rejects `finished`, which counts as stopped here. One that runs forever
  // would never let this return, and one that starts later is not waited for.
  await locator.evaluate((element) =>
    Promise.all(element.ownerDocument.getAnimations().map((animation) => animation.finished.catch(() => null))),
  )
  const box = await locator.boundingBox()
  if (!box) throw new Error('The element is not on the page')
  return box
}

test.describe('selects', () => {
  test('are chosen from with the keyboard and give the focus back', async ({ page, openGallery }) => {
    await openGallery({ page: 'selects' })
    const select = page.getByRole('combobox', { name: 'Agent', exact: true })
    await select.focus()
    await press(page, 'ArrowDown')
    await expect(highlighted(page)).toHaveText('Build')
    await press(page, 'Control+n')
    await expect(highlighted(page)).toHaveText('Plan')
    await press(page, 'a')
    await expect(highlighted(page)).toHaveText('Ask without changing anything')
    // The blank must not choose the highlighted item: after Escape the value is still `Build`,
    // wherever the highlight had gone.
    await page.keyboard.type('x y')
    await press(page, 'Escape')
    await expect(select).toHaveText('Build')
    await expect(select).toBeFocused()
    // Enter opens the list at `Build`, `Control+n` goes one down, and the second Enter takes
    // `Plan`.
    await press(page, 'Enter', 'Control+n', 'Enter')
    await expect(select).toHaveText('Plan')
    await expect(select).toBeFocused()
  })

  test('in a dialog are the first to close', async ({ page, openGallery }) => {
    await openGallery({ page: 'selects' })
    await page.getByRole('button', { name: 'Open dialog' }).click()
    const dialog = page.getByRole('dialog')
    const select = dialog.getByRole('combobox')
    await select.click()
    await expect(dialog.getByRole('listbox')).toBeVisible()
    await press(page, 'Escape')
    await expect(dialog.getByRole('listbox')).toBeHidden()
    await expect(select).toBeFocused()
    await select.click()
    await expect(dialog.getByRole('listbox')).toBeVisible()
    await page.mouse.click(10, 10)
    await expect(dialog.getByRole('listbox')).toBeHidden()
    await expect(dialog).toBeVisible()
  })

  test('open at the chosen item, clear of what the device covers', async ({ page, openGallery }) => {
    await page.setViewportSize({ width: 1000, height: 1200 })
    await openGallery({ page: 'selects' })
    await page.getByRole('combobox', { name: 'Model' }).click()
    await expect(page.getByRole('option', { name: 'model-250', exact: true })).toBeInViewport()
    await expect(page.getByRole('option')).toHaveCount(500)
    // The listbox may be the popup or lie inside it, so the search goes upwards to the outer
    // frame, whose edge counts.
    const popup = page.getByRole('listbox').locator('xpath=ancestor-or-self::*[@data-slot="select-content"]')
    const bottom = async () => {
      const box = await settledBox(popup)
      return Math.round(box.y + box.height)
    }
    // The popup ends 8 pixels above the lower edge, at 1192. With 34 covered by the device the gap
    // is 34 + 8 = 42, so it has to move up to 1158 while open, and polling gives it the time.
    expect(await bottom()).toBe(1200 - 8)
    await page.evaluate(() => document.documentElement.style.setProperty('--mv-safe-area-bottom', '34px'))
    await expect.poll(bottom).toBe(1200 - 42)
  })
})

test.describe('command lists', () => {
  test('search, move and run, but not while an input method composes', async ({ page, openGallery }) => {
    await openGallery({ page: 'command' })
    const search = page.getByRole('combobox')
    const chosen = page.locator('[cmdk-item][data-selected=true]')
    const lastRun = page.getByText('Ran:').getByRole('status')
    await search.focus()
    await press(page, 'Control+n')
    await expect(chosen).toHaveText('Rename session')
    await compose(page, 's')
    await expect(chosen).toContainText('New session')
    // While the text is being composed both keys belong to the input method: the highlight stays
    // and nothing has run.
    await press(page, 'Control+n', 'Enter')
    await expect(chosen).toContainText('New session')
    await expect(lastRun).toHaveText('Nothing')
    // `chat` does not occur in `New session`, so a command is found by more than its name.
    await search.fill('chat')
    await expect(chosen).toContainText('New session')
    await press(page, 'Enter')
    await expect(lastRun).toHaveText('New session')
    await search.fill('nowhere')
    await expect(page.getByText('No command has this name.')).toBeVisible()
  })
})

test.describe('text areas', () => {
  test('are resized by their handle, down to a few lines, and take the focus for their whole frame', async ({ page, openGallery }) => {
    await openGallery({ page: 'textarea' })
    const text = page.getByRole('textbox', { name: 'Prompt' })
    const field = text.locator('..')
    // Takes the handle 8 pixels in from its corner and moves it down by `distance`, or up if that
    // is negative. The handle is measured anew each time because it moves along with the frame.
    const drag = async (distance: number) => {
      const handle = await settledBox(field.getByRole('separator'))
      await page.mouse.move(handle.x + 8, handle.y + 8)
      await page.mouse.down()
      await page.mouse.move(handle.x + 8, handle.y + 8 + distance, { steps: 4 })
      await page.mouse.up()
      return (await settledBox(field)).height
    }
    const { height } = await settledBox(field)
    expect(await drag(120)).toBe(height + 120)
    // From 120 above the first height, 400 up would end 280 below it, but the text stops at 82
    // pixels. Pulling another 50 leaves the frame as it is.
    const least = await drag(-400)
    expect((await settledBox(text)).height).toBe(82)
    expect(await drag(-50)).toBe(least)

    const footer = await settledBox(field.locator('[data-textarea-footer]'))
    // The click lands in the footer, outside the text, which has to get the focus all the same.
    await page.mouse.click(footer.x + 12, footer.y + 12)
    await expect(text).toBeFocused()
  })
})
