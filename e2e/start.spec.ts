/*
 * Loads the start page once and collects console errors and warnings, uncaught errors and
 * responses of status 400 or more, with the listeners attached before the navigation so that the
 * earliest ones count too.
 */
import { expect, test } from './server'

test('the page opens, is connected and has nothing to complain about', async ({ page }) => {
  const complaints: string[] = []
  page.on('console', (message) => {
    if (['error', 'warning'].includes(message.type())) complaints.push(message.text())
  })
  page.on('pageerror', (error) => complaints.push(error.message))
  page.on('response', (response) => {
    if (response.status() >= 400) complaints.push(`${response.status()} ${response.url()}`)
  })

  await page.goto('/')
  await expect(page.getByRole('status')).toHaveText('Connected')
  await page.waitForLoadState('networkidle')
  expect(complaints).toEqual([])
})
