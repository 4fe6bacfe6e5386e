/*
 * Runs a browser window against a second server that it is meant to reach through a relay. Each
 * test starts that home server, fetches from it the way through the relay, and puts the resulting
 * host into the window's desktop settings before the page opens. From there the tests differ: one
 * frees the direct address while keys and a streamed text are under way, the other two hand over a
 * token that the server won't take and follow the way back in. The page is closed before the
 * server stops.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { connectionCandidates, pairingCreated } from '../src/contract/devices'
import { chatOf } from './composer'
import { skipFirefox } from './engine'
import { useHost } from './hosts'
import { pairThroughRelay, wayThroughRelay } from './relay-way'
import { startServer } from './server'
import { expect, openWindow, startWorkspace, test } from './workspace'

// The notebook on the train: its window works with the computer at home, which it reaches through a relay only.

const typed = 'every letter of a long line that somebody writes while the notebook comes home'

test('a window works with its server through the relay, and on its own network directly, without losing a letter', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  skipFirefox(page, 'the sockets of the relay end there, too, when a test cuts off the address')
  test.slow()
  expectedErrors.push(/ERR_FAILED/)
  const home = await startWorkspace({ MORVALEN_RELAY_SERVICE: 'on', MORVALEN_ALLOWED_ORIGINS: workspace.address })
  try {
    const session = await home.agent.createSession({ title: 'At home' })
    await home.agent.show(session, 'images')
    await home.agent.idle(session)
    const direct = `${home.address}/**`
    // Cuts the page off from the direct address, which leaves it the relay. Only requests of the
    // page are caught: the fetch calls of pairThroughRelay run in Node and still get through. The
    // aborted ones are what ERR_FAILED above allows for.
    await page.route(direct, (route) => route.abort())
    const host = { ...(await pairThroughRelay(home)), apiUrl: home.address }
    await useHost(page, 'desktop', { hosts: { hosts: [host], defaultHostId: 'home', initialHostChoiceCompleted: true } })
    await openWindow(page, session)
    const chat = chatOf(page)
    await chat.ready()
    await expect(page).toHaveTitle('harbor · Home · Morvalen')
    const picture = page.getByRole('img', { name: 'hills.png' })
    await expect(picture).toHaveJSProperty('complete', true)

    await page.getByRole('button', { name: 'Terminal' }).click()
    await page.keyboard.type('cat > typed.txt\n')
    await home.agent.show(session, 'stream seconds=8 rate=25')
    // Listening starts before the address is freed. Begun later, the wait could miss the one
    // request that shows the window has found the direct way.
    const way = page.waitForRequest((request) => request.url().startsWith(`${home.address}/auth/url-token`))
    await page.unroute(direct)
    // Not awaited, so that the keys keep coming while the window changes its way: 78 signs at 80
    // ms each take about six seconds. Awaiting it here would finish the line before the resume
    // event is even sent.
    const writing = page.keyboard.type(typed, { delay: 80 })
    await page.evaluate(() => window.dispatchEvent(new Event('morvalen:system-resume')))
    await way
    await writing
    await page.keyboard.press('Enter')
    // After Enter the line is empty, so Control+D ends the input of cat, and the shell gets its
    // prompt back.
    await page.keyboard.press('Control+D')
    await expect.poll(() => readFile(join(home.project, 'typed.txt'), 'utf8')).toBe(`${typed}\n`)
    // Four rounds of a text and a bit, of which no piece is missing or there twice.
    await expect(page.getByRole('heading', { name: 'The bread of the day' })).toHaveCount(5)
    await expect(page.getByText('Some salt keeps it from being dull. The oven does the rest.')).toHaveCount(4)
    await expect(page.getByText('Flour and water make dough, and', { exact: true })).toBeVisible()
  } finally {
    // The page would go on looking for its server.
    await page.close()
    await home.stop()
  }
})

test('a device that has no right any more signs in again, also through the relay', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/401/, /Sign in first/)
  const password = 'green hills at noon'
  const home = await startServer({
    MORVALEN_RELAY_SERVICE: 'on',
    MORVALEN_UI_PASSWORD: password,
    MORVALEN_ALLOWED_ORIGINS: workspace.address,
  })
  try {
    const post = { method: 'POST', body: JSON.stringify({ password, issueClientToken: true }) }
    const { clientToken } = (await (await fetch(`${home.address}/auth/session`, post)).json()) as { clientToken: string }
    const answer = await fetch(`${home.address}/api/client-auth/connection/candidates`, {
      headers: { authorization: `Bearer ${clientToken}` },
    })
    const relay = wayThroughRelay(connectionCandidates.parse(await answer.json()).candidates)
    // The token fetched above only serves to read the candidates. The window gets words that are
    // no token at all, so the server must turn it away and the password is asked for.
    const host = { id: 'home', label: 'Home', url: 'relay:home', clientToken: 'of a device that was removed', relay }
    await useHost(page, 'desktop', { hosts: { hosts: [host], defaultHostId: 'home', initialHostChoiceCompleted: true } })
    await page.goto('/')
    await page.getByLabel('Password', { exact: true }).fill(password)
    await page.keyboard.press('Enter')
    await chatOf(page).ready()
    // The reload shows that the new sign-in was kept: the chat gets ready again without the
    // password being filled in a second time.
    await page.reload()
    await chatOf(page).ready()
    await expect(page).toHaveTitle(/Home/)
  } finally {
    await page.close()
    await home.stop()
  }
})

test('a device that was removed from a server without a password comes back by a new link', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/401/)
  const home = await startWorkspace({ MORVALEN_RELAY_SERVICE: 'on', MORVALEN_ALLOWED_ORIGINS: workspace.address })
  try {
    const host = { ...(await pairThroughRelay(home)), clientToken: 'of a device that was removed' }
    await useHost(page, 'desktop', { hosts: { hosts: [host], defaultHostId: 'home', initialHostChoiceCompleted: true } })
    await page.goto('/')
    await expect(page.getByRole('dialog', { name: 'Add this device again' })).toBeVisible()
    // Without a password on the server there is nothing to sign in with, so the dialog for a new
    // link must stand alone.
    await expect(page.getByLabel('Password', { exact: true })).toHaveCount(0)
    const made = await fetch(`${home.address}/api/client-auth/pairing/sessions`, {
      method: 'POST',
      body: JSON.stringify({ includeDirect: false }),
    })
    await page.getByLabel('Link from there').fill(pairingCreated.parse(await made.json()).connectUrl)
    await page.keyboard.press('Enter')
    await chatOf(page).ready()
    await page.reload()
    await chatOf(page).ready()
    await expect(page).toHaveTitle(/Home/)
  } finally {
    await page.close()
    await home.stop()
  }
})
