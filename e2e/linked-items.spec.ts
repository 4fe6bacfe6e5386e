import { connectAccount, test } from './code-host'
import { openChat } from './composer'
import { expect, git } from './workspace'

test('beside the chat stands which issue it is about, and when that is done', async ({ page, workspace, host }) => {
  const { project, agent } = workspace
  await git(project, 'remote', 'add', 'origin', 'https://github.com/harbor/quay.git')
  await connectAccount(workspace)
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
