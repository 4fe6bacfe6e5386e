/*
 * Drives the sidebar's session list in a browser, by keyboard and by mouse, and checks rows,
 * dialogs, notices and above all where the focus lands. A test usually creates its sessions
 * through the workspace's agent first, then opens the window, acts on rows and waits for the page
 * to follow. The server's side is steered in two ways: the agent plays out turns, and routes in
 * the page refuse, delay or reorder answers. Routes and waits for requests have to be set up
 * before the action that triggers them. Where it matters who has seen an answer, a second window
 * on the same server watches the marks.
 */
import type { Page } from '@playwright/test'
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chatOf } from './composer'
import { skipFirefox } from './engine'
import { openWay } from './way'
import { expect, git, openWindow, test, type Workspace } from './workspace'

/**
 * The exact match keeps "Asks" from also finding "Asks me". Locators look again at each use, so
 * after a rename the old title finds nothing.
 */
const row = (page: Page, title: string) => page.locator('[data-session-row]').getByRole('button', { name: title, exact: true })
/**
 * Finds the row whatever its title is at the moment, which the tests need that rename a session on
 * the way.
 */
const rowOf = (page: Page, id: string) => page.locator(`[data-session-row="${id}"]`)
/**
 * Finds nothing unless a row has the focus, so expecting it to be visible means: the focus is on
 * some row, no matter which.
 */
const focusedRow = (page: Page) => page.locator('[data-session-row-main]:focus')
const item = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true })

async function createSessions({ agent }: Workspace, ...titles: string[]): Promise<string[]> {
  const ids = []
  // One after the other, because tests rely on the order of creation: the list puts newer sessions
  // first.
  for (const title of titles) ids.push(await agent.createSession({ title }))
  return ids
}

/** Whether OpenCode knows that somebody has seen how the session's last turn ended. */
async function readViewed({ agent }: Workspace, sessionID: string): Promise<boolean> {
  // A session whose turn has not ended has no idle time. Without the first check, two missing
  // times would be equal and count as viewed.
  const { idle, viewed } = (await agent.client.session.get({ sessionID })).time
  return idle !== undefined && viewed === idle
}

/** The composer takes the focus when it comes. */
async function openSettled(page: Page): Promise<void> {
  await openWindow(page)
  // Keys pressed earlier could lose their row: a late focus on the composer would take it away
  // from the row that a test has just chosen.
  await expect(page.getByRole('textbox', { name: 'Message' })).toBeFocused({ timeout: 15_000 })
}

/** Goes down the open menu to an item and presses it. */
async function choose(page: Page, name: string): Promise<void> {
  await expect(item(page, name)).toBeVisible()
  // Each try goes one item down and looks for a tenth of a second whether the wanted one has the
  // focus; a miss starts the next try at once. An item three steps down therefore takes three
  // presses, and items added above it do no harm.
  await expect(async () => {
    await page.keyboard.press('ArrowDown')
    await expect(item(page, name)).toBeFocused({ timeout: 100 })
  }).toPass({ intervals: [0] })
  await page.keyboard.press('Enter')
}

/** What waits for a frame goes on waiting, until the answered function is called. */
async function holdFrames(page: Page): Promise<() => Promise<void>> {
  // A function cannot be sent out of the page, so a handle to it is kept and the page calls it
  // later.
  const gate = await page.evaluateHandle(() => {
    const { requestAnimationFrame: request, cancelAnimationFrame: cancel } = window
    const waiting = new Map<number, FrameRequestCallback>()
    window.requestAnimationFrame = (callback) => {
      // An empty frame is requested for its number alone. It comes from the browser's own count
      // and so cannot clash with a frame requested before the hold.
      const id = request(() => {})
      waiting.set(id, callback)
      return id
    }
    // A held callback is just forgotten; a number that is not held belongs to the browser and is
    // cancelled there.
    window.cancelAnimationFrame = (id) => (waiting.delete(id) ? undefined : cancel(id))
    return () => {
      // The real function has to be back before the callbacks run. One that asks for a further
      // frame would otherwise be added to the map during the loop, which would then visit it too
      // and might never end.
      Object.assign(window, { requestAnimationFrame: request })
      for (const callback of waiting.values()) callback(performance.now())
    }
  })
  return () => gate.evaluate((open) => open())
}

// Requests are answered in the server's place here, which a service worker would prevent.
test.use({ serviceWorkers: 'block' })

test.beforeEach(({ page }) =>
  page.addInitScript(() => {
    // Runs before the page's own scripts at each load, a reload included, so the list starts out
    // in this mode. It is set for the test's own page, not for windows that a test opens through
    // the browser.
    localStorage.setItem('session-display-mode', JSON.stringify({ state: { sidebarViewMode: 'projects' }, version: 10 }))
  }),
)

test('keys rename, pin, file, archive, undo and delete; the focus stays in the list', async ({ page, workspace, expectedErrors }) => {
  // A row that has the focus loads its messages ahead, and may be deleted just then.
  expectedErrors.push(/404.*\/message\?/)
  await createSessions(workspace, 'Alpha', 'Beta', 'Gamma')
  await openSettled(page)
  const { keyboard } = page
  await row(page, 'Alpha').focus()

  await keyboard.press('F2')
  await keyboard.type('Not this')
  await keyboard.press('Escape')
  // Found under its old title, the row shows two things: Escape has dropped what was typed, and
  // the focus has come back from the field.
  await expect(row(page, 'Alpha')).toBeFocused()
  // Quick keys on a busy page: no frame comes between them, and the highlight goes round the end.
  const releaseFrames = await holdFrames(page)
  await keyboard.press('Shift+F10')
  await expect(item(page, 'Rename')).toBeVisible()
  // One step up and one step down end where they began, on "Rename", and Space presses it.
  for (const key of ['ArrowUp', 'Control+n', 'Space']) await keyboard.press(key)
  // Released before the typing: a callback that was held back must not pull the focus out of the
  // title field.
  await releaseFrames()
  await keyboard.type('First of all')
  await keyboard.press('Enter')
  await expect(row(page, 'First of all')).toBeFocused()

  await row(page, 'Beta').focus()
  await keyboard.press('Shift+F10')
  await choose(page, 'Pin')
  // Gamma is newer, so Beta comes first because of the pin and not because of its age.
  await expect(page.locator('[data-session-row]').first()).toContainText('Beta')
  await expect(row(page, 'Beta')).toBeFocused()

  await keyboard.press('Shift+F10')
  await choose(page, 'Move to folder')
  await choose(page, 'New folder…')
  await expect(page.getByRole('textbox', { name: 'Folder name' })).toBeFocused()
  await keyboard.type('Storage')
  await keyboard.press('Enter')
  // The name of the button also tells that the new folder is open. The next Enter therefore closes
  // it and hides Beta.
  await expect(page.getByRole('button', { name: 'Collapse the folder Storage' })).toBeFocused()
  await keyboard.press('Enter')
  await expect(row(page, 'Beta')).toBeHidden()
  await keyboard.press('Delete')
  await expect(page.getByRole('dialog')).toContainText('“Storage” will be deleted. The sessions in it stay.')
  // An Enter too many does not delete the folder: the focus starts on "Cancel", and it takes a Tab
  // to reach the other button.
  await expect(page.getByRole('button', { name: 'Cancel' })).toBeFocused()
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await expect(row(page, 'Beta')).toBeVisible()
  await expect(focusedRow(page)).toBeVisible()

  await row(page, 'Gamma').focus()
  await keyboard.press('Delete')
  // Here the focus starts on the confirming button, unlike in the folder's dialog; archiving can
  // be undone, as the next steps show.
  await expect(page.getByRole('dialog').getByRole('button', { name: 'Archive' })).toBeFocused()
  await keyboard.press('Enter')
  await expect(row(page, 'Gamma')).toBeHidden()
  await expect(focusedRow(page)).toBeVisible()
  const undo = page.getByRole('button', { name: 'Undo' })
  await expect(undo).toBeVisible()
  // Alt+T and a single Tab lead from the list to the notice's button, so that "Undo" is within
  // reach without a mouse.
  await keyboard.press('Alt+t')
  await keyboard.press('Tab')
  await expect(undo).toBeFocused()
  await keyboard.press('Enter')
  await expect(row(page, 'Gamma')).toBeVisible()
  await expect(focusedRow(page)).toBeVisible()

  await row(page, 'Gamma').focus()
  // With Shift, Delete removes the session for good instead of archiving it, and the dialog has to
  // say so.
  await keyboard.press('Shift+Delete')
  await expect(page.getByRole('dialog')).toContainText('“Gamma” will be deleted for good')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).press('Enter')
  await expect(page.getByText('Session deleted')).toBeVisible()
  await expect(focusedRow(page)).toBeVisible()
})

test('whoever deletes chats without a project is told where their files stay', async ({ page, workspace: { agent, home } }) => {
  const root = join(home, 'data', 'chats')
  // The two folders have different parents, so the nearest folder they share is the root, which
  // the last step expects to be named.
  const [letter, recipe] = [join(root, '2027-01-03', 'session-a'), join(root, '2027-01-04', 'session-b')]
  for (const directory of [letter, recipe]) await mkdir(directory, { recursive: true })
  const withSubagents = await agent.createSession({ title: 'Letter', directory: letter })
  await agent.show(withSubagents, 'subagents')
  await agent.idle(withSubagents)
  await agent.createSession({ title: 'Recipe', directory: recipe })
  await openSettled(page)
  const dialog = page.getByRole('dialog')
  for (const [title, folder] of Object.entries({ Letter: letter, Recipe: recipe })) {
    await row(page, title).press('Shift+Delete')
    await expect(dialog).toContainText(`stay in ${folder}.`)
    // Leaves the dialog without deleting, since both sessions are needed again for the selection
    // below.
    await page.keyboard.press('Escape')
    // Otherwise the next round could still read the text of the dialog that is closing.
    await expect(dialog).toBeHidden()
  }
  await page.getByRole('button', { name: 'Select sessions' }).click()
  for (const title of ['Letter', 'Recipe']) await row(page, title).press('Space')
  await page.getByRole('group', { name: 'Selected sessions' }).getByRole('button', { name: 'Delete' }).click()
  // The full stop matters: a text that went on into one of the subfolders would not match.
  await expect(dialog).toContainText(`stay in ${root}.`)
})

test('several are selected, filed and archived; what the server refuses stays as it was', async ({ page, workspace, expectedErrors }) => {
  await createSessions(workspace, 'Alpha', 'Beta', 'Gamma', 'Delta')
  await openSettled(page)
  await page.getByRole('button', { name: 'Select sessions' }).click()
  await row(page, 'Delta').press('Space')
  // Newest first, the list reads Delta, Gamma, Beta, Alpha. Space marks Delta, and Shift+Space on
  // Beta takes what lies between as well, which makes three and leaves Alpha out.
  await row(page, 'Beta').press('Shift+Space')
  await expect(page.getByText('3 selected')).toBeVisible()
  await page.getByRole('button', { name: 'Move to folder' }).press('Enter')
  await expect(item(page, 'New folder…')).toBeFocused()
  // The frame that comes after quick keys leaves the focus in the field that they have opened.
  const releaseFrames = await holdFrames(page)
  for (const key of ['ArrowDown', 'ArrowUp', 'Enter']) await page.keyboard.press(key)
  await releaseFrames()
  await expect(page.getByRole('textbox', { name: 'Folder name' })).toBeFocused()
  await page.keyboard.press('Enter')
  // Enter without typing accepts the suggested name. The 3 that follows it directly is the number
  // of sessions in the folder.
  await expect(page.locator('[data-folder-row]')).toHaveText('New folder3')

  expectedErrors.push(/500|archiveSession failed|rename failed/)
  await page.route('**/api/morvalen/sessions/archive*', (route) => route.fulfill({ status: 500, json: { error: 'The disk is full' } }))
  await page.keyboard.press('ControlOrMeta+Backspace')
  const dialog = page.getByRole('dialog')
  await expect(dialog).toContainText('3 sessions go into the archive')
  // Has an effect further down: the second attempt to archive goes ahead without a dialog.
  await dialog.getByText('Don’t ask again').click()
  await dialog.getByRole('button', { name: 'Archive' }).click()
  await expect(page.getByText('3 sessions could not be archived')).toBeVisible()
  // After the refusal the three are still selected, so the user can try again without picking them
  // anew.
  await expect(page.locator('[data-session-row-main][aria-pressed="true"]')).toHaveCount(3)

  // Needed although a newer route is asked first: its fallback would hand the request on to the
  // older one, which still answers with an error.
  await page.unrouteAll()
  // A second press before the server has answered must not find archived sessions to delete.
  let answer = () => {}
  // The function given to a promise runs at once, so the resolver is in place before a request can
  // arrive. The route holds its requests until it is called.
  const answered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/morvalen/sessions/archive*', (route) => answered.then(() => route.fallback()))
  await page.getByRole('group', { name: 'Selected sessions' }).getByRole('button', { name: 'Archive' }).press('Enter')
  // The selection empties before the server has answered, so the second press finds nothing to act
  // on.
  await expect(page.getByText('0 selected')).toBeVisible()
  await page.keyboard.press('ControlOrMeta+Backspace')
  answer()
  await expect(page.getByText('3 sessions archived')).toBeVisible()
  await expect(row(page, 'Alpha')).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(page.getByText('0 selected')).toBeHidden()

  // Matches addresses that end with the session's id, not those below it such as its messages.
  // From here on, a change to a session itself fails while reading it still works.
  await page.route(/\/api\/session\/[^/]+$/, (route) => {
    return route.request().method() === 'PATCH' ? route.fulfill({ status: 500, json: {} }) : route.fallback()
  })
  // Whoever opens a session by a double click means no other title.
  await row(page, 'Alpha').dblclick()
  await page.keyboard.type('For the agent')
  // The text in the composer proves that the double click opened no title field, which would have
  // caught the typing.
  await expect(chatOf(page).field).toHaveText('For the agent')
  // Nor does whoever comes back to it from another page.
  await page.getByRole('button', { name: 'Archived sessions', exact: true }).click()
  await expect(page.getByRole('region', { name: 'Archive' })).toBeVisible()
  await row(page, 'Alpha').dblclick()
  await page.keyboard.type('!')
  await expect(chatOf(page).field).toHaveText('For the agent!')
  // Alpha is already open this time, so the double click does mean its title, and the server
  // refuses the new one.
  await row(page, 'Alpha').dblclick()
  await page.keyboard.type('Refused')
  await page.keyboard.press('Enter')
  await expect(page.getByText('The session could not be renamed')).toBeVisible()
  await expect(row(page, 'Alpha')).toBeVisible()

  // The second half of a double click means nothing to the row that moves up.
  const [, top] = await createSessions(workspace, 'Next', 'Top')
  await row(page, 'Top').hover()
  await rowOf(page, top!).getByRole('button', { name: 'Archive' }).dblclick()
  await expect(row(page, 'Top')).toBeHidden()
  await expect(row(page, 'Next')).toBeVisible()
  // Next would be marked as the current page if the second click had reached it.
  await expect(row(page, 'Next')).not.toHaveAttribute('aria-current')
  // After a click that only closes a menu the next one is a click of its own, however soon it comes.
  await row(page, 'Alpha').click({ button: 'right' })
  await expect(item(page, 'Rename')).toBeVisible()
  // The open menu lies in the way, and without force Playwright would wait until the row can be
  // hit. The first click closes the menu, the second one opens Next.
  await row(page, 'Next').dblclick({ force: true, position: { x: 20, y: 10 } })
  await expect(row(page, 'Next')).toHaveAttribute('aria-current', 'page')
})

test('over a slow line, too, "Undo" brings back what was archived last', async ({ page, workspace }) => {
  await createSessions(workspace, 'Alpha', 'Beta', 'Gamma')
  await openSettled(page)
  let answer = () => {}
  await page.route('**/api/morvalen/sessions/archive*', async (route) => {
    // Each request puts its own resolver into the shared variable. The helper below hands it out,
    // so the answers can be given in an order of the test's choosing.
    await new Promise<void>((resolve) => (answer = resolve))
    await route.fallback()
  })
  const archive = async (title: string) => {
    // Starts listening before the click; a request sent in between would be missed.
    const asked = page.waitForRequest('**/api/morvalen/sessions/archive*')
    await row(page, title).press('Delete')
    await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).click()
    await asked
    // The row leaves the list while the server's answer is still held back.
    await expect(row(page, title)).toBeHidden()
    return answer
  }
  const undo = page.getByRole('button', { name: 'Undo' })
  const notices = page.getByText('Session archived')

  const answerAlpha = await archive('Alpha')
  answerAlpha()
  await expect(undo).toBeVisible()
  const answerBeta = await archive('Beta')
  // By itself it would go after eight seconds.
  await expect(undo).toBeHidden({ timeout: 3_000 })
  const answerGamma = await archive('Gamma')
  answerBeta()
  await expect(notices).toBeVisible()
  // Counted once, without waiting: an expectation that retries would also pass if a wrong "Undo"
  // appeared and went away again.
  expect(await undo.count()).toBe(0)
  answerGamma()
  // The click also demands that there is a single such button; two would make it fail.
  await undo.click()
  await expect(row(page, 'Gamma')).toBeVisible()
  await expect(row(page, 'Alpha').or(row(page, 'Beta'))).toHaveCount(0)
})

test('rows tell who asks and who has answered; an answer is exported, named and opened at the side', async ({ page, workspace }) => {
  const { agent } = workspace
  const [asking, answered] = await createSessions(workspace, 'Asks', 'Answers', 'Rests')
  await openSettled(page)
  await expect(row(page, 'Rests')).toBeVisible()
  await agent.show(asking!, 'permission')
  await expect(rowOf(page, asking!).getByRole('img', { name: 'Asks for permission' })).toBeVisible()
  await row(page, 'Asks').click({ button: 'right' })
  await item(page, 'Rename').click()
  await page.keyboard.type('Asks me')
  await rowOf(page, asking!).getByRole('button', { name: 'Save' }).click()
  await expect(row(page, 'Asks me')).toBeVisible()
  const toggle = page.locator('[data-sidebar-toggle]')
  await toggle.click()
  // With the sidebar closed the row cannot be seen, so the call for the user moves into the name
  // of the toggle. Opening the sidebar takes it out again.
  await expect(toggle).toHaveAccessibleName(/The agent waits for you in another session/)
  await toggle.click()
  await expect(toggle).toHaveAccessibleName('Sessions sidebar')
  await agent.prompt(answered!, 'Hello')
  await expect(rowOf(page, answered!).getByRole('img', { name: 'Unread answer' })).toBeVisible()

  await row(page, 'Answers').click()
  await expect(rowOf(page, answered!).getByRole('img', { name: 'Unread answer' })).toBeHidden()

  skipFirefox(page, 'it tells tests of no download')
  await rowOf(page, answered!).getByRole('button', { name: 'Session menu' }).click()
  const download = page.waitForEvent('download')
  await item(page, 'Export as Markdown').click()
  expect(await readFile(await (await download).path(), 'utf8')).toContain('Hello')

  await row(page, 'Answers').click({ button: 'right' })
  await item(page, 'Suggest a title').click()
  await expect(rowOf(page, answered!)).not.toContainText('Answers')

  await row(page, 'Asks me').click({ button: 'right' })
  await item(page, 'Open in side panel').click()
  await expect(page.getByRole('button', { name: 'Allow once' })).toBeVisible()
  // The session at the side does not take the place of the one in the main view.
  await expect(rowOf(page, answered!).locator('[data-session-row-main]')).toHaveAttribute('aria-current', 'page')

  // The server's notice, which takes the question away, comes before the answer.
  await page.route('**/api/morvalen/sessions/archive*', async (route) => {
    // The real request is made first and its answer kept until the question is gone from the page.
    // That fixes an order which would otherwise depend on timing.
    const response = await route.fetch()
    await expect(page.getByRole('button', { name: 'Allow once' })).toBeHidden()
    await route.fulfill({ response })
  })
  await row(page, 'Asks me').hover()
  await rowOf(page, asking!).getByRole('button', { name: 'Session menu' }).click()
  await item(page, 'Archive').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).click()
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(rowOf(page, asking!).getByRole('img', { name: 'Asks for permission' })).toBeVisible()
})

test('a click on the word that calls for the user opens the session', async ({ page, workspace: { agent } }) => {
  const calls = { Permission: 'permission', Question: 'question', Failed: 'error' }
  // The results keep the order of the scripts, whichever session is created first, so an index
  // into the ids fits the loop below.
  const ids = await Promise.all(Object.values(calls).map((script) => agent.createSession({ title: `Shows ${script}` })))
  await openSettled(page)
  for (const [index, [name, script]] of Object.entries(calls).entries()) {
    await agent.show(ids[index]!, script)
    const word = rowOf(page, ids[index]!).getByText(name, { exact: true })
    await expect(word).toBeVisible()
    // The middle of the word is worked out before the buttons appear: at x 100 and width 40 the
    // pointer goes to 120.
    const { x, y, width, height } = (await word.boundingBox())!
    // Whoever points at a row for a moment gets its buttons.
    await page.mouse.move(x + width / 2, y + height / 2)
    await expect(rowOf(page, ids[index]!).getByRole('button', { name: 'Session menu' })).toBeVisible()
    // Pressed by hand and not through a locator, so the press hits whatever lies under the pointer
    // now that the buttons are there.
    await page.mouse.down()
    await page.mouse.up()
    await expect(row(page, `Shows ${script}`)).toHaveAttribute('aria-current', 'page')
  }
})

test('a session at work is found behind newer ones', async ({ page, workspace }) => {
  const { agent } = workspace
  const working = await agent.createSession({ title: 'Works', model: 'paced' })
  await openSettled(page)
  // Ten minutes of output keep the session at work while the newer ones are created.
  await agent.show(working, 'stream seconds=600 rate=20')
  await expect(rowOf(page, working).getByRole('img', { name: 'At work' })).toBeVisible()
  await createSessions(workspace, 'One', 'Two', 'Three', 'Four', 'Five', 'Six')
  // A list of texts demands this number of rows in this order. Of the seven sessions the five
  // newest are shown, then Works, while One, which is newer but idle, is left out.
  await expect(page.locator('[data-session-row]')).toHaveText([/Six/, /Five/, /Four/, /Three/, /Two/, /Works/])
})

test('what ended unseen is found behind newer sessions and behind a page', async ({ page, workspace }) => {
  const { agent } = workspace
  const [failed, answered] = await createSessions(workspace, 'Fails', 'Answers')
  await openSettled(page)
  const mark = (id: string, name: string) => rowOf(page, id).getByRole('img', { name })
  await agent.show(failed!, 'error')
  await expect(mark(failed!, 'Failed')).toBeVisible()
  await agent.prompt(answered!, 'Hello')
  await expect(mark(answered!, 'Unread answer')).toBeVisible()
  const newer = await createSessions(workspace, 'One', 'Two', 'Three', 'Four', 'Five')
  const rows = page.locator('[data-session-row]')
  // The five newer ones fill the list, Fails follows because nobody has seen it, and Answers waits
  // behind the button checked next.
  await expect(rows).toHaveText([/Five/, /Four/, /Three/, /Two/, /One/, /Fails/])
  await expect(page.getByRole('button', { name: 'Show 1 more Unread answer' })).toBeVisible()

  // Nothing moves below the pointer once it is seen.
  await row(page, 'Fails').click()
  await expect(mark(failed!, 'Failed')).toBeHidden()
  await row(page, 'Five').click()
  await expect(row(page, 'Five')).toHaveAttribute('aria-current', 'page')
  await expect(row(page, 'Fails')).toBeVisible()
  // Leaving for another page is what lets the seen row go; opening a different session did not.
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  await expect(row(page, 'Fails')).toBeHidden()

  // Five was the last session open, but another page covers it, so its answer has to count as
  // unread.
  await agent.prompt(newer.at(-1)!, 'Hello')
  await expect(mark(newer.at(-1)!, 'Unread answer')).toBeVisible()
  await row(page, 'Five').click()
  await expect(mark(newer.at(-1)!, 'Unread answer')).toBeHidden()
})

test('what ends before a window that was left open is news elsewhere until somebody comes back to it', async ({
  page,
  browser,
  workspace,
}) => {
  const { agent, address } = workspace
  const [shown, next] = await createSessions(workspace, 'Shown', 'Next')
  await openWindow(page, shown)
  const other = await browser.newPage({ baseURL: address })
  await openWindow(other, next)
  // Moves the page's clock a minute ahead without running its timers, so to the page its last
  // input is long past.
  await page.clock.setSystemTime(Date.now() + 60_000)
  await agent.prompt(shown!, 'Hello')
  await expect(page.getByText('You wrote:')).toBeVisible()
  const mark = rowOf(other, shown!).getByRole('img', { name: 'Unread answer' })
  await expect(mark).toBeVisible()
  // It would go as soon as the server hears of a look.
  await page.waitForTimeout(500)
  await expect(mark).toBeVisible()
  await expect(rowOf(page, shown!).getByRole('img', { name: 'Unread answer' })).toBeHidden()
  // Also when the way back leads straight to another session.
  await row(page, 'Next').click()
  await expect(mark).toBeHidden()
})

test('what is read on a phone without a touch is no news elsewhere', async ({ page, browser, workspace }) => {
  const { agent, address } = workspace
  const [shown, next] = await createSessions(workspace, 'Shown', 'Next')
  const phone = await browser.newPage({ baseURL: address, viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  await openWindow(phone, shown)
  await openWindow(page, next)
  await phone.clock.setSystemTime(Date.now() + 60_000)
  await agent.prompt(shown!, 'Hello')
  await expect(phone.getByText('You wrote:')).toBeVisible()
  await agent.idle(shown!)
  // Asks the server first. The mark in the other window is also missing before the answer has
  // ended, so its absence alone would prove nothing.
  await expect.poll(() => readViewed(workspace, shown!)).toBe(true)
  await expect(rowOf(page, shown!).getByRole('img', { name: 'Unread answer' })).toBeHidden()
})

test('who comes back before the network does has seen what ended meanwhile', async ({ page, browser, workspace }) => {
  const { agent, address } = workspace
  const [shown, next] = await createSessions(workspace, 'Shown', 'Next')
  // The window that was left goes to the server by this way, the other one directly, so a cut
  // takes the network from the first alone.
  const way = await openWay(Number(new URL(address).port))
  const left = await browser.newPage({ baseURL: way.address })
  await openWindow(left, shown)
  await openWindow(page, next)
  await left.clock.setSystemTime(Date.now() + 60_000)
  await agent.prompt(shown!, 'Hello')
  await expect(left.getByText('You wrote:')).toBeVisible()
  const mark = rowOf(page, shown!).getByRole('img', { name: 'Unread answer' })
  await expect(mark).toBeVisible()
  await way.cut()
  const lost = left.waitForEvent('requestfailed', (request) => request.url().includes(`${shown}/view`))
  // A key that types nothing is enough to tell that somebody is back. The report fails, as the
  // network is still cut.
  await left.keyboard.press('Shift')
  await lost
  await way.mend()
  // No further input follows the repair, so the page has to report the look again by itself.
  await expect(mark).toBeHidden()
  await way.cut()
})

test('worktrees whose long names differ at the end are told apart where a session can move', async ({ page, workspace }) => {
  await createSessions(workspace, 'Mover')
  const name = 'what-is-flour-and-how-is-it-made/demonstration-swift'
  await git(workspace.project, 'worktree', 'add', '-b', name, join(workspace.home, 'swift'))
  await openSettled(page)
  await row(page, 'Mover').click({ button: 'right' })
  await item(page, 'Move to worktree').click()
  // A text that is cut off is wider inside than its box: 300 in a box of 200 gives false.
  const isWhole = (element: Element) => element.scrollWidth <= element.clientWidth
  expect(await item(page, name).getByText(name).evaluate(isWhole)).toBe(true)
})

test('a session moves into a new worktree, which warns before it goes, and comes back from the archive', async ({ page, workspace }) => {
  const [id] = await createSessions(workspace, 'Mover')
  await writeFile(join(workspace.project, 'half.txt'), 'Not committed')
  await openSettled(page)
  await row(page, 'Mover').click({ button: 'right' })
  await item(page, 'Move to worktree').click()
  await item(page, 'New worktree').click()
  await expect(page.getByText('Session moved to a new worktree')).toBeVisible()
  await expect(page.getByText('Changes that are not committed stay in harbor')).toBeVisible()
  const { directory } = (await workspace.agent.client.session.get({ sessionID: id! })).location
  expect(await git(workspace.project, 'worktree', 'list')).toContain(directory)
  // Git lists the project's own folder among the worktrees too, so the check above would also pass
  // for a session that had not moved.
  expect(directory).not.toBe(workspace.project)

  await writeFile(join(directory, 'unsaved.txt'), 'Not committed')
  // Git leaves ignored files out of the uncommitted changes, yet they vanish with the folder. The
  // dialog has to name .env separately.
  await writeFile(join(directory, '.gitignore'), '.env')
  await writeFile(join(directory, '.env'), 'KEY=1')
  await page
    .getByText(await git(directory, 'branch', '--show-current'))
    .first()
    .hover()
  await page.getByRole('button', { name: /^Remove the worktree/ }).click({ modifiers: ['Shift'] })
  const dialog = page.getByRole('dialog')
  await expect(dialog).toContainText('It has uncommitted changes')
  await expect(dialog).toContainText(/git ignores.*\.env/)
  await expect(dialog).toContainText('Mover')
  await dialog.getByRole('button', { name: 'Remove worktree' }).click()
  await expect(page.getByText(/^Worktree .* removed$/)).toBeVisible()
  await expect(row(page, 'Mover')).toBeHidden()
  await expect(page.locator('[data-row-main]:focus')).toBeVisible()
  expect(existsSync(directory)).toBe(false)

  // After a reload the page can no longer restore the session from its own memory.
  await page.reload()
  await page.getByRole('button', { name: 'Archived sessions', exact: true }).click()
  await page.getByRole('button', { name: 'Restore Mover' }).click()
  const findSession = async () => (await workspace.agent.client.session.get({ sessionID: id! })).location.directory
  // The session's last folder no longer exists, so it comes back in the project. The move follows
  // the click with a delay, hence the polling.
  await expect.poll(findSession).toBe(workspace.project)
  await expect(row(page, 'Mover')).toBeVisible()
})

test('a panel that fills the window gives way to a session that is opened', async ({ page, workspace }) => {
  await createSessions(workspace, 'Alpha')
  await openSettled(page)
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files', exact: true }).click()
  for (const opener of [row(page, 'Alpha'), page.getByRole('button', { name: 'New session', exact: true }).first()]) {
    // Expanded anew in each round, because opening a session is expected to have made the panel
    // small again.
    await page.getByRole('button', { name: 'Expand panel' }).click()
    await opener.click()
    // This click is the check itself: Playwright waits until the field can be hit, which a panel
    // still covering it would prevent.
    await page.getByRole('textbox', { name: 'Message' }).click()
  }
})
