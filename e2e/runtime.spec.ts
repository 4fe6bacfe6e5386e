import type { Page } from '@playwright/test'
import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { expect, test } from './server'

test('the page says which server and which agent it works with', async ({ page, server }) => {
  await page.goto('/')
  await expect(page.getByRole('heading', { name: 'Morvalen' })).toBeVisible()
  await expect(page.getByRole('status')).toHaveText('Connected')
  // The host includes the port, so the page has to name this very server and not just the machine.
  await expect(page.getByRole('definition').first()).toContainText(new URL(server.address).host)
  await expect(page.getByText('Demonstration agent')).toBeVisible()

  // Now that the agent is there, nothing is left for the browser to complain about: no missing file, no blocked script.
  const complaints: string[] = []
  // Listening begins before the reload, so the second load is heard from its start and what the
  // first one logged does not count.
  page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()))
  page.on('pageerror', (error) => complaints.push(error.message))
  await page.reload()
  await expect(page.getByText('Demonstration agent')).toBeVisible()
  expect(complaints).toEqual([])
})

test('the page notices when its server goes and comes back by itself when that returns', async ({ page, server }) => {
  const way = await openWay(Number(new URL(server.address).port))
  await page.goto(way.address)
  await expect(page.getByRole('status')).toHaveText('Connected')
  await way.cut()
  await expect(page.getByRole('status')).toHaveText('The server does not answer. This page reconnects by itself.')
  await way.mend()
  await expect(page.getByRole('status')).toHaveText('Connected')
  // Cutting once more closes the relay and its sockets, so nothing of it stays open after the
  // test.
  await way.cut()
})

/** A way to the server that can be cut like a network cable. */
async function openWay(target: number) {
  // Holds both ends of each open connection, since closing a server does not end the connections
  // it already has.
  const sockets = new Set<Socket>()
  const relay = createServer((incoming) => {
    const outgoing = connect(target, '127.0.0.1')
    for (const socket of [incoming, outgoing]) {
      sockets.add(socket)
      // An error on a socket without a listener would be thrown and end the process. The close
      // event follows an error anyway and does the clearing up: when one end goes, the other goes
      // with it. Destroying a socket twice does no harm.
      socket.on('error', () => {}).on('close', () => {
        incoming.destroy()
        outgoing.destroy()
        sockets.delete(socket)
      })
    }
    // The inner pipe returns outgoing, so the chain carries data both ways.
    incoming.pipe(outgoing).pipe(incoming)
  })
  const listen = async (port: number) => {
    relay.listen(port, '127.0.0.1')
    await once(relay, 'listening')
  }
  // Port 0 lets the system choose a free port. That number is kept, and mend listens on it again,
  // so the address the page has open stays valid.
  await listen(0)
  const { port } = relay.address() as AddressInfo
  return {
    address: `http://localhost:${port}`,
    async cut() {
      // The listener is there before anything closes, so the event cannot be missed. It comes only
      // after the last connection has ended, so without destroying the sockets this would wait for
      // as long as the page stays connected.
      const closed = once(relay, 'close')
      relay.close()
      for (const socket of sockets) socket.destroy()
      await closed
    },
    mend: () => listen(port),
  }
}

/**
 * What the system prefers, what is stored, and what must come of it. A stored themeMode of dark
 * wins over a light system, even beside useSystemTheme. With useSystemTheme false the selected
 * variant counts. A themeMode of system wins over the selected variant, and the stored splash
 * colour #102030 is 16, 32, 48 in decimal.
 */
const themes = [
  { system: 'dark', stored: {}, variant: 'dark', background: 'rgb(23, 21, 21)' },
  { system: 'light', stored: {}, variant: 'light', background: 'rgb(255, 253, 244)' },
  { system: 'light', stored: { themeMode: 'dark', useSystemTheme: 'true' }, variant: 'dark', background: 'rgb(23, 21, 21)' },
  { system: 'dark', stored: { useSystemTheme: 'false', selectedThemeVariant: 'light' }, variant: 'light', background: 'rgb(255, 253, 244)' },
  { system: 'dark', stored: { themeMode: 'system', selectedThemeVariant: 'light', splashBgDark: '#102030' }, variant: 'dark', background: 'rgb(16, 32, 48)' },
] as const

test('the page has its colours before anything has loaded', async ({ page }) => {
  // With the assets blocked, the colours can come only from what the page itself brings.
  await page.route('**/assets/**', (route) => route.abort())
  await page.goto('/')
  for (const { system, stored, variant, background } of themes) {
    await test.step(`${system} system, stored ${JSON.stringify(stored)}`, async () => {
      await page.emulateMedia({ colorScheme: system })
      // Storage belongs to an origin, so the page had to be opened once before. Clearing removes
      // the keys of the previous row, and the reload lets the page start with the new ones.
      await page.evaluate((values) => {
        localStorage.clear()
        Object.assign(localStorage, values)
      }, stored)
      await page.reload()
      const root = page.locator('html')
      // A string must match the whole class attribute, so a second variant beside the right one
      // would fail.
      await expect(root).toHaveClass(variant)
      await expect(root).toHaveCSS('background-color', background)
      await expect(root).toHaveCSS('color-scheme', variant)
    })
  }
})

const surfaceOf = (page: Page) => page.evaluate(() => Reflect.get(window, '__MORVALEN_SURFACE__'))

test.describe('on a touch screen', () => {
  test.use({ hasTouch: true, isMobile: true, viewport: { width: 1200, height: 800 } })

  test('a window that has become as narrow as a phone loads again with the phone surface', async ({ page }) => {
    await page.goto('/')
    await expect(page.getByRole('status')).toHaveText('Connected')
    expect(await surfaceOf(page)).toBe('desktop')
    // The wait begins before the resize, as the load could otherwise be over before anyone
    // listens.
    const reloaded = page.waitForEvent('load')
    await page.setViewportSize({ width: 390, height: 800 })
    await reloaded
    await expect(page.getByRole('status')).toHaveText('Connected')
    expect(await surfaceOf(page)).toBe('mobile')
    // The window is still 390 wide, so here the address wins over the width.
    await page.goto('/?surface=desktop')
    await expect(page.getByRole('status')).toHaveText('Connected')
    expect(await surfaceOf(page)).toBe('desktop')
  })
})

test('the stand-in for the desktop shell comes only to tests that ask for it, and stays for the tab', async ({ page }) => {
  const hasShell = () => page.evaluate(() => Reflect.has(window, '__MORVALEN_DESKTOP__'))
  const open = async (address: string) => {
    await page.goto(address)
    await expect(page.getByRole('status')).toHaveText('Connected')
    return hasShell()
  }
  // The order of these calls matters. The address alone does nothing. Once the init script sets
  // the mark in each new document, the same address brings the shell. The plain address then keeps
  // it, so the tab remembers the choice, until host=none takes it away.
  expect(await open('/?host=desktop')).toBe(false)
  await page.addInitScript(() => Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  expect(await open('/?host=desktop')).toBe(true)
  expect(await open('/')).toBe(true)
  expect(await open('/?host=none')).toBe(false)
})
