/*
 * Two browser tests drive the dialog that adds themes on the appearance settings page. The first
 * puts in the text of a theme, once damaged and once whole, keeps it, drops the same text as a
 * file and at last deletes the theme, so its steps build on one another and can't change places.
 * The second searches the themes on offer and adds one variant of a family. Whether a kept theme
 * is in use is read from the pressed state of its button and the background of the body.
 */
import { expectNoBarriers } from './barriers'
import { expect, openWindow, test } from './workspace'

/**
 * The background #002b36 comes back further down as rgb(0, 43, 54), the same three bytes in
 * decimal. The foreground is close enough to it that the dialog has to report a raised contrast.
 */
const reef = {
  name: 'Night Reef',
  type: 'dark',
  colors: { 'editor.background': '#002b36', 'editor.foreground': '#47606a' },
  tokenColors: [{ scope: 'comment', settings: { foreground: '#2f4f57' } }],
}

test('a theme file says what is wrong in it, is seen before it is kept, and goes only when that is meant', async ({ page }) => {
  await openWindow(page)
  await page.goto('/?settings=appearance')
  const open = () => page.getByRole('button', { name: 'Add a theme' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add a theme' })
  await open()
  const text = JSON.stringify(reef, null, 2)
  const file = dialog.getByRole('textbox', { name: 'Text of a theme file' })
  await file.fill(text.replace('"dark",', '"dark"'))
  await expect(dialog.getByRole('alert')).toHaveText(/^Line 4: a comma/)
  await file.fill(text)
  await expect(dialog.getByText('Contrast raised')).toBeVisible()
  await expectNoBarriers(dialog)
  await dialog.getByRole('button', { name: 'Add and use' }).click()
  await expect(dialog).toBeHidden()
  // The name has to match exactly, since the button that deletes the theme has the same words in
  // its name.
  await expect(page.getByRole('button', { name: 'Night Reef', exact: true })).toHaveAttribute('aria-pressed', 'true')
  await expect(page.locator('body')).toHaveCSS('background-color', 'rgb(0, 43, 54)')

  // Dropped as a file, it is known again.
  await open()
  // The event is made inside the page, because a DataTransfer with a File in it can't be handed
  // over from the test. The text goes in as an argument: the function is sent to the page and sees
  // no variables from here.
  await dialog.evaluate((target, content) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([content], 'night-reef.json'))
    target.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  }, text)
  await expect(dialog.getByText('Already added')).toBeVisible()
  await expect(dialog.getByRole('button', { name: 'Add and use' })).toBeDisabled()
  await dialog.getByRole('button', { name: 'Close' }).click()

  await page.getByRole('button', { name: 'Delete “Night Reef”' }).click()
  await page
    .getByRole('dialog', { name: /Delete the theme/ })
    .getByRole('button', { name: 'Delete' })
    .click()
  await expect(page.getByRole('button', { name: 'Night Reef', exact: true })).toBeHidden()
  await expect(page.locator('body')).not.toHaveCSS('background-color', 'rgb(0, 43, 54)')
})

test('themes are looked up and several kept at once, and the ones that are there are marked', async ({ page }) => {
  await openWindow(page)
  await page.goto('/?settings=appearance')
  await page.getByRole('button', { name: 'Add a theme' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add a theme' })
  await expectNoBarriers(dialog)
  await dialog.getByRole('searchbox').fill('kelp')
  await expect(dialog.getByRole('button', { name: /Brasslight/ })).toBeHidden()
  await dialog.getByRole('button', { name: /Kelpline/ }).click()
  await dialog.getByRole('checkbox', { name: 'Kelpline Light' }).click()
  await dialog.getByRole('button', { name: 'Add selected' }).click()
  // The added variant now has the mark, and exactly one checkbox is left for the variant that can
  // still be chosen.
  await expect(dialog.getByText('Already added')).toHaveCount(1)
  await expect(dialog.getByRole('checkbox')).toHaveCount(1)
  await dialog.getByRole('button', { name: 'Close' }).click()
  await expect(page.getByRole('group', { name: 'Light theme' }).getByRole('button', { name: 'Kelpline Light', exact: true })).toBeVisible()
})
