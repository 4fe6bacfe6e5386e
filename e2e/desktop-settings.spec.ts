/*
 * Drives the settings of the desktop application in a browser page whose host is simulated by
 * `useHost`. The first test follows one server through its states: closed to the network, opened
 * with a password, restarted, then without a password again. Its steps build on each other, since
 * the switches and the password saved before the restart are what it finds afterwards. Requests
 * sent directly from the test process check what the server asks of a caller that carries no
 * sign-in. The second test covers where a searched setting ends up on the screen.
 */
import { hostOf, useHost } from './hosts'
import { openSettings } from './panels-and-settings'
import { expect, openWindow, test } from './workspace'

test('the desktop application lets the network in once there is a password, and asks this window for none', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // A short password is refused, and a new one ends what is open. The window comes back at once.
  expectedErrors.push(/status of 40[01] |Authentication failed/)
  // This session waits for a permission, which gives the window its "Waits for you" and later puts
  // the title into the restart question that `confirm` reads.
  const session = await workspace.agent.createSession({ title: 'Build the pier' })
  await workspace.agent.show(session, 'permission')
  // The host has to be in place before the window opens, because the page looks for it while
  // loading.
  await useHost(page, 'desktop')
  await openWindow(page)
  await expect(page.getByRole('button', { name: /^Build the pier/ }).first()).toHaveAccessibleDescription(/Waits for you/)
  const settings = await openSettings(page, 'General')

  await test.step('keys for every program take none that all of them need, and serve one thing', async () => {
    const recorder = page.getByRole('dialog', { name: /^Keys for/ })
    // Stops after the key press and leaves the dialog open, so each caller decides what follows: a
    // refusal, "Use these keys" or "Take them over".
    const choose = async (name: string, keys: string) => {
      await settings.getByRole('button', { name: `Choose keys ${name}` }).click()
      await recorder.getByRole('application').press(keys)
    }
    await choose('Open a mini chat', 'Control+c')
    await expect(recorder.getByText('Other programs need these keys')).toBeVisible()
    await expect(recorder.getByRole('button', { name: 'Use these keys' })).toBeDisabled()
    await recorder.getByRole('application').press('Control+Alt+j')
    await recorder.getByRole('button', { name: 'Use these keys' }).click()
    await expect(settings.getByText('Ctrl+Alt+J')).toHaveCount(1)

    await settings.getByRole('switch', { name: 'Drop-down window' }).click()
    // These keys already belong to the mini chat. Taking them over moves them: the mini chat loses
    // its reset button, and the keys still appear once, not twice.
    await choose('Show or hide it', 'Control+Alt+j')
    await recorder.getByRole('button', { name: 'Take them over' }).click()
    await expect(settings.getByRole('button', { name: 'Reset Show or hide it' })).toBeVisible()
    await expect(settings.getByRole('button', { name: 'Reset Open a mini chat' })).toHaveCount(0)
    await expect(settings.getByText('Ctrl+Alt+J')).toHaveCount(1)
  })

  const awake = settings.getByRole('switch', { name: 'Keep the computer awake' })
  await awake.click()
  const access = settings.getByRole('switch', { name: 'Let in devices of this network' })
  const save = settings.getByRole('button', { name: 'Save and restart' })
  const password = settings.getByRole('textbox', { name: 'Password', exact: true })
  // Keeping the computer awake needs no saving, so the button stays disabled after that switch.
  // Access alone does not enable it either while there is no password.
  await expect(save).toBeDisabled()
  await access.click()
  await expect(settings.getByText('Set a password first.')).toBeVisible()
  await expect(save).toBeDisabled()

  const question = page.getByRole('dialog', { name: 'Restart Morvalen?' })
  const confirm = async () => {
    await save.click()
    await expect(question).toContainText('Build the pier')
    await question.getByRole('button', { name: 'Save and restart' }).click()
  }
  // Five characters are refused by the server only after the question was confirmed, so the alert
  // appears without a reload. The eleven of "open sesame" pass the minimum of eight.
  await password.fill('short')
  await confirm()
  await expect(settings.getByRole('alert')).toHaveText('Choose a password of at least 8 characters.')
  await password.fill('open sesame')
  // The wait starts before the click. Started afterwards, it could miss a load that had already
  // happened.
  const restarted = page.waitForEvent('load')
  await confirm()
  await restarted
  // The page leaves the application first, so it is not open while the server goes down and comes
  // back.
  await page.goto('about:blank')
  await workspace.restart()

  await openWindow(page)
  const host = await hostOf(page)
  await host.evaluate((controls) => controls.answer('desktop_get_lan_address', { address: '192.168.1.20' }))
  // They open where they were left.
  await page.keyboard.press('ControlOrMeta+,')
  await expect(access).toBeChecked()
  await expect(awake).toBeChecked()
  await expect(settings.getByText(`http://192.168.1.20:${new URL(workspace.address).port}`)).toBeVisible()
  // Node's `fetch` has none of the page's cookies, so it shows what a stranger gets: 401 now, and
  // 200 once the password is gone.
  expect((await fetch(`${workspace.address}/api/config/settings`)).status).toBe(401)

  // Without a password the network may not come in, so removing it also turns the access switch
  // off before anything is saved.
  await settings.getByRole('button', { name: 'Remove password' }).click()
  await expect(access).not.toBeChecked()
  await settings.getByRole('textbox', { name: 'Present password' }).fill('open sesame')
  const again = page.waitForEvent('load')
  await save.click()
  await again
  expect((await fetch(`${workspace.address}/api/config/settings`)).status).toBe(200)
})

test('a setting that was searched for stays in sight when more is drawn above it', async ({ page }) => {
  await useHost(page, 'desktop')
  await openWindow(page)
  const settings = await openSettings(page, 'Appearance')
  await settings.getByRole('combobox', { name: 'Search settings' }).fill('editor font size')
  await settings.getByRole('option', { name: 'Text size in the file editor' }).waitFor()
  await page.keyboard.press('Enter')
  // The switch belongs to another section. Once it is attached, the content that could push the
  // found setting out of sight has been drawn.
  await expect(settings.getByRole('switch', { name: 'Drop-down window' })).toBeAttached()
  await expect(settings.getByRole('button', { name: 'Decrease' }).first()).toBeInViewport()
})
