import { chatOf, shownSession } from './composer'
import { expect, openWindow, test } from './workspace'

test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

test('Back closes what lies open, the topmost first, and then leads to the session before', async ({ page, workspace: { agent } }) => {
  const [first, second] = [await agent.createSession({ title: 'First' }), await agent.createSession({ title: 'Second' })]
  await openWindow(page, first)
  await chatOf(page).ready()
  const back = () => page.evaluate(() => history.back())
  const panels = page.getByRole('navigation', { name: 'Panels' })
  const panel = page.getByLabel('Right panel', { exact: true })
  const file = panel.getByRole('heading', { name: 'Harbor' })
  const menu = page.getByRole('menu')

  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  await page.getByRole('dialog', { name: 'Sessions' }).getByText('Second').tap()
  await expect.poll(() => shownSession(page)).toBe(second)

  await panels.getByRole('button', { name: 'Files' }).tap()
  await panel.getByRole('treeitem', { name: 'README.md' }).tap()
  await expect(file).toBeVisible()
  await back()
  await expect(file).toBeHidden()
  await expect(panel).toBeVisible()
  await back()
  await expect(panel).toBeHidden()

  await page.getByRole('button', { name: 'Session menu' }).tap()
  await expect(menu).toBeVisible()
  await back()
  await expect(menu).toBeHidden()

  const title = page.getByRole('textbox', { name: 'Rename' })
  await page.getByRole('button', { name: 'Session menu' }).tap()
  await menu.getByRole('menuitem', { name: 'Rename' }).tap()
  await title.fill('Third')
  await back()
  await expect(title).toBeHidden()
  await expect(page.getByRole('banner').getByText('Second')).toBeVisible()
  expect(await shownSession(page)).toBe(second)
  await back()
  await expect.poll(() => shownSession(page)).toBe(first)
})

test('a panel over the chat does not hide that the agent asks there', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ title: 'Asks' })
  await openWindow(page, session)
  await chatOf(page).ready()
  const panels = page.getByRole('navigation', { name: 'Panels' })
  await panels.getByRole('button', { name: 'Files' }).tap()
  await agent.show(session, 'permission')
  await panels.getByRole('button', { name: 'Chat. The agent waits for you.' }).tap()
  await expect(page.getByLabel('Right panel', { exact: true })).toBeHidden()
  await expect(panels.getByRole('button', { name: 'Chat', exact: true })).toBeVisible()
})
