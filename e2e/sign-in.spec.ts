/*
 * Checks how a window is locked and opened again: by password, by passkey, after a link, and after
 * the session has ended elsewhere. Access is lost in two ways, by signing out everywhere on the
 * server or by clearing the cookies of the browser context. In the first test the page is not
 * reloaded after the session has ended, so a draft and an open search must still be there after
 * signing in. Other tests load the page again and look at what it offers at the start.
 */
import { answer, openElsewhere, openSettings, password, passwordField as field, signIn, test } from './access'
import { chatOf } from './composer'
import { openDevtools } from './engine'
import { expect, openWindow } from './workspace'

test('nobody gets in without the password, and whoever was in goes on where the session ended', async ({ page, browser, home }) => {
  // Three windows start in it.
  test.slow()
  await page.goto('/')
  const screen = page.getByRole('dialog', { name: `Sign in to ${new URL(home.address).host}` })
  await expect(screen).toBeVisible()
  await expect(chatOf(page).card).toHaveCount(0)
  // The trimmed password is refused, so spaces at its ends count and must not be cut off on the
  // way.
  await field(page).fill(password.trim())
  await field(page).press('Enter')
  await expect(page.getByRole('alert')).toHaveText('That is not the password of this server.')

  await test.step('who notices the mistake while the server still looks at it types on', async () => {
    // Holds the first attempt back for half a second, so that the second is typed while the answer
    // is still due. The route serves once, and the right password is not delayed.
    await page.route(
      '**/auth/session',
      async (route) => {
        await new Promise((resolve) => setTimeout(resolve, 500))
        await route.continue()
      },
      { times: 1 },
    )
    await field(page).fill('a mistake')
    await field(page).press('Enter')
    await field(page).fill(password)
    await field(page).press('Enter')
  })
  await chatOf(page).ready()

  await test.step('the session holds', async () => {
    await openWindow(page)
    await expect(screen).toHaveCount(0)
  })
  // This draft and the search text below are left unfinished on purpose: the end of the test looks
  // for both.
  await chatOf(page).field.fill('Half a sentence')
  await page.getByRole('button', { name: 'Settings' }).click()
  const search = page.getByRole('combobox', { name: 'Search settings' })
  await search.fill('theme')

  // Signing out everywhere from a second browser context ends the session of this window too,
  // without a step in the window itself.
  const other = await openElsewhere(browser, home.address)
  await other.goto('/')
  await signIn(other)
  await openSettings(other, 'General')
  await other.getByRole('button', { name: 'Sign out everywhere' }).click()
  await answer(other, 'Sign out everywhere?', 'Sign out everywhere')
  await expect(field(other)).toBeVisible()
  await other.context().close()

  await page
    .getByRole('region', { name: /Notices/ })
    .getByRole('button', { name: 'Sign in' })
    .click()
  // Who knows what comes doesn't wait for the field.
  await page.keyboard.type('a')
  await expect(field(page)).toHaveValue('a')
  await expect(search).toBeHidden()
  // Keys are for the screen alone.
  await page.keyboard.press('Escape')
  await page.keyboard.press('ControlOrMeta+Shift+P')
  await signIn(page)
  // Had the Escape pressed at the lock reached the settings behind it, this text would be gone.
  await expect(search).toHaveValue('theme')
  for (const _ of ['the text', 'the settings']) await page.keyboard.press('Escape')
  await expect(chatOf(page).field).toHaveText('Half a sentence')

  await test.step('the next time the field is there at once, and so are the keys', async () => {
    // Sent from within the page, so the request carries the window's own cookie and ends that
    // session as well.
    await page.evaluate(() => fetch('/auth/sign-out-everywhere', { method: 'POST' }))
    await page
      .getByRole('region', { name: /Notices/ })
      .getByRole('button', { name: 'Sign in' })
      .click()
    await page.keyboard.type(password)
    await page.keyboard.press('Enter')
    await expect(field(page)).toHaveCount(0)
  })
})

test('until somebody signs in, the window asks for nothing again and again, and then for all of it', async ({ page }) => {
  await page.clock.install()
  await page.goto('/')
  await expect(field(page)).toBeVisible()
  // Requests of the start get a second to go out before the counting begins.
  await page.clock.runFor(1_000)
  const asked: string[] = []
  page.on('request', (request) => asked.push(new URL(request.url()).pathname))
  for (let second = 0; second < 10; second += 1) await page.clock.runFor(1_000)
  // Only paths below /api/ count, so the window may still load other things. The same array goes
  // on filling after the sign-in, where the status request must appear.
  expect(asked.filter((path) => path.startsWith('/api/'))).toEqual([])
  await signIn(page)
  await chatOf(page).ready()
  expect(asked).toContain('/api/sessions/status')
})

test('a link leads where it says once somebody has signed in, and who comes back to a window finds it locked', async ({
  page,
  context,
}) => {
  await page.goto('/')
  await signIn(page)
  // page.request shares its cookies with the page, so this call is let in only after the sign-in
  // above.
  const { data } = (await (await page.request.post('/api/session', { data: {} })).json()) as { data: { id: string } }
  await context.clearCookies()
  await page.goto(`/?session=${data.id}`)
  await signIn(page)
  await expect(page.locator('[data-chat-column]')).toHaveAttribute('data-chat-session-id', data.id)

  await context.clearCookies()
  // Clearing cookies sends no event to the page. This one stands for somebody coming back to the
  // window, which makes it look whether the session still holds.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await expect(field(page)).toBeVisible()
})

test('a passkey opens the window in place of the password, until it is deleted', async ({ page, context }) => {
  const devtools = await openDevtools(page)
  await devtools.send('WebAuthn.enable')
  // An authenticator in software that confirms presence and identity by itself, so no system
  // prompt waits for a person. It is added before the page loads.
  await devtools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      automaticPresenceSimulation: true,
    },
  })
  await page.goto('/')
  const use = page.getByRole('button', { name: 'Use a passkey' })
  await expect(field(page)).toBeVisible()
  // The button is offered only while a passkey exists: not yet here, and no longer after the
  // deletion at the end.
  await expect(use).toHaveCount(0)
  await page.getByRole('button', { name: 'Sign in and add a passkey' }).click()
  // Adding a passkey takes the password first, so an empty field is answered with an alert.
  await expect(page.getByRole('alert')).toContainText('Enter the password first')
  await field(page).fill(password)
  await page.getByRole('button', { name: 'Sign in and add a passkey' }).click()
  await expect(page.getByText('Passkey added')).toBeVisible()
  await chatOf(page).ready()

  await context.clearCookies()
  await page.reload()
  await use.click()
  await chatOf(page).ready()
  await openSettings(page, 'General')
  await page.getByRole('button', { name: /^Delete passkey/ }).click()
  await expect(page.getByText('No passkeys yet.')).toBeVisible()
  await context.clearCookies()
  await page.reload()
  await expect(field(page)).toBeVisible()
  await expect(use).toHaveCount(0)
})
