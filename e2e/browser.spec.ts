/*
 * Checks pages shown beside the chat from end to end: agents that open and press things in them, a
 * user who browses, reloads and resizes them, and marks that go into a message. A test usually
 * starts a server with `servePages`, chooses a host with `useHost` before `openWindow`, opens the
 * Browser panel and enters an address. From there it looks at two documents: the application
 * through `page`, and the shown page through `siteOf`, which is a frame of its own. What an agent
 * did is read back from its session by `callsOf`. The last test does without the panel and runs
 * the agent's page scripts directly in a bare page.
 */
import type { Page } from '@playwright/test'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { clickElement, typeIntoField } from '../src/desktop/agent/page-scripts/act-on-page'
import { readPage } from '../src/desktop/agent/page-scripts/read-page'
import { onlyOnPage, writePageScript } from '../src/desktop/agent/page-scripts/run-in-page'
import { followNewWindowsScript } from '../src/desktop/browser/page-view/follow-new-windows'
import { chatOf } from './composer'
import { skipFirefox } from './engine'
import { useHost } from './hosts'
import { settingsOf, togglePanel } from './panels-and-settings'
import { servePages } from './served-pages'
import { addProject, expect, git, openWindow, test, type Workspace } from './workspace'

// Pages beside the chat: the user and the agent look at the same ones. They come from servers of the tests' own.

const bakery = `<title>Bakery</title><h1>Bread of the day</h1><a href="/rolls">Rolls</a>
<button onclick="this.focus(); document.querySelector('output').textContent += 'Ordered. '">Order</button><output></output>`

/**
 * A locator is resolved anew at each use, so one that a test keeps stays good after the window was
 * loaded again.
 */
const addressOf = (page: Page) => page.getByRole('combobox', { name: 'Address' })
/** The page itself. */
const siteOf = (page: Page) =>
  page.locator('webview iframe').or(page.locator('iframe[title="Page"]')).locator('visible=true').contentFrame()

/** What a window fetches after its start, such as its ear for agents. */
const waitForParts = (page: Page) =>
  page.waitForFunction(() => performance.getEntriesByType('resource').some(({ name }) => name.includes('/assets/parts.')))

/**
 * Gives the tool calls of a session, oldest first over all its assistant messages, so that tests
 * can take them by position or the latest with `at(-1)`. It reads what is there at that moment and
 * doesn't wait, so the agent has to be done with the calls in question before.
 */
async function callsOf({ agent }: Workspace, session: string) {
  const { data } = await agent.client.message.list({ sessionID: session, order: 'asc' })
  return data
    .flatMap((message) => (message.type === 'assistant' ? message.content : []))
    .flatMap((part) => {
      // An empty list vanishes in `flatMap`, so words and other parts of an answer leave no gap
      // between the calls.
      if (part.type !== 'tool') return []
      // A call may have neither content nor an error. The default lets it come out with an empty
      // text and no picture instead of failing here.
      const {
        status,
        content = [],
        error,
      } = part.state as { status: string; content?: { type: string; text?: string }[]; error?: { message: string } }
      // An error wins over content. Of the content only the first part gives the text, while a
      // picture counts at any place.
      return { status, text: error?.message ?? content[0]?.text ?? '', hasPicture: content.some(({ type }) => type === 'file') }
    })
}

// Three windows compete for the agent's work: one of the desktop with its session, one of the
// desktop with another session, and a plain browser with its session. The first has to get the
// work, and as windows are closed the last shows what is left without the desktop application.
test('an agent works in a page in one of three windows, and leaves the focus where it was', async ({ page, context, workspace }) => {
  skipFirefox(page, 'agents work only in windows of the desktop application, which is made of Chromium')
  // Triples the time limit of the test, since single waits below may already take a minute each.
  test.slow()
  const { agent } = workspace
  // Counts what the server is asked for, which tells later whether more than one window has loaded
  // the page.
  let visits = 0
  const site = await servePages({ '/': bakery, '/rolls': '<title>Rolls</title>' }, () => (visits += 1))
  const [session, other] = [await agent.createSession({ title: 'Shop' }), await agent.createSession({ title: 'Other' })]
  const [elsewhere, browser] = [await context.newPage(), await context.newPage()]
  // Done before anything is loaded. The third window gets it as well, but its own address asks for
  // `host=none`, and it behaves as a plain browser below.
  for (const window of [page, elsewhere, browser]) await useHost(window, 'desktop')
  await openWindow(page, session)
  for (const [window, address] of [
    [elsewhere, `/?session=${other}&host=desktop`],
    [browser, `/?session=${session}&host=none`],
  ] as const) {
    await window.goto(address)
    // `goto` ends with the load event, which doesn't tell whether the application has set this
    // flag yet.
    await window.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
  }
  // The two windows opened after it may have come to the front, and this test is about the focus
  // in the first.
  await page.bringToFront()
  const chat = chatOf(page)
  await chat.ready()
  // The first window is the best for it, once it has all of its code and no other one that is still starting keeps it busy.
  for (const window of [elsewhere, browser, page]) {
    // The first window comes last in the list, so the others have had their idle moment before its
    // own is awaited.
    await waitForParts(window)
    await window.evaluate(() => new Promise<void>((resolve) => requestIdleCallback(() => resolve())))
  }

  // Puts the focus where it is expected again after the agent's click.
  await chat.field.click()
  // The words steer the agent: an address to open and, if one follows, the text of what it presses
  // there.
  const browse = (words: string) => agent.show(session, `browse ${words}`)
  const patiently = { timeout: 60_000 }
  await browse(`${site.address} Order`)
  // The click has happened once this is said. Typing any earlier could pass without the page ever
  // having had the focus.
  await expect(page.getByText('I have pressed "Order".')).toBeVisible(patiently)
  // The page has taken the focus with the click, and had to give it back.
  await page.keyboard.type('for the message')
  // Keys go to whatever has the focus. Had the page kept it, some or all of these letters would be
  // missing here.
  await expect(chat.field).toHaveText('for the message')
  // Each press adds "Ordered. " to the output, so a second one would make it "Ordered. Ordered."
  // and fail the comparison with the whole text.
  await expect(siteOf(page).getByText('Ordered.')).toHaveText('Ordered.')
  await expect(addressOf(page)).toHaveValue(`${site.address}/`)
  // Taken by position: the agent opens the page, reads it, presses the button and takes a picture,
  // in this order.
  const [opened, read, clicked, captured] = await callsOf(workspace, session)
  // A tool answers with JSON as text, so it is parsed before single fields are compared.
  expect(JSON.parse(opened!.text)).toMatchObject({ url: `${site.address}/`, drivable: true })
  expect(JSON.parse(read!.text)).toMatchObject({
    text: expect.stringContaining('Bread of the day'),
    tabs: [{ owner: 'you', active: true }],
  })
  expect([clicked!.status, captured]).toEqual(['completed', expect.objectContaining({ hasPicture: true })])
  // No other window has opened it.
  expect(visits).toBe(1)
  // Nor does a half-written address lose what stands there already.
  await addressOf(page).fill('localhost:')
  // The focus is in the address field while the agent works. The wait for its end puts all of that
  // between the two halves of the typing, and "3000" completes "localhost:" only if neither text
  // nor focus was touched.
  await agent.show(session, `browse ${site.address} Order`)
  await agent.idle(session)
  await page.keyboard.type('3000')
  await expect(addressOf(page).first()).toHaveValue('localhost:3000')

  // The application itself is no page for an agent, also when another page leads there.
  const away = await servePages({ '/': workspace.address })
  // Earlier answers stay in the chat, so a second refusal shows only as a count that goes from 1
  // to 2.
  const refusals = page.getByText('This page is the application that you run in.')
  await browse(workspace.address)
  await expect(refusals).toHaveCount(1, patiently)
  await browse(away.address)
  await expect(refusals).toHaveCount(2, patiently)

  // Only the plain browser is left: it shows the page, and can do no more.
  await page.close()
  // With both windows of the desktop gone, the agent's next request can only reach the third one.
  await elsewhere.close()
  await browse(`${site.address}/rolls`)
  await expect(browser.getByText('I can only work in it when you use the desktop application.')).toBeVisible(patiently)
  await expect(addressOf(browser)).toHaveValue(`${site.address}/rolls`)
  site.stop()
  away.stop()
})

// The window shows the other session throughout, and no panel is opened. The agent's session must
// still get its page loaded, pressed and pictured.
test('an agent works and sees in a page while the user has another session and no panel in front', async ({ page, workspace }) => {
  const { agent } = workspace
  const site = await servePages({ '/': bakery })
  const [session, other] = [await agent.createSession({ title: 'Shop' }), await agent.createSession({ title: 'Other' })]
  await useHost(page, 'desktop')
  await openWindow(page, other)
  await waitForParts(page)
  await agent.show(session, `browse ${site.address} Order`)
  // The picture comes last, so `at(-1)` finds it only after the agent has stopped.
  await agent.idle(session)
  const { status, text, hasPicture } = (await callsOf(workspace, session)).at(-1)!
  expect([status, hasPicture]).toEqual(['completed', true])
  // No panel lends the page a size here. The answer must name a width all the same, and it is
  // 1280.
  expect(text).toContain('"width":1280')
  site.stop()
})

test('in the desktop application a link of an answer opens beside the chat', async ({ page, context, workspace: { agent } }) => {
  // Set for the context and not for one page, so it also answers a window that the link might
  // open. No request for this address leaves the machine.
  await context.route('https://example.com/**', (route) => route.fulfill({ contentType: 'text/html', body: bakery }))
  const session = await agent.createSession()
  await agent.show(session, 'markdown')
  await useHost(page, 'desktop')
  await openWindow(page, session)
  // The click has to meet a window that has fetched its later code.
  await waitForParts(page)
  await page.getByRole('link', { name: 'the guide' }).click()
  await expect(addressOf(page)).toHaveValue('https://example.com/bread')
})

test('a page has its address, its history and the size of a device', async ({ page, workspace }) => {
  // The picture comes from the application's server, and only the first page of the site names it.
  const icon = `<link rel="icon" href="${workspace.address}/favicon-32.png">`
  const site = await servePages({ '/': icon + bakery, '/rolls': '<title>Rolls</title><p>Only rolls</p>' })
  await useHost(page, 'desktop')
  await openWindow(page, await workspace.agent.createSession())
  await togglePanel(page, 'Browser')
  // It is meant for the browser, and must not go to the agent.
  await page.keyboard.type(site.address.replace('http://', ''))
  // The keys before went to whatever had the focus after the panel opened. The site can only
  // appear if that was the address field.
  await page.keyboard.press('Enter')
  const address = addressOf(page)
  await siteOf(page).getByRole('link', { name: 'Rolls' }).click()
  await expect(address).toHaveValue(`${site.address}/rolls`)
  // `exact` keeps out other buttons whose names merely contain the word.
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await expect(address).toHaveValue(`${site.address}/`)

  // A click marks all of it, and whoever draws the mouse over a part marks that one, also where all was marked before.
  const marked = () => address.evaluate((field: HTMLInputElement) => field.value.slice(field.selectionStart!, field.selectionEnd!))
  const box = (await address.boundingBox())!
  // The first round starts from a field where nothing was marked. The click at its end marks
  // everything, from which the second round starts. `before` is the name under which a failure is
  // reported.
  for (const before of ['nothing', 'all']) {
    // Pressed 2 pixels from the left edge and drawn to 80, in steps, so that the field sees a
    // movement and not one jump.
    await page.mouse.move(box.x + 2, box.y + box.height / 2)
    await page.mouse.down()
    await page.mouse.move(box.x + 80, box.y + box.height / 2, { steps: 4 })
    await page.mouse.up()
    expect(await marked(), before).toMatch(/^http.{1,12}$/)
    await address.press('Escape')
    await address.click()
    expect(await marked()).toBe(`${site.address}/`)
    await address.press('Escape')
  }

  await address.fill('fresh rolls')
  await address.press('Enter')
  // Words with a space are no address, and no page is called like that. The field says so and
  // stays for another try.
  await expect(address).toHaveAttribute('aria-invalid', 'true')

  // Pages are found by what they are called.
  await address.fill('roll')
  // A list of one pattern also demands that there is exactly one option.
  await expect(page.getByRole('option')).toHaveText([/Rolls/])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  // Waits until the page is there, so that the next keys are typed to it and not to the address
  // field.
  await expect(siteOf(page).getByText('Only rolls')).toBeVisible()
  // On the page it may be a password.
  await page.keyboard.type('secret')
  // Letters typed in the window may find their way to the message. Those meant for the page must
  // not.
  await chatOf(page).expectEmpty()
  // So may this, which closes panels.
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Device sizes' }).click()
  const width = page.getByRole('textbox', { name: 'Width' })
  await width.fill('390')
  await width.press('Enter')
  // Measured inside the page, which has to believe in the size of the device however small the
  // window draws it. Only the width was entered, and 800 is the height that goes with it. It is
  // polled because the new size takes a moment to arrive.
  await expect
    .poll(() =>
      siteOf(page)
        .locator('body')
        .evaluate(() => [innerWidth, innerHeight]),
    )
    .toEqual([390, 800])
  // Turning swaps the sides: 390 by 800 becomes 800 wide.
  await page.getByRole('button', { name: 'Turn' }).click()
  await expect
    .poll(() =>
      siteOf(page)
        .locator('body')
        .evaluate(() => innerWidth),
    )
    .toBe(800)

  // What is marked goes into the message that was being written, wherever the user is by then.
  await page.getByRole('button', { name: 'Mark something for the agent' }).click()
  await expect(siteOf(page).locator('#morvalen-marking')).toBeAttached()
  // At a place of the window: in a page that is made smaller Firefox finds none for a test.
  const { x, y } = (await siteOf(page).owner().boundingBox())!
  // 22 pixels from the corner of the frame fall on the paragraph, which the note below calls
  // "Element 1: p".
  await page.mouse.click(x + 22, y + 22)
  await page.keyboard.type('Make these')
  // The agent changes the page meanwhile, and its server loads it again.
  await siteOf(page)
    .locator('html')
    .evaluate((element) => {
      // The class exists only in the old document. Whatever is found under `html:not(.before)`
      // therefore belongs to the one loaded anew.
      element.classList.add('before')
      location.reload()
    })
  await expect(siteOf(page).locator('html:not(.before) > #morvalen-marking')).toBeAttached()
  // Goes on where "Make these" ended. The note has both halves only if the comment and the focus
  // outlived the reload.
  await page.keyboard.type(' smaller')
  await page.keyboard.press('ControlOrMeta+Enter')
  const { card, attachments } = chatOf(page)
  await expect(attachments.getByRole('img')).toBeVisible()
  await card.getByRole('button', { name: 'Page annotations' }).click()
  await expect(page.getByText(/Comment: Make these smaller\s+Element 1: p/)).toBeVisible()
  await page.keyboard.press('Escape')

  // Among several tabs each one shows what it is.
  await togglePanel(page, 'Files')
  // The page shown is `/rolls`, which names no icon of its own. The tab still has one, held as
  // data and not as an address.
  await expect(page.getByRole('tab', { name: /localhost|Rolls/ }).locator('img[src^="data:image/png"]')).toBeVisible()
  await togglePanel(page, 'Browser')

  // The page must come back after the window was loaded anew, without its address being entered
  // again.
  await page.reload()
  const text = siteOf(page).getByText('Only rolls')
  await expect(text).toBeVisible()
  await page.getByRole('button', { name: 'Device sizes' }).click()
  await width.fill('390')
  await width.press('Enter')

  // Pages take the focus when they load, which may be in the middle of a word.
  await text.evaluate((element) => {
    // A paragraph takes the focus only with a `tabIndex`. From here a message to the frame makes
    // it grab the focus, and each grab leaves one more "!" in its text.
    element.tabIndex = 0
    element.addEventListener('focus', () => element.append('!'))
    addEventListener('message', () => element.focus())
  })
  // Behind a dialog nobody can have meant them, however long ago the last letter was.
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  const search = settingsOf(page).getByRole('combobox', { name: 'Search settings' })
  await search.click()
  await siteOf(page)
    .owner()
    .evaluate((frame: HTMLIFrameElement) => frame.contentWindow?.postMessage({}, '*'))
  // The "!" proves that the page did take the focus. Without waiting for it, the next line could
  // pass before anything had happened.
  await expect(text).toHaveText('Only rolls!')
  await expect(search).toBeFocused()
  await page.keyboard.press('Escape')
  await address.click()
  // Nor may it take the next words of somebody who stops to think.
  await siteOf(page)
    .owner()
    .evaluate((frame: HTMLIFrameElement) => {
      // The page grabs the focus 600 milliseconds after the next key, and only once, which leaves
      // a pause between the letter and the grab.
      addEventListener('keydown', () => setTimeout(() => frame.contentWindow?.postMessage({}, '*'), 600), { once: true })
    })
  await page.keyboard.type('b')
  // The second "!" marks the second grab, after which the field must have the focus again.
  await expect(text).toHaveText('Only rolls!!')
  await expect(address).toBeFocused()
  // Another window takes the focus, too, while something is looked up there, and gives it back.
  await address.evaluate((field) => {
    // Only the events are sent, and the real focus stays. The field sees what it would see if
    // another window had the focus for a moment.
    field.dispatchEvent(new FocusEvent('blur'))
    field.dispatchEvent(new FocusEvent('focusin', { bubbles: true }))
  })
  await page.keyboard.type('akery')
  // "b" was typed before both interruptions and "akery" after them, so the word is whole only if
  // the field lost nothing.
  await expect(address).toHaveValue('bakery')
  // Whoever clicks there right after a letter means the page. Of a test's mouse the window learns only what it does beside the page.
  const smaller = (await siteOf(page).owner().boundingBox())!
  // Moves the mouse to 10 pixels left of the page first, so that the window sees it there before
  // it goes over to the page.
  await page.mouse.move(smaller.x - 10, smaller.y + 50)
  await siteOf(page).owner().click({ delay: 100 })
  await page.keyboard.type('!')
  // The "!" went to the page. Had the focus been given back as before, the field would read
  // "bakery!".
  await expect(address).toHaveValue('bakery')
  site.stop()
})

// A name is shown only for what lies outside the checkout of the session in front, so the same
// four servers are labelled differently once the session changes.
test('what runs in another checkout or project is offered by the name of that', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const shop = await addProject(workspace, 'shop')
  const worktree = join(project, '../harbor-side')
  await git(project, 'worktree', 'add', worktree, '-b', 'side')
  // Four cases on the ports 5173 to 5176: the project itself, a folder inside its worktree,
  // another project, and a folder that belongs to none of them.
  const servers = [project, join(worktree, 'site'), shop, '/var/lib'].map((folder, index) => ({
    url: `http://localhost:${5173 + index}`,
    port: 5173 + index,
    folder,
  }))
  // Answers in place of the real search for servers, so nothing has to run on these ports.
  await page.route(/\/api\/dev-servers/, (route) => route.fulfill({ json: { servers } }))
  await agent.createSession({ title: 'Beside', directory: worktree })
  await openWindow(page, await agent.createSession())
  const offered = page.getByRole('listitem').getByRole('button', { name: /^localhost/ })
  await togglePanel(page, 'Browser')
  // Text of port and name runs together here. From the project, the worktree goes by its branch
  // "side" and the other project by "shop". The last has no name to show.
  await expect(offered).toHaveText(['localhost:5173', 'localhost:5174side', 'localhost:5175shop', 'localhost:5176'])
  await page.getByRole('navigation').getByText('Beside').click()
  await togglePanel(page, 'Browser')
  // From the worktree it is the other way round: the project is now "main" and 5174 needs no name,
  // although its folder lies one level deeper. The filter leaves out a hidden list of the session
  // before.
  await expect(offered.locator('visible=true')).toHaveText(['localhost:5173main', 'localhost:5174', 'localhost:5175shop', 'localhost:5176'])
})

test('a file that is entered as an address opens among the files, and is looked for nowhere in the web', async ({
  page,
  context,
  workspace: { project },
}) => {
  // Collects each https address that is asked for. Entering the file in its six forms must add
  // nothing to it.
  const asked: string[] = []
  await context.route(/^https:/, (route) => {
    asked.push(route.request().url())
    return route.fulfill({ contentType: 'text/html', body: bakery })
  })
  // Spaces and an ampersand in the names show whether a path is changed on its way, as they have a
  // meaning of their own in addresses.
  await mkdir(join(project, 'my site'))
  const path = join(project, 'my site', 'Bread & rolls.html')
  await writeFile(path, 'Only rolls')
  await openWindow(page)
  const tab = page.getByRole('tab', { name: 'Bread & rolls.html' })
  // One file in six spellings: relative, absolute, in quotes, as a file address where spaces are
  // `%20`, with a line, and with line and column.
  for (const typed of [
    'my site/Bread & rolls.html',
    path,
    `"${path}"`,
    pathToFileURL(path).href,
    'my site/Bread & rolls.html:1',
    `${path}:1:5`,
  ]) {
    // The file has come to the front in the round before, so the panel has to be called up each
    // time.
    await togglePanel(page, 'Browser')
    await addressOf(page).fill(typed)
    await page.keyboard.press('Enter')
    await expect(tab, typed).toHaveAttribute('aria-selected', 'true')
  }
  await togglePanel(page, 'Browser')
  // A page of the web may be called like a file. Whoever writes elsewhere before that is known goes on there.
  const chat = chatOf(page)
  // Holds back the answer on whether there is such a file until the user is in the chat. The page
  // then opens later than the click, which is the moment in which it could take the focus.
  await page.route('**/api/fs/stat?*', async (route) => {
    await expect(chat.field).toBeFocused()
    await route.continue()
  })
  await addressOf(page).fill('example.com/README.md')
  await page.keyboard.press('Enter')
  await chat.field.click()
  await expect(siteOf(page).getByRole('heading', { name: 'Bread of the day' })).toBeVisible()
  await expect(chat.field).toBeFocused()
  // A single request in all: none for the files before, and this one under the very address that
  // was entered.
  expect(asked).toEqual(['https://example.com/README.md'])
})

test('a page beside the chat is read anew when it is loaded again, or its address entered once more', async ({ page }) => {
  // The texts are changed during the test under the same addresses, so each new word on the screen
  // proves that the server was asked again.
  const pages = { '/': 'Bread', '/rolls': 'Rolls' }
  // Browsers keep what has been the same for long, unless the server forbids it.
  const site = await servePages(pages, undefined, { 'last-modified': 'Mon, 01 Jan 2024 00:00:00 GMT' })
  await openWindow(page)
  await togglePanel(page, 'Browser')
  // The address has a query of its own, which has to survive everything that is done to get a new
  // copy.
  const enter = async () => {
    await addressOf(page).fill(`${site.address}/?for=two`)
    await addressOf(page).press('Enter')
  }
  await enter()
  await expect(siteOf(page).getByText('Bread')).toBeVisible()
  pages['/'] = 'Cake'
  await page.getByRole('button', { name: 'Reload', exact: true }).click()
  await expect(siteOf(page).getByText('Cake')).toBeVisible()
  // So it is when the whole window is loaded again.
  pages['/'] = 'Tart'
  await page.reload()
  await expect(siteOf(page).getByText('Tart')).toBeVisible()
  pages['/'] = 'Pie'
  // The same address as before, so nothing changes in the field. Entering it must load the page
  // nevertheless.
  await enter()
  await expect(siteOf(page).getByText('Pie')).toBeVisible()
  // The field shows what was entered, with nothing added to it.
  await expect(addressOf(page)).toHaveValue(`${site.address}/?for=two`)
  // Whoever comes back to it from another one that was loaded again finds it no older than it was.
  await addressOf(page).fill(`${site.address}/rolls`)
  await addressOf(page).press('Enter')
  await expect(siteOf(page).getByText('Rolls')).toBeVisible()
  await page.getByRole('button', { name: 'Reload', exact: true }).click()
  // Goes back past the reload of `/rolls`. "Pie" was seen last, so "Bread", "Cake" or "Tart" would
  // be an older copy.
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await expect(siteOf(page).getByText('Pie')).toBeVisible()
  site.stop()

  // Small servers may know a page by its exact address alone.
  let visits = 0
  const small = await servePages({ '/': 'Crumbs' }, () => (visits += 1))
  await addressOf(page).fill(small.address)
  await addressOf(page).press('Enter')
  await expect(siteOf(page).getByText('Crumbs')).toBeVisible()
  await page.getByRole('button', { name: 'Reload', exact: true }).click()
  // One visit for the opening and one for the reload. It is polled because the click returns
  // before the server has heard of it.
  await expect.poll(() => visits).toBe(2)
  await expect(siteOf(page).getByText('Crumbs')).toBeVisible()
  // Asked within the page, since the address field needn't show what was really requested. The
  // reload may not have added a query.
  expect(
    await siteOf(page)
      .locator('html')
      .evaluate(() => location.search),
  ).toBe('')
  small.stop()
})

test('a link of the chat that is good for one visit lets the user in beside it', async ({ page, workspace: { agent } }) => {
  let visits = 0
  const pages = {
    // A getter is evaluated at each reading, so the answer depends on how often the page was asked
    // for: "Welcome" the first time, the refusal from the second on. Looking at the link before
    // showing it would use it up.
    get '/sign-in'() {
      return (visits += 1) === 1 ? 'Welcome' : 'This link was used already'
    },
  }
  const site = await servePages(pages)
  const session = await agent.createSession()
  await agent.prompt(session, `${site.address}/sign-in`)
  await openWindow(page, session)
  await page.getByRole('button', { name: 'Open preview' }).click()
  await expect(siteOf(page).getByText('Welcome')).toBeVisible()
  site.stop()
})

test('a page that is caught in its own work leaves the rest of the window alone @whole-browser', async ({ page, workspace: { agent } }) => {
  // The first request leaves before the loop starts and the second after it, 8 seconds later. The
  // server thus knows when the page is blocked, which the page itself can't tell meanwhile.
  const work = `fetch('/caught'); for (const end = Date.now() + 8_000; Date.now() < end; ); fetch('/free')`
  let state = ''
  const pages = {
    '/': `<script>setTimeout(() => { ${work} }, 300)</script>`,
    // Assigns and returns at once: the visit is noted in `state`, and the same word is the answer.
    get '/caught'() {
      return (state = 'caught')
    },
    get '/free'() {
      return (state = 'free')
    },
  }
  const site = await servePages(pages)
  await openWindow(page, await agent.createSession())
  const { field } = chatOf(page)
  await togglePanel(page, 'Browser')
  await addressOf(page).fill(site.address)
  await addressOf(page).press('Enter')
  // Typing begins only when the page is known to be stuck. Before that the test would show
  // nothing.
  await expect.poll(() => state).toBe('caught')
  await field.click()
  await page.keyboard.type('What is it doing?')
  await expect(field).toHaveText('What is it doing?')
  // Still caught, so all the typing fell into those 8 seconds. Had the page been free by now, the
  // check above would be worthless.
  expect(state).toBe('caught')
  site.stop()
})

// Two chats are in view at the end, and the marked page has to go to the one on the side, which
// was written in last, with its question begun by `/btw`.
test('what is marked for a question on the side of a chat in a panel is written on there', async ({ page, workspace: { agent } }) => {
  const site = await servePages({ '/': bakery })
  await agent.prompt(await agent.createSession({ title: 'Beside' }), 'Hello')
  await useHost(page, 'desktop')
  await openWindow(page, await agent.createSession({ title: 'In front' }))
  await page
    .getByRole('navigation', { name: 'Panels' })
    .getByRole('button', { name: /^Browser/ })
    .click({ button: 'right' })
  // Puts the page at the bottom, so that the chat in the side panel doesn't take its place.
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  await togglePanel(page, 'Browser')
  await addressOf(page).fill(site.address)
  await addressOf(page).press('Enter')
  await expect(siteOf(page).getByText('Bread of the day')).toBeVisible()
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  // Limited to the pinned column, since the chat in front has a field of its own.
  const side = chatOf(page.locator('[data-chat-column="pinned"]'))
  await side.ready()
  await side.send('/btw What is this?')
  // The field is written in only once it belongs to the side question, so that "Look:" doesn't
  // land in the ordinary message.
  await expect(side.card).toHaveAttribute('data-btw-composer')
  await side.field.fill('Look:')

  await page.getByRole('button', { name: 'Mark something for the agent' }).click()
  await expect(siteOf(page).locator('#morvalen-marking')).toBeAttached()
  // The marking lies over the page and would catch the click. `force` skips the check for that,
  // and the click goes to the place all the same.
  await siteOf(page)
    .locator('body')
    .click({ position: { x: 20, y: 12 }, force: true })
  await page.keyboard.press('ControlOrMeta+Enter')
  await expect(side.attachments.getByRole('img')).toBeVisible()
  // The picture and the focus must both be in the chat on the side, where the writing goes on.
  await expect(side.field).toBeFocused()
  site.stop()
})

test('the lowest part of a page can be marked once the form above it is moved away', async ({ page, workspace }) => {
  // The bar is fixed to the lowest 40 pixels, where the form lies, and the tall paragraph gives
  // the page something to scroll.
  const site = await servePages({ '/': '<nav style="position: fixed; inset: auto 0 0; height: 40px">Buy</nav><p style="height: 3000px">' })
  await useHost(page, 'desktop')
  await openWindow(page, await workspace.agent.createSession())
  await togglePanel(page, 'Browser')
  await addressOf(page).fill(site.address)
  await addressOf(page).press('Enter')
  await expect(siteOf(page).getByText('Buy')).toBeVisible()
  await page.getByRole('button', { name: 'Mark something for the agent' }).click()
  await expect(siteOf(page).locator('#morvalen-marking')).toBeAttached()
  await page.keyboard.type('Make it')
  // The form is out of reach for pages, and so for a test.
  await page.keyboard.press('Shift+Tab')
  // Presses the control before the comment field, which moves the form away. The words typed next
  // must still reach the comment.
  await page.keyboard.press('Enter')
  await page.keyboard.type(' bigger')
  const { x, y, width, height } = (await siteOf(page).owner().boundingBox())!
  await page.mouse.move(x + width / 2, y + height / 2)
  await page.mouse.wheel(0, 100)
  // Longer than the browser takes to get there.
  await page.waitForTimeout(500)
  const scrolled = await siteOf(page)
    .locator('html')
    .evaluate(() => scrollY)
  // Exactly what the wheel was turned by: 0 would mean that the marking swallowed it, and more
  // that it was counted twice.
  expect(scrolled, 'as far as without the marking').toBe(100)
  // 20 pixels above the lower edge is the middle of the bar of 40, which is free only now that the
  // form has moved.
  await page.mouse.click(x + width / 2, y + height - 20)
  await page.keyboard.press('ControlOrMeta+Enter')
  await chatOf(page).card.getByRole('button', { name: 'Page annotations' }).click()
  await expect(page.getByText(/Comment: Make it bigger\s+Element 1: nav/)).toBeVisible()
  site.stop()
})

/** Opens a page beside the chat. */
async function showSite(page: Page, session: string) {
  // The server is handed back to the caller, who has to stop it. The panel must be closed before,
  // as it is toggled and not opened.
  const site = await servePages({ '/': bakery })
  await useHost(page, 'desktop')
  await openWindow(page, session)
  await togglePanel(page, 'Browser')
  await addressOf(page).fill(site.address)
  await addressOf(page).press('Enter')
  await expect(siteOf(page).getByText('Bread of the day')).toBeVisible()
  return site
}

/**
 * Leaves the form open with the comment in it. The caller decides whether it is added or left.
 */
async function markHeading(page: Page, comment: string) {
  await page.getByRole('button', { name: 'Mark something for the agent' }).click()
  await expect(siteOf(page).locator('#morvalen-marking')).toBeAttached()
  const { x, y } = (await siteOf(page).owner().boundingBox())!
  // In pixels of the window, not of the page: the heading comes first and is large enough to be
  // hit here also when the page is drawn at half its size.
  await page.mouse.click(x + 22, y + 22)
  await page.keyboard.type(comment)
}

/** By its place: the form is out of reach for tests. */
async function pressAddToMessage(page: Page) {
  const { x, y, width, height } = (await siteOf(page).owner().boundingBox())!
  // Measured from the middle and the lower edge of the frame, so it depends on the layout of the
  // form and has to follow when that changes. A frame of 600 by 700 at 400, 100 is clicked at 845,
  // 701.
  await page.mouse.click(x + width / 2 + 145, y + height - 99)
}

// The marking is left in two ways, with Escape and with its button, and "Undo" has to bring back
// the element and the comment each time.
test('what was marked and written comes back when the marking was left by mistake', async ({ page, workspace: { agent } }) => {
  const site = await showSite(page, await agent.createSession())
  const marking = siteOf(page).locator('#morvalen-marking')
  const undo = page.getByRole('button', { name: 'Undo' })
  await markHeading(page, 'Make it bigger')
  await page.keyboard.press('Escape')
  await expect(marking).not.toBeAttached()
  await undo.click()
  await expect(marking).toBeAttached()
  // The offer is gone once it was used, so the next "Undo" belongs to the next time the marking is
  // left.
  await expect(undo).toHaveCount(0)
  const button = page.getByRole('button', { name: 'Mark something for the agent' })
  await button.click()
  await expect(marking).not.toBeAttached()
  // Also for somebody who has begun anew before seeing the way back.
  await button.click()
  await expect(marking).toBeAttached()
  // A new, empty marking is already open here. The old one takes its place, and the button stays
  // pressed.
  await undo.click()
  await expect(undo).toHaveCount(0)
  await expect(button).toHaveAttribute('aria-pressed', 'true')
  await pressAddToMessage(page)
  await chatOf(page).card.getByRole('button', { name: 'Page annotations' }).click()
  // The comment was typed only once, at the beginning, so its text has come through both returns.
  await expect(page.getByText(/Comment: Make it bigger\s+Element 1: h1/)).toBeVisible()
  site.stop()
})

test('the form for marking is no smaller in a page that is', async ({ page, workspace: { agent } }) => {
  const site = await showSite(page, await agent.createSession())
  await page.getByRole('button', { name: 'Device sizes' }).click()
  const width = page.getByRole('textbox', { name: 'Width' })
  await width.fill('1400')
  await width.press('Enter')
  // 1400 pixels don't fit into the panel, and the page is drawn at half its size. Waiting for it
  // keeps the clicks from meeting a frame that still changes.
  await expect(page.getByText('50%')).toBeVisible()
  await markHeading(page, 'Make it bigger')
  // The place is given in pixels of the window. A form that shrank with the page would have its
  // button at about half the distance, and the click would miss it.
  await pressAddToMessage(page)
  await expect(chatOf(page).attachments.getByRole('img')).toBeVisible()
  site.stop()
})

test('whoever has gone on to another session is told to which one the marked page was added', async ({ page, workspace: { agent } }) => {
  // Made before the window opens, so that there is a second session to go to.
  await agent.createSession({ title: 'Rolls' })
  const site = await showSite(page, await agent.createSession({ title: 'Bread' }))
  await markHeading(page, 'Make it bigger')
  await page.getByText('Rolls', { exact: true }).click()
  // The other session is in front from here on, while the page marked for "Bread" is still open
  // beside it.
  await expect(chatOf(page).field).toBeFocused()
  await pressAddToMessage(page)
  const notice = page.getByRole('listitem').filter({ hasText: 'Added to your message' })
  await expect(notice).toContainText('Bread')
  // The session now in front must get nothing, although the button was pressed while it was shown.
  await chatOf(page).expectEmpty()
  await notice.getByRole('button', { name: 'Open session' }).click()
  await expect(chatOf(page).attachments.getByRole('img')).toBeVisible()
  site.stop()
})

// Note and picture are removed together when the note goes, and come back together. The picture
// may also go alone, and then the note that is sent has to tell the agent.
test('the picture of a marked page goes with its note, which says so when it has none any more', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  const site = await showSite(page, session)
  const { card, attachments, field, ready } = chatOf(page)
  const note = page.getByRole('group', { name: 'Page annotations' })
  const chip = card.getByRole('button', { name: 'Page annotations' })
  await ready()
  await markHeading(page, 'Make it bigger')
  await pressAddToMessage(page)
  await chip.click()
  await note.getByRole('button', { name: 'Remove', exact: true }).click()
  // Only the note was removed, and the picture has to follow it.
  await expect(attachments).toHaveCount(0)
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(attachments).toHaveCount(1)
  await chip.click()
  await expect(note).toContainText('Screenshot: attached')
  await page.keyboard.press('Escape')
  await attachments.hover()
  await attachments.getByRole('button', { name: 'Remove' }).click()
  await expect(attachments).toHaveCount(0)
  await field.press('Enter')
  // Notes reach the agent as messages of their own type, beside the words of the user, so only
  // those are collected.
  const readNote = async () => {
    const { data } = await agent.client.message.list({ sessionID: session, order: 'asc' })
    return data.flatMap((message) => (message.type === 'synthetic' ? message.text : []))
  }
  // Exactly one note is expected. It is polled because it arrives some time after the key.
  await expect.poll(readNote).toEqual([expect.stringContaining('Screenshot: not attached')])
  site.stop()
})

// Scripts for the page are written out as text and evaluated there. The markup is made to be
// awkward: one id used three times, a button deep inside others, fields that handle Enter
// differently, and a list of options.
test('the scripts of an agent find each element again, and do what a mouse and keys would', async ({ page }) => {
  await page.setContent(`
    <ul><li><button id="x">Delete</button></li><li><button id="x">Delete</button></li><li id="x"><i><i><i><i><i><i><i><button>Delete</button></i></i></i></i></i></i></i></li></ul>
    <form onsubmit="event.preventDefault(); sent += 1"><input name="user" onkeydown="event.key === 'Enter' && (sent += 1, event.preventDefault())"></form>
    <form onsubmit="event.preventDefault(); sent += 10"><input name="search"><input type="password" name="code" value="secret"><button>Go</button></form>
    <label>Size <select name="size" onchange="picked = value"><option value="s">Small</option><option value="l">Large  rolls</option></select></label>
    <script>sent = 0; pressed = []; onclick = ({ target }) => pressed.push([...document.querySelectorAll('li button')].indexOf(target))</script>`)
  type Element = { selector: string; label?: string }
  // Each function is turned into text along with its argument, so it can use nothing but what it
  // brings with it.
  const read = await page.evaluate<{ elements: Element[] }>(writePageScript(readPage, { selector: '' }))
  // The whole answer is searched, so the content of the password field may appear under no name at
  // all.
  expect(JSON.stringify(read)).not.toContain('secret')
  for (const { selector } of read.elements.slice(0, 3)) await page.evaluate(writePageScript(clickElement, { selector, text: '' }))
  // The three buttons look alike and share ids, yet each selector must lead to its own. The
  // numbers are their places in the list, and a mix-up would give something like 0, 0, 2.
  expect(await page.evaluate('pressed')).toEqual([0, 1, 2])

  // A click that comes too late, or on another page than was meant, is none.
  const late = [onlyOnPage('pressed.push(9)', 'http://localhost/', 1_000), onlyOnPage('pressed.push(9)', page.url(), -60_000)]
  // The first has the wrong address and time left, the second the right address and a limit that
  // passed a minute ago. Each of the two conditions is enough to refuse.
  for (const script of late) expect(await page.evaluate(script)).toMatchObject({ ok: false })
  // Three presses from before and no 9 added. It shows as well that a script with the right
  // address and time left runs and returns its value.
  expect(await page.evaluate(onlyOnPage('pressed.length', page.url(), 60_000))).toBe(3)

  // The quotes in the value would break the script if it were put together without escaping them.
  const type = (name: string) =>
    page.evaluate(writePageScript(typeIntoField, { selector: `[name=${name}]`, value: 'rye "bread"', submit: true }))
  expect(await type('user')).toMatchObject({ ok: true })
  expect(await type('search')).toMatchObject({ ok: true })
  // 1 from the first field, which handles Enter itself and stops the form, and 10 from the second
  // form. Submitting the first one regardless would make it 12.
  expect(await page.evaluate('sent')).toBe(11)
  // Options are given as a reader sees them: "Small" and not its value "s", and the two spaces in
  // "Large  rolls" as one.
  expect(read.elements).toContainEqual(expect.objectContaining({ label: 'Size', value: 'Small', options: ['Small', 'Large rolls'] }))
  const choose = (value: string) => page.evaluate(writePageScript(typeIntoField, { selector: '[name=size]', value, submit: false }))
  expect(await choose('large rolls')).toMatchObject({ ok: true })
  // The choice was found by its label in other letters, and `picked` is set only by the change
  // event, so the page was told of it as well.
  expect(await page.evaluate('picked')).toBe('l')
  expect(await choose('Huge')).toEqual({ ok: false, error: '[name=size] has no option Huge' })
  // A selector that the browser can't parse comes back as an answer the agent can read, and
  // doesn't throw.
  expect(await page.evaluate(writePageScript(clickElement, { selector: ':::', text: '' }))).toEqual({
    ok: false,
    error: 'Invalid selector: :::',
  })

  // Another server of the application, where agents could allow what theirs asks for.
  await page.setContent('<meta name="application-name" content="Morvalen"><button>Allow</button>')
  const allow = writePageScript(clickElement, { selector: '', text: 'Allow' })
  // Address and time are right this time, so the refusal can only come from the name that the page
  // gives itself.
  expect(await page.evaluate(onlyOnPage(allow, page.url(), 60_000))).toMatchObject({
    ok: false,
    error: expect.stringContaining('the application'),
  })

  await page.route('http://bakery.test/', (route) => route.fulfill({ body: 'Rolls' }))
  await page.setContent('<a href="http://bakery.test/" target="_blank">Rolls</a>')
  await page.evaluate(followNewWindowsScript)
  // Follows the script above, which has to be in place before the click. The text is found
  // although its first letter is written differently.
  await page.evaluate(writePageScript(clickElement, { selector: '', text: 'rolls' }))
  // The link asks for a new window. That this same page has gone there shows that it was followed
  // in place.
  await expect(page).toHaveURL('http://bakery.test/')
})
