/*
 * Takes accounts for github.com through the integrations settings in one test whose steps build on
 * each other: a token is refused and another accepted, a sign-in goes by code, a token that has
 * gone bad is replaced, and an account is removed. The test steers the code host through `host`,
 * which can be told to refuse a token or to answer with trouble. Locators look for their element
 * anew at each use, so `github` and `token` still serve after the page is loaded again.
 */
import { expectNoBarriers } from './barriers'
import { test } from './code-host'
import { expect } from './workspace'

test('accounts are connected with a token or a code, signed in again, and removed', async ({ page, host, expectedErrors }) => {
  expectedErrors.push(/auth\/token/)
  await page.goto('/?settings=integrations')
  const github = page.locator('[data-settings-item="integrations.github"]')
  const add = github.getByRole('button', { name: 'Add account' })

  await add.click()
  const token = github.getByRole('textbox', { name: 'Access token' })
  await expect(token).toBeFocused()
  await page.keyboard.type('wrong')
  await page.keyboard.press('Enter')
  await expect(github.getByRole('alert')).toContainText('doesn’t accept this token')
  await expect(token).toHaveValue('wrong')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await expectNoBarriers(settings)
  await token.fill('token-ben')
  await page.keyboard.press('Enter')
  await expect(github.getByText('Ben Dock')).toBeVisible()

  await add.click()
  await github.getByRole('button', { name: 'Sign in with a code' }).click()
  await expect(github.getByRole('textbox', { name: 'Enter this code at github.com.' })).toHaveValue('CODE-0001')
  await expectNoBarriers(settings)
  // The wait begins before the click, for the popup could otherwise open before anybody listens
  // for it.
  const opening = page.waitForEvent('popup')
  await github.getByRole('button', { name: 'Copy and open github.com' }).click()
  // The settings may be closed meanwhile.
  await settings.getByRole('button', { name: 'Close' }).click()
  await (await opening).getByRole('link', { name: 'approved' }).click()
  await expect(page.getByText('Connected to github.com.')).toBeVisible()

  // From here on the host refuses the stored token, so the account has to be signed in again.
  host.refusedTokens.add('token-ben')
  await page.goto('/?settings=integrations')
  await github.getByRole('button', { name: 'Sign in again as ben' }).click()
  host.trouble = 503
  await token.fill('token-ben-new')
  await page.keyboard.press('Enter')
  await expect(github.getByRole('alert').last()).toContainText('Try again later')
  host.trouble = null
  // Enter alone is enough: the field has kept the new token through the failure.
  await page.keyboard.press('Enter')
  await expect(token).toBeHidden()
  await expect(github.getByRole('alert')).toHaveCount(0)

  // That changes nothing of who writes.
  await github.getByRole('button', { name: 'Use ben' }).click()
  await expect(github.getByRole('button', { name: 'Use ada' })).toBeVisible()
  await github.getByRole('button', { name: 'Remove ada' }).click()
  await page.getByRole('button', { name: 'Remove account' }).click()
  await expect(github.getByText('Ada Quay')).toBeHidden()
  await expect(github.getByText('Ben Dock')).toBeVisible()
})
