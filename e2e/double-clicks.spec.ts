/*
 * Checks that a double click counts as one click for whatever it opens, closes or ticks, while a
 * further click still counts. The first test puts a folder, a tree entry, a checkbox and a switch
 * through the same sequence; the second looks at a button that comes to lie under the pointer
 * between two clicks. Both build their session through the agent first and then use the window
 * like a person.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { skipFirefox } from './engine'
import { openSettings, panelOf, togglePanel } from './panels-and-settings'
import { expect, openWindow, test } from './workspace'

test('a double click opens, closes or ticks once, and whoever clicks on turns it back', async ({ page, workspace }) => {
  skipFirefox(page, 'it counts the clicks of a test by the clock')
  const { agent, project } = workspace
  await mkdir(join(project, 'harbor'))
  const session = await agent.createSession({ title: 'Alpha' })
  // Runs before the window's own scripts, so the sidebar finds the setting when it starts.
  await page.addInitScript(() => {
    localStorage.setItem('session-display-mode', JSON.stringify({ state: { sidebarViewMode: 'projects' }, version: 10 }))
  })
  await openWindow(page, session)
  await page.locator(`[data-session-row="${session}"] [data-session-row-main]`).press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Move to folder' }).click()
  await page.getByRole('menuitem', { name: 'New folder…' }).click()
  await page.keyboard.type('Storage')
  await page.keyboard.press('Enter')
  const folder = page.locator('[data-folder-row]')
  await togglePanel(page, 'Files')
  const files = panelOf(page).getByRole('treeitem', { name: 'harbor' })
  await agent.show(session, 'question')
  const questions = page.locator('[data-request-dock]')
  await questions.getByRole('tab').nth(1).click()
  const choice = questions.locator('label').first()

  const cases = [
    { target: folder, state: folder.getByRole('button', { expanded: false }) },
    { target: files, state: panelOf(page).getByRole('treeitem', { name: 'harbor', expanded: true }) },
    { target: choice, state: choice.getByRole('checkbox', { checked: true }) },
  ]
  const expectOnce = async ({ target, state }: (typeof cases)[number]) => {
    await target.dblclick()
    await expect(state).toBeAttached()
    // Sends three presses counted 1, 2 and 3. An open folder that the double click has closed is
    // opened by the first, left alone by the second and closed by the third, so the same state is
    // expected again. If the second counted too, it would end open.
    await target.click({ clickCount: 3 })
    await expect(state).toBeAttached()
  }
  for (const each of cases) await expectOnce(each)
  const settings = await openSettings(page, 'Chat')
  await expectOnce({ target: settings.getByRole('switch').first(), state: settings.getByRole('switch', { checked: false }).first() })
})

test('a double click on a suggestion opens no list that slips under it', async ({ page, workspace: { agent } }) => {
  skipFirefox(page, 'it counts the clicks of a test by the clock')
  const sessionID = await agent.createSession({ model: 'steady' })
  for (const _ of ['one', 'two']) await agent.show(sessionID, 'background')
  await openWindow(page, sessionID)
  // In ascending order the last entry is the newest message, which the suggestion is tied to.
  const { data } = await agent.client.message.list({ sessionID, order: 'asc' })
  const assist = { suggestion: 'And the others?', recap: '', forMessageID: data.at(-1)!.id, generatedAt: Date.now() + 60_000 }
  await page.request.post(`/api/morvalen/sessions/${sessionID}/metadata`, { data: { patch: { morvalen: { assist } } } })
  const suggestion = page.getByRole('button', { name: /Use the suggestion/ })
  // A trial waits until the button can be clicked but doesn't click, so the double click finds it
  // at rest.
  await suggestion.click({ trial: true })
  await suggestion.dblclick()
  await expect(suggestion).toBeHidden()
  const commands = page.getByRole('group', { name: 'Commands in the background' })
  await expect(commands.getByRole('button', { expanded: false })).toBeVisible()
  // Whoever clicks on means it.
  await page.mouse.down({ clickCount: 3 })
  // The pointer hasn't moved since the double click, so this press lands on what has taken the
  // suggestion's place.
  await page.mouse.up({ clickCount: 3 })
  await expect(commands.getByRole('button', { expanded: true })).toBeVisible()
})
