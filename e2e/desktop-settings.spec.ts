import { hostOf, useHost } from './hosts'
import { openSettings } from './panels-and-settings'
import { expect, openWindow, test } from './workspace'

test('the desktop application lets the network in once there is a password, and asks this window for none', async ({ page, workspace, expectedErrors }) => {
  // A short password is refused, and a new one ends what is open. The window comes back at once.
  expectedErrors.push(/status of 40[01] /)
  await useHost(page, 'desktop')
  await openWindow(page)
  const settings = await openSettings(page, 'General')
  const access = settings.getByRole('switch', { name: 'Let in devices of this network' })
  const save = settings.getByRole('button', { name: 'Save and restart' })
  const password = settings.getByRole('textbox', { name: 'Password', exact: true })
  await expect(save).toBeDisabled()
  await access.click()
  await expect(settings.getByText('Set a password first.')).toBeVisible()
  await expect(save).toBeDisabled()

  await password.fill('short')
  await save.click()
  await expect(settings.getByRole('alert')).toHaveText('Choose a password of at least 8 characters.')
  await password.fill('open sesame')
  const restarted = page.waitForEvent('load')
  await save.click()
  await restarted
  await page.goto('about:blank')
  await workspace.restart()

  await openWindow(page)
  const host = await hostOf(page)
  await host.evaluate((controls) => controls.answer('desktop_get_lan_address', { address: '192.168.1.20' }))
  await openSettings(page, 'General')
  await expect(access).toBeChecked()
  await expect(settings.getByText(`http://192.168.1.20:${new URL(workspace.address).port}`)).toBeVisible()
  expect((await fetch(`${workspace.address}/api/config/settings`)).status).toBe(401)

  await settings.getByRole('button', { name: 'Remove password' }).click()
  await expect(access).not.toBeChecked()
  const again = page.waitForEvent('load')
  await save.click()
  await again
  expect((await fetch(`${workspace.address}/api/config/settings`)).status).toBe(200)
})
