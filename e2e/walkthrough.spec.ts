/*
 * Follows the explained tour of a project's uncommitted changes from the first request through a
 * reload, a cancelled attempt and a server killed midway. The long test keeps rewriting price.ts,
 * from 1 up to 4, so the number on the page tells which tour is being shown. A short second test
 * checks the message in a chat that has no project.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expectNoBarriers } from './barriers'
import { panelOf, togglePanel } from './panels-and-settings'
import { expect, git, openWindow, test } from './workspace'

// A tour through a change, written by a model.

test('a change is explained part by part, also to a window that was reloaded meanwhile', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/ERR_CONNECTION|WebSocket|Failed to load resource.* 50\d/)
  const { project, agent, saveSettings } = workspace
  const write = async (path: string, content: string) => {
    // The '..' leads to the folder of the file, which is src for src/price.ts. For .env it is the
    // project itself, and recursive accepts a folder that exists.
    await mkdir(join(project, path, '..'), { recursive: true })
    await writeFile(join(project, path), content)
  }
  // This version is committed; the writes after the commit stay uncommitted and make up the change
  // to be explained.
  await write('src/price.ts', 'export const price = 1\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Price')
  await write('src/price.ts', 'export const price = 2\n')
  await write('docs/prices.md', '# Prices\n')
  await write('.env', 'TOKEN=secret\n')
  // Slow enough to be left alone.
  await saveSettings({ walkthroughModelOverride: 'demonstration/steady' })
  await openWindow(page, await agent.createSession())
  const panel = panelOf(page)
  await togglePanel(page, 'Changes')
  await panel.getByRole('button', { name: 'Have these changes explained' }).click()
  await panel.getByRole('button', { name: 'Explain', exact: true }).click()
  await expect(panel.getByRole('status', { name: 'Progress' })).toBeVisible()
  // The reload may fall in the middle of the writing, and the panel must find its way back to the
  // tour, finished or not.
  await page.reload()
  const first = panel.getByRole('region', { name: 'price.ts', exact: true })
  // On a slow machine the tour may be finished by now.
  await expect(panel.getByRole('button', { name: 'Cancel' }).or(first).first()).toBeVisible()
  await expect(first.getByText('export const price = 2')).toBeVisible()
  await expect(first.getByText('changes in one place')).toBeVisible()
  await expectNoBarriers(panel)
  // Three files have changed but the tour has two stops: .env is left out and listed apart.
  await panel.getByRole('button', { name: 'Stop 1 of 2' }).click()
  await page.getByRole('menuitemradio', { name: 'prices.md' }).click()
  await expect(panel.getByRole('button', { name: 'Stop 2 of 2' })).toBeVisible()
  await panel.getByRole('button', { name: 'Not in the tour' }).click()
  await expect(panel.getByRole('region', { name: '.env', exact: true })).toBeVisible()

  // What has changed since says so, and a new tour that is cancelled leaves the old one.
  await write('src/price.ts', 'export const price = 3\n')
  await panel.getByRole('button', { name: 'Explain again' }).click()
  await panel.getByRole('button', { name: 'Cancel' }).click()
  await expect(panel.getByRole('button', { name: 'Explain again' })).toBeVisible()
  // The tour still shown was written when the price was 2, while the file now says 3.
  await expect(first.getByText('These lines have changed since the tour was written.')).toBeVisible()
  await expectNoBarriers(panel)
  await panel.getByRole('button', { name: 'Explain again' }).click()
  await expect(first.getByText('export const price = 3')).toBeVisible()

  // A server that is started again writes none to its end.
  await write('src/price.ts', 'export const price = 4\n')
  await panel.getByRole('button', { name: 'Explain again' }).click()
  // The kill has to hit a tour that is under way, so the progress must show first.
  await expect(panel.getByRole('status', { name: 'Progress' })).toBeVisible()
  await workspace.restart('SIGKILL')
  // The button in this notice has the tour written again, and the 4 proves that it is a new one.
  await panel.getByRole('alert').filter({ hasText: 'The tour was not finished' }).getByRole('button').click()
  await expect(first.getByText('export const price = 4')).toBeVisible()
})

test('a chat outside all projects is told why it has no tour', async ({ page }) => {
  await openWindow(page)
  await page.getByRole('complementary').getByText('Chats').hover()
  await page.getByRole('button', { name: 'New chat' }).click()
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill('/show edit')
  await page.keyboard.press('Enter')
  // Waits for the answer, so the chat has shown an edit and still gets no tour.
  await expect(page.getByText('Amounts are now rounded')).toBeVisible()
  await togglePanel(page, 'Walkthrough')
  await expect(page.getByText('A tour leads through changes that git knows.')).toBeVisible()
})
