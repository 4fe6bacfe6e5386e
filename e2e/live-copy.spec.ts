/*
 * Compares windows that missed something with what the server holds, after sleep, lost lines and
 * restarts. The first test puts a way between window and server that can be stalled, cut and
 * mended, lets the agent work meanwhile, and then holds the window against a fresh one that is
 * connected directly. Further tests cover pictures whose requests fail or hang, eight tabs on one
 * server, and an agent process that is lost in the middle of an answer.
 */
import type { Page } from '@playwright/test'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { openWay } from './way'
import { expect, openWindow, startWorkspace, test, type Workspace } from './workspace'

/** The messages and the sessions that a window shows, without their times. */
function readWindow(page: Page) {
  // The function runs in the browser and can use nothing from the test around it. It returns plain
  // data, which can be compared between two pages.
  return page.evaluate(() => {
    const textsOf = (selector: string) => [...document.querySelectorAll(selector)].map((element) => element.textContent)
    return {
      messages: [...document.querySelectorAll<HTMLElement>('[data-message-id]')].map(({ dataset }) => dataset.messageId),
      texts: textsOf('[data-searched-text], [data-message-text-export-source]'),
      // The order of sessions follows the window's clock, which the test sets hours ahead of the server's.
      sessions: textsOf('[data-session-row-main]')
        .map((text) => /Session [a-z]+ \d/.exec(text)?.[0])
        .sort(),
    }
  })
}

test('after sleep, time offline and a restart a window shows what a fresh one shows', async ({
  page,
  browser,
  workspace,
  expectedErrors,
}) => {
  // Triples the time the test may take, as its waits of up to 30 seconds would not fit otherwise.
  test.slow()
  // Requests fail while the way is cut, and the window asks for sessions that went meanwhile.
  expectedErrors.push(/ERR_|WebSocket|status of 50|OpenCode is not running|transport failure|Failed to fetch/, /404.*\/api\/session\//)
  const { agent, address } = workspace
  const sessionID = await agent.createSession({ title: 'Session main 0' })
  let other = await agent.createSession({ title: 'Session other 0' })
  // The page under test goes through the way, while the agent's client and the fresh window use
  // the server's own address. Cutting the way therefore disturbs that one page alone.
  const way = await openWay(Number(new URL(address).port))
  // Installed before the page is opened, so that the timers the program sets at its start also
  // obey the test's clock.
  await page.clock.install()
  await page.goto(`${way.address}/?session=${sessionID}`)
  // A page made from the browser gets a context of its own, so neither the offline mode nor the
  // moved clock reaches it. The viewport is the same because the size may decide what is drawn.
  const fresh = await browser.newPage({ baseURL: address, viewport: page.viewportSize() })

  let round = 0
  /** What another device does meanwhile. */
  async function work(): Promise<void> {
    // Every round leaves traces with its number. After round 1 there are "Question 1", "Session
    // main 1" and "Session other 1", while "Session other 0" is deleted. A window that missed
    // adding, renaming or removing differs from the fresh one.
    round += 1
    await agent.prompt(sessionID, `Question ${round}`)
    await agent.idle(sessionID)
    await agent.client.session.update({ sessionID, title: `Session main ${round}` })
    await agent.client.session.remove({ sessionID: other })
    // The new id replaces the old one, so the next round deletes this session, and there are two
    // sessions after each round.
    other = await agent.createSession({ title: `Session other ${round}` })
  }

  async function expectSameAsFresh(): Promise<void> {
    // The fresh window is opened anew each time, so it owes nothing to what it was told live.
    await openWindow(fresh, sessionID)
    const slowly = { timeout: 30_000 }
    // First the fresh window must show the current round. Otherwise both windows could be equally
    // out of date and still match.
    await expect
      .poll(() => readWindow(fresh), slowly)
      .toMatchObject({
        texts: expect.arrayContaining([expect.stringContaining(`Question ${round}`)]),
        sessions: [`Session main ${round}`, `Session other ${round}`],
      })
    // Both windows are read again at each try, since either may still be drawing when the first
    // comparison is made.
    await expect(async () => expect(await readWindow(page)).toEqual(await readWindow(fresh))).toPass(slowly)
  }

  await expect(page.locator('[data-session-row-main]')).toHaveCount(2)
  await test.step('an hour asleep', async () => {
    // The way is stalled and not cut, so the window gets no sign that the line is dead. It has to
    // find that out after the clock has jumped.
    way.stall()
    await work()
    await page.clock.fastForward('01:00:00')
    await expectSameAsFresh()
  })

  await test.step('two hours offline, in which the server started again', async () => {
    await page.context().setOffline(true)
    await way.cut()
    await work()
    await workspace.restart()
    // Four steps of 30 minutes make the two hours. A jump fires each due timer at most once, so
    // several jumps give repeated attempts more than one turn.
    for (let step = 0; step < 4; step += 1) await page.clock.fastForward('30:00')
    // The way is mended before the browser goes online, so an attempt made at that moment can
    // already succeed.
    await way.mend()
    await page.context().setOffline(false)
    await expectSameAsFresh()
  })

  await test.step('live again', async () => {
    await work()
    await expectSameAsFresh()
  })
  await fresh.close()

  await test.step('another device archives a session and restores it', async () => {
    const request = { data: { directory: workspace.project, ids: [other], archivedAt: Date.now() } }
    for (const [call, rows] of [
      ['archive', 1],
      ['unarchive', 2],
    ] as const) {
      // The call goes straight to the server, past the window. Of the two rows one is left after
      // archiving, and both are back after restoring.
      await page.request.post(`${address}/api/morvalen/sessions/${call}`, request)
      // Before the window lists the sessions again by itself.
      await expect(page.locator('[data-session-row-main]')).toHaveCount(rows)
    }
  })

  await test.step('the session on screen is deleted unheard', async () => {
    // With the way cut first, the window cannot hear of the deletion. The restart follows, so the
    // window has to learn by asking that its session is gone, and then shows the draft.
    await way.cut()
    await agent.client.session.remove({ sessionID })
    await workspace.restart()
    await way.mend()
    await expect(page.getByRole('heading', { name: /What shall we work on/ })).toBeVisible({ timeout: 30_000 })
  })
  await way.cut()
})

/** A session whose answer has pictures of the project. */
async function showPictures(agent: Workspace['agent']): Promise<string> {
  // Waits until the answer is complete, so the tests that follow deal with loading the pictures
  // and not with an answer still being written.
  const session = await agent.createSession()
  await agent.show(session, 'images')
  await agent.idle(session)
  return session
}

test('a picture of an answer that was lost with the line is there once the server answers again', async ({
  page,
  context,
  expectedErrors,
  workspace: { agent },
}) => {
  expectedErrors.push(/ERR_|WebSocket|Failed to/)
  const session = await showPictures(agent)
  const picture = '**/api/fs/raw?*'
  // The first request for a picture takes the browser offline and then fails. Handled only once,
  // the route lets the later attempt through to the server.
  await page.route(picture, (route) => context.setOffline(true).then(() => route.abort()), { times: 1 })
  // The wait for the failure starts together with opening the window, as the request may fail
  // before the window counts as open. Only then does the line come back.
  await Promise.all([page.waitForEvent('requestfailed', (request) => request.url().includes('/api/fs/raw?')), openWindow(page, session)])
  await context.setOffline(false)
  await expect(page.getByRole('button', { name: 'hills.png' })).toBeVisible()
})

test('a picture that waits on a dead connection is loaded anew once the server is back', async ({
  page,
  context,
  expectedErrors,
  workspace: { agent },
}) => {
  expectedErrors.push(/ERR_|WebSocket|Failed to/)
  const session = await showPictures(agent)
  const calls = ['**/markdown-image-grants?*', '**/api/fs/raw?*']
  // The handlers note that a call came and then neither answer, pass on nor abort it, so the
  // request hangs. Each does so once, and the repeated call goes through.
  const asked = calls.map((call) => new Promise<void>((resolve) => void page.route(call, () => resolve(), { times: 1 })))
  await openWindow(page, session)
  // The order matters: the grant is asked for before the picture itself. Each is left hanging in
  // turn, and the short time offline is the sign to load it anew.
  for (const isAsked of asked) {
    await isAsked
    await context.setOffline(true)
    await context.setOffline(false)
  }
  await expect(page.getByRole('button', { name: 'hills.png' })).toBeVisible()
})

for (const connection of ['web sockets', 'server-sent events']) {
  test(`eight tabs of one browser live side by side on ${connection}`, async ({ context, workspace, expectedErrors }) => {
    test.slow()
    // Windows turn there when the server has not answered for long, as with eight of them on a busy machine.
    expectedErrors.push(/models\.dev/)
    const { agent } = workspace
    const sessionID = await agent.createSession({ title: 'Seen everywhere', model: 'steady' })
    if (connection !== 'web sockets') {
      expectedErrors.push(/WebSocket/)
      // Every web socket is closed as soon as it is opened, in all tabs of the context, which
      // leaves the windows to the server-sent events.
      await context.routeWebSocket(/./, (socket) => socket.close())
    }
    const pages = await Promise.all(Array.from({ length: 8 }, () => context.newPage()))
    // A browser opens only six lasting connections to a server, over all tabs: whatever holds one takes it from the others.
    await Promise.all(pages.map((page) => openWindow(page, sessionID)))
    // On a busy machine the last of eight windows takes its time.
    const expectEverywhere = async (text: string) => {
      await Promise.all(pages.map((page) => expect(page.getByText(text).first()).toBeVisible({ timeout: 60_000 })))
    }
    // This prompt comes from outside the browser, so all eight tabs must learn of it from the
    // server.
    await agent.prompt(sessionID, 'Is anybody there?')
    await expectEverywhere('Is anybody there?')
    // One of them may have read for the others.
    for (const page of pages.splice(0, 4)) await page.close()
    // Four tabs have been taken out of the array and closed. The last of the remaining four
    // writes, which shows that the live connection outlasts the tabs that went.
    const composer = pages.at(-1)!.getByRole('textbox', { name: 'Message' })
    await composer.fill('Sent by the last tab')
    await composer.press('Enter')
    // The helper reads the same array, which now holds four pages, so no closed tab is asked.
    await expectEverywhere('Sent by the last tab')
  })
}

test('a window says when OpenCode is lost in the middle of an answer, and then shows the rest', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/status of 50|OpenCode is not running/)
  // The agent is started from the built program, so the build has to exist before this test runs.
  const program = fileURLToPath(new URL('../dist/server/agent.js', import.meta.url))
  const env = { HOME: workspace.home, MORVALEN_AGENT_DATA: join(workspace.home, 'opencode'), MORVALEN_AGENT_PARENT: '1' }
  const openCode = spawn(process.execPath, [program], { env })
  // The first output of the process is JSON that holds its port. Waiting for it also makes sure
  // that the process is up before the way leads to it.
  const way = await openWay(JSON.parse(String(await once(openCode.stdout, 'data'))).port)
  // Here the way lies between server and agent, not between window and server. Cutting it leaves
  // the page connected, so the page can be told of the loss.
  const { agent, address, stop } = await startWorkspace({ OPENCODE_URL: way.address.replace('localhost', '127.0.0.1') })
  try {
    const sessionID = await agent.createSession({ model: 'steady' })
    await page.goto(`${address}/?session=${sessionID}`)
    await expect(page.getByRole('button', { name: 'Model: Steady' })).toBeVisible()
    await agent.show(sessionID, 'stream seconds=4')
    // The heading proves that the answer has begun, so the cut falls into its four seconds and not
    // before it.
    await expect(page.getByRole('heading', { name: 'The bread of the day' }).first()).toBeVisible()
    await way.cut()
    const notice = page.getByText('OpenCode does not answer')
    await expect(notice).toBeVisible()
    await way.mend()
    await expect(notice).toBeHidden()
    // The notice going away is not enough. The button to copy the answer shows that the rest of it
    // has arrived too.
    await expect(page.getByRole('button', { name: 'Copy answer' })).toBeVisible()
  } finally {
    // The window closes first, then the server stops, and the agent it depends on ends after that.
    // In the finally block this also happens when a check fails, so no process is left behind.
    await page.close()
    await stop()
    openCode.kill()
    await way.cut()
  }
})
