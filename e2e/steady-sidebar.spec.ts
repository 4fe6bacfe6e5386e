/*
 * Checks when the session list, the recent sessions menu and the palette may change their order:
 * rows keep their places while a pointer, an open sheet or an open menu holds them, and are sorted
 * again after that. Most of the tests make sessions through the agent, change something from
 * elsewhere while the list is held, wait for a sign that the page knows of it, and only then
 * compare the whole order. The list is then let go of and compared again. Two tests stand apart:
 * one deletes a selection, the other presses twice for a worktree.
 */
import type { Page } from '@playwright/test'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { expect, git, openWindow, test } from './workspace'

const list = (page: Page) => page.getByRole('navigation', { name: 'Projects and their sessions' })
/**
 * Compared with an array, these rows must agree in number as well as in order, so one row too many
 * fails like one out of place.
 */
const rows = (page: Page) => list(page).locator('[data-session-row]')
/**
 * Finds the button of a project as well, as with "harbor" below.
 */
const row = (page: Page, title: string) => list(page).getByRole('button', { name: title, exact: true })

test('only selected sessions that are in sight are deleted, and the question names them', async ({ page, workspace }) => {
  const { agent } = workspace
  // Made one after the other, because the list puts the newest first and so depends on the order
  // of making.
  for (const title of ['Pier', 'Quay', 'Lighthouse']) await agent.createSession({ title })
  await openWindow(page)
  await page.getByRole('button', { name: 'Select sessions' }).click()
  for (const title of ['Pier', 'Quay', 'Lighthouse']) await row(page, title).press('Space')
  // All three are selected by now. The search leaves only Quay in sight, so the count has to fall
  // to 1 and the dialog may name nothing else.
  await page.getByRole('button', { name: 'Search sessions' }).click()
  await page.keyboard.type('Quay')
  await expect(page.getByText('1 selected')).toBeVisible()
  await page.getByRole('group', { name: 'Selected sessions' }).getByRole('button', { name: 'Delete' }).click()
  const dialog = page.getByRole('dialog')
  await expect(dialog.getByRole('listitem')).toHaveText(['Quay'])
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await expect(page.getByText('1 session deleted')).toBeVisible()
  await page.keyboard.press('Escape')
  // After a reload the rows come from a fresh start of the page, so Pier and Lighthouse were
  // really kept and Quay is really gone.
  await page.reload()
  await expect(rows(page)).toHaveText([/Lighthouse/, /Pier/])
})

const phone = { viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true }

// One test body runs for both entries. Each of them sets isMobile, which the body reads to decide
// whether a hovered row or an open sheet holds the list, and how to let go of it.
for (const [place, use] of Object.entries({ 'where the pointer is': { isMobile: false }, 'in the sheet of a phone': phone })) {
  test.describe(place, () => {
    test.use(use)

    test('rows stay while other agents begin to work', async ({ page, workspace }) => {
      const { agent } = workspace
      const oldest = await agent.createSession({ title: 'Oldest' })
      for (const title of ['Middle', 'Newest']) await agent.createSession({ title })
      // Has to come before the window opens, so that the timers the page sets are ones that
      // fastForward can move.
      await page.clock.install()
      await openWindow(page)
      const openSheet = () => page.getByRole('button', { name: 'Sessions sidebar' }).tap()
      if (use.isMobile) await openSheet()
      else await row(page, 'Newest').hover()
      await expect(rows(page)).toHaveText([/Newest/, /Middle/, /Oldest/])
      await agent.show(oldest, 'permission')
      await agent.createSession({ title: 'From elsewhere' })
      // Proves that the news has arrived. Without this wait the next check could pass simply
      // because nothing had reached the page yet.
      await expect(rows(page).filter({ hasText: 'Oldest' }).getByRole('img', { name: 'Waits for you' }).first()).toBeVisible()
      // A session that is new to a held list is added at the end, where it pushes no other row
      // away.
      await expect(rows(page)).toHaveText([/Newest/, /Middle/, /Oldest/, /From elsewhere/])
      // From time to time the window reads the whole list again.
      const isListed = page.waitForResponse(/\/api\/session\?/)
      // Eleven minutes pass at once. The wait for the response is set up before that, since an
      // answer that came earlier would be missed.
      await page.clock.fastForward('11:00')
      await isListed
      await expect(rows(page)).toHaveText([/Newest/, /Middle/, /Oldest/, /From elsewhere/])
      if (use.isMobile) {
        await page.getByRole('button', { name: 'Close', exact: true }).tap()
        await expect(list(page)).toBeHidden()
        await openSheet()
      } else await page.getByRole('banner').hover()
      // Let go of, the list is sorted anew: Oldest is now ahead even of From elsewhere, which was
      // made later.
      await expect(rows(page)).toHaveText([/Oldest/, /From elsewhere/, /Newest/, /Middle/])
    })
  })
}

test('rows stay while the menu of one of them is open, and the pointer on it', async ({ page, workspace: { agent } }) => {
  const oldest = await agent.createSession({ title: 'Oldest' })
  for (const title of ['Middle', 'Newest']) await agent.createSession({ title })
  await openWindow(page)
  await row(page, 'Middle').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Export as Markdown' }).hover()
  await page.mouse.move(700, 500)
  await agent.show(oldest, 'permission')
  await expect(rows(page).filter({ hasText: 'Oldest' }).getByRole('img', { name: 'Waits for you' }).first()).toBeVisible()
  await expect(rows(page)).toHaveText([/Newest/, /Middle/, /Oldest/])
  // Menu, pointer and focus all leave the list, one after the other, before the new order is
  // expected.
  await page.keyboard.press('Escape')
  await page.getByRole('banner').hover()
  await page.getByRole('textbox', { name: 'Message' }).focus()
  await expect(rows(page)).toHaveText([/Oldest/, /Newest/, /Middle/])
})

test('new sessions keep their places while the pointer goes from row to row', async ({ page, workspace }) => {
  const { agent } = workspace
  await workspace.saveSettings({ defaultModel: 'demonstration/instant' })
  for (const title of ['First', 'Second']) await agent.createSession({ title })
  await openWindow(page)
  await row(page, 'harbor').hover()
  await list(page).getByRole('button', { name: 'New session in this project' }).click()
  await page.getByRole('textbox', { name: 'Message' }).focus()
  await page.keyboard.type('My own')
  await page.keyboard.press('Enter')
  // A session begun from the list itself goes to the top, although the mouse has not been moved
  // since it pressed the button there.
  await expect(rows(page)).toHaveText([/My own/, /Second/, /First/])
  await expect(page.getByRole('button', { name: 'Copy answer' })).toBeVisible()
  for (const title of ['From elsewhere', 'Later']) {
    await agent.createSession({ title })
    // Waiting for each row before the next session is made fixes the order in which the two are
    // added at the end.
    await expect(row(page, title)).toBeVisible()
  }
  for (const title of ['First', 'From elsewhere', 'Second']) {
    await row(page, title).click()
    await expect(row(page, title)).toHaveAttribute('aria-current', 'page')
    await expect(rows(page)).toHaveText([/My own/, /Second/, /First/, /From elsewhere/, /Later/])
  }
  await page.getByRole('banner').hover()
  // Newest first again. Opening a session doesn't count as use: Second was opened last and still
  // stands below My own.
  await expect(rows(page)).toHaveText([/Later/, /From elsewhere/, /My own/, /Second/, /First/])
})

test('a new session pushes no row away from a pointer that has set out for it since the message was sent', async ({ page, workspace }) => {
  for (const title of ['First', 'Second']) await workspace.agent.createSession({ title })
  await openWindow(page)
  await row(page, 'harbor').hover()
  await list(page).getByRole('button', { name: 'New session in this project' }).click()
  let make = () => {}
  // The function given to a Promise runs at once, so make already is the resolver when the route
  // below is set up.
  const mayBeMade = new Promise<void>((resolve) => (make = resolve))
  // The pattern ends after "session", so it holds back the call that makes the session, while
  // calls for the list, which carry a query, go through.
  await page.route(/\/api\/session$/, (route) => mayBeMade.then(() => route.continue()))
  await page.getByRole('textbox', { name: 'Message' }).focus()
  await page.keyboard.type('My own')
  await page.keyboard.press('Enter')
  // The pointer moves to a row while the session is still being made. That is the difference from
  // the test above, and why My own now comes last instead of first.
  await row(page, 'First').hover()
  make()
  await expect(rows(page)).toHaveText([/Second/, /First/, /My own/])
  await page.getByRole('banner').hover()
  await expect(rows(page)).toHaveText([/My own/, /Second/, /First/])
})

test.describe('a sheet that opens before the sessions are listed', () => {
  test.use(phone)

  test('shows what is new since the last visit', async ({ page, workspace: { agent } }) => {
    for (const title of ['First', 'Second', 'Third', 'Fourth', 'Fifth']) await agent.createSession({ title })
    const openSheet = async () => {
      await openWindow(page)
      await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
      await expect(rows(page).first()).toContainText('Fifth')
    }
    await openSheet()
    // With the page gone, nothing in the browser can hear of the session that is made next.
    await page.goto('about:blank')
    await agent.createSession({ title: 'From elsewhere' })
    let answer = () => {}
    const isAnswered = new Promise<void>((resolve) => (answer = resolve))
    // Holds back only reading the list, whose address has a query. openSheet still expects Fifth
    // at the top, so the rows must come from what the browser kept of the first visit.
    await page.route(/\/api\/session\?/, (route) => isAnswered.then(() => route.continue()))
    await openSheet()
    answer()
    // The sheet is open, but the list had not been read when it opened, so the new session may
    // still take the first place.
    await expect(rows(page).first()).toContainText('From elsewhere')
  })
})

test('recent sessions stay where they are in an open menu and palette', async ({ page, workspace: { agent } }) => {
  const ids = { Oldest: '', Middle: '', Newest: '' }
  for (const title of ['Oldest', 'Middle', 'Newest'] as const) ids[title] = await agent.createSession({ title })
  await openWindow(page)
  const steps = [
    { open: () => page.getByRole('button', { name: 'Recent sessions' }).click(), role: 'menuitem', used: 'Oldest' },
    { open: () => page.keyboard.press('ControlOrMeta+p'), role: 'option', used: 'Middle' },
  ] as const
  for (const { open, role, used } of steps) {
    await open()
    const choices = page.getByRole(role).filter({ hasText: /Oldest|Middle|Newest/ })
    await expect(choices).toHaveCount(3)
    const order = await choices.allTextContents()
    // The session about to be used must not be first already, or its staying in place would prove
    // nothing. Newest leads in the first step, so Oldest can be used.
    expect(order[0]).not.toContain(used)
    await agent.prompt(ids[used], 'Go on')
    // The sidebar has moved the session to its top, so the page knows of the prompt while the open
    // choices still have to keep their order.
    await expect(page.locator('[data-session-row]').first()).toContainText(used)
    // Only the title is taken from each choice, so other text in it may change meanwhile.
    await expect(choices).toHaveText(order.map((text) => new RegExp(/Oldest|Middle|Newest/.exec(text)![0])))
    await page.keyboard.press('Escape')
  }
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
  // Runs before the page's own scripts, so the sidebar finds these choices stored when it first
  // reads them.
  await page.addInitScript(() => {
    const state = { sidebarViewMode: 'projects', projectSortOrder: 'recent' }
    localStorage.setItem('session-display-mode', JSON.stringify({ state, version: 10 }))
  })
  await openWindow(page)
  const projects = list(page).getByRole('button', { name: /^(harbor|dock)$/ })
  await expect(projects).toHaveText([/harbor/, /dock/])
  // Crane belongs to dock. The click leaves the pointer on the row, so dock may rise only after
  // the next click, outside the list.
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
  // Waits until the worktree is made, as the field shows neither the project's own branch nor the
  // state in between.
  await expect(branch).not.toContainText(/main|Creating/)
  const worktrees = (await git(workspace.project, 'worktree', 'list')).trim().split('\n')
  // Git lists the project's own checkout first, so two lines mean that the double click made a
  // single worktree.
  expect(worktrees).toHaveLength(2)
  // Git prints the branch of a worktree in brackets, which ties the draft to the new worktree.
  expect(worktrees[1]).toContain(`[${(await branch.textContent())!.trim()}]`)
})
