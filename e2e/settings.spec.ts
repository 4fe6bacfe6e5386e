import { expect, openWindow, test } from './workspace'

test('a setting is found by the words people use, changed, and the same in the next window', async ({ page, context }) => {
  await openWindow(page)
  await page.keyboard.press('ControlOrMeta+,')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  const search = settings.getByRole('combobox', { name: 'Find a setting' })
  await expect(search).toBeFocused()

  await search.fill('word wrap')
  await expect(settings.getByRole('option')).toHaveText(['Wrap long lines of code'])
  await search.press('Enter')
  const wrap = settings.getByRole('switch', { name: 'Wrap long lines of code' })
  await expect(wrap).toBeFocused()
  await expect(wrap).not.toBeChecked()
  await wrap.press('Space')
  await expect(wrap).toBeChecked()

  // In one of the other tabs of the page.
  await search.fill('spelling')
  await search.press('Enter')
  await expect(settings.getByRole('switch', { name: 'Check spelling' })).toBeInViewport()

  await settings.getByRole('button', { name: 'Appearance' }).click()
  await settings.getByRole('button', { name: 'Dark', exact: true }).click()
  await expect(page.locator('html')).toHaveClass(/\bdark\b/)
  await page.keyboard.press('Escape')
  await expect(settings).toBeHidden()

  const other = await context.newPage()
  await other.goto('/?settings=chat')
  await expect(other.locator('html')).toHaveClass(/\bdark\b/)
  await expect(other.getByRole('switch', { name: 'Wrap long lines of code' })).toBeChecked()
})
