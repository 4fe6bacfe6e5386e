/*
 * Browser tests take isolated spaces from being switched on through making, chatting, bringing
 * changes over and deletion. Most of them answer the calls about spaces with page.route and keep
 * the pretended server state in local variables, so an answer depends on which requests came
 * before. Service workers are blocked because page.route doesn't see what they fetch. The last
 * test uses its own fixtures to start a real engine and makes its space through the server's API.
 */
import type { Page } from '@playwright/test'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { projectIdForPath } from '../src/contract/projects'
import type { ApplyPreview, SpaceEntry } from '../src/contract/spaces'
import { hasPodman, openTestEngine } from '../server/spaces/test-engine'
import { findBarriers } from './barriers'
import { chatOf, openChat } from './composer'
import { skipFirefox } from './engine'
import { callsOf, useHost } from './hosts'
import { panelOf, togglePanel } from './panels-and-settings'
import { servePages } from './served-pages'
import { createRepository, expect, openWindow, startWorkspace, test, type Workspace } from './workspace'

// Containers take an engine, which not every machine has: here the calls about single spaces are answered in the server's place.
test.use({ serviceWorkers: 'block' })

/**
 * Sent from the test process and not from the page, so it reaches the real server whatever routes
 * a test sets up.
 */
const switchOn = ({ address }: Workspace) =>
  fetch(`${address}/api/spaces/status`, {
    method: 'PUT',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ enabled: true }),
  })

/**
 * A space in good order. The id and the folder are fixed, so the routes can name s-1, and tests
 * override single fields by spreading the result.
 */
const runningSpace = (project: string, name: string): SpaceEntry => ({
  id: 's-1',
  name,
  state: 'running',
  step: 'ready',
  damage: null,
  failure: null,
  projectDirectory: project,
  projectFolder: { path: project, found: true },
  directory: '/spaces/s-1',
  placeId: 'docker',
  machine: null,
  network: null,
  wantedDomains: [],
  grants: [],
  needsAccess: [],
  accessFailures: [],
  access: 'known',
  setup: null,
  applicable: true,
  interruption: null,
})

/**
 * Shared by several fields of the preview, which is harmless as it is only turned into JSON.
 */
const noPaths = { count: 0, paths: [] }

/**
 * What the dialog for bringing changes over is told. Its 1536 bytes appear as 1.5 KB (1536 /
 * 1024), and the state “seen” has to come back in the request that applies the changes.
 */
const preview: ApplyPreview = {
  changesRoute: 'closed',
  changedPaths: 2,
  changedBytes: 1536,
  lastApplied: null,
  isInterrupted: false,
  newPaths: null,
  newPathsUndecided: false,
  startedByItself: noPaths,
  outerLinks: { count: 1, paths: ['link'] },
  nestedRepositories: noPaths,
  otherWork: noPaths,
  filtered: noPaths,
  hasCommits: false,
  unmerged: noPaths,
  changedMeanwhile: { count: 1, paths: ['README.md'] },
  state: 'seen',
}

/** The new session names the project as well, and is there first. */
function openProjectMenu(page: Page): Promise<void> {
  // Several buttons can name harbor, and Playwright refuses to click a locator that matches more
  // than one, hence first().
  const list = page.getByRole('complementary', { name: 'Sessions sidebar' })
  return list
    .getByRole('button', { name: /harbor/ })
    .first()
    .click({ button: 'right' })
}

test('a space is made, stopped and deleted, and what was done there comes into the project', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  const { project } = workspace
  // The server knows nothing of this space, and the draft of a chat in it asks for its agents.
  expectedErrors.push(/The space could not be made/, /no such isolated space/, /status of 404/, /status of 409/, /%2Fspaces%2F/)
  await switchOn(workspace)
  // What the list call answers. Creating adds an entry and deleting empties the list, so it holds
  // one space at most and spaces[0] is the current one.
  const spaces: SpaceEntry[] = []
  // Each call to the route below other than a GET, as method with path and then body. The
  // assertions pop the latest one.
  const requests: [string, unknown][] = []
  // Counts how often the page has asked for the changes in the space. The answer to a deletion
  // depends on it.
  let looks = 0
  let isNamed = false
  // Does nothing until an apply request is held back. Then it becomes the function that lets that
  // request go on.
  let endWriting = () => {}
  // Covers the list, the machine, the docker place and everything under s-1, with or without a
  // query. Other paths, such as /api/spaces/status, still go to the real server.
  await page.route(/\/api\/spaces(\/(machine|places\/docker|s-1\/?.*))?(\?.*)?$/, async (route) => {
    const request = route.request()
    // Without the prefix the list itself has the empty path, so making a space is recorded as
    // “POST ” with a space at the end.
    const path = new URL(request.url()).pathname.replace('/api/spaces', '')
    // Recorded before anything is answered, so that a request which is held back further down
    // already counts.
    if (request.method() !== 'GET') requests.push([`${request.method()} ${path}`, request.postDataJSON()])
    if (path === '/machine') return route.fulfill({ json: { machine: null } })
    if (path === '/places/docker')
      return route.fulfill({
        json: {
          id: 'docker',
          available: true,
          machine: null,
          version: '1',
          hostIsolation: true,
          setup: { remedy: null, memoryBytes: null },
        },
      })
    // There is no return here: the new state is set, the call falls through to the null answer
    // below, and the page learns of it from the list.
    if (path === '/s-1/stop') spaces[0]!.state = 'exited'
    // Every look gets another state, “looked at 1”, then “looked at 2”, as if work in the space
    // went on.
    if (path === '/s-1/changes')
      return route.fulfill({ json: { hasChanges: true, isAtWork: false, otherWork: [], queued: 0, state: `looked at ${++looks}` } })
    // The first attempt to apply is refused for want of a name, which brings up the question who
    // commits. The flag turns here and not when the name is saved, so the second attempt passes.
    if (path === '/s-1/apply' && request.method() === 'POST' && !isNamed) {
      isNamed = true
      return route.fulfill({ status: 409, json: { error: 'Git knows no name', code: 'no-identity' } })
    }
    // Holds the answer back until the test calls endWriting, which gives it time to press Escape
    // during the writing.
    if (path === '/s-1/apply' && request.method() === 'POST') await new Promise<void>((resolve) => (endWriting = resolve))
    if (path === '/s-1/apply')
      return route.fulfill({ json: request.method() === 'GET' ? preview : { applied: { status: 'applied', branch: 'lighthouse' } } })
    // An agent has written something since the first question.
    if (request.method() === 'DELETE' && spaces[0]?.state === 'exited' && looks === 1)
      return route.fulfill({ status: 409, json: { error: 'Changed', code: 'CHANGED' } })
    // Reached when the refusal above doesn't apply. A stopped space is refused after exactly one
    // look and deleted after a second, while one still in preparation is not refused at all. The
    // array is emptied in place because the list answer reads the same one.
    if (request.method() === 'DELETE') spaces.length = 0
    if (request.method() === 'DELETE') return route.fulfill({ json: { chats: { archived: 0 }, failures: [] } })
    // Whatever is left under a longer path, the stop call among them, needs no content in its
    // answer.
    if (path !== '') return route.fulfill({ json: null })
    if (request.method() === 'POST') {
      // The name Never works as a switch: such a space stays at the copying step, so its notice
      // remains until it is cancelled. For other names the spread of false adds nothing.
      const { name, network } = request.postDataJSON()
      spaces.push({ ...runningSpace(project, name), network, ...(name === 'Never' && { state: 'preparing', step: 'copy' }) })
    }
    // Making a space answers with the one entry, reading with the whole list.
    await route.fulfill({ json: request.method() === 'POST' ? spaces[0] : spaces })
  })

  // The route is in place before the window opens, so even the first reading of the list is
  // answered by it.
  await openWindow(page)
  const message = page.getByRole('textbox', { name: 'Message' })
  await message.fill('Light the lamp')
  const openSpaces = async () => {
    await openProjectMenu(page)
    await page.getByRole('menuitem', { name: 'Isolated spaces' }).click()
  }
  await openSpaces()
  const view = page.getByRole('region', { name: 'Isolated spaces of harbor' })
  await expect(view.getByText('No spaces yet')).toBeVisible()
  await view.getByRole('button', { name: 'New space' }).click()

  const form = page.getByRole('dialog', { name: 'New isolated space' })
  await form.getByLabel('Name', { exact: true }).fill('Lighthouse')
  // One entry of each kind: Example.org is taken in lower case, com is refused.
  await form.getByLabel('Allowed domains').fill('Example.org, com')
  // The press has its choice, though the field was left by it, and what is typed is still there afterwards.
  await form.getByText('The whole internet').click({ position: { x: 5, y: 2 } })
  // The field is gone while the whole internet is allowed. Choosing the domains again has to bring
  // it back with its text.
  await expect(form.getByLabel('Allowed domains')).toHaveCount(0)
  await form.getByRole('radio', { name: 'Only these domains' }).click()
  await form.getByLabel('Allowed domains').press('Enter')
  await expect(form.getByRole('listitem')).toHaveText('example.org')
  await expect(form.getByRole('alert')).toHaveText('This is no domain: com')
  // Typed but not confirmed with Enter. Create has to take it along, as the two domains in the
  // recorded request show.
  await form.getByLabel('Allowed domains').fill('never-added.org')
  expect(await findBarriers(page, (axe) => axe.include('[role=dialog]').disableRules('color-contrast'))).toEqual([])
  await form.getByRole('button', { name: 'Create' }).click()
  await expect(page.getByRole('main').getByText('Lighthouse')).toBeVisible()
  // It was written before the space was thought of.
  await expect(message).toHaveText('Light the lamp')
  await openSpaces()
  const row = view.getByRole('listitem')
  await expect(row).toContainText(/Lighthouse.*Limited network.*Running/)
  // Popping also removes the entry, so the later count of apply requests starts from a known list.
  expect(requests.pop()).toEqual([
    'POST ',
    expect.objectContaining({
      start: 'clean',
      network: { mode: 'allowlist', domains: ['example.org', 'never-added.org'] },
      projectDirectory: project,
      requestId: expect.any(String),
    }),
  ])

  const choose = async (action: string) => {
    await row.getByRole('button', { name: 'Actions for Lighthouse' }).click()
    await page.getByRole('menuitem', { name: action, exact: true }).click()
  }
  await choose('Bring changes over…')
  const apply = page.getByRole('dialog', { name: 'Bring changes over' })
  // Both figures come from the preview: changedPaths is 2, and 1536 bytes make 1.5 KB.
  await expect(apply).toContainText('2 files have changed (1.5 KB)')
  // With this preview only the branch is left, which is why the request further down says as:
  // 'branch'.
  await expect(apply.getByRole('radio', { name: 'Into your files' })).toBeDisabled()
  await expect(apply).toContainText('README.md')
  await apply.getByRole('button', { name: 'Bring over' }).click()
  // A branch takes a commit, for which git knows no name here.
  const author = page.getByRole('dialog', { name: 'Who commits?' })
  await author.getByLabel('Name').fill('Ada')
  await author.getByLabel('Email').fill('ada@example.com')
  await author.getByRole('button', { name: 'Save and continue' }).click()
  // Two calls: the refused one and the one held back. The handler records a call and sets
  // endWriting without an await in between, so from here on endWriting is the real one.
  await expect.poll(() => requests.filter(([call]) => call === 'POST /s-1/apply')).toHaveLength(2)
  // Escape must not close the dialog while the changes are being written.
  await page.keyboard.press('Escape')
  await expect(apply).toBeVisible()
  endWriting()
  await expect(page.getByText('The branch lighthouse holds the changes.')).toBeVisible()
  // The request asks for removal, but the route leaves the space in its list, so the steps below
  // can still stop and delete it.
  expect(requests.pop()).toEqual(['POST /s-1/apply', { as: 'branch', branch: 'lighthouse', removeAfterwards: true, state: 'seen' }])

  await choose('Stop')
  await page.getByRole('dialog', { name: 'Stop “Lighthouse”?' }).getByRole('button', { name: 'Stop', exact: true }).click()
  await expect(row).toContainText('Stopped')
  await choose('Delete')
  const question = page.getByRole('dialog', { name: 'Delete “Lighthouse”?' })
  await expect(question).toContainText('It has changes that this project doesn’t have.')
  await question.getByRole('button', { name: 'Delete' }).click()
  // The first press met the refusal. Waiting for the new wording keeps the second press from
  // coming before the page has looked again.
  await expect(question).toContainText('changed')
  await question.getByRole('button', { name: 'Delete' }).click()
  await expect(view.getByText('No spaces yet')).toBeVisible()

  // What waits for a space comes back when that is called off.
  await view.getByRole('button', { name: 'New space' }).click()
  await form.getByLabel('Name', { exact: true }).fill('Never')
  await form.getByRole('button', { name: 'Create' }).click()
  const notice = page.getByRole('listitem').filter({ hasText: 'Making the space “Never”' })
  await expect(notice).toContainText('Copying the project')
  await message.fill('Build a pier')
  // The routes belong to the page and the list to the test, so both outlast the reload. The draft
  // has to come back through the application itself.
  await page.reload()
  await expect(notice).toContainText('Copying the project')
  await expect(message).toHaveText('Build a pier')
  await message.press('Enter')
  // The field empties because the message now waits for the space. Cancelling puts it back.
  await expect(message).not.toContainText('Build a pier')
  await notice.getByRole('button', { name: 'Cancel' }).click()
  await expect(message).toContainText('Build a pier')
})

test('where the work of a deleted space is can be read, and what is half written for it can begin elsewhere', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/no such isolated space/, /status of 404/, /%2Fspaces%2F/)
  const { project } = workspace
  await switchOn(workspace)
  // Replaced by an empty list when the changes are applied. The two handlers below read the
  // variable at each call and so notice it.
  let spaces = [runningSpace(project, 'Lighthouse')]
  await page.route(/\/api\/spaces$/, (route) => route.fulfill({ json: spaces }))
  // The deleted spaces are keyed by their folder, which is how a draft for /spaces/s-1 can still
  // be matched to a name and a project.
  await page.route(/\/api\/spaces\/deleted$/, (route) =>
    route.fulfill({ json: spaces.length > 0 ? {} : { '/spaces/s-1': { name: 'Lighthouse', projectDirectory: project } } }),
  )
  await page.route(/\/api\/spaces\/s-1\/apply$/, (route) => {
    if (route.request().method() === 'GET') return route.fulfill({ json: preview })
    // Unlike in the test above, applying also removes the space, and the removal is reported in
    // the same answer without a DELETE.
    spaces = []
    const removal = { chats: { archived: 1 }, failures: [] }
    return route.fulfill({ json: { applied: { status: 'applied', branch: 'lighthouse' }, removal } })
  })
  await openWindow(page)
  await page.getByRole('button', { name: 'Lighthouse' }).first().hover()
  await page.getByRole('button', { name: 'New chat' }).click()
  const { field } = chatOf(page)
  await field.fill('Light the lamp')
  await openProjectMenu(page)
  await page.getByRole('menuitem', { name: 'Isolated spaces' }).click()
  const view = page.getByRole('region', { name: 'Isolated spaces of harbor' })
  await view.getByRole('button', { name: 'Actions for Lighthouse' }).click()
  await page.getByRole('menuitem', { name: 'Bring changes over…' }).click()
  await page.getByRole('dialog', { name: 'Bring changes over' }).getByRole('button', { name: 'Bring over' }).click()
  const notices = page.getByRole('region', { name: 'Notices' }).getByRole('listitem')
  // The locator has to match a single notice here, so the branch and the archived chats must be
  // told together in one.
  await expect(notices).toHaveText(/The branch lighthouse holds the changes\..*“Lighthouse” are in the archive\./)
  await view.getByRole('button', { name: 'Back' }).click()
  await field.press('Enter')
  // The earlier notice may still be listed, so only the first is looked at.
  await expect(notices.first()).toHaveText(/Choose another place above what you wrote/)
})

test('a chat in a space has the notes of its project, also when the spaces are listed late', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/no such isolated space/, /status of 404/, /%2Fspaces%2F/)
  const { agent, home, project } = workspace
  await switchOn(workspace)
  // The agent needs a folder that exists, so the session is made in a real repository and only its
  // path is changed on the way to the page.
  const copy = await createRepository(join(home, 'copy'))
  const session = await agent.createSession({ title: 'Lamp', directory: copy })
  const space = runningSpace(project, 'Lighthouse')
  // Lets the real server answer, then swaps the copy's path for /spaces/s-1 throughout the body,
  // so that the page takes the session for one in the space.
  await page.route(/\/api\/session(\?|\/)/, async (route) => {
    const response = await route.fetch()
    await route.fulfill({ response, body: (await response.text()).replaceAll(copy, space.directory) })
  })
  await page.route(/\/api\/spaces$/, async (route) => {
    // The session is known well before the list that ties its folder to harbor. The notes panel
    // has to find the project once the list arrives.
    await pause(4_000)
    await route.fulfill({ json: [space] })
  })
  await openWindow(page, session)
  await togglePanel(page, 'Notes')
  await expect(panelOf(page).getByPlaceholder('Search in harbor')).toBeVisible()
})

test('a project that is opened again has its spaces', async ({ page, workspace }) => {
  const { project, saveSettings } = workspace
  await switchOn(workspace)
  await saveSettings({ projects: [] })
  let isOpen = false
  // Without its project open the space is listed with null as project folder. After isOpen turns,
  // the same space names the project.
  await page.route(/\/api\/spaces$/, (route) =>
    route.fulfill({ json: [{ ...runningSpace(project, 'Lighthouse'), state: 'exited', projectDirectory: isOpen ? project : null }] }),
  )
  // Listening starts before the window opens, or the response could be missed.
  const firstList = page.waitForResponse(/\/api\/spaces$/)
  await openWindow(page)
  await firstList
  // Turned only after the first list has arrived, so the page has surely been given the one
  // without a project.
  isOpen = true
  await saveSettings({ projects: [{ id: projectIdForPath(project), path: project }] })
  await expect(page.getByRole('navigation', { name: 'Projects and their sessions' }).getByText('Lighthouse')).toBeVisible()
})

test('spaces are offered once they are switched on', async ({ page }) => {
  await openWindow(page)
  await openProjectMenu(page)
  // Shows that the menu is open, so that the missing entry below counts for something.
  await expect(page.getByRole('menuitem', { name: 'Manage worktrees' })).toBeVisible()
  await expect(page.getByRole('menuitem', { name: 'Isolated spaces' })).toHaveCount(0)
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+,')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('button', { name: 'Isolated spaces' }).click()
  await settings.getByRole('switch', { name: 'Use isolated spaces' }).click()
  await expect(settings.getByRole('heading', { name: 'Container engine' })).toBeVisible()
  await page.keyboard.press('Escape')
  await openProjectMenu(page)
  await expect(page.getByRole('menuitem', { name: 'Isolated spaces' })).toBeVisible()
  await page.keyboard.press('Escape')
  // The branch list is a second way in, and it leads to the same form.
  await page.getByRole('combobox', { name: 'Branch' }).click()
  await page.getByRole('option', { name: 'New isolated space' }).click()
  const form = page.getByRole('dialog', { name: 'New isolated space' })
  await expect(form).toContainText('harbor')
  await expect(form.getByText('The last commit')).toContainText('main')
})

test('the desktop application leads to what a program in a space serves', async ({ page, workspace, expectedErrors }) => {
  skipFirefox(page, 'the desktop application is no Firefox')
  // The stand-in for a page view closes the storage to the page in it.
  expectedErrors.push(/no such isolated space/, /status of 404/, /%2Fspaces%2F/, /Storage' property from 'Window'/)
  await switchOn(workspace)
  const site = await servePages({ '/': '<h1>Bread of the day</h1>' })
  // Long on purpose: the name competes with the address for the width of the button.
  const name = 'Lighthouse at the northern end of the pier'
  await page.route(/\/api\/spaces$/, (route) => route.fulfill({ json: [runningSpace(workspace.project, name)] }))
  // Reports the real page served above as what runs in the space, with its actual port.
  await page.route(/\/api\/dev-servers/, (route) =>
    route.fulfill({ json: { servers: [{ url: site.address, port: Number(new URL(site.address).port) }] } }),
  )
  await useHost(page, 'desktop')
  await openWindow(page)
  await page.getByRole('button', { name: 'Lighthouse' }).first().hover()
  await page.getByRole('button', { name: 'New chat' }).click()
  await togglePanel(page, 'Browser')
  const server = page.getByRole('button', { name: `In the isolated space “${name}”` })
  // The port tells it from others of the same space.
  const address = server.getByText(new URL(site.address).host)
  const cut = await address.evaluate((element) => {
    // A range around the contents measures the text itself, while the element measures the room it
    // has. A text 96.5 pixels wide in a box of 96 gives 0.5, which counts as cut.
    const text = document.createRange()
    text.selectNodeContents(element)
    // A part of a pixel is enough to lose two digits.
    return text.getBoundingClientRect().width - element.getBoundingClientRect().width
  })
  expect(cut).toBe(0)
  await server.click()
  await expect(page.locator('webview iframe').contentFrame().getByText('Bread of the day')).toBeVisible()
  // An array in toMatchObject must agree in length too, so this also shows that the tunnel was
  // opened exactly once.
  expect(await callsOf(page, 'desktop_dev_tunnel_open')).toMatchObject([{ port: Number(new URL(site.address).port), spaceId: 's-1' }])
  site.stop()
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

  test('a new chat in a space is in sight at once', async ({ page, workspace, expectedErrors }) => {
    expectedErrors.push(/no such isolated space/, /status of 404/, /%2Fspaces%2F/)
    await switchOn(workspace)
    await page.route(/\/api\/spaces$/, (route) => route.fulfill({ json: [runningSpace(workspace.project, 'Lighthouse')] }))
    await openWindow(page)
    await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
    const sessions = page.getByRole('dialog', { name: 'Sessions' })
    // The first one begins a chat outside of all projects.
    await sessions.getByRole('button', { name: 'New chat' }).nth(1).tap()
    // The list lies over the chat as a dialog and must close by itself for the new chat to be
    // seen.
    await expect(sessions).toBeHidden()
    await expect(page.getByRole('button', { name: 'Lighthouse' })).toBeVisible()
  })
})

/**
 * Brings a real engine into the test and replaces the usual workspace by one started with that
 * engine's variables. As workspace depends on engine, Playwright takes them down in reverse: the
 * server stops before the engine closes.
 */
const inContainers = test.extend<{ engine: ReturnType<typeof openTestEngine> }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  engine: async ({}, provide, info) => {
    // Skips before an engine is opened, so nothing has to be cleaned up on a machine without
    // Podman.
    info.skip(!hasPodman, 'that takes Podman, runc and root on Linux')
    const engine = openTestEngine()
    await provide(engine)
    engine.close()
  },
  workspace: async ({ engine }, provide) => {
    const workspace = await startWorkspace(engine.variables)
    await provide(workspace)
    await workspace.stop()
  },
})

inContainers('a chat in a real space is told from one in the project', async ({ page, engine, workspace, expectedErrors }) => {
  const { address, project, agent } = workspace
  expectedErrors.push(/ERR_INTERNET_DISCONNECTED/, /The server does not answer/)
  await switchOn(workspace)
  // Serves twice: with a POST it makes the space, without an argument it reads the list for the
  // poll below.
  const readSpaces = async (init?: RequestInit) => (await fetch(`${address}/api/spaces`, init)).json()
  const { id }: SpaceEntry = await readSpaces({
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({
      projectDirectory: project,
      placeId: 'docker',
      name: 'Lighthouse',
      start: 'clean',
      network: { mode: 'allowlist', domains: ['example.org'] },
      setupCommands: [],
      grants: [],
    }),
  })
  // A real container takes time to start, hence the minute instead of the default.
  await expect.poll(readSpaces, { timeout: 60_000 }).toMatchObject([{ state: 'running' }])
  // Returns only when the agent is idle, so the edit is finished before the chat is looked at.
  const begin = async (title: string, directory: string) => {
    const session = await agent.createSession({ title, directory })
    await agent.show(session, 'edit')
    await agent.idle(session)
    return session
  }
  await begin('Isolated', `/spaces/${id}`)
  // The chat at home is begun first and then opened, while the isolated one is reached later
  // through the sidebar.
  const chat = await openChat(page, await begin('At home', project))

  // Other models work in worktrees, which a space doesn't have.
  const more = chat.prompts.getByRole('button', { name: 'More actions' })
  await expect(more).toBeAttached()
  await page.getByRole('navigation', { name: 'Projects and their sessions' }).getByText('Isolated').click()
  const strip = chat.card.getByText('Isolated in “Lighthouse”')
  await expect(strip).toBeVisible()
  await expect(chat.prompts).toHaveText(/Show edit/)
  // The button was there in the chat at home, so its absence comes from the space and not from a
  // wrong name.
  await expect(more).toHaveCount(0)

  await togglePanel(page, 'Git')
  const panel = panelOf(page)
  await expect(panel.getByRole('button', { name: /Commit all 2 files/ })).toBeVisible()
  await expect(panel.getByText('Lighthouse')).toBeVisible()

  // Sleeps for ten minutes, so it is still running when the dialog lists what would end with the
  // space.
  const action = { id: 'build', name: 'Build', command: 'sleep 600' }
  await fetch(`${address}/api/terminal`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ id: 'terminal_in_a_space', cwd: `/spaces/${id}`, cols: 80, rows: 24, action }),
  })

  // What was pressed while the network was gone can be pressed again.
  await chat.card.getByRole('button', { name: 'Bring changes over…' }).click()
  const apply = page.getByRole('dialog', { name: 'Bring changes over' })
  const confirm = apply.getByRole('button', { name: 'Bring over' })
  // An enabled button means that the first reading is through, so going offline next hits the
  // press and not the loading.
  await expect(confirm).toBeEnabled()
  await expect(apply).toContainText('ends with the space: Build')
  // With the build running the box starts empty, whereas the pretended space above was sent with
  // removeAfterwards set to true.
  await expect(apply.getByRole('checkbox', { name: 'Delete the space afterwards' })).not.toBeChecked()
  // Cuts off only the browser's pages. Calls from the test process still reach the server.
  await page.context().setOffline(true)
  await confirm.click()
  await expect(apply.getByRole('alert')).toHaveText(/The server does not answer/)
  // What is shown is then read anew by itself. Were the network back before that fails, there would be nothing to try again.
  const tryAgain = apply.getByRole('button', { name: 'Try again' })
  await expect(tryAgain).toBeVisible()
  await page.context().setOffline(false)
  await tryAgain.click()
  await expect(confirm).toBeEnabled()
  await expect(apply.getByRole('alert')).toHaveCount(0)
  await page.keyboard.press('Escape')
  // By now it would be there. A space begins without the remotes of its project.
  await expect(panel.getByRole('button', { name: 'Publish' })).toHaveCount(0)
  await togglePanel(page, 'Git')

  // Whoever allows a domain has to read all of its name, also on a phone.
  const domain = 'a-registry-of-packages.with-a-long-name.example.com'
  // Asked from inside the container. The space allows only example.org, so this name raises the
  // question, and “|| true” keeps the exec from failing when curl does.
  await engine.run('exec', `morvalen-${id}`, 'sh', '-c', `curl --silent https://${domain} || true`)
  const question = chat.card.getByText(domain)
  await page.setViewportSize({ width: 390, height: 800 })
  await expect(question).toBeVisible({ timeout: 30_000 })
  // The height of the text beyond its box. Up to a pixel of rounding is let pass, a hidden line
  // would be far more.
  expect(await question.evaluate(({ clientHeight, scrollHeight }) => scrollHeight - clientHeight)).toBeLessThan(2)
})
