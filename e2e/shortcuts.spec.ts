/*
 * Presses chords on the gallery's 'shortcuts' page and reads what they did from the text that
 * starts with 'Done:'. That text grows within a test, so an expectation repeats the earlier
 * results and adds the new one, and 'nothing' means that no shortcut has run yet. Most presses go
 * through Playwright's keyboard, while those of other layouts and input methods go through
 * pressKey, which sends raw events over the devtools protocol.
 */
import type { Page } from '@playwright/test'
import { openDevtools } from './engine'
import { expect, test } from './gallery'

// On the gallery's page Control+B is "sidebar", Control+K T is "timeline", Control+L is "selection", Alt+G is "line".

test.beforeEach(async ({ page, openGallery }) => {
  // Comes before the page opens, so that the page sets its timers on this clock.
  await page.clock.install()
  await openGallery({ page: 'shortcuts' })
})

const done = (page: Page) => page.getByText(/^Done:/)

type Key = { key: string; code: string; modifiers?: number; keyCode?: number }
/**
 * Modifiers are bits in the devtools protocol, so a chord with both keys would be 1 + 2 = 3.
 */
const alt = 1
const control = 2

/** A press as the system reports it, whatever keyboard it comes from. */
async function pressKey(page: Page, { key, code, modifiers = 0, keyCode = 0 }: Key): Promise<void> {
  const devtools = await openDevtools(page)
  const event = { key, code, modifiers, windowsVirtualKeyCode: keyCode }
  // A raw key down carries no text, so the press itself types nothing. Key and code are passed
  // separately, which lets a letter sit at any place on the keyboard.
  await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event })
  await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
  await devtools.detach()
}

test('a second chord counts for three seconds', async ({ page }) => {
  // The clock can only be paused at a moment still to come, hence the page's own time plus a
  // second. From here time moves only through runFor.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000)
  await page.keyboard.press('Control+b')
  await page.keyboard.press('Control+k')
  // 2900 ms is just inside the limit and the 3100 below just outside, where the t counts as a lone
  // key and does nothing.
  await page.clock.runFor(2900)
  await page.keyboard.press('t')
  await expect(done(page)).toHaveText('Done: sidebar, timeline')

  await page.keyboard.press('Control+k')
  await page.clock.runFor(3100)
  await page.keyboard.press('t')
  await page.keyboard.press('Control+k')
  // Escape drops the chord that has begun, so the next t is a lone key too. The last Control+b
  // shows that shortcuts still work.
  await page.keyboard.press('Escape')
  await page.keyboard.press('t')
  await page.keyboard.press('Control+b')
  await expect(done(page)).toHaveText('Done: sidebar, timeline, sidebar')
})

test('a second chord is not typed, and typing elsewhere is no second chord', async ({ page }) => {
  const message = page.getByLabel('Message')
  await message.focus()
  await page.keyboard.press('Control+k')
  await page.keyboard.press('t')
  await expect(done(page)).toHaveText('Done: timeline')
  await expect(message).toHaveValue('')

  await message.blur()
  await page.keyboard.press('Control+k')
  // The focus moves into the field between the two keys, so this t is text and 'timeline' does not
  // run a second time.
  await message.focus()
  await page.keyboard.press('t')
  await expect(message).toHaveValue('t')
  await expect(done(page)).toHaveText('Done: timeline')
})

test('Escape after a first chord gives that up and nothing else, wherever the focus went', async ({ page }) => {
  // The title holds the last key that reached the window. The first Escape is used up by the chord
  // and leaves 'k' there; the second finds no chord and gets through.
  await page.evaluate(() => addEventListener('keydown', ({ key }) => void (document.title = key)))
  await page.keyboard.press('Control+k')
  await page.getByLabel('Message').focus()
  await page.keyboard.press('Escape')
  await expect(page).toHaveTitle('k')
  await page.keyboard.press('Escape')
  await expect(page).toHaveTitle('Escape')
})

test('every keyboard has its way', async ({ page }) => {
  // Results add up from row to row. A Latin letter decides by key: 'n' at KeyL does nothing, 'l'
  // at KeyP selects. For another sign, such as 'д' or '©', the place decides. Key code 229 marks a
  // press that an input method is handling.
  const presses: [keyboard: string, key: Key, result: string][] = [
    ['Dvorak, another letter at that place', { key: 'n', code: 'KeyL', modifiers: control }, 'nothing'],
    ['an input method that composes', { key: 'l', code: 'KeyL', modifiers: control, keyCode: 229 }, 'nothing'],
    ['Russian', { key: 'д', code: 'KeyL', modifiers: control }, 'selection'],
    ['Dvorak', { key: 'l', code: 'KeyP', modifiers: control }, 'selection, selection'],
    ['one where Alt makes signs', { key: '©', code: 'KeyG', modifiers: alt }, 'selection, selection, line'],
  ]
  for (const [keyboard, key, result] of presses) {
    await pressKey(page, key)
    await expect(done(page), keyboard).toHaveText(`Done: ${result}`)
  }
  // While an input method is on, a plain letter arrives as one that it processes. After a first chord it is meant for us.
  await page.keyboard.press('Control+k')
  await pressKey(page, { key: 'Process', code: 'KeyT', keyCode: 229 })
  await expect(done(page)).toHaveText('Done: selection, selection, line, timeline')
})

test('an open menu holds shortcuts back and ends a half-typed one', async ({ page }) => {
  await page.keyboard.press('Control+k')
  await page.getByRole('button', { name: 'Menu' }).click()
  await expect(page.getByRole('menu')).toBeVisible()
  // Dropped, not kept for later: after the menu has closed the text still says 'nothing'.
  await page.keyboard.press('Control+b')
  await page.keyboard.press('Escape')
  await expect(page.getByRole('menu')).toBeHidden()
  await page.keyboard.press('t')
  await expect(done(page)).toHaveText('Done: nothing')

  await page.keyboard.press('Control+b')
  await expect(done(page)).toHaveText('Done: sidebar')
})

test('under a dialog the shortcuts of the chat wait', async ({ page }) => {
  await page.getByRole('button', { name: 'Dialog' }).click()
  await expect(page.getByRole('dialog').getByRole('listitem')).toHaveCount(5)
  await page.keyboard.press('Control+Shift+m')
  await page.keyboard.press('Escape')
  await expect(page.getByRole('dialog')).toBeHidden()
  await expect(done(page)).toHaveText('Done: nothing')
  // The same chord as under the dialog. Had the first press been held over, the text would name
  // 'model' twice.
  await page.keyboard.press('Control+Shift+m')
  await expect(done(page)).toHaveText('Done: model')
})
