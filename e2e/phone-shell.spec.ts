/*
 * Drives the application in a page of a phone's size, with a scripted host in place of the native
 * side. `useHost` or `usePairedPhone` sets that host up before the page loads; from then on `send`
 * raises native events, `showCode` decides what the next scan reads, and `callsOf` tells what the
 * page asked of the host. The tests go from a phone without a server to one with several, one
 * locked out by a password, and one already paired. Servers a test starts itself are stopped in
 * its `finally`, after the page is closed.
 */
import type { Page } from '@playwright/test'
import { pairingCreated } from '../src/contract/devices'
import type { PhoneControls } from '../src/entries/hosts/phone'
import { chatOf, shownSession } from './composer'
import { projectIdForPath } from '../src/contract/projects'
import { callsOf, useHost, usePairedPhone } from './hosts'
import { startServer } from './server'
import { expect, startWorkspace, test } from './workspace'

// The application as a part of the phone, whose pages come from no server.

test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

/**
 * `evaluate` hands over a single argument, so the event and its payload travel as one array.
 */
const send = (page: Page, event: string, payload?: unknown) =>
  page.evaluate(([name, detail]) => (Reflect.get(window, '__morvalenHost') as PhoneControls).send(name as string, detail), [event, payload])

/**
 * Opens no scanner: it leaves the answer for the next scan, so it has to run before the button is
 * tapped, and after the page has loaded.
 */
const showCode = (page: Page, text: string) =>
  page.evaluate((rawValue) => {
    ;(Reflect.get(window, '__morvalenHost') as PhoneControls).answer('BarcodeScanner.scan', { barcodes: [{ rawValue }] })
  }, text)

test('a phone finds its server by a code, comes back to it, and a notice leads to its session', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // Before it has a server.
  expectedErrors.push(/ERR_UNSAFE_PORT/)
  const { agent, address } = workspace
  // Both exist before the phone connects, so the notice and the link below can name them by id.
  const [first, second] = [await agent.createSession({ title: 'First' }), await agent.createSession({ title: 'Second' })]
  await useHost(page, 'phone')
  const update = { available: true, currentVersion: '0.1.0', version: '99.1.0', downloadUrl: 'https://download.test/morvalen.apk' }
  await page.route('**/api/morvalen/update-check?*appType=mobile-shell*', (route) => route.fulfill({ json: update }))
  await page.goto('/')
  const scan = page.getByRole('button', { name: 'Scan the code' })
  await expect(scan).toBeVisible()
  await showCode(page, address)
  await page.getByRole('button', { name: 'Connection log' }).tap()
  // The log shows that the application started with no saved server, which is why the scan button
  // is there.
  await expect(page.getByRole('dialog')).toContainText(/start servers=0/)
  await page.keyboard.press('Escape')
  await scan.tap()
  await expect(page.getByRole('textbox', { name: 'Message', exact: true })).toBeVisible()

  const notice = page.locator('[data-sonner-toast][data-mounted="true"]', { hasText: 'Morvalen 99.1.0 can be downloaded.' })
  // A tap on its way in would miss the button.
  await notice.evaluate((node) => Promise.all(node.getAnimations().map(({ finished }) => finished.catch(() => null))))
  await notice.getByRole('button', { name: 'Not this one' }).tap()

  // The server reaches the phone from then on.
  await page.waitForFunction(() => localStorage.getItem('morvalen.push.token') === 'stand-in-device')

  const sessions = page.getByRole('dialog', { name: 'Sessions' })
  // Opened on purpose: the check further down that the sidebar is hidden would pass without
  // meaning anything if it had never been open.
  await page.getByRole('button', { name: 'Sessions sidebar' }).tap()
  await expect(sessions).toBeVisible()
  await send(page, 'pushNotificationActionPerformed', { notification: { data: { sessionId: first } } })
  await expect.poll(() => shownSession(page)).toBe(first)
  await expect(sessions).toBeHidden()
  // After a reload both the server and the session have to come from what the page kept, as
  // nothing is scanned again.
  await page.reload()
  await chatOf(page).ready()
  expect(await shownSession(page)).toBe(first)
  // From then on the page listens.
  await expect.poll(async () => (await callsOf(page, 'App.getLaunchUrl')).length).toBeGreaterThan(0)
  const options = page.getByRole('dialog', { name: 'Files and options' })
  await page.getByRole('button', { name: 'Files and options' }).tap()
  await expect(options).toBeVisible()
  // The folder in the link isn't the session's own. The session is found by its id all the same.
  await send(page, 'appUrlOpen', { url: `morvalen://session/${second}?dir=/somewhere/else` })
  await expect.poll(() => shownSession(page)).toBe(second)
  await expect(options).toBeHidden()

  // On the keyboard of the screen Enter begins a line.
  const { field, prompts } = chatOf(page)
  // The `\n` is typed as a press of Enter. Had it sent the message, “One” and “Two” would be two
  // prompts, and the check below, which needs exactly one, would fail. Once a hardware keyboard is
  // reported, the same key sends.
  await field.pressSequentially('One\nTwo')
  await send(page, 'mv:hardware-keyboard', { attached: true })
  await field.press('Enter')
  await expect(prompts).toContainText('Two')

  const panel = page.getByLabel('Right panel', { exact: true })
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files' }).tap()
  await expect(panel).toBeVisible()
  // Back undoes one layer at a time: the first press closes the panel and must not minimize the
  // application, the second finds nothing open and does. The count of 0 is read after the panel
  // has gone, when the first press has been dealt with.
  await send(page, 'backButton')
  await expect(panel).toBeHidden()
  expect(await callsOf(page, 'App.minimizeApp')).toHaveLength(0)
  await send(page, 'backButton')
  await expect.poll(() => callsOf(page, 'App.minimizeApp')).toHaveLength(1)
})

test('a phone works with several servers, each with its own projects, until one is deleted', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // While it has no server.
  expectedErrors.push(/ERR_UNSAFE_PORT/)
  // The page is served by `workspace` and calls this server from there, so that origin has to be
  // allowed.
  const office = await startWorkspace({ MORVALEN_ALLOWED_ORIGINS: workspace.address })
  try {
    await useHost(page, 'phone')
    await page.goto('/')
    const scan = page.getByRole('button', { name: 'Scan the code' })
    await expect(scan).toBeVisible()
    // A code that is no address of a server gives an error and leaves the scan button usable, as
    // the next scan shows.
    await showCode(page, 'WIFI:S:Attic;;')
    await scan.tap()
    await expect(page.getByRole('alert')).toHaveText('This code is not one of Morvalen.')
    await showCode(page, workspace.address)
    await scan.tap()
    // Both servers have a project called harbor, so the heading alone can't tell them apart. The
    // base URL says which server is in use, the heading that its projects have loaded.
    const expectToBeAt = async (address: string) => {
      await expect.poll(() => page.evaluate(() => String(Reflect.get(window, '__MORVALEN_API_BASE_URL__')))).toBe(address)
      await expect(page.getByRole('heading', { name: /work on in harbor/ })).toBeVisible()
    }
    await expectToBeAt(workspace.address)
    // What is opened in the middle of a change of servers goes with the former one.
    const openServers = () =>
      expect(async () => {
        // Sent again on every try, since a link that arrives during the change is lost with the
        // former page. The two seconds keep one try short, so that the next link soon follows.
        await send(page, 'appUrlOpen', { url: 'morvalen://view/instances' })
        await expect(page.getByRole('button', { name: 'Add a server' })).toBeVisible({ timeout: 2_000 })
      }).toPass()

    await openServers()
    await page.getByRole('button', { name: 'Add a server' }).tap()
    // The first server was added by its bare address, this one by a pairing link that the server
    // makes itself and that carries a label.
    const link = await fetch(`${office.address}/api/client-auth/pairing/sessions`, {
      method: 'POST',
      body: JSON.stringify({ label: 'Office', serverUrl: office.address }),
    })
    await showCode(page, pairingCreated.parse(await link.json()).connectUrl)
    await scan.tap()
    await expectToBeAt(office.address)

    await openServers()
    // A tap needs exactly one match, so this also relies on the server in use having no “Connect”
    // of its own.
    await page.getByRole('button', { name: 'Connect', exact: true }).tap()
    await expectToBeAt(workspace.address)
    await openServers()
    await page.getByRole('button', { name: 'Add a server' }).tap()
    // Text that isn't saved makes the change of server ask first. “Leave” drops it, and the change
    // that was tapped goes on to the office.
    await page.getByLabel('Address or link of the server').fill('attic')
    await page.getByRole('button', { name: 'Connect', exact: true }).tap()
    await page.getByRole('dialog', { name: 'Leave without saving?' }).getByRole('button', { name: 'Leave' }).tap()
    await expectToBeAt(office.address)

    await openServers()
    await page.getByRole('button', { name: 'Delete Office' }).tap()
    await page.getByRole('button', { name: 'Delete', exact: true }).tap()
    await expect(scan).toBeVisible()
    await page.getByRole('button', { name: new URL(workspace.address).host }).tap()
    await expectToBeAt(workspace.address)
  } finally {
    await page.close()
    await office.stop()
  }
})

test('a phone gets past a server that wants a password nobody knows, by a code or to another one', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // While it has no server, and while it isn't signed in.
  expectedErrors.push(/ERR_UNSAFE_PORT|401|Sign in first/)
  const strange = await startServer({ MORVALEN_ALLOWED_ORIGINS: workspace.address, MORVALEN_UI_PASSWORD: 'nobody knows it' })
  try {
    await useHost(page, 'phone')
    await page.addInitScript((address) => {
      // The reload further down runs this script again. Without the check it would make `strange`
      // the last server once more, and the phone would be back at the sign-in instead of the scan
      // button.
      if (origin === 'null' || localStorage.getItem('morvalen.servers')) return
      localStorage.setItem('morvalen.servers', JSON.stringify([{ id: 'strange', label: 'Strange', url: address, apiUrl: address }]))
      localStorage.setItem('morvalen.servers.last', 'strange')
    }, strange.address)
    await page.goto('/')
    await expect(page.getByRole('heading', { name: 'Sign in to Strange' })).toBeVisible()
    // Back leaves the application, and closes nothing below.
    await expect.poll(async () => (await callsOf(page, 'App.getLaunchUrl')).length).toBeGreaterThan(0)
    await send(page, 'backButton')
    await expect.poll(() => callsOf(page, 'App.minimizeApp')).toHaveLength(1)

    await page.getByRole('button', { name: 'Other server' }).tap()
    const scan = page.getByRole('button', { name: 'Scan the code' })
    await expect(scan).toBeVisible()
    // Having left the server must outlast a restart, or the phone would be stuck at the password
    // again.
    await page.reload()
    await expect(scan).toBeVisible()

    await page.getByRole('button', { name: 'Strange' }).tap()
    await expect(page.getByRole('heading', { name: 'Sign in to Strange' })).toBeVisible()
    // Read with the phone's own camera.
    const link = await fetch(`${workspace.address}/api/client-auth/pairing/sessions`, {
      method: 'POST',
      body: JSON.stringify({ serverUrl: workspace.address }),
    })
    // A link opened from outside waits for a tap on “Connect to …” before it connects, unlike a
    // code scanned within the application.
    await send(page, 'appUrlOpen', { url: pairingCreated.parse(await link.json()).connectUrl })
    await page.getByRole('button', { name: /^Connect to / }).tap()
    await expect(page.getByRole('heading', { name: /work on in harbor/ })).toBeVisible()
    await expect.poll(() => page.evaluate(() => String(Reflect.get(window, '__MORVALEN_API_BASE_URL__')))).toBe(workspace.address)
  } finally {
    await page.close()
    await strange.stop()
  }
})

test('what somebody says to a shortcut of an iPhone begins a session in its project', async ({ page, workspace }) => {
  // The request is in place before the page loads, so the application finds it at its start and no
  // event has to be sent.
  await usePairedPhone(page, { shortcutRequest: { projectId: projectIdForPath(workspace.project), text: 'Water the plants' } })
  await page.goto('/?platform=ios')
  await expect(chatOf(page).prompts).toContainText('Water the plants')
  await expect(page).toHaveURL(/session=/)

  // A link that names no project begins where the user works, too.
  await send(page, 'appUrlOpen', { url: 'morvalen://new' })
  await expect(page.getByRole('heading', { name: /work on in harbor/ })).toBeVisible()

  // One that names a folder of another server begins nowhere else.
  await send(page, 'appUrlOpen', { url: 'morvalen://new?dir=/nowhere' })
  await expect(page.getByText('neither a project nor a worktree')).toBeVisible()

  // The keyboard of an iPhone tells its height again while it slides up.
  const dock = page.locator('.mv-chat-dock').first()
  await chatOf(page).field.tap()
  // The height reaches the page as a variable on the root element, 340 becoming `340px`. The dock
  // has to have no transform of its own even so.
  await send(page, 'keyboardWillShow', { keyboardHeight: 340 })
  await expect.poll(() => page.evaluate(() => document.documentElement.style.getPropertyValue('--mv-keyboard-inset'))).toBe('340px')
  await expect(dock).toHaveCSS('transform', 'none')
})

test('a press on “localhost” in an answer says that the page is on another machine', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  await agent.prompt(session, 'Look at http://localhost:5173/bread')
  await agent.idle(session)
  await usePairedPhone(page)
  await page.goto(`/?session=${session}`)
  // The address stands in the prompt too, so the last link is taken to get the one in the answer.
  await page.getByRole('link', { name: 'http://localhost:5173/bread' }).last().tap()
  await expect(page.getByLabel('Right panel', { exact: true })).toContainText('localhost:5173 is on another machine')
})
