/*
 * Checks the ways into a server from outside: pairing links for single devices, and a tunnel to
 * the internet. The device is played by plain requests that redeem the copied link and then use
 * the token they get. The tunnel's provider is played by a small script in a temporary folder,
 * which announces a fixed address and fails on demand. A guest enters through the tunnel's local
 * port, so no traffic has to cross the internet. The last test starts the server on the loopback
 * address, where a pairing link would be of no use to another device.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { answer, openElsewhere, openSettings, signIn, test } from './access'
import { chatOf } from './composer'
import { allowClipboard } from './engine'
import { expect } from './workspace'

test('a link lets in one device, which loses its way when it is removed', async ({ page, context, home }) => {
  // The link is read back with `navigator.clipboard.readText()`, which needs this permission
  // first.
  await allowClipboard(context)
  await page.goto('/')
  await signIn(page)
  await openSettings(page, 'Devices and servers')
  await page.getByRole('button', { name: 'Add a device' }).click()
  await expect(page.getByRole('img', { name: /QR code/ })).toBeVisible()
  // The lifetime is just under ten minutes when first seen, so the pattern accepts 9:59 as well as
  // 9:00 but not 10:00.
  await expect(page.getByRole('timer')).toContainText(/9:\d\d left/)
  await page.getByRole('button', { name: 'Copy link' }).click()
  const link = new URL(await page.evaluate(() => navigator.clipboard.readText()))
  // The parameter `p` holds JSON in base64url. A link without it becomes an empty string, on which
  // `JSON.parse` throws, so the test ends here and not at a later request.
  const { pairingId, secret } = JSON.parse(Buffer.from(link.searchParams.get('p') ?? '', 'base64url').toString())
  const device = { clientLabel: 'Phone', clientKind: 'mobile', deviceName: 'Phone', devicePlatform: 'android' }
  const redeemed = await fetch(`${home.address}/api/client-auth/pairing/redeem`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ pairingId, secret, ...device }),
  })
  const { clientToken } = (await redeemed.json()) as { clientToken: string }
  // Asks anew at each call with the same token. That makes the two results comparable: 200 while
  // the device is listed and 401 after its removal, with nothing else changed.
  const call = async () => (await fetch(`${home.address}/api/version`, { headers: { authorization: `Bearer ${clientToken}` } })).status
  expect(await call()).toBe(200)

  await page.getByRole('dialog', { name: 'The device is connected' }).getByRole('button', { name: 'Done' }).click()
  await expect(page.getByText('Connected', { exact: true })).toBeVisible()
  // The name sent with the redemption is what the list shows first. After renaming, the button and
  // the question carry "Sofa", so removal also proves that the new name was taken.
  await page.getByRole('button', { name: 'Rename Phone' }).click()
  await page.getByRole('textbox', { name: 'Name of the device' }).fill('Sofa')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Remove Sofa' }).click()
  await answer(page, 'Remove Sofa?', 'Remove')
  await expect(page.getByText('Removed', { exact: true })).toBeVisible()
  expect(await call()).toBe(401)
})

test('a link that somebody cancels elsewhere has let in nobody', async ({ page, home }) => {
  await page.goto('/')
  await signIn(page)
  await openSettings(page, 'Devices and servers')
  await page.getByRole('button', { name: 'Add a device' }).click()
  await expect(page.getByRole('timer')).toBeVisible()
  const path = `${home.address}/api/client-auth/pairing/sessions`
  const { pending } = (await (await page.request.get(path)).json()) as { pending: { id: string }[] }
  // `page.request` shares cookies with the page and is therefore signed in, yet the open dialog
  // has no part in this call. It learns of the cancelling from the server and then offers a new
  // link.
  await page.request.delete(`${path}/${pending[0]!.id}`)
  await page.getByRole('button', { name: 'Make a new link' }).click()
  await expect(page.getByRole('timer')).toBeVisible()
})

/** Speaks like the program of a provider. */
const provider = `#!/usr/bin/env node
const { existsSync } = require('node:fs')
console.error('INF |  https://calm-river.trycloudflare.com  |')
setInterval(() => {
  if (!existsSync(__dirname + '/refusal')) return
  console.error('ERR Your account is closed')
  process.exit(1)
}, 100)
`

test.describe('on the internet', () => {
  test.use({
    // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
    variables: async ({}, provide) => {
      // A folder for each test keeps the marker file `refusal` of one run from ending the provider
      // of another.
      const programs = await mkdtemp(join(tmpdir(), 'morvalen-tunnel-'))
      await writeFile(join(programs, 'cloudflared'), provider)
      // `writeFile` creates a file that can't be executed. Without this mode the server could not
      // start the script through its `#!` line.
      await chmod(join(programs, 'cloudflared'), 0o755)
      // The test runs while this call is awaited, and the folder is deleted only afterwards. The
      // server needs the script until then, and the test still writes into the folder.
      await provide({ MORVALEN_TUNNEL_PROGRAMS: programs })
      await rm(programs, { recursive: true, force: true })
    },
  })

  test('a tunnel lets in whoever has the link, until it is stopped, and says why it ends by itself', async ({
    page,
    context,
    browser,
    home,
    variables,
  }) => {
    // Copying the tunnel's link and reading it back both go through the clipboard.
    await allowClipboard(context)
    await page.goto('/')
    await signIn(page)
    await openSettings(page, 'Tunnel')
    await page.getByRole('button', { name: 'Start tunnel' }).click()
    await expect(page.getByRole('heading', { name: 'This server is on the internet' })).toBeVisible({ timeout: 40_000 })
    await page.getByRole('button', { name: 'Copy link' }).click()
    const link = new URL(await page.evaluate(() => navigator.clipboard.readText()))
    expect(link.host).toBe('calm-river.trycloudflare.com')

    // What the provider passes on arrives at this port.
    const status = await page.request.get(`${home.address}/api/morvalen/tunnel/status`)
    const { localPort } = (await status.json()) as { localPort: number }
    // The provider would pass requests to this port, so the guest goes there directly. The host
    // name in the link is only printed by the script and leads nowhere in this test.
    const guest = await openElsewhere(browser, `http://127.0.0.1:${localPort}`)
    await guest.goto('/')
    await expect(guest.getByRole('dialog', { name: 'Open the link again' })).toBeVisible()
    // A visitor without the link is told to open it again and is not offered the password, which
    // is the way in for the server's own address.
    await expect(guest.getByRole('textbox', { name: 'Password' })).toHaveCount(0)
    // Only path and query are taken from the link. With its host the guest would leave for the
    // real internet instead of the local port.
    await guest.goto(link.pathname + link.search)
    await chatOf(guest).ready()
    await expect(page.getByText('Signed in through it: 1.')).toBeVisible()
    await page.getByRole('button', { name: 'Stop tunnel' }).click()
    await answer(page, 'Stop the tunnel?', 'Stop tunnel')
    await expect(page.getByRole('button', { name: 'Start tunnel' })).toBeVisible()
    await guest.context().close()

    // The second start has to succeed before the marker is written. Otherwise the script would
    // find it at its first look and the failure would come from starting, not from a running
    // tunnel.
    await page.getByRole('button', { name: 'Start tunnel' }).click()
    await expect(page.getByRole('button', { name: 'Stop tunnel' })).toBeVisible()
    // The script looks for this file every 100 ms, prints its error line and exits with 1. The
    // alert has to show the text from that line.
    await writeFile(join(variables.MORVALEN_TUNNEL_PROGRAMS!, 'refusal'), '')
    await expect(page.getByRole('alert')).toContainText('Your account is closed')
  })
})

test.describe('a server for its own machine alone', () => {
  test.use({ variables: { HOST: '127.0.0.1' } })

  test('offers the way to a tunnel in place of a link that no device could use', async ({ page }) => {
    await page.goto('/')
    await signIn(page)
    const errors: string[] = []
    // Listens before the settings open, so errors from loading that page are caught too. `&&` adds
    // only messages of type `error`.
    page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
    await openSettings(page, 'Devices and servers')
    await page.getByRole('button', { name: 'Add a device' }).click()
    await page.getByRole('button', { name: 'Set up a tunnel' }).click()
    await expect(page.getByRole('heading', { name: 'Tunnel', exact: true })).toBeVisible()
    expect(errors).toEqual([])
  })
})
