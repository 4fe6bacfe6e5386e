import { startHostService } from '../server/source-control/test-host-service'
import { openChat } from './composer'
import { expect, git, startWorkspace, test as base } from './workspace'

const test = base.extend<{ host: Awaited<ReturnType<typeof startHostService>> }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  host: async ({}, provide) => {
    const host = await startHostService()
    await provide(host)
    await host.close()
  },
  workspace: async ({ host }, provide) => {
    const workspace = await startWorkspace({ MORVALEN_HOST_SERVICE: host.address })
    await provide(workspace)
    await workspace.stop()
  },
})

/** No test reaches for pictures elsewhere. */
test.beforeEach(({ page }) => page.route('https://avatars.example/**', (route) => route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' })))

test('beside the chat stands which issue it is about, and when that is done', async ({ page, workspace, host }) => {
  const { address, project, agent } = workspace
  await git(project, 'remote', 'add', 'origin', 'https://github.com/harbor/quay.git')
  const body = JSON.stringify({ provider: 'github', instance: 'github.com', token: 'token-ada' })
  await fetch(`${address}/api/source-control/auth/token`, { method: 'POST', headers: { 'content-type': 'application/json', origin: address }, body })
  host.data.addRepository('harbor/quay')
  host.data.addItem('harbor/quay', { kind: 'issue', title: 'The gulls are loud' })
  const chat = await openChat(page, await agent.createSession({ title: 'Noise' }))

  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  await board.getByRole('button', { name: 'Work on it' }).click()
  await page.getByRole('menuitem', { name: 'In the current session' }).click()
  await chat.send('Quieten them')
  const row = page.getByRole('button', { name: 'Open #1 The gulls are loud' })
  await expect(row).toBeVisible()
  await expect(page.locator('[data-session-row]', { hasText: 'Noise' })).toContainText('#1')

  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  await board.getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Close #1' }).click()
  await board.getByRole('button', { name: 'Back to the chat' }).click()
  await row.hover()
  await expect(page.getByText('#1 The gulls are loud · Completed')).toBeVisible()
})
