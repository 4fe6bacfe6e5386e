/*
 * Works the pages of the widget gallery in a real browser and checks what a person meets there by
 * mouse, keyboard, touch and assistive technology. One test per page is generated from the source
 * folder and looks for accessibility barriers, and the others act out single behaviours of
 * dialogs, tooltips, inputs, toasts and failing views. A test first opens a gallery page through a
 * fixture, then finds its elements mostly by role and accessible name, so a renamed label breaks
 * tests as a lost role does. Expectations on locators are retried until they hold, and many stand
 * between two actions to make the second wait for the first. Tests that control the time install
 * the clock before opening the page.
 */
import { readdirSync } from 'node:fs'
import { basename } from 'node:path'
import { findBarriers } from './barriers'
import { openDevtools } from './engine'
import { expect, test } from './gallery'

/**
 * Read synchronously, since tests have to be declared while the file loads. A new `dialogs.tsx` in
 * that folder yields the page `dialogs` and its test with nothing to add here; files in subfolders
 * are not found.
 */
const pages = readdirSync(new URL('../src/entries/gallery', import.meta.url))
  .filter((file) => file.endsWith('.tsx'))
  .map((file) => basename(file, '.tsx'))

for (const name of pages) {
  test(`${name}: everybody can use the widgets, light and dark`, async ({ page, openGallery, complaints }) => {
    // Triples the time limit, as the page is opened and examined twice.
    test.slow()
    // Set on the page and not on the document, so it holds for both openings below.
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await openGallery({ page: name })
    // What floats above the page lies beside its landmarks, where it belongs.
    expect.soft(await findBarriers(page, (axe) => axe.disableRules('region'))).toEqual([])
    // The expectation before this one is soft, so the dark theme is examined even if the light one
    // has failed.
    await openGallery({ page: name, theme: 'dark' })
    // Narrowed to colour contrast, while the light pass leaves out just one rule.
    expect.soft(await findBarriers(page, (axe) => axe.withRules('color-contrast'))).toEqual([])
    // Comes last so that it covers both openings.
    expect(complaints).toEqual([])
  })
}

test('a dialog puts the caret into its first field; Escape closes one layer and gives the focus back', async ({ page, openGallery }) => {
  await openGallery({ page: 'dialogs' })
  const rename = page.getByRole('button', { name: 'Rename session' })
  // `press` focuses the button before it sends the key, which gives the dialog an opener to return
  // the focus to.
  await rename.press('Enter')
  const outer = page.getByRole('dialog', { name: 'Rename session' })
  await expect(outer.getByRole('textbox', { name: 'Name' })).toBeFocused()

  const suggest = outer.getByRole('button', { name: 'Suggest a name' })
  await suggest.press('Enter')
  const inner = page.getByRole('dialog', { name: 'Suggested names' })
  // Here the dialog itself has the focus, unlike the outer one, which passes it to its text field.
  await expect(inner).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(inner).toBeHidden()
  await expect(suggest).toBeFocused()
  // The class has to outlast the inner dialog: one that was removed at every closing would be gone
  // while the outer dialog is still open.
  await expect(page.locator('html')).toHaveClass(/mv-dialog-open/)

  await page.keyboard.press('Escape')
  await expect(outer).toBeHidden()
  await expect(rename).toBeFocused()
  await expect(page.locator('html')).not.toHaveClass(/mv-dialog-open/)
})

test('going back closes the topmost dialog only; a press beside it closes a dialog', async ({ page, openGallery }) => {
  await openGallery({ page: 'dialogs' })
  await page.getByRole('button', { name: 'Rename session' }).click()
  await page.getByRole('button', { name: 'Suggest a name' }).click()
  await page.getByRole('button', { name: /Go back/ }).click()
  // The count goes first, as the next expectation needs a locator that matches a single element.
  await expect(page.getByRole('dialog')).toHaveCount(1)
  await expect(page.getByRole('dialog')).toHaveAccessibleName('Rename session')
  // A bare press at a point near the window's corner, outside the dialog, whatever element lies
  // there.
  await page.mouse.click(5, 5)
  await expect(page.getByRole('dialog')).toBeHidden()
})

test('a confirmation answers once, and everything but its action declines', async ({ page, openGallery }) => {
  await openGallery({ page: 'dialogs' })
  const ask = page.getByRole('button', { name: 'Delete session' })
  const answer = page.getByRole('status').first()
  await ask.click()
  await expect(page.getByRole('button', { name: 'Cancel' })).toBeFocused()
  // Names match by substring unless `exact` is set, so `Delete` would also fit `Delete session`.
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect(answer).toHaveText('Confirmed')
  for (const decline of ['Enter', 'Escape']) {
    await ask.click()
    // Enter declines only because Cancel has the focus. A key sent before the focus has moved
    // would go to the button that asked.
    await expect(page.getByRole('button', { name: 'Cancel' })).toBeFocused()
    await page.keyboard.press(decline)
    await expect(answer).toHaveText('Declined')
    await expect(page.getByRole('dialog')).toBeHidden()
  }
})

test('a question waits for the one that is open, and a press that was meant for that answers no other', async ({ page, openGallery }) => {
  await openGallery({ page: 'dialogs' })
  await page.getByRole('button', { name: 'Delete session' }).click()
  const first = page.getByRole('dialog', { name: /^Delete/ })
  await expect(first).toBeVisible()
  // Calls the element's own `click()` in the page, as the open dialog covers the button and an
  // ordinary click would wait for it to be uncovered.
  await page.getByText('Follow an app link').evaluate((button: HTMLElement) => button.click())
  await expect(page.getByRole('dialog')).toHaveCount(1)
  // As the second half of a double click does.
  const pressed = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        // Tries again at each animation frame until a button reading exactly `Open` exists,
        // presses it in that very frame and reports its `aria-disabled`, or an empty string if it
        // has none.
        const press = () => {
          const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Open')
          button?.click()
          if (button) resolve(button.getAttribute('aria-disabled') ?? '')
          else requestAnimationFrame(press)
        }
        press()
      }),
  )
  // The loop above was started without being awaited, so it is looking out while this click closes
  // the first question and lets the second appear.
  await first.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect(page.getByText('Confirmed')).toBeVisible()
  // The early press did find the button, but marked as disabled; the next line shows that it had
  // no effect.
  expect(await pressed).toBe('true')
  await expect(page.getByText('Opened')).toBeHidden()
  // Playwright's click waits until the button is enabled, so no pause is needed here.
  await page.getByRole('dialog').getByRole('button', { name: 'Open', exact: true }).click()
  await expect(page.getByText('Opened')).toBeVisible()
})

test('keyboard focus shows a tooltip and Escape hides it', async ({ page, openGallery }) => {
  await openGallery({ page: 'buttons' })
  const search = page.getByRole('button', { name: 'Search' })
  // Starts one stop before Search, so that a real Tab key brings the focus there and the browser
  // counts it as keyboard focus.
  await page.getByRole('button', { name: 'Next' }).focus()
  await page.keyboard.press('Tab')
  await expect(search).toBeFocused()
  const tooltip = page.locator('[data-slot="tooltip-content"]')
  await expect(tooltip).toHaveText('Search')
  await page.keyboard.press('Escape')
  await expect(tooltip).toBeHidden()
})

test('a hint makes way for the mouse that goes on to the button below it', async ({ page, openGallery }) => {
  await openGallery({ page: 'tooltips' })
  const hint = page.getByText('Shown at the left')
  await page.getByRole('button', { name: 'left' }).hover()
  await expect(hint).toBeVisible()
  const below = (await page.getByRole('button', { name: 'bottom' }).boundingBox())!
  // Ten steps make the pointer cross what lies between the buttons, the hint included, instead of
  // jumping to its goal.
  await page.mouse.move(below.x + below.width / 2, below.y + below.height / 2, { steps: 10 })
  await expect(page.getByText('Shown at the bottom')).toBeVisible()
  await expect(hint).toBeHidden()
})

test.describe('on touch', () => {
  test.use({ hasTouch: true })

  test('holding a button explains it without pressing it', async ({ page, openGallery }) => {
    await openGallery({ page: 'tooltips' })
    const archive = page.getByRole('button', { name: 'Archive' })
    const explanation = page.getByText('Hides the session from the sidebar')
    const presses = page.getByText(/^Pressed/)
    // Sets the count to 1, against which the hold is compared below.
    await archive.tap()
    await expect(presses).toHaveText('Pressed 1 times')

    const box = await archive.boundingBox()
    if (!box) throw new Error('The button is not on the page.')
    // `tap()` lifts the finger at once, so a hold needs touch events sent one by one.
    const finger = await openDevtools(page)
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', drift = 0) =>
      finger.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [{ x: box.x + 20 + drift, y: box.y + 20 }] })
    // The finger stays down until the explanation shows, however long that takes.
    await touch('touchStart')
    await expect(explanation).toBeVisible()
    await touch('touchEnd')
    await expect(explanation).toBeHidden()
    await expect(presses).toHaveText('Pressed 1 times')
  })
})

test('a checkbox in a row that can be pressed toggles only itself', async ({ page, openGallery }) => {
  await openGallery({ page: 'inputs' })
  const box = page.getByRole('checkbox', { name: 'Staged, in a row' })
  await box.click()
  await expect(box).not.toBeChecked()
  await box.press('Space')
  await expect(box).toBeChecked()
  // Neither the click nor the Space key has reached the row.
  await expect(page.getByText('Row pressed 0 times')).toBeVisible()
})

test('a toast takes the place of the one with its id, and its action is reached by keyboard', async ({ page, openGallery }) => {
  await openGallery({ page: 'notices' })
  const toasts = page.getByRole('region', { name: /Notices/ }).getByRole('listitem')
  await page.getByRole('button', { name: 'Loading' }).click()
  await expect(toasts).toContainText('Two commits')
  await page.getByRole('button', { name: 'Done' }).click()
  // A list asks for exactly as many items as it names, so a loading toast left beside the new one
  // would fail.
  await expect(toasts).toHaveText(['Pushed'])
  await page.getByRole('button', { name: 'Message' }).click()
  await toasts.getByRole('button', { name: 'Undo' }).press('Enter')
  await expect(toasts.filter({ hasText: 'Restored' })).toBeVisible()
})

test('a toast of something that goes on stays until it is closed, and its end is told all the same', async ({ page, openGallery }) => {
  // Must precede the opening, so that the page's timers are set on the controlled clock.
  await page.clock.install()
  await openGallery({ page: 'notices' })
  const toasts = page.getByRole('region', { name: /Notices/ }).getByRole('listitem')
  const begin = () => page.getByRole('button', { name: 'Loading' }).click()
  await begin()
  // Fires a minute's worth of timers. The toast has to survive them, or there would be no close
  // button to press next.
  await page.clock.runFor(60_000)
  await toasts.getByRole('button', { name: 'Close notice' }).press('Enter')
  await page.clock.runFor(1_000)
  await expect(toasts).toHaveCount(0)
  await begin()
  await expect(toasts.locator('.animate-spin')).toBeVisible()
  await page.getByRole('button', { name: 'Done' }).click()
  await expect(toasts).toHaveText(['Pushed'])
  await expect(toasts.locator('.animate-spin')).toHaveCount(0)
  // The same minute that the loading toast outlasted removes the finished one.
  await page.clock.runFor(60_000)
  await expect(toasts).toHaveCount(0)
})

test('buttons leave the text of a toast its room, and stand side by side', async ({ page, openGallery }) => {
  await openGallery({ page: 'notices' })
  const toasts = page.getByRole('region', { name: /Notices/ }).getByRole('listitem')
  for (const [name, text] of [
    ['Long button', 'This answer can’t be read aloud'],
    ['Two buttons', 'Archived 2 sessions'],
  ] as const) {
    await page.getByRole('button', { name }).click()
    const toast = toasts.filter({ hasText: text })
    // Low enough to mean a single line: with lines of 20 pixels, text squeezed onto two would
    // measure 40.
    expect((await toast.getByText(text).boundingBox())!.height).toBeLessThan(30)
    // All at once, as the toast may still be moving.
    const places = await toast
      .locator('[data-button]')
      .evaluateAll((buttons) => buttons.map((button) => button.getBoundingClientRect().top))
    // Equal top edges collapse into one entry: 612 and 612 give a size of 1, 612 and 648 give 2.
    // No buttons at all would give 0 and fail too.
    expect(new Set(places).size).toBe(1)
  }
})

test('a toast stays while it has the focus, and gives it back', async ({ page, openGallery }) => {
  await page.clock.install()
  await openGallery({ page: 'notices' })
  const opener = page.getByRole('button', { name: 'Message' })
  const undo = page.getByRole('region', { name: /Notices/ }).getByRole('button', { name: 'Undo' })
  await opener.press('Enter')
  await undo.focus()
  await page.clock.runFor(60_000)
  await expect(undo).toBeFocused()
  await page.keyboard.press('Tab')
  await expect(page.getByRole('button', { name: 'Close notice' })).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(opener).toBeFocused()
  // Once the focus has left, the toast no longer stays, and the same minute takes it away.
  await page.clock.runFor(60_000)
  await expect(undo).toBeHidden()

  // The second way out: using the action removes the focused button, and the focus must return to
  // the opener just as after Escape.
  await opener.press('Enter')
  await undo.press('Enter')
  await page.clock.runFor(1_000)
  await expect(opener).toBeFocused()
})

test('a toast can be answered while a dialog is open, which stays', async ({ page, openGallery }) => {
  await openGallery({ page: 'dialogs' })
  await page.getByRole('button', { name: 'Choose folders' }).click()
  const dialog = page.getByRole('dialog', { name: 'Choose folders' })
  await expect(dialog).toBeFocused()
  await dialog.getByRole('button', { name: 'Clear' }).click()
  await expect(dialog.getByRole('checkbox', { name: 'src' })).not.toBeChecked()
  // The toast lies outside the dialog, where a press would otherwise close it. The next line looks
  // for the checkbox inside the dialog, so it also proves that the dialog is still there.
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(dialog.getByRole('checkbox', { name: 'src' })).toBeChecked()
})

test('a view that fails is replaced alone and can be tried again', async ({ page, openGallery }) => {
  await openGallery({ page: 'notices' })
  await page.getByRole('button', { name: 'Break it' }).click()
  await expect(page.getByText('This part of the window stopped working')).toBeVisible()
  // Has to come before the retry, which would fail again otherwise. That it can be pressed shows
  // that the rest of the page is still working.
  await page.getByRole('button', { name: 'Mend it' }).click()
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect(page.getByText('Read the code, Retry once')).toBeVisible()
})

test('Arabic turns the page round, icons that point included', async ({ page, openGallery }) => {
  await openGallery({ page: 'dialogs', locale: 'ar' })
  await expect(page.locator('html')).toHaveAttribute('dir', 'rtl')
  await page.getByRole('button', { name: 'Follow an app link' }).click()
  const dialog = page.getByRole('dialog')
  const [open, cancel] = await Promise.all(['فتح', 'إلغاء'].map((name) => dialog.getByRole('button', { name, exact: true }).boundingBox()))
  // Read from right to left, the action stands to the left of Cancel. If the action has no box,
  // its `x` is undefined and the expectation fails.
  expect(open?.x).toBeLessThan(cancel?.x ?? 0)

  await openGallery({ page: 'icons', locale: 'ar' })
  const scaleOf = (name: string) =>
    page
      .locator(`svg:has([href="#mv-${name}"])`)
      .last()
      .evaluate((icon) => getComputedStyle(icon).scale)
  // `-1 1` mirrors an icon sideways, which suits an arrow that points along the line of text; one
  // that points up stays as drawn.
  expect([await scaleOf('arrow-right'), await scaleOf('arrow-up')]).toEqual(['-1 1', 'none'])

  // The choice is kept, and the next page begins with it.
  await page.goto('http://gallery.localhost/gallery.html?page=dialogs')
  // The address names no locale and `openGallery` is passed by, so the Arabic label below has to
  // come from the earlier visit.
  await page.getByRole('button', { name: 'Follow an app link' }).click()
  await expect(page.getByRole('button', { name: 'إلغاء' })).toBeFocused()
})
