import type { Page } from '@playwright/test'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { expect, git, openWindow, test } from './workspace'

const list = (page: Page) => page.getByRole('navigation', { name: 'Projects and their sessions' })
const rows = (page: Page) => list(page).locator('[data-session-row]')
const row = (page: Page, title: string) => list(page).getByRole('button', { name: title, exact: true })

test('only selected sessions that are in sight are deleted, and the question names them', async ({ page, workspace }) => {
  const { agent } = workspace
  for (const title of ['Pier', 'Quay', 'Lighthouse']) await agent.createSession({ title })
  await openWindow(page)
  await page.getByRole('button', { name: 'Select sessions' }).click()
  for (const title of ['Pier', 'Quay', 'Lighthouse']) await row(page, title).press('Space')
  await page.getByRole('button', { name: 'Search sessions' }).click()
  await page.keyboard.type('Quay')
  await expect(page.getByText('1 selected')).toBeVisible()
  await page.getByRole('group', { name: 'Selected sessions' }).getByRole('button', { name: 'Delete' }).click()
  const dialog = page.getByRole('dialog')
  await expect(dialog.getByRole('listitem')).toHaveText(['Quay'])
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await expect(page.getByText('1 session deleted')).toBeVisible()
  await page.keyboard.press('Escape')
  await page.reload()
  await expect(rows(page)).toHaveText([/Lighthouse/, /Pier/])
})

test('rows stay where the pointer is while other agents begin to work', async ({ page, workspace }) => {
  const { agent } = workspace
  const oldest = await agent.createSession({ title: 'Oldest' })
  for (const title of ['Middle', 'Newest']) await agent.createSession({ title })
  await openWindow(page)
  await row(page, 'Newest').hover()
  await agent.show(oldest, 'permission')
  await agent.createSession({ title: 'From elsewhere' })
  await expect(rows(page).filter({ hasText: 'Oldest' }).getByRole('img', { name: 'Waits for you' }).first()).toBeVisible()
  await expect(rows(page)).toHaveText([/Newest/, /Middle/, /Oldest/, /From elsewhere/])
  await page.getByRole('banner').hover()
  await expect(rows(page)).toHaveText([/Oldest/, /From elsewhere/, /Newest/, /Middle/])
})

test('projects in the order of their use follow the work once nobody points at them', async ({ page, workspace }) => {
  const { agent, home, project } = workspace
  const other = join(home, 'dock')
  await mkdir(other)
  await workspace.saveSettings({
    projects: [project, other].map((path) => ({ id: projectIdForPath(path), path })),
    activeProjectId: projectIdForPath(project),
  })
  await agent.createSession({ title: 'Crane', directory: other })
  await page.addInitScript(() => {
    const state = { sidebarViewMode: 'projects', projectSortOrder: 'recent' }
    localStorage.setItem('session-display-mode', JSON.stringify({ state, version: 10 }))
  })
  await openWindow(page)
  const projects = list(page).getByRole('button', { name: /^(harbor|dock)$/ })
  await expect(projects).toHaveText([/harbor/, /dock/])
  await row(page, 'Crane').click()
  await expect(row(page, 'Crane')).toHaveAttribute('aria-current', 'page')
  await expect(projects).toHaveText([/harbor/, /dock/])
  await page.getByRole('textbox', { name: 'Message' }).click()
  await expect(projects).toHaveText([/dock/, /harbor/])
})

test('two presses for a new worktree make one, and the draft never aims at the project itself', async ({ page, workspace }) => {
  await openWindow(page)
  await row(page, 'harbor').hover()
  await page.getByRole('button', { name: 'New session in a new worktree' }).dblclick()
  const branch = page.getByRole('combobox', { name: 'Branch' })
  await expect(branch).not.toContainText(/main|Creating/)
  const worktrees = (await git(workspace.project, 'worktree', 'list')).trim().split('\n')
  expect(worktrees).toHaveLength(2)
  expect(worktrees[1]).toContain(`[${(await branch.textContent())!.trim()}]`)
})
