/*
 * Checks two settings that can cost the user running work or old sessions. The first test replaces
 * the agent by a small program that plays an installed OpenCode, once while it can't be started
 * and once when it can. The second holds back requests of the window to change the period of the
 * cleanup while a count is still under way, and compares what the dialog announces with the
 * sessions that are left.
 */
import type { Route } from '@playwright/test'
import { chmod, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, openWindow, test } from './workspace'

const day = 24 * 60 * 60 * 1000

/** What an installed OpenCode does when it is started as a service, as far as a window asks for it. */
const ownOpenCode = `#!${process.execPath}
const { mkdirSync, writeFileSync } = require('node:fs')
const server = require('node:http').createServer((request, response) => {
  if (request.url === '/api/event') return response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
  response.setHeader('content-type', 'application/json')
  const info = { version: '2.3.4', pid: process.pid, urls: [], paths: { tmp: '/tmp' } }
  response.end(JSON.stringify(request.url === '/api/info' ? info : { data: [] }))
})
server.listen(0, '127.0.0.1', () => {
  const folder = process.env.XDG_STATE_HOME + '/opencode'
  mkdirSync(folder, { recursive: true })
  writeFileSync(folder + '/service.json', JSON.stringify({ url: 'http://127.0.0.1:' + server.address().port, pid: process.pid, version: '2.3.4' }))
})
`

test('the user’s own OpenCode takes over when it works, and else the old agent goes on', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/api\/config\/reload|may not be run|api\/opencode\/health|status of 503/)
  const program = join(workspace.home, 'opencode')
  await writeFile(program, ownOpenCode)
  // The answer streams for 600 seconds, so the session is still at work when the restart is asked
  // for.
  const session = await workspace.agent.createSession({ title: 'At work', model: 'paced' })
  await workspace.agent.show(session, 'stream seconds=600 rate=20')
  await openWindow(page)
  await page.goto('/?settings=general')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  const field = settings.getByRole('textbox', { name: 'Your own OpenCode' })
  const restart = page.getByRole('dialog', { name: 'Restart OpenCode?' })

  // The program may not be run yet.
  await field.fill(`"${program}"`)
  await field.press('Enter')
  await expect(restart).toContainText('A session is at work.')
  await restart.getByRole('button', { name: 'Restart' }).click()
  await expect(page.getByText(/This program may not be run/)).toBeVisible()
  // After the failed start the field keeps what was typed, quotes included, and the session still
  // runs in the old agent. Only the start that succeeds leaves the bare path in the field.
  await expect(field).toHaveValue(`"${program}"`)
  expect((await workspace.agent.client.session.active())[session]).toBeTruthy()

  await chmod(program, 0o755)
  await settings.getByRole('button', { name: 'Use it' }).click()
  await restart.getByRole('button', { name: 'Restart' }).click()
  await expect(settings.getByText('Version 2 or later.')).toBeVisible({ timeout: 20_000 })
  await expect(field).toHaveValue(program)
  // The script reports version 2.3.4, so this answer can only come through the new program.
  expect(await (await fetch(`${workspace.address}/api/info`)).json()).toMatchObject({ version: '2.3.4' })
})

test('no old session goes before the user has seen how many do', async ({ page, workspace }) => {
  test.slow()
  for (let number = 1; number <= 8; number += 1) await workspace.agent.createSession({ title: `Session ${number}` })
  // Only the clock of the page moves. The sessions, made just now, look 20 days old to it: too
  // young for a period of 30 days, old enough for 19.
  await page.clock.setSystemTime(Date.now() + 20 * day)
  await page.goto('/?settings=sessions')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  const period = settings.getByRole('textbox', { name: 'Old means nothing has happened for' })
  const daily = settings.getByRole('switch', { name: 'Clean up every day' })
  const count = async () => (await workspace.agent.client.session.list()).data.length
  await expect(settings.getByText('No session is old enough.')).toBeVisible()
  const held: Route[] = []
  // The handler keeps each request without answering it, so the window goes on waiting until
  // `goOn` lets one through. `goOn` expects exactly one to be held, which also fixes their order.
  await page.route(/old-sessions-cleaner|api\/system\/info/, (route) => void held.push(route))
  const goOn = async () => {
    await expect.poll(() => held.length).toBe(1)
    await held.pop()!.continue()
  }
  await daily.click()
  await expect(daily).toBeChecked()

  const deletion = settings.getByRole('button', { name: 'Delete', exact: true })
  await deletion.click()
  // Half of "19", while the pass of the day begins by itself.
  await period.fill('1')
  await goOn()
  await expect(deletion).toBeDisabled()
  await expect(period).toBeEnabled()
  await goOn()
  await expect(deletion).toBeEnabled()
  // The period changed after “Delete” was clicked, so the count under way no longer fits the field
  // and must not become a question.
  await expect(page.getByRole('dialog', { name: /Delete/ })).toBeHidden()
  await period.press('Enter')
  const question = page.getByRole('dialog', { name: 'Delete 3 old sessions?' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect(question).toBeHidden()
  // Cancelling brings back the period from before, and all 8 sessions are still there although the
  // daily cleanup is switched on.
  await expect(period).toHaveValue('30')
  expect(await count()).toBe(8)

  await period.fill('19')
  await period.press('Enter')
  await question.getByRole('button', { name: 'Delete' }).click()
  await expect(page.getByText('3 sessions deleted')).toBeVisible()
  expect(await count()).toBe(5)
  await expect(settings.getByText('No session is old enough.')).toBeVisible()
})
