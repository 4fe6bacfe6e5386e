import type { Page } from '@playwright/test'
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expectNoBarriers } from './barriers'
import { expect, openWindow, test } from './workspace'

// Real shells beside the chat. What they do shows in the project's files; what is on the screen is read as users copy it.

const panel = (page: Page) => page.getByRole('region', { name: 'Right panel' })
const screen = (page: Page) => panel(page).locator('canvas').locator('visible=true')
const contentOf = (path: string) => (existsSync(path) ? readFile(path, 'utf8') : null)

/** Rows count from 0. */
async function readRow(page: Page, row: number): Promise<string> {
  const position = { x: 12, y: 14 + row * 19 }
  await screen(page).click({ position, clickCount: 3 })
  await screen(page).click({ position, button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy' }).click()
  return page.evaluate(() => navigator.clipboard.readText())
}


test.beforeEach(({ context }) => context.grantPermissions(['clipboard-read', 'clipboard-write']))

test('a terminal takes every key from the one that opens it, and keeps program and screen over a reload', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  await openWindow(page, session)
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.type('echo $((6*7)) > early.txt; vim -u NONE notes.txt\n')
  await expect.poll(() => contentOf(join(project, 'early.txt'))).toBe('42\n')
  await page.keyboard.type('ifirst line')
  await page.keyboard.press('Escape')
  await expect.poll(() => readRow(page, 0)).toBe('first line')
  await expectNoBarriers(panel(page))

  await page.reload()
  await expect.poll(() => readRow(page, 0)).toBe('first line')
  await page.keyboard.type(':wq\n')
  await expect.poll(() => contentOf(join(project, 'notes.txt'))).toBe('first line\n')
})

test('a terminal that comes late leaves the message to whoever has gone back to it', async ({ page, workspace }) => {
  let open = () => {}
  const opened = new Promise<void>((resolve) => (open = resolve))
  await page.route(/terminal-view.*\.js/, async (route) => {
    await opened
    await route.continue()
  })
  await openWindow(page, await workspace.agent.createSession())
  const message = page.getByRole('textbox', { name: 'Message' })
  await page.keyboard.press('ControlOrMeta+j')
  await message.click()
  await page.keyboard.type('rm ')
  open()
  await expect(screen(page)).toBeVisible()
  await page.keyboard.type('is a command')
  await expect(message).toHaveText('rm is a command')
})

test('a new terminal reaches the other window, and closing one asks about what runs in it', async ({ page, context, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  await openWindow(page, session)
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.type('echo one > one.txt\n')
  await expect.poll(() => contentOf(join(project, 'one.txt'))).toBe('one\n')
  const other = await context.newPage()
  await openWindow(other, session)

  await page.bringToFront()
  await panel(page).getByRole('button', { name: 'New terminal' }).click()
  await page.keyboard.type('echo $$ > pid.txt; sleep 1000\n')
  await expect.poll(() => contentOf(join(project, 'pid.txt'))).toMatch(/\d+/)
  const second = (window: Page) => panel(window).getByRole('tab', { name: 'Terminal 2' })
  await expect(second(other)).toBeVisible()

  await second(page).click({ button: 'middle' })
  const question = page.getByRole('dialog', { name: 'Close “Terminal 2”?' })
  await expect(question).toContainText('sleep')
  await question.getByRole('button', { name: 'Close terminal' }).click()
  await expect(second(page)).toBeHidden()
  await expect(second(other)).toBeHidden()
  await page.keyboard.type('echo two > one.txt\n')
  await expect.poll(() => contentOf(join(project, 'one.txt'))).toBe('two\n')
})

test('a shell that is gone is replaced only when somebody asks', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/ERR_CONNECTION_REFUSED/, /WebSocket/, /Failed to fetch/, /50\d/)
  const { agent, project } = workspace
  await openWindow(page, await agent.createSession())
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.type('touch ready\n')
  await expect.poll(() => existsSync(join(project, 'ready'))).toBe(true)
  await workspace.restart()
  const notice = panel(page).getByText('this shell ended with it')
  await expect(notice).toBeVisible({ timeout: 15_000 })
  await screen(page).click()
  await page.keyboard.type('touch lost')
  await page.keyboard.press('Enter')
  await expect(notice).toBeHidden()
  await page.keyboard.type('touch found\n')
  await expect.poll(() => existsSync(join(project, 'found'))).toBe(true)
  expect(existsSync(join(project, 'lost'))).toBe(false)
})

const server = `
import { createServer } from 'node:http'
const server = createServer((request, response) => response.end('hello'))
setTimeout(() => server.listen(0, '127.0.0.1', () => console.log('ready at http://localhost:' + server.address().port + '/')), 300)
`

test('an action starts with one click, offers the address it serves, and stops', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await writeFile(join(project, 'server.mjs'), server)
  await openWindow(page, await agent.createSession())
  await page.keyboard.press('ControlOrMeta+Alt+r')
  await page.getByRole('option', { name: 'Set up actions…' }).click()
  await page.getByRole('textbox', { name: 'New action' }).fill('Serve')
  await page.getByRole('textbox', { name: 'Command', exact: true }).fill('node server.mjs')
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await expect(page.getByRole('textbox', { name: 'New action' })).toHaveValue('')
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Run Serve' }).first().click()
  const served = panel(page).getByText(/^Runs at http:\/\/localhost:\d+\/$/)
  await expect(served).toBeVisible()
  const address = (await served.innerText()).replace('Runs at ', '')
  expect(await (await fetch(address)).text()).toBe('hello')
  await page.reload()
  await panel(page).getByRole('button', { name: 'Stop' }).click()
  await expect(panel(page).getByRole('button', { name: 'Run again' })).toBeVisible()
  await expect(fetch(address)).rejects.toThrow()
})
