/*
 * Tries single rows on the settings page of the gallery, which opens anew before each test: how
 * they explain themselves, and when a typed number is taken, corrected or left empty.
 */
import { expect, test } from './gallery'

test.beforeEach(({ openGallery }) => openGallery({ page: 'settings' }))

test('an explanation opens with a click, and closes with one beside it', async ({ page }) => {
  const explanation = page.getByText('Also counts while the window is hidden.')
  await page.getByRole('button', { name: 'More information' }).click()
  await expect(explanation).toBeVisible()
  await page.getByRole('heading', { level: 1 }).click()
  await expect(explanation).toBeHidden()
})

test('a choice that is switched off still explains itself to the keyboard', async ({ page }) => {
  await page.getByRole('button', { name: 'Compact' }).focus()
  // The choice after Compact is off, yet Tab has to stop there, or its reason would stay out of
  // reach for the keyboard.
  await page.keyboard.press('Tab')
  await expect(page.getByText('Needs a larger window')).toBeVisible()
})

test('a number is taken at once, or when the field is left', async ({ page }) => {
  const size = page.getByLabel('Font size')
  await size.fill('99')
  // The limit of 32 shows in the button while 99 is still in the field. Enter then corrects the
  // text.
  await expect(page.getByRole('button', { name: 'Increase' }).first()).toBeDisabled()
  await size.press('Enter')
  await expect(size).toHaveValue('32')
  // Replaces the 32, since Enter leaves the field selected.
  await page.keyboard.type('24')
  await expect(size).toHaveValue('24')

  const budget = page.getByLabel('Budget in tokens')
  await budget.fill('')
  // Passes through 1, 12 and 120, all below the least value of 1000, and none may be corrected
  // while typing goes on.
  await budget.pressSequentially('120500')
  await expect(budget).toHaveValue('120500')
  await budget.blur()
  await budget.click()
  await page.keyboard.type('5')
  await budget.press('Enter')
  await expect(budget).toHaveValue('1000')
  await expect.poll(() => budget.evaluate((field: HTMLInputElement) => field.selectionStart)).toBe(0)
  await page.keyboard.type('2000')
  await expect(budget).toHaveValue('2000')
  await budget.fill('many')
  await budget.blur()
  await expect(budget).toHaveValue('1000')

  const days = page.getByLabel('Days to keep')
  const more = page.getByRole('button', { name: 'Increase' }).nth(2)
  await more.click()
  await expect(days).toHaveValue('31')
  // Here empty is a value of its own, and 31 doesn't come back.
  await days.fill('')
  await days.blur()
  await expect(days).toHaveValue('')
})
