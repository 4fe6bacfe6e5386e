import { expect, test } from './gallery'

test.beforeEach(({ openGallery }) => openGallery({ page: 'settings' }))

test('a checkbox row toggles wherever it is pressed, but not by its explanation', async ({ page }) => {
  const row = page.getByRole('button', { name: 'Save files by themselves' })
  const isOn = (pressed: boolean) => expect(row).toHaveAttribute('aria-pressed', String(pressed))
  await page.getByText('A moment after the last change').click()
  await isOn(false)
  await row.press('Space')
  await isOn(true)

  const info = page.locator('[data-settings-item="gallery.auto-save"]').getByRole('button', { name: 'More information' })
  await info.click()
  await expect(page.getByText('Files that fail a check are saved too.')).toBeVisible()
  await isOn(true)
  await page.getByRole('heading', { level: 1 }).click()
  await expect(page.getByText('Files that fail a check are saved too.')).toBeHidden()

  const fixed = page.getByRole('button', { name: 'Keep a copy on this device' })
  await fixed.click({ force: true })
  await expect(fixed).toHaveAttribute('aria-pressed', 'true')
  await expect(fixed).toHaveAttribute('tabindex', '-1')
})

test('a choice that is switched off still explains itself to the keyboard', async ({ page }) => {
  await page.getByRole('button', { name: 'Compact' }).focus()
  await page.keyboard.press('Tab')
  await expect(page.getByText('Needs a larger window')).toBeVisible()
})

test('a number is taken at once, or when the field is left', async ({ page }) => {
  const size = page.getByLabel('Font size')
  await size.fill('99')
  await expect(size).toHaveValue('32')

  const budget = page.getByLabel('Budget in tokens')
  await budget.fill('')
  await budget.pressSequentially('120500')
  await expect(budget).toHaveValue('120500')
  await budget.fill('5')
  await budget.press('Enter')
  await expect(budget).toHaveValue('1000')
  await budget.fill('many')
  await budget.blur()
  await expect(budget).toHaveValue('1000')

  const days = page.getByLabel('Days to keep')
  const more = page.getByRole('button', { name: 'Increase' }).nth(2)
  await more.click()
  await expect(days).toHaveValue('31')
  await days.fill('')
  await days.blur()
  await expect(days).toHaveValue('')
})
