/*
 * Drives a browser page through moments when its server or its files change beneath it. The
 * workspace fixture starts a small local release feed and then a server pointed at it, so that an
 * update is on offer. The first test installs that update, once in vain and once with success, and
 * follows the page through its reload. The other two report lost files or garble the answers, and
 * check when the page loads itself anew and when it must stay.
 */
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { chatOf } from './composer'
import { openSettings, panelOf, togglePanel } from './panels-and-settings'
import { expect, openWindow, startWorkspace, test as base } from './workspace'

/**
 * The notes put 99.0.0 before 99.1.0, yet the dialog has to show the newer one first, with the
 * asterisks turned into formatting.
 */
const release = { version: '99.1.0', body: '## [99.0.0] - 2026-01-31\nOlder news\n## [99.1.0] - 2026-03-01\nSessions open **faster**' }

const test = base.extend({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  workspace: async ({}, provide) => {
    const feed = createServer((_request, response) => response.end(JSON.stringify(release))).listen(0, '127.0.0.1')
    // Port 0 lets the system pick a free port, which address() can tell once the feed listens.
    await once(feed, 'listening')
    const workspace = await startWorkspace({
      MORVALEN_UPDATE_FEED: `http://127.0.0.1:${(feed.address() as AddressInfo).port}`,
      MORVALEN_UPDATE_COMMAND: 'cat downloaded',
    })
    await provide(workspace)
    await workspace.stop()
    feed.close()
  },
})

test('a failed update says why, and the next one brings server and page back', async ({ page, workspace, expectedErrors }) => {
  // The installation fails once, and the server is away for a moment.
  expectedErrors.push(/update-install|ERR_|WebSocket|status of 50|OpenCode is not running|transport failure/)
  await openWindow(page)
  await page.getByRole('button', { name: 'Update available' }).click()
  const dialog = page.getByRole('dialog')
  await expect(dialog.getByRole('region')).toContainText(/v99.1.0.*Sessions open faster.*v99.0.0.*Older news/s)
  await dialog.getByRole('button', { name: 'Update now' }).click()
  await expect(dialog.getByRole('alert')).toContainText('No such file')
  await expect(dialog.getByText('cat downloaded')).toBeVisible()

  // The first try failed because cat found no such file; an empty one is enough for the second to
  // succeed.
  await writeFile(join(workspace.home, 'downloaded'), '')
  const { agent } = workspace
  await agent.show(await agent.createSession({ title: 'Count the gulls', model: 'steady' }), 'stream seconds=120')
  await agent.createSession({ title: 'At rest' })
  await expect(page.getByText('Count the gulls').first()).toBeVisible()
  await dialog.getByRole('button', { name: 'Update now' }).click()
  // A list of texts also fixes the number of entries, so the resting session must not be named
  // here.
  await expect(dialog.getByRole('alert').last().getByRole('listitem')).toHaveText(['Count the gulls'])
  // The wait starts before the click, or a quick reload could go by unnoticed.
  const reloaded = page.waitForEvent('load')
  await dialog.getByRole('button', { name: 'Stop them and update' }).click()
  await expect(dialog.getByRole('status')).toContainText('reloads by itself')
  await page.keyboard.press('Escape')
  await expect(dialog).toBeVisible()
  await reloaded
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
})

test('a page whose files are gone is loaded anew, but not while somebody types', async ({ page, expectedErrors }) => {
  expectedErrors.push(/status of 404|could not be loaded/)
  await openWindow(page)
  const settings = await openSettings(page, 'General')
  const field = settings.getByRole('textbox', { name: 'Your own OpenCode' })
  await field.fill('/opt/opencode')
  // Marks the window, reports a file that failed to load, and waits until the page's own check is
  // answered with 404. A new load would bring a window without the mark, so finding it proves that
  // the page stayed. The route below must be in place first.
  const expectToStay = async (missing: string) => {
    const answered = page.waitForResponse((response) => response.status() === 404)
    await page.evaluate((name) => {
      Object.assign(window, { isSamePage: true })
      window.dispatchEvent(Object.assign(new Event('vite:preloadError'), { payload: new Error(name) }))
    }, missing)
    await answered
    // It would go with the next task.
    await page.waitForTimeout(200)
    expect(await page.evaluate(() => Reflect.get(window, 'isSamePage'))).toBe(true)
  }
  // HEAD requests are told that the main file is gone. Other requests go through, so the reload
  // itself can succeed.
  await page.route('**/assets/main-*', (route) => (route.request().method() === 'HEAD' ? route.fulfill({ status: 404 }) : route.continue()))
  await expectToStay('The form is gone.')
  await expect(field).toHaveValue('/opt/opencode')
  // The text in the field held the reload back; clearing it lets the page go without another
  // error.
  await Promise.all([page.waitForEvent('load'), field.clear()])

  await settings.getByRole('button', { name: /^Close settings/ }).click()
  await page.keyboard.press('ControlOrMeta+j')
  await expect(page.getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
  await expectToStay('The panel is gone.')
  const { field: message } = chatOf(page)
  // The key presses, one every 50 ms, start before the focus leaves the terminal, so no quiet
  // moment lets the page reload early. The handle keeps the timer's number, with which it is
  // cleared at the end.
  const typing = await message.evaluateHandle((element) =>
    window.setInterval(() => element.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true })), 50),
  )
  await message.click()
  // Longer than from one look to the next.
  await page.waitForTimeout(1_500)
  expect(await page.evaluate(() => Reflect.get(window, 'isSamePage'))).toBe(true)
  await Promise.all([page.waitForEvent('load'), typing.evaluate((timer) => clearInterval(timer))])
})

test('a window stays where the sign-in page of a network answers for its server', async ({ page, expectedErrors }) => {
  expectedErrors.push(/./)
  await openWindow(page)
  await togglePanel(page, 'Files')
  // The status is 200 by default, so the check for lost files seems to succeed. If the window
  // reloaded on that, it would show the hotel's greeting and the button would be gone.
  await page.route('**/*', (route) => route.fulfill({ contentType: 'text/html', body: 'Welcome to our hotel' }))
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  const retry = panel.getByRole('button', { name: 'Try again' })
  for (let tries = 0; tries < 3; tries += 1) {
    const answered = page.waitForResponse((response) => response.request().method() === 'HEAD')
    await retry.click()
    await answered
    await expect(retry).toBeVisible()
  }
  await page.unroute('**/*')
  await retry.click()
  await expect(panel).toContainText('No notes yet')
})
