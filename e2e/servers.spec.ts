/*
 * Plays windows of the desktop application, and pages in a plain browser, that move between
 * several servers. The page comes from the shared server, which stands for this computer, while a
 * fixture starts a second one as the server at home; some tests add a third, an SSH machine or a
 * way that can be cut. What the shell of the desktop application knows, such as its list of
 * servers and links opened from outside, is laid down with "useHost" before the page loads. After
 * that the tests act through the interface, and ask the servers, their files or the noted calls to
 * the shell what has come of it.
 */
import type { Page } from '@playwright/test'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { openElsewhere, openSettings, password, passwordField, signIn } from './access'
import { chatOf } from './composer'
import { skipFirefox } from './engine'
import { callsOf, useHost } from './hosts'
import { togglePanel } from './panels-and-settings'
import { servePages } from './served-pages'
import { type RunningServer, startServer } from './server'
import { expect, test as base } from './shared-server'
import { type SshMachine, startSshMachine } from './ssh'
import { openWay } from './way'

// A window of the desktop application, which has a server of its own, and another server at home.

const test = base.extend<{ variables: Record<string, string>; home: RunningServer; machine: SshMachine }>({
  variables: [{}, { option: true }],
  // The window has the origin of the shared server, so the server at home must allow that origin.
  // The variables of a group come last and would win over it. What follows "provide" runs after
  // the test.
  home: async ({ server, variables }, provide) => {
    const home = await startServer({ MORVALEN_ALLOWED_ORIGINS: server.address, ...variables })
    await provide(home)
    await home.stop()
  },
  // The page gets its client before the test receives the machine, so a test can connect from its
  // first step.
  machine: async ({ page }, provide) => {
    const machine = await startSshMachine()
    await machine.lendClient(page)
    await provide(machine)
    await machine.stop()
  },
})

const serverButton = (page: Page, name: string) => page.getByRole('button', { name: `Server: ${name}` })

/**
 * The window has to stand at "Local", as its button is the way in. Without a name the field is
 * left empty, and the server goes by what its link or address gives.
 */
async function addServer(page: Page, address: string, name?: string): Promise<void> {
  await serverButton(page, 'Local').click()
  await page.getByRole('button', { name: 'Add a server' }).click()
  // A button of the same name is pressed a second time, as the first one leads to another before
  // the form is there.
  await page.getByRole('button', { name: 'Add a server' }).click()
  await page.getByLabel('Address or link of the server').fill(address)
  if (name) await page.getByLabel('Name (optional)').fill(name)
  await page.getByLabel('Address or link of the server').press('Enter')
  // The form goes away once the server is accepted. Escape before that could close it with the
  // address unsaved.
  await expect(page.getByLabel('Address or link of the server')).toHaveCount(0)
  await page.keyboard.press('Escape')
}

test.describe('with a password', () => {
  test.use({ variables: { MORVALEN_UI_PASSWORD: password } })

  test('a window moves to a server at home, signs in there, and the next one begins there', async ({ page, browser, server, home }) => {
    // Another browser context, with its own cookies and storage: signing in there leaves the
    // window of the test signed out.
    const atHome = await openElsewhere(browser, home.address)
    await atHome.goto('/')
    await signIn(atHome)
    await chatOf(atHome).send('Water the plants')
    // Its session has the name once the agent has the message.
    await expect(atHome.getByRole('tab', { name: 'Water the plants' })).toBeVisible()
    await atHome.context().close()

    await useHost(page, 'desktop')
    await page.goto('/')
    await addServer(page, new URL(home.address).host, 'Home')
    await serverButton(page, 'Local').click()
    await page.getByRole('button', { name: 'Work with Home' }).click()
    // The choice alone does not let the window in. The password is asked for under the name of the
    // server that was chosen.
    await expect(page.getByRole('dialog', { name: 'Sign in to Home' })).toBeVisible()
    await signIn(page)
    await chatOf(page).ready()
    // Nothing of the start holds the list up until its time is over.
    await expect(page.getByText('Water the plants').first()).toBeVisible({ timeout: 9_000 })
    // What the window remembers of this computer is nothing to tell the server at home.
    const settings = () => readFile(join(home.home, 'data', 'settings.json'), 'utf8')
    // The settings at home must have been written with a folder of their own first. Otherwise the
    // next check would pass merely because nothing had been saved yet.
    await expect.poll(settings).toContain(home.home)
    expect(await settings()).not.toContain(server.home)

    await serverButton(page, 'Home').click()
    await page.getByRole('listitem').filter({ hasText: 'Home' }).getByRole('button', { name: 'Begin new windows here' }).click()
    // The button changes its name when the choice is taken. Reloading before that could begin with
    // the former server.
    await expect(
      page.getByRole('listitem').filter({ hasText: 'Home' }).getByRole('button', { name: 'New windows begin here' }),
    ).toBeVisible()
    await page.reload()
    await expect(serverButton(page, 'Home')).toBeVisible()
    await chatOf(page).ready()
    // The sign-in outlives the reload, so no second password is asked for.
    await expect(passwordField(page)).toHaveCount(0)
    await openSettings(page, 'Devices and servers')
    await expect(page.getByText('This device')).toBeVisible()
  })

  test('a link that is opened on this computer is offered wherever the window stands', async ({ page, home }) => {
    // What a link carries: a label and the addresses to try. The dialogs below go by the address
    // "localhost:1", not by the label "Study".
    const study = { v: 2, pairingId: 'a', secret: 'b', label: 'Study', candidates: [{ type: 'lan', url: 'http://localhost:1' }] }
    const link = `morvalen://connect?v=2&p=${Buffer.from(JSON.stringify(study)).toString('base64url')}`
    // Does what the shell does when a link is opened: the action is stored first, then the event
    // tells the page to look there. The other way round the page would find nothing.
    const openLink = () =>
      page.evaluate((url) => {
        localStorage.setItem('morvalen.host.hostActions', JSON.stringify([{ url }]))
        dispatchEvent(new Event('morvalen:host-actions-ready'))
      }, link)
    const hosts = [{ id: 'home', label: 'Home', url: home.address }]
    await useHost(page, 'desktop', { hosts: { hosts, defaultHostId: 'home', initialHostChoiceCompleted: true } })
    await page.goto('/')
    const lock = page.getByRole('dialog', { name: 'Sign in to Home' })
    await expect(lock).toBeVisible()
    await openLink()
    // The window is still locked here, and the link is offered inside the dialog of the lock.
    await expect(lock.getByRole('button', { name: 'Connect to localhost:1' })).toBeVisible()
    // Whoever signs in first is asked in the window.
    await signIn(page)
    // The same link waits in a dialog of its own after the sign-in. It is called off, so that the
    // starts below do not begin with it.
    await page.getByRole('dialog', { name: 'Connect to localhost:1' }).getByRole('button', { name: 'Cancel' }).click()
    // Two starts that end without a server: none was ever chosen, or the chosen one is away. Both
    // show a form, and the link goes into its address field.
    for (const outcome of ['null-not-configured', 'remote-unreachable']) {
      await page.goto(`/?boot=${outcome}`)
      // The pattern has two halves: a heading that begins with "Where shall", or one that ends
      // with "does not answer".
      await expect(page.getByRole('heading', { name: /^Where shall|does not answer$/ })).toBeVisible()
      await openLink()
      await expect(page.getByLabel('Address or link of the server')).toHaveValue(link)
    }
  })
})

test('the desktop application works without a server of its own, until somebody chooses this computer again', async ({
  page,
  server,
  home,
}) => {
  const hosts = [{ id: 'home', label: 'Home', url: home.address }]
  // The usual server is the one at home, so the window has somewhere to work once the server of
  // this computer is switched off.
  await useHost(page, 'desktop', { hosts: { hosts, defaultHostId: 'home', initialHostChoiceCompleted: true } })
  await page.goto('/?boot=local-ok')
  await openSettings(page, 'General')
  await page.getByRole('switch', { name: 'Work only with another server' }).click()
  // Waiting begins before the click, as the page may have loaded again by the time the click
  // returns.
  const restarted = page.waitForEvent('load')
  await page.getByRole('button', { name: 'Save and restart' }).click()
  await restarted

  await page.goto('/')
  await serverButton(page, 'Home').click()
  // The list still names this computer, but as one whose server does not run.
  await expect(page.getByRole('listitem').filter({ hasText: 'This computer' })).toContainText('Stopped')
  await page.goto('/?boot=remote-unreachable')
  // A window without a frame has no other way out.
  await expect(page.getByRole('group', { name: 'Window' }).getByRole('button', { name: 'Close' })).toBeVisible()
  // Choosing this computer on the page of the failed start has to undo the switch from above.
  await page.getByRole('button', { name: 'This computer' }).click()
  await expect(serverButton(page, 'Local')).toBeVisible()
  // Asked of the server itself and not read from the page: the choice must be saved, or the next
  // start would go without a server again.
  const saved = await fetch(`${server.address}/api/config/settings`)
  expect(await saved.json()).toMatchObject({ desktopClientMode: false })
})

test('a window stays with its server when that gives its place in the list to another machine, and goes there only when asked', async ({
  page,
  server,
  home,
}) => {
  // A third server, beside the shared one and the one at home. No fixture owns it, so the test
  // stops it itself at the end.
  const attic = await startServer({ MORVALEN_ALLOWED_ORIGINS: server.address })
  const { serverId } = (await (await fetch(`${home.address}/health`)).json()) as { serverId: string }
  // The entry knows its server by "serverId" as well as by address, which lets a window tell a new
  // address from another machine.
  const hosts = [{ id: 'home', label: 'Home', url: home.address, serverId }]
  await useHost(page, 'desktop', { hosts: { hosts, defaultHostId: 'home', initialHostChoiceCompleted: true } })
  await page.goto('/')
  await chatOf(page).send('Water the plants')
  await expect(page.getByRole('tab', { name: 'Water the plants' })).toBeVisible()

  const saveAs = async (address: string) => {
    await openSettings(page, 'Devices and servers')
    await page.getByRole('button', { name: 'Edit Home' }).click()
    await page.getByLabel('Address or link of the server').fill(address)
    await page.getByRole('button', { name: 'Save changes' }).click()
    await expect(page.getByLabel('Address or link of the server')).toHaveCount(0)
    await page.keyboard.press('Escape')
  }
  // The same server by another spelling of its address. The identity stays, so the window has no
  // reason to leave or to ask.
  await saveAs(home.address.replace('localhost', '127.0.0.1'))
  await expect(serverButton(page, 'Home')).toBeVisible()
  // Now the entry "Home" leads to another machine, while the window still talks to the former one.
  await saveAs(attic.address)
  // As the network comes back, the list is read anew.
  await page.evaluate(() => dispatchEvent(new Event('online')))
  await chatOf(page).send('Feed the cat')
  // Both prompts stand in one chat, so the second went to the server at home although the list
  // names another address by now.
  await expect(page.getByRole('article', { name: 'You', exact: true })).toHaveCount(2)
  // Moving takes this click. Until then the window stays where its chat is.
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await expect(serverButton(page, 'Home')).toBeVisible()
  await chatOf(page).ready()
  // The button says "Home" before and after, so the name proves nothing. That the former chat is
  // gone shows that the window is with the other machine.
  await expect(page.getByText('Water the plants')).toHaveCount(0)
  await attic.stop()
})

test('a link that was made at home adds the server there', async ({ page, home }) => {
  // The server at home makes the link itself, with its own address in it and "Study" as its label.
  const made = await fetch(`${home.address}/api/client-auth/pairing/sessions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ label: 'Study', serverUrl: home.address }),
  })
  const { connectUrl } = (await made.json()) as { connectUrl: string }
  // Runs before the scripts of each page in this context, so the further window below has the mark
  // as well. It has to be set before the page is opened.
  await page.context().addInitScript(() => void Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  // Opened on this computer by another program, before there was a window.
  await useHost(page, 'desktop', { hostActions: [{ url: connectUrl }] })
  await page.goto('/')
  // What the link calls itself says nothing about where it leads.
  await page
    .getByRole('dialog', { name: `Connect to ${new URL(home.address).host}` })
    .getByRole('button', { name: 'Connect' })
    .click()
  // The dialog went by the address, but the label of the link becomes the name in the list.
  await expect(serverButton(page, 'Study')).toBeVisible()
  await chatOf(page).ready()

  // Another window for the same server knows it by the same name, and leaves what was written there to this one.
  await serverButton(page, 'Study').click()
  // A popup is announced once. Waiting has to begin before the click that opens it.
  const opened = page.waitForEvent('popup')
  await page.getByRole('listitem').filter({ hasText: 'Study' }).getByRole('button', { name: 'Open in a new window' }).click()
  const second = await opened
  await chatOf(second).ready()
  await chatOf(second).field.fill('Water the plants')
  // With "runBeforeUnload" the page may do its last work, such as saving a draft, and "close"
  // returns without waiting for the end. So the event is awaited beside it.
  await Promise.all([second.waitForEvent('close'), second.close({ runBeforeUnload: true })])
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'New session', exact: true }).click()
  // The draft of the closed window turns up in a new session of this one: both know the same
  // server, and share what was written for it.
  await expect(chatOf(page).field).toHaveText('Water the plants')

  // What comes before this line runs in Firefox, too. Just the browser panel below is left out.
  skipFirefox(page, 'the desktop application is no Firefox')
  // "localhost" is the machine at home, and the desktop application leads there.
  const pages = { '/': '', '/rolls': `<output></output><script>document.querySelector('output').value = location.hostname</script>` }
  // The address is known once the server listens, and the link needs it. "servePages" looks into
  // this object at each request, so the page that is put in on the next line is the one it serves.
  const site = await servePages(pages)
  pages['/'] = `<h1>Bread of the day</h1><a href="${site.address}/rolls">Rolls</a>`
  await togglePanel(page, 'Browser')
  await page.getByRole('combobox', { name: 'Address' }).fill(site.address)
  await page.keyboard.press('Enter')
  // The page stands in a frame inside the webview element, so it is reached through both.
  const there = page.locator('webview iframe').contentFrame()
  await expect(there.getByText('Bread of the day')).toBeVisible()
  // The field keeps the address as it was typed, with "localhost", wherever the page really comes
  // from.
  await expect(page.getByRole('combobox', { name: 'Address' })).toHaveValue(`${site.address}/`)
  // Its links say "localhost" and mean that machine, too.
  await there.getByRole('link', { name: 'Rolls' }).click()
  await expect(there.getByText('127.0.0.1')).toBeVisible()
  await expect(page.getByRole('combobox', { name: 'Address' })).toHaveValue(`${site.address}/rolls`)
  // The list has to match in length, too: one tunnel serves the first page and the one behind the
  // link.
  expect(await callsOf(page, 'desktop_dev_tunnel_open')).toMatchObject([
    { port: Number(new URL(site.address).port), baseUrl: home.address },
  ])
  site.stop()
})

test.describe('with a relay', () => {
  // This reaches the server at home through the "variables" fixture, before the test begins.
  test.use({ variables: { MORVALEN_RELAY_SERVICE: 'on' } })

  test('on the train a window works through the relay', async ({ page, home }) => {
    // Asked for without direct addresses, so the link leaves the window no way but the relay.
    const made = await fetch(`${home.address}/api/client-auth/pairing/sessions`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ label: 'Study', includeDirect: false }),
    })
    const { connectUrl } = (await made.json()) as { connectUrl: string }
    await useHost(page, 'desktop')
    await page.goto('/')
    // No name is given, and the label of the link, "Study", is used below.
    await addServer(page, connectUrl)
    // Nothing reaches the server but by its relay.
    await page.route(
      (url) => url.origin === home.address && url.pathname !== '/relay',
      (route) => route.abort(),
    )
    await serverButton(page, 'Local').click()
    await page.getByRole('button', { name: 'Work with Study' }).click()
    await expect(serverButton(page, 'Study')).toBeVisible()
    const chat = chatOf(page)
    await chat.ready()
    // Sending and seeing the answer takes requests and events in both directions, so more than the
    // start is shown to work by way of the relay.
    await chat.send('/show')
    await expect(page.getByRole('article', { name: 'You', exact: true })).toBeVisible()
    await expect(page.getByRole('main')).toContainText('permission')
  })
})

test('a window whose usual server is away begins with the one of this computer', async ({ page }) => {
  // Nothing answers at this address, so the start with the usual server has to fail.
  const attic = { id: 'attic', label: 'Attic', url: 'http://localhost:1' }
  await useHost(page, 'desktop', { hosts: { hosts: [attic], defaultHostId: 'attic' } })
  await page.goto('/')
  await expect(page.getByRole('heading', { name: 'Your server does not answer' })).toBeVisible()
  // No restart is needed: the same page goes on with the server of this computer.
  await page.getByRole('button', { name: 'This computer' }).click()
  await expect(serverButton(page, 'Local')).toBeVisible()
  await chatOf(page).ready()
})

test('a server that has moved is the same at its new address, though another one has the former', async ({ page, server, home }) => {
  const { serverId } = (await (await fetch(`${home.address}/health`)).json()) as { serverId: string }
  // The id is that of the server at home, but the address is that of the shared server. So
  // somebody does answer there, just not the one that is meant.
  const moved = { id: 'home', label: 'Home', url: server.address, serverId }
  await useHost(page, 'desktop', { hosts: { hosts: [moved], defaultHostId: 'home', initialHostChoiceCompleted: true } })
  await page.goto('/')
  await page.getByRole('button', { name: 'Another server' }).click()
  // The field begins empty: the former address leads to another server now and would be no help.
  await expect(page.getByLabel('Address or link of the server')).toHaveValue('')
  await page.getByLabel('Address or link of the server').fill(home.address)
  await page.keyboard.press('Enter')
  await expect(serverButton(page, 'Home')).toBeVisible()
  const { hosts } = await page.evaluate(() => JSON.parse(localStorage.getItem('morvalen.host.hosts')!) as { hosts: unknown[] })
  // Still a single entry, with its id, label and "serverId" as before. The new address replaces
  // the old one, and no second "Home" is added beside it.
  expect(hosts).toEqual([{ ...moved, url: home.address, apiUrl: home.address }])
})

test('the first start asks where agents shall work', async ({ page, home }) => {
  await useHost(page, 'desktop')
  // The query plays the outcome of a start at which no server has been chosen yet.
  await page.goto('/?boot=null-not-configured')
  await expect(page.getByRole('heading', { name: 'Where shall your agents work?' })).toBeVisible()
  await expect(page.getByText('Waiting for it.')).toBeVisible()
  await page.getByRole('button', { name: 'On another machine' }).click()
  await page.getByLabel('Address or link of the server').fill('http://localhost:1')
  await page.keyboard.press('Enter')
  // A wrong address leaves the form open, so the next one can be filled in over it.
  await expect(page.getByText('Does not answer')).toBeVisible()
  // Whoever made that server public has sent its link.
  const started = await fetch(`${home.address}/api/morvalen/tunnel/start`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ provider: 'local', mode: 'quick' }),
  })
  // The answer carries a link, and the form takes it in the same field as an address.
  await page.getByLabel('Address or link of the server').fill(((await started.json()) as { connectUrl: string }).connectUrl)
  await page.getByLabel('Name (optional)').fill('Study')
  await page.keyboard.press('Enter')
  await expect(serverButton(page, 'Study')).toBeVisible()
  await chatOf(page).ready()
})

/** The demonstration agent, started the way an installed OpenCode is. */
const installedProgram = `#!/usr/bin/env node
const { mkdirSync, writeFileSync } = require('node:fs')
const folder = process.env.XDG_STATE_HOME + '/opencode'
const variables = { MORVALEN_AGENT_PORT: '0', MORVALEN_AGENT_DATA: folder, MORVALEN_AGENT_SECRET: 'secret', MORVALEN_AGENT_PARENT: '1' }
const agent = require('node:child_process').spawn(process.execPath, [${JSON.stringify(fileURLToPath(new URL('../dist/server/agent.js', import.meta.url)))}], {
  env: { ...process.env, ...variables }, stdio: ['pipe', 'pipe', 'inherit'],
})
agent.stdout.on('data', (line) => {
  const port = /"port": ?(\\d+)/.exec(line)?.[1]
  mkdirSync(folder, { recursive: true })
  const service = { url: 'http://127.0.0.1:' + port, pid: agent.pid, password: 'secret' }
  if (port) writeFileSync(folder + '/service.json', JSON.stringify(service))
})
`

test('the first start tells how to install OpenCode, and goes on with it', async ({ page, home }) => {
  await useHost(page, 'desktop')
  // This page comes from the server at home and not from the shared one, because the program is
  // put into the home folder of that server.
  await page.goto(`${home.address}/?boot=null-not-configured`)
  // Waits until the page tells how to install, so that the program appears while the page is
  // already waiting for it.
  await expect(page.getByRole('button', { name: 'Other ways to install it' })).toBeVisible()
  const folder = join(home.home, '.opencode/bin')
  await mkdir(folder, { recursive: true })
  // The mode makes the script executable. Without it the server could not start what it finds.
  await writeFile(join(folder, 'opencode'), installedProgram, { mode: 0o755 })
  // It is tried first, then started, and the window begins anew.
  const readProgram = async () => (await fetch(`${home.address}/api/config/opencode-resolution`)).json()
  // The source "settings" says that the found path has been saved. Before, the setting was empty,
  // as "startServer" had written it.
  await expect.poll(readProgram, { timeout: 60_000 }).toMatchObject({ source: 'settings', resolved: join(folder, 'opencode') })
  // This server served the page, so the window calls it "Local" although the fixture is named
  // "home".
  await expect(serverButton(page, 'Local')).toBeVisible({ timeout: 60_000 })
  await chatOf(page).ready()
})

test('a machine is reached over SSH, and a choice that is called off moves no window', async ({ page, home, machine }) => {
  // Each of three connections takes its steps.
  test.slow()
  // The server at home plays the one that already runs on the machine, so its port is what the
  // form asks for.
  const port = Number(new URL(home.address).port)
  await page.context().addInitScript(() => void Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  await useHost(page, 'desktop')
  await page.goto('/')
  await openSettings(page, 'Devices and servers')
  await page.getByRole('button', { name: 'Add a machine' }).click()
  // The option goes in front of "ada@" and forbids the one way to sign in that the machine
  // accepts. The first connection is meant to fail.
  await page.getByLabel('SSH command').fill(machine.command.replace('ada@', '-o PubkeyAuthentication=no ada@'))
  await page.getByLabel('Name (optional)').fill('Attic')
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('button', { name: 'One runs already' }).click()
  await page.getByRole('button', { name: 'Save changes' }).click()
  // A server that runs already can't be found without its port, so the form refuses to save until
  // there is one.
  await expect(page.getByRole('alert')).toContainText('Enter the port')
  // A plain text field has the role "textbox" and a number field "spinbutton". Either will do.
  await page
    .getByRole('textbox', { name: 'Port there' })
    .or(page.getByRole('spinbutton', { name: 'Port there' }))
    .fill(String(port))
  await page.getByRole('button', { name: 'Save changes' }).click()
  // Saving adds the machine to the list but does not connect to it.
  await expect(page.getByText('Not connected')).toBeVisible()
  await page.keyboard.press('Escape')

  // Begins at "Local", so it can be used again after a failed or called off choice. It returns
  // while the connection is still being made.
  const choose = async () => {
    await serverButton(page, 'Local').click()
    await page.getByRole('button', { name: 'Work with Attic' }).click()
    await expect(page.getByRole('status').filter({ hasText: 'Connecting to Attic' })).toBeVisible()
  }
  await choose()
  // The words of the SSH client reach the user as they are.
  await expect(page.getByRole('alert')).toContainText('Permission denied (publickey)')
  await page.keyboard.press('Escape')
  await openSettings(page, 'Devices and servers')
  await page.getByRole('button', { name: 'Edit Attic' }).click()
  // The command without the option takes the place of the one that failed. The entry stays, with
  // its name and port.
  await page.getByLabel('SSH command').fill(machine.command)
  await page.getByRole('button', { name: 'Save changes' }).click()
  await expect(page.getByLabel('SSH command')).toHaveCount(0)
  await page.keyboard.press('Escape')

  await choose()
  // Called off halfway: the connection has to be taken down again, and the window must not move
  // once it would have been ready.
  await page.keyboard.press('Escape')
  // Exactly one such call by now, so the failed attempt before has not added one.
  await expect.poll(() => callsOf(page, 'desktop_ssh_disconnect')).toHaveLength(1)
  await expect(serverButton(page, 'Local')).toBeVisible()
  await choose()
  await expect(serverButton(page, 'Attic')).toBeVisible()
  const chat = chatOf(page)
  await chat.ready()
  await chat.send('/show')
  await expect(page.getByRole('main')).toContainText('permission')

  // The shell leads a further window there, by whatever port.
  await serverButton(page, 'Attic').click()
  const opened = page.waitForEvent('popup')
  await page.getByRole('listitem').filter({ hasText: 'Attic' }).getByRole('button', { name: 'Open in a new window' }).click()
  const second = await opened
  await expect(serverButton(second, 'Attic')).toBeVisible()
  await chatOf(second).ready()
  // The further window takes one call to the shell, and the steps before it have made none of this
  // kind.
  expect(await callsOf(page, 'desktop_ssh_open')).toHaveLength(1)
})

test('a page in a browser sends nothing to another server that answers at its address, and begins anew once nothing is half typed', async ({
  page,
  server,
  home,
}) => {
  // Takes whatever has an address, so the servers and the way itself would do alike.
  const portOf = ({ address }: { address: string }) => Number(new URL(address).port)
  // The page knows the address of the way and not that of the server behind it. So the server can
  // be changed while the address stays the same.
  const way = await openWay(portOf(server))
  await page.goto(way.address)
  const chat = chatOf(page)
  await chat.ready()
  const search = page.getByRole('dialog').getByRole('combobox')
  await page.keyboard.press('ControlOrMeta+p')
  // Its files have come by then.
  await expect(search).toBeFocused()
  await page.keyboard.press('Escape')
  await way.cut()
  // Sent while nothing answers, so the message has to wait in the page. It belongs to the server
  // that was there before.
  await chat.send('Water the plants')
  await page.keyboard.press('ControlOrMeta+p')
  await search.fill('Half a word')
  // The way leads to the server at home now. For the page it looks as if the connection had come
  // back at the same address.
  await way.mend(portOf(home))
  await expect(page.getByText('Another server answers at this address now')).toBeVisible()
  // The page knows of the other server but does not reload yet, as that would lose these words.
  await expect(search).toHaveValue('Half a word')
  // Emptying the field is what lets the page begin anew, so waiting for the load has to start
  // first.
  const reloaded = page.waitForEvent('load')
  await search.fill('')
  await reloaded
  await expect(page.getByText('kept for it, and has not been sent to this one')).toBeVisible()
  // The message that waits is neither sent here nor put into the field as a draft.
  await chat.expectEmpty()
  // A draft for the second server, which must not end up with the first one below.
  await chat.field.fill('Another draft')
  await way.cut()
  await way.mend(portOf(server))
  await page.reload()
  // Back with its own server, the kept message is sent. A single pattern allows a single prompt,
  // so it has arrived once and the other draft has not been sent after it.
  await expect(chat.prompts).toHaveText(/Water the plants/)
  await way.cut()
})
