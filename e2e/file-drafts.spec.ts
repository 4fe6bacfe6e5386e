/*
 * Two windows of one browser context show the same file while automatic saving is off, and a
 * different word is typed into each. The test then follows both texts over a reload, and after one
 * window has saved. The disk is read directly, so that what a window shows and what has been
 * written are checked apart.
 */
import type { Page } from '@playwright/test'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, openWindow, test } from './workspace'

const editor = (page: Page) => page.getByRole('region', { name: 'Right panel' }).locator('.cm-content')

test('two windows keep their different unsaved texts of one file, over a reload and beside a save', async ({ page, context, workspace, expectedErrors }) => {
  expectedErrors.push(/409 \(Conflict\)/)
  const { project, saveSettings } = workspace
  await saveSettings({ autoSaveEnabled: false })
  const path = join(project, 'shared.txt')
  await writeFile(path, 'base\n')
  await openWindow(page)
  await page.getByRole('button', { name: 'Choose a project' }).click()
  await page.getByRole('option', { name: 'harbor' }).click()
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files', exact: true }).click()
  await page.getByRole('treeitem', { name: 'shared.txt' }).dblclick()
  await expect(editor(page)).toHaveText('base')
  const other = await context.newPage()
  await openWindow(other)
  await expect(editor(other)).toHaveText('base')

  // Control+Home puts the cursor in front of "base", so the drafts become "one base" and "two
  // base" while the file still holds "base".
  for (const [window, text] of [[page, 'one '], [other, 'two ']] as const) {
    await editor(window).press('Control+Home')
    await editor(window).pressSequentially(text)
  }
  for (const window of [page, other]) await window.reload()
  await expect(editor(page)).toHaveText('one base')
  await expect(editor(other)).toHaveText('two base')

  await editor(page).press('Control+s')
  await expect.poll(() => readFile(path, 'utf8')).toBe('one base\n')
  // This reload finds a disk that differs from the draft. The draft must win on screen, offer a
  // choice, and leave "one base" in the file.
  await other.reload()
  await expect(editor(other)).toHaveText('two base')
  await expect(other.getByRole('button', { name: 'Keep mine' })).toBeVisible()
  expect(await readFile(path, 'utf8')).toBe('one base\n')
})
