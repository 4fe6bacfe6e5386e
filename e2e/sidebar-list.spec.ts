/*
 * Works the sidebar's list of projects, worktrees and sessions by keyboard, by dragging, through
 * menus and with 2,000 sessions in it. A test first fills the workspace through fillWorkspace, git
 * or the agent and then opens the window. Rows are found by their accessible names inside the
 * navigation landmark, and where saving matters the settings are also read back from the server.
 * Titles from fillWorkspace end in the numbers of project and session, so 1.7 is the seventh
 * session of project-1, and many expectations rest on that.
 */
import type { Locator, Page } from '@playwright/test'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { isFirefox, skipFirefox } from './engine'
import { fillWorkspace } from './many-sessions'
import { expect, git, openWindow, test, type Workspace } from './workspace'

const list = (page: Page) => page.getByRole('navigation', { name: 'Projects and their sessions' })
/**
 * For a string, exact keeps 'project-1' from matching 'project-12' as well. It has no effect on a
 * regular expression, which has to bring its own anchors.
 */
const row = (page: Page, name: string | RegExp) => list(page).getByRole('button', { name, exact: true })
/**
 * Headers come in page order, so toContainText with an array checks the order of projects. A
 * renamed project drops out of the match.
 */
const projectHeaders = (page: Page) => row(page, /^project-\d+$/)

/**
 * Asks the server and not the page, so it tells what has been saved. The JSON holds more than the
 * declared fields, for example the color and icon that one test compares.
 */
async function readProjects({ address }: Workspace): Promise<{ path: string; label?: string; sidebarCollapsed?: boolean }[]> {
  return ((await (await fetch(`${address}/api/config/settings`)).json()) as { projects: [] }).projects
}

async function drag(page: Page, from: Locator, to: Locator, beforeRelease?: () => Promise<unknown>): Promise<void> {
  // On a busy machine a slide begins late, and its rows seem to rest where they were.
  await list(page).evaluate((element) => {
    // Only animations that run once are awaited, as one that repeats for ever would never finish.
    // A cancelled animation rejects its promise, which allSettled tolerates.
    const slides = element.getAnimations({ subtree: true }).filter(({ effect }) => effect?.getTiming().iterations === 1)
    return Promise.allSettled(slides.map(({ finished }) => finished))
  })
  await from.hover()
  // Read after the hover, which may scroll the list, and before the press, which may set rows
  // moving. Reading a box does not scroll, so the target has to be in view already.
  const box = (await to.boundingBox())!
  await page.mouse.down()
  // Aims 80 to the right of the target's left edge and at half its height: a box at x 10, y 200
  // with height 30 gives the point 90, 215. Eight steps make a path of moves in place of one jump.
  await page.mouse.move(box.x + 80, box.y + box.height / 2, { steps: 8 })
  // Runs while the button is still down, so that a caller can call the drag off or wait for the
  // list to scroll. The release follows in both cases.
  await beforeRelease?.()
  await page.mouse.up()
}

async function chooseView(page: Page, menu: string, option: string): Promise<void> {
  await page.getByRole('button', { name: 'View options' }).click()
  await page.getByRole('menuitem', { name: menu }).click()
  await page.getByRole('menuitemradio', { name: option }).click()
  // An open menu would take the keys and clicks that come next.
  await expect(page.getByRole('menu')).toHaveCount(0)
}

test('the keyboard walks through the list, opens and closes, sorts projects and searches', async ({ page, workspace }) => {
  // 84 sessions in 12 projects make 7 for each. The newest stands first, so 1.7 is the row right
  // below project-1.
  const projects = await fillWorkspace(workspace, { projects: 12, sessions: 84 })
  await openWindow(page)
  // The named row must have the focus and also lie in view, so a focus that moves without the list
  // scrolling after it fails here.
  const press = async (key: string, focused: string) => {
    await page.keyboard.press(key)
    await expect(row(page, focused).and(page.locator(':focus'))).toBeInViewport()
  }
  await expect(row(page, 'Rename the region setting 1.7')).toBeVisible()
  // The last project is not in the page at first, which makes the End key below a test of rows
  // that have yet to be mounted.
  await expect(row(page, 'project-12')).toHaveCount(0)
  await row(page, 'project-1').focus()
  await press('ArrowDown', 'Rename the region setting 1.7')
  // Five of the seven sessions are shown, so the last row offers 2 more. Enter on it adds 12.2 and
  // 12.1 and moves the focus to the first of them.
  await press('End', 'Show 2 more')
  await press('Enter', 'Document the storage layer 12.2')
  // From a session ArrowLeft goes up to its project. On the header of an open project, as with
  // project-1 below, it collapses the project and the focus stays.
  await press('ArrowLeft', 'project-12')
  await press('Home', 'Chats')
  await press('ArrowDown', 'project-1')
  await press('ArrowLeft', 'project-1')
  await expect(row(page, 'project-1')).toHaveAttribute('aria-expanded', 'false')
  await press('Alt+ArrowDown', 'project-1')
  await expect(projectHeaders(page)).toContainText(['project-2', 'project-1', 'project-3'])
  // A project without the field counts as open. After the move project-2 comes first, hence false
  // and then true, and polling allows for the time that saving takes.
  const readCollapsed = async () => (await readProjects(workspace)).slice(0, 2).map(({ sidebarCollapsed = false }) => sidebarCollapsed)
  await expect.poll(readCollapsed).toEqual([false, true])

  // Tab visits the buttons of the row, leaves the list, and comes back to the same row.
  await page.keyboard.press('Tab')
  await expect(row(page, 'Project menu').and(page.locator(':focus'))).toBeVisible()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await expect(list(page).locator(':focus')).toHaveCount(0)
  await press('Shift+Tab', 'project-1')
  await page.keyboard.press('Shift+Tab')
  // Firefox stops at the list itself as well, because it scrolls.
  if (isFirefox(page.context())) await page.keyboard.press('Shift+Tab')
  await expect(page.getByRole('button', { name: 'View options' })).toBeFocused()

  await page.keyboard.press('Control+k')
  await page.keyboard.press('l')
  await page.keyboard.type('calendar project-1 1.4')
  // Words also match inside longer ones: project-11 with its session 11.4 fits as well as
  // project-1 with 1.4.
  await expect(page.getByRole('search')).toContainText('2 matches')
  await press('ArrowDown', 'Dark mode for the calendar 1.4')
  await page.keyboard.press('Enter')
  await expect(page).toHaveURL(/session=/)
  await expect(page.getByRole('search')).toHaveCount(0)
  await page.keyboard.press('Control+k')
  await page.keyboard.press('l')
  await page.keyboard.type('region setting 1.7')
  await page.keyboard.press('Enter')
  // Enter without an arrow key opens the first match. Indexes start at 0, so 6 is session 1.7.
  await expect(page).toHaveURL(RegExp(`session=${projects[0]!.sessionIds[6]}`))
  await expect(page.getByRole('search')).toHaveCount(0)

  // Another device shows the same order, and the same project collapsed.
  await page.evaluate(() => localStorage.clear())
  await openWindow(page)
  await expect(projectHeaders(page)).toContainText(['project-2', 'project-1', 'project-3'])
  await expect(row(page, 'project-1')).toHaveAttribute('aria-expanded', 'false')

  // The question goes to 12.1, the oldest session of the last project, which lies far down and
  // beyond the five rows shown at first. The button has to bring it into view and then vanish.
  await workspace.agent.show(projects.at(-1)!.sessionIds[0]!, 'question')
  const waiting = page.getByRole('button', { name: '1 session waits for you' })
  await waiting.click()
  await expect(row(page, 'Retry failed uploads 12.1')).toBeInViewport()
  await expect(waiting).toHaveCount(0)
})

test('projects are dragged, edited, emptied and closed, until the list says how to begin', async ({ page, workspace }) => {
  await fillWorkspace(workspace, { projects: 2, sessions: 4 })
  await openWindow(page)
  const choose = async (project: string, item: string) => {
    await row(page, project).click({ button: 'right' })
    await page.getByRole('menuitem', { name: item }).click()
  }
  await expect(row(page, 'Retry failed uploads 2.1')).toBeVisible()
  // Escape comes while the button is down, so the release after it must change nothing. The same
  // drag without Escape then swaps the two projects.
  await drag(page, row(page, 'project-2'), row(page, 'project-1'), () => page.keyboard.press('Escape'))
  await expect(projectHeaders(page)).toContainText(['project-1', 'project-2'])
  await drag(page, row(page, 'project-2'), row(page, 'project-1'))
  await expect(projectHeaders(page)).toContainText(['project-2', 'project-1'])
  // The release at the end of a drag must not count as a click on the header, which would collapse
  // the project.
  await expect(row(page, 'project-2')).toHaveAttribute('aria-expanded', 'true')

  await choose('project-2', 'Edit project')
  await page.getByRole('textbox', { name: 'Name' }).fill('Sundial')
  await page.getByRole('radio', { name: 'Teal' }).check()
  await page.getByRole('radio', { name: 'Flask' }).check()
  const dialog = page.getByRole('dialog')
  // The file exists only in memory. Its type and content are given separately from its name, so a
  // refusal can be tested without files on disk.
  const upload = (name: string, mimeType: string, text: string) => {
    return dialog.locator('[type=file]').setInputFiles({ name, mimeType, buffer: Buffer.from(text) })
  }
  await upload('notes.txt', 'text/plain', 'No image')
  await expect(dialog.getByRole('alert')).toContainText('Only PNG, JPEG, and SVG')
  await upload('sun.svg', 'image/svg+xml', '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle cx="1" cy="1" r="1"/></svg>')
  await expect(dialog.getByRole('button', { name: 'Remove the image' })).toBeVisible()
  await dialog.getByRole('button', { name: 'Variables' }).click()
  await expect(dialog.getByRole('heading', { name: 'Environment variables' })).toBeVisible()
  // Nothing is confirmed in the dialog: the row and the settings must have the new name, color and
  // icon after Escape alone.
  await page.keyboard.press('Escape')
  await expect(row(page, 'Sundial').locator('img')).toBeVisible()
  // The project dragged to the top is also first in the saved settings. toMatchObject ignores its
  // other fields, such as the path.
  await expect.poll(async () => (await readProjects(workspace))[0]).toMatchObject({ label: 'Sundial', color: '#1f9e96', icon: 'flask' })

  await choose('Sundial', 'Archive all sessions')
  await expect(page.getByRole('dialog')).toContainText('2 sessions go to the archive')
  await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).click()
  // The pattern goes by the number at the end of a session's title, which stays the same when the
  // project is renamed. Four sessions in two projects make the 2 that Undo brings back.
  await expect(row(page, /2\.\d$/)).toHaveCount(0)
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(row(page, /2\.\d$/)).toHaveCount(2)

  await choose('Sundial', 'Close project')
  await page.getByRole('button', { name: 'Open again' }).click()
  await expect(row(page, 'Sundial').locator('img')).toBeVisible()
  await choose('Sundial', 'Close project')
  await choose('project-1', 'Close project')
  await expect(list(page).getByText('Add the folder of a project.')).toBeVisible()
  // Two closings can leave two of these buttons. The first belongs to project-1, which was closed
  // last, as the heading then shows.
  await page.getByRole('button', { name: 'Open again' }).first().click()
  await expect(page.getByRole('heading', { name: 'What shall we work on in project-1?' })).toBeVisible()
})

test('worktrees are groups, and a list that failed loads again', async ({ page, workspace, expectedErrors }) => {
  skipFirefox(page, 'it tells no cookies while a request is held')
  const worktree = join(workspace.project, '..', 'uploads')
  await git(workspace.project, 'worktree', 'add', '-b', 'retry-uploads', worktree)
  await workspace.agent.createSession({ title: 'Retry once', directory: worktree })
  expectedErrors.push(/500|session/i)
  // Until the first click: the window also tries again by itself.
  await page.addInitScript(() => addEventListener('click', () => (document.cookie = 'clicked=1'), true))
  // This handler runs outside the page and decides anew for each request, so the cookie is what
  // tells it of the click. The page's listener is a capturing one and sets the cookie before the
  // button's own handler can send a request.
  await page.route(/\/api\/session\?/, async (route) => {
    const isDown = !(await page.context().cookies()).some(({ name }) => name === 'clicked')
    await (isDown ? route.fulfill({ status: 500, json: {} }) : route.fallback())
  })
  await page.goto('/')
  await expect(list(page).getByText('The sessions could not be loaded.').first()).toBeVisible({ timeout: 20_000 })
  await row(page, 'Try again').first().click()
  // In this layout the session's row itself names the branch. In the layout chosen next the branch
  // is a row of its own that can be collapsed.
  await expect(row(page, 'Retry once')).toContainText('retry-uploads')
  // A request of the last moment would ask for cookies when the test has ended.
  await page.unrouteAll({ behavior: 'wait' })

  await chooseView(page, 'Layout', 'A list for each worktree')
  await row(page, 'retry-uploads').click()
  await expect(row(page, 'Retry once')).toHaveCount(0)
  await page.reload()
  await expect(row(page, 'retry-uploads')).toHaveAttribute('aria-expanded', 'false')
})

test('groups and sessions are dragged, a worktree that was found goes whole, one project shows alone', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const [other] = await fillWorkspace(workspace, { projects: 1, sessions: 1 })
  // The id is derived from the path by the application's own function, so that saved projects
  // carry the ids it computes itself.
  await workspace.saveSettings({ projects: [project, other!.path].map((path) => ({ id: projectIdForPath(path), path })) })
  for (const branch of ['alpha', 'beta']) await git(project, 'worktree', 'add', '-b', branch, join(project, '..', branch))
  for (const title of ['Needle', 'Haystack']) await agent.createSession({ title, directory: join(project, '..', 'beta') })
  for (const title of ['Loose', 'Filed']) await agent.createSession({ title })
  await openWindow(page)
  await chooseView(page, 'Layout', 'A list for each worktree')
  await row(page, 'Filed').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to folder' }).click()
  await page.getByRole('menuitem', { name: 'New folder…' }).click()
  await page.getByRole('textbox', { name: 'Folder name' }).fill('Ideas')
  await page.keyboard.press('Enter')

  // Dropped on the folder's row, the session goes into the folder. That shows only when the folder
  // is collapsed and 'Loose' vanishes with it.
  await drag(page, row(page, 'Loose'), row(page, 'Collapse the folder Ideas'))
  await row(page, 'Collapse the folder Ideas').press('Enter')
  await expect(row(page, 'Loose')).toHaveCount(0)
  await drag(page, row(page, 'beta'), row(page, 'alpha'))
  // The pattern picks headers and a session in one order. 'Needle' between the two headers shows
  // that beta took its sessions along.
  await expect(row(page, /^(alpha|beta|Needle)$/)).toContainText(['beta', 'Needle', 'alpha'])

  await page.keyboard.press('Control+k')
  await page.keyboard.press('l')
  await page.keyboard.type('needle')
  await expect(row(page, 'Haystack')).toHaveCount(0)
  await row(page, 'beta').hover()
  await row(page, 'Remove the worktree beta').click()
  // The search hides 'Haystack', but it lies in the worktree and would go with it, so the question
  // has to name it too.
  await expect(page.getByRole('dialog')).toContainText('Haystack')
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('button', { name: 'Clear search' }).click()
  await page.keyboard.press('Escape')

  await chooseView(page, 'Show', 'One project')
  // The button may show either project at this point, so the pattern takes both names. Being
  // collapsed tells it from rows that are open.
  await list(page)
    .getByRole('button', { expanded: false, name: /harbor|project-1/ })
    .click()
  await page.getByRole('menuitemradio', { name: 'project-1' }).click()
  await expect(list(page).locator('[data-session-row]')).toContainText(['Retry failed uploads 1.1'])
  await expect(row(page, 'Needle')).toHaveCount(0)
})

test('among 2,000 sessions few rows are mounted, and a row is drawn again only when it changed', async ({ page, workspace }) => {
  test.slow()
  const projects = await fillWorkspace(workspace, { projects: 30, sessions: 2000 })
  // Set by an init script so that the switch is there before the page's own scripts run.
  await page.addInitScript(() => localStorage.setItem('morvalen_stream_perf', '1'))
  await openWindow(page)
  await expect(row(page, 'Rename the region setting 1.67')).toBeVisible()
  // 2,000 sessions in 30 projects are 66 for each with 20 left over, and project-1 has one of
  // those.
  await expect(row(page, 'project-1')).toContainText('67')
  // Rows that still come or go would bring others into the list.
  await expect(list(page).getByText('Loading sessions')).toHaveCount(0)
  // Four agents in the last projects stream meanwhile. Their updates must not draw the rows at the
  // top of the list again.
  for (const { sessionIds } of projects.slice(-4)) await workspace.agent.show(sessionIds[0]!, 'stream seconds=20')

  type Counters = { reset(): void; getSnapshot(): { entries: { metric: string; count: number }[] } }
  // Counts how often session rows are drawn for one change: reset the counters, make the change,
  // wait until it shows, then read. The result is undefined if no row was drawn, which fails the
  // comparison with 1.
  const drawn = async (change: () => Promise<unknown>, shown: Locator) => {
    await page.evaluate(() => (Reflect.get(window, '__morvalenStreamPerformance') as Counters).reset())
    await change()
    await expect(shown).toBeVisible()
    const counters = await page.evaluate(() => (Reflect.get(window, '__morvalenStreamPerformance') as Counters).getSnapshot())
    return counters.entries.find(({ metric }) => metric === 'ui.sidebar_session_node.render')?.count
  }
  const { path, sessionIds } = projects[0]!
  // Returns a function because the change may only begin after the reset. The last id is the
  // newest session, which stands at the top and is mounted.
  const rename = (title: string) => () => workspace.agent.client.session.update({ sessionID: sessionIds.at(-1)!, title })
  let renamings = 0
  // On a busy machine other rows may still learn that their agents have begun.
  await expect(async () => {
    // A new title for each try. With the old one the row would be visible before the change, and
    // the counters could be read too early.
    const title = `Renamed ${(renamings += 1)}`
    expect(await drawn(rename(title), row(page, title))).toBe(1)
  }).toPass()
  let created = 0
  // Or that they have ended.
  await expect(async () => {
    const title = `Fresh ${(created += 1)}`
    expect(await drawn(() => workspace.agent.createSession({ title, directory: path }), row(page, title))).toBe(1)
  }).toPass()

  // A project that is held at the lower edge scrolls the list.
  await drag(page, row(page, 'project-1'), page.getByRole('button', { name: 'Archived sessions', exact: true }), async () => {
    // The pointer rests while the list scrolls past all 30 projects, hence the long limit. Escape
    // then cancels the drag, and the order stays as it was.
    await expect(row(page, 'project-30')).toBeInViewport({ timeout: 90_000 })
    await page.keyboard.press('Escape')
  })

  await page.getByRole('button', { name: 'Search sessions' }).click()
  await page.keyboard.type('project')
  // Each try above left a session behind, so the total depends on their number: 2001 after a
  // single one.
  await expect(page.getByRole('search')).toContainText(`${2000 + created} matches`)
  // The wheel acts on what lies under the pointer, so the pointer has to be over the list first.
  await row(page, `Fresh ${created}`).hover()
  await page.mouse.wheel(0, 42_000)
  await expect(row(page, 'project-16')).toBeInViewport()
  // Taken in the middle of the list, with rows above and below that could have been left mounted.
  expect(await list(page).locator('[data-session-row]').count()).toBeLessThan(45)
})
