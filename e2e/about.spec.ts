/*
 * Checks the page about the application in the settings: its search for updates, the report that
 * can be copied, and what it shows on a phone. The first test answers the search with an error of
 * its own and then lets it through to the server, so both outcomes appear in one window.
 */
import { devices } from '@playwright/test'
import { expectNoBarriers } from './barriers'
import { allowClipboard, needChromium } from './engine'
import { expect, openWindow, test } from './workspace'

test('the search for updates can be tried again, and what is copied for a report is what stands there', async ({
  page,
  context,
  expectedErrors,
}) => {
  expectedErrors.push(/update-check/)
  await allowClipboard(context)
  // The window looks by itself, too, at a time of its own.
  await page.route('**/update-check?*', (route) => route.fulfill({ status: 502, json: { error: 'The feed is away.' } }))
  await openWindow(page)
  await page.goto('/?settings=about')
  const check = page.getByRole('button', { name: 'Check for updates' })
  await check.click()
  await expect(page.getByText('The feed is away.')).toBeVisible()
  // From here on the search reaches the test's own server, which has no source of updates and says
  // so.
  await page.unroute('**/update-check?*')
  await check.click()
  await expect(page.getByText('No source of updates is set')).toBeVisible()

  await expect(page.getByText('Only this machine reaches this server.')).toBeVisible()
  await page.getByRole('button', { name: 'Copy', exact: true }).click()
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  expect(copied).toContain('OpenCode ready: yes')
  await expect(page.locator('pre', { hasText: 'OpenCode ready' })).toHaveText(copied)
  await expectNoBarriers(page.getByRole('dialog', { name: 'Settings' }))
})

test.describe('on a phone', () => {
  // Playwright refuses defaultBrowserType within a describe block, since it would need another
  // worker. The rest of the device can be used there.
  const { defaultBrowserType: _, ...phone } = devices['Pixel 7']
  test.use(phone)

  test('nobody is sent to "localhost"', async ({ page }) => {
    needChromium(page, 'no other browser takes itself for a phone')
    await openWindow(page)
    await page.goto('/?settings=about')
    await expect(page.getByText('Diagnostics')).toBeVisible()
    await expect(page.getByText('localhost')).toHaveCount(0)
  })
})
