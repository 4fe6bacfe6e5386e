/*
 * Tests what appears above the message field: the queue, strips with a next step, commands in the
 * background, side conversations and the prompt that is read back. A test prepares a session
 * through the agent, acts in the page as a user would, and then compares what the page shows with
 * what the agent has received. Where a state lasts only a moment, a request is held back, refused
 * or cut off, so that the state can be looked at. Several tests press where something else stood
 * just before, and count the requests that follow.
 */
import type { Locator, Page, Route } from '@playwright/test'
import { join } from 'node:path'
import { expectNoBarriers } from './barriers'
import { chatOf, openBusyChat, readPrompts } from './composer'
import { pressAgain } from './panels-and-settings'
import { composerOf } from './requests'
import { expect, git, openWindow, test, type Workspace } from './workspace'

async function send(page: Page, text: string): Promise<void> {
  await composerOf(page).fill(text)
  await page.keyboard.press('Enter')
}

async function promptsOf({ agent }: Workspace, sessionID: string): Promise<string[]> {
  // Prompts that come from a command are left out: "/show error" is sent in a test below and
  // doesn't appear in the list it compares. An empty array adds nothing to the result, a text adds
  // one entry.
  return (await readPrompts(agent, sessionID)).flatMap(({ metadata, text }) => (metadata?.command ? [] : text))
}

async function sendInTurn(page: Page, queue: Locator, texts: string[]): Promise<void> {
  for (const text of texts) {
    await send(page, text)
    // The next text is sent only when this one is in the queue, which fixes their order.
    await expect(queue).toContainText(text)
  }
}

test('queued messages can be arranged, outlast the window and go out in order', async ({ page, workspace }) => {
  const { agent } = workspace
  const {
    chat: { queue },
    session: sessionID,
  } = await openBusyChat(page, agent)
  const rows = queue.getByRole('listitem')
  await sendInTurn(page, queue, ['one', 'two', 'three', 'four'])
  // The second press of the double click must not take another message along: three rows have to
  // be left.
  await rows.nth(3).getByRole('button', { name: 'Remove from the queue' }).dblclick()
  await rows.nth(1).getByRole('button', { name: 'Edit' }).click()
  await expect(composerOf(page)).toHaveText('two')
  await send(page, 'two, edited')
  // An edited message keeps its place.
  await expect(rows).toHaveText([/^one/, /^two, edited/, /^three/])
  await expect(rows.nth(1).getByRole('button', { name: 'Edit' })).toBeEnabled()
  await expectNoBarriers(queue)

  // The wait is set up before the drag, so that a quick answer can't be missed.
  const saved = page.waitForResponse(/\/order/)
  // Hovering puts the pointer on the handle, and the bare press after it starts the drag there.
  await rows.first().getByRole('button', { name: 'Move in the queue' }).hover()
  await page.mouse.down()
  const { x, y } = (await rows.last().boundingBox())!
  // The way is made in ten moves, as a hand would make it, and ends in the last row. "one" thereby
  // goes from the first place to the last.
  await page.mouse.move(x + 20, y + 16, { steps: 10 })
  await page.mouse.up()
  await saved
  // Loaded anew only after the order was saved, so what it shows comes from the server.
  await openWindow(page, sessionID)
  await expect(rows).toHaveText([/^two, edited/, /^three/, /^one/])

  // Without a window the server has to send the queue by itself once the running answer is
  // interrupted.
  await page.close()
  await agent.client.session.interrupt({ sessionID })
  await expect.poll(() => promptsOf(workspace, sessionID), { timeout: 20_000 }).toEqual(['two, edited', 'three', 'one'])
})

test('over a slow line, too, "Undo" brings back the message that was removed last', async ({ page, workspace }) => {
  const {
    chat: { queue },
  } = await openBusyChat(page, workspace.agent)
  await sendInTurn(page, queue, ['one', 'two', 'three'])
  const rows = queue.getByRole('listitem')
  const undo = page.getByRole('button', { name: 'Undo' })
  // Finds the row by its text, because the rows move up when one is removed.
  const remove = (text: string) => rows.filter({ hasText: text }).getByRole('button', { name: 'Remove from the queue' }).click()
  await remove('one')
  await expect(undo).toBeVisible()
  // The empty function is there for the type checker, which can't see that the promise assigns the
  // real one at once.
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  // Set only after "one" is gone, so it is the removal of "two" alone that waits for its answer.
  await page.route('**/items/*', (route) => answered.then(() => route.fallback()))
  await remove('two')
  // That of the first one goes behind it.
  await expect(undo).toHaveCount(2)
  // Pressed while the removal is still on its way. The answer that arrives afterwards must not
  // take the message out again.
  await undo.first().click()
  answer()
  await expect(rows).toHaveText([/^two/, /^three/])
})

test('a message is removed from its queue although the line breaks, or its user hears that it stays', async ({
  page,
  expectedErrors,
  workspace,
}) => {
  expectedErrors.push(/ERR_FAILED/, /status of 502/)
  const {
    chat: { queue },
  } = await openBusyChat(page, workspace.agent)
  await sendInTurn(page, queue, ['one', 'two', 'three'])
  const rows = queue.getByRole('listitem')
  const remove = (text: string) => rows.filter({ hasText: text }).getByRole('button', { name: 'Remove from the queue' }).click()
  // The server has done it, and the window doesn't hear of that.
  const breakOnce = async (route: Route) => {
    await route.fetch()
    await route.abort()
  }
  await page.route('**/items/*', breakOnce, { times: 1 })
  // A request that was aborted has no response, so the first one to be seen here is that of the
  // repeated attempt.
  const repeated = page.waitForResponse(/\/items\//)
  await remove('one')
  await repeated
  // "one" returns to the first place and not to the end.
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(rows).toHaveText([/^one/, /^two/, /^three/])

  // This time no attempt gets through, as the route isn't limited to one use.
  await page.route('**/items/*', (route) => route.fulfill({ status: 502 }))
  await remove('two')
  await expect(page.getByText('The message could not be taken from the queue')).toBeVisible()
  // A removal that failed must not be announced as done.
  await expect(page.getByText('Removed from the queue')).toBeHidden()
  await expect(rows).toHaveText([/^one/, /^two/, /^three/])
})

test('when an answer fails, the arrow key finds its prompt, and what is written next goes ahead of the queue', async ({
  page,
  workspace,
}) => {
  const {
    chat: { card, field, queue },
    session,
  } = await openBusyChat(page, workspace.agent)
  // The first entry is a command whose answer fails. Stopping the running answer lets it go out,
  // and its failure then halts the two behind it.
  await sendInTurn(page, queue, ['/show error', 'one', 'two'])
  await card.getByRole('button', { name: 'Stop' }).click()
  await expect(queue).toContainText('Waits until you send it or write something new')
  await field.click()
  await page.keyboard.press('ArrowUp')
  await expect(field).toHaveText('/show error')
  // The prompt that was found is cleared, or the new text would be added to it.
  await field.fill('')
  await page.keyboard.type('Try this instead')
  await page.keyboard.press('Enter')
  // The new message starts the queue again, but goes ahead of what was already waiting.
  await expect.poll(() => promptsOf(workspace, session), { timeout: 20_000 }).toEqual(['Try this instead', 'one', 'two'])
})

test('a waiting command whose answer gets lost runs again only when its user says so', async ({
  page,
  expectedErrors,
  workspace: { agent },
}) => {
  expectedErrors.push(/ERR_FAILED/, /Message send failed/)
  const {
    chat: { queue },
    session: sessionID,
  } = await openBusyChat(page, agent)
  // Holds for every call: the server carries the command out, and the page only sees a broken
  // line. A second run would therefore reach the agent and be counted below.
  await page.route(/\/api\/session\/[^/]+\/command/, async (route) => {
    await route.fetch()
    await route.abort()
  })
  await send(page, '/review the tests')
  await queue.getByRole('button', { name: 'Send' }).click()
  await expect(queue).toContainText('Not confirmed')
  // Removing the command and bringing it back must not wipe out the mark that its outcome is
  // unknown.
  await queue.getByRole('button', { name: 'Remove from the queue' }).click()
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(queue).toContainText('Not confirmed')

  // The session is free after this, so a queue that took the command for unsent would send it
  // again.
  await agent.client.session.interrupt({ sessionID })
  const readReviews = async () => (await readPrompts(agent, sessionID)).filter(({ text }) => text.includes('the tests'))
  await expect.poll(readReviews).toHaveLength(1)
  // After a stop the next one would go out within two seconds.
  await page.waitForTimeout(4_000)
  // Looks once and doesn't poll: after the pause there still has to be exactly one.
  expect(await readReviews()).toHaveLength(1)
  await expect(queue).toContainText('Not confirmed')
})

test('strips offer what can be done next', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/\/prompt/, /Message send failed/, /status of 404 .*\/message\//, /ERR_INTERNET_DISCONNECTED/, /WebSocket/)
  const { agent } = workspace
  const sessionID = await agent.createSession()
  await openWindow(page, sessionID)
  await send(page, 'Say hello')
  const suggestion = page.getByRole('button', { name: /Use the suggestion/ })
  const readLength = () =>
    page
      .locator('[data-scrollbar="chat"] > div')
      .first()
      .evaluate(async (content) => {
        // Two frames give the layout time to settle before the height is read.
        for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame)
        return content.clientHeight
      })
  // The small model is asked only after a pause.
  await expect(suggestion).toBeVisible({ timeout: 30_000 })
  // Read while the suggestion is visible, and compared with the height once it has been used.
  const length = await readLength()
  const text = await suggestion.locator('bdi').innerText()
  await suggestion.click()
  await expect(composerOf(page)).toHaveText(text)
  await expect(suggestion).toBeHidden()
  expect(await readLength(), 'the transcript stays where it is').toBe(length)
  await composerOf(page).clear()

  await test.step('the suggestion comes with the transcript, and not later, when it is known that the agent rests', async () => {
    let tell!: () => void
    const told = new Promise<void>((resolve) => (tell = resolve))
    // Holds back the answer that says which sessions are at work. The suggestion has to be visible
    // before tell() lets it through.
    await page.route('**/api/session/active*', (route) => told.then(() => route.continue()))
    await page.reload()
    await expect(page.getByText('I cannot answer that')).toBeVisible()
    await expect(suggestion).toBeVisible()
    tell()
  })
  await test.step('it is gone from the moment of sending, where somebody may tap to write on', async () => {
    let refuse!: () => void
    const refused = new Promise<void>((resolve) => (refuse = resolve))
    // The prompt is first held and then refused. In between the field is empty and the suggestion
    // gone, and after the refusal the text is back in the field.
    await page.route('**/prompt', (route) => refused.then(() => route.fulfill({ status: 500, json: { message: 'Refused' } })), { times: 1 })
    await send(page, 'and the times')
    await chatOf(page).expectEmpty()
    await expect(suggestion).toBeHidden()
    refuse()
    await expect(composerOf(page)).toHaveText('and the times')
    await composerOf(page).clear()
    await page.context().setOffline(true)
    // Before it knows, the window sends at once, and gets the message back.
    await expect(page.getByText('The server does not answer')).toBeVisible()
    await send(page, 'and the places')
    const takeBack = page.getByRole('button', { name: 'Take back', exact: true })
    await expect(takeBack).toBeVisible()
    await expect(suggestion).toBeHidden()
    await takeBack.click()
    await expect(composerOf(page)).toHaveText('and the places')
    // Back on the line before the next steps, which need the server.
    await page.context().setOffline(false)
    await composerOf(page).clear()
  })
  // Work that is open and has the verdict "done" brings up the strip that offers to finish it.
  const morvalen = { work: { state: 'open', openedAt: 1, openedBy: 'user' }, verdict: { done: true, generatedAt: Date.now() } }
  await page.request.post(`/api/morvalen/sessions/${sessionID}/metadata`, { data: { patch: { morvalen } } })
  const finish = page.getByRole('button', { name: 'Mark as done' }).last()
  await expect(page.getByText('This work looks finished')).toBeVisible()
  await expect(finish).toBeEnabled()
  // The second half meets the row that has come down.
  await page.getByRole('button', { name: 'Dismiss the suggestion' }).click()
  await expect(suggestion).toBeHidden()
  await pressAgain(page)
  // The strip has to be there still: a press that was meant for the row above must not have
  // finished the work.
  await finish.click()
  await expect(page.getByText('This work looks finished')).toBeHidden()

  const { data } = await agent.client.message.list({ sessionID, order: 'asc' })
  // The list is in ascending order, so this finds the first prompt, and everything from there on
  // is reverted.
  await agent.client.session.revert.stage({ sessionID, messageID: data.find(({ type }) => type === 'user')!.id })
  const reverted = page.getByRole('group', { name: 'Reverted messages' })
  await expect(reverted).toContainText('Say hello')
  await reverted.getByRole('button', { name: 'Restore' }).click()
  await expect(reverted).toBeHidden()

  await agent.client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'steady' } })
  await agent.show(sessionID, 'background')
  const shells = page.getByRole('group', { name: 'Commands in the background' })
  await shells.getByRole('button', { name: /^Stop/ }).click()
  await expect(shells).toBeHidden()
})

test('a press that was aimed at what stood there before takes no suggestion that comes under it', async ({
  page,
  workspace: { agent },
}) => {
  const sessionID = await agent.createSession()
  await agent.prompt(sessionID, 'Say hello')
  await agent.idle(sessionID)
  await openWindow(page, sessionID)
  // Not awaited here: the observer has to be watching before the suggestion is posted below.
  const pressed = page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        // An observer is called right after the change and before the next paint, so the press
        // comes before anybody could have seen the button.
        new MutationObserver((_changes, observer) => {
          const button = document.querySelector('[data-suggestion] button')
          if (!button) return
          observer.disconnect()
          // A detail of 1 makes it look like a press of the pointer. A click by keyboard has 0.
          button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
          resolve()
        }).observe(document.body, { childList: true, subtree: true })
      }),
  )
  const { data } = await agent.client.message.list({ sessionID, order: 'asc' })
  // Belongs to the last message, and is dated a minute ahead, so that it is newer than one made
  // during the test.
  const assist = { suggestion: 'And the others?', recap: '', forMessageID: data.at(-1)!.id, generatedAt: Date.now() + 60_000 }
  await page.request.post(`/api/morvalen/sessions/${sessionID}/metadata`, { data: { patch: { morvalen: { assist } } } })
  await pressed
  const suggestion = page.getByRole('button', { name: /Use the suggestion/ })
  // Had that press taken it, it would be gone.
  await suggestion.click()
  await expect(suggestion).toBeHidden()
})

test('a press on a command that has just ended stops no other one', async ({ page, workspace: { agent, project } }) => {
  const sessionID = await agent.createSession({ model: 'steady' })
  for (const _ of ['one', 'two', 'three']) await agent.show(sessionID, 'background')
  await openWindow(page, sessionID)
  const shells = page.getByRole('group', { name: 'Commands in the background' })
  await shells.getByRole('button', { expanded: false }).click()
  const stops = shells.getByRole('button', { name: /^Stop node/ })
  // The agent starts one after the other.
  await expect(stops).toHaveCount(3)
  // As soon as it can be pressed.
  await stops.last().click({ trial: true })
  const stopped: string[] = []
  // Counts what the page sends. The removal through the agent's client comes from the test itself
  // and isn't among it.
  page.on('request', (request) => request.method() === 'DELETE' && stopped.push(request.url()))

  const location = { directory: project }
  const { data } = await agent.client.shell.list({ location })
  await agent.client.shell.remove({ id: data.at(-1)!.id, location })
  // Looks again with each frame, so the press follows closely on the disappearance.
  await page.waitForFunction(() => document.querySelectorAll('[aria-label^="Stop node"]').length === 2)
  // Falls on the place of the command that has ended, and must do nothing.
  await page.mouse.down()
  await page.mouse.up()
  await stops.last().click()
  await expect(stops).toHaveCount(1)
  // The one request is that of the deliberate click. A second would mean that the stray press had
  // stopped a command, too.
  expect(stopped).toHaveLength(1)
})

test('a press that was meant for the only command does not stop a second one along', async ({ page, workspace: { agent } }) => {
  const sessionID = await agent.createSession({ model: 'steady' })
  await agent.show(sessionID, 'background')
  await openWindow(page, sessionID)
  const shells = page.getByRole('group', { name: 'Commands in the background' })
  // Leaves the pointer on the button of the only command, which turns into "Stop all" when a
  // second one starts.
  await shells.getByRole('button', { name: /^Stop node/ }).click({ trial: true })
  const stopped: string[] = []
  page.on('request', (request) => request.method() === 'DELETE' && stopped.push(request.url()))
  await agent.show(sessionID, 'background')
  await page.waitForFunction(() => [...document.querySelectorAll('button')].some(({ textContent }) => textContent === 'Stop all'))
  await page.mouse.down()
  await page.mouse.up()
  await shells.getByRole('button', { name: 'Stop all' }).click()
  await expect(shells).toBeHidden()
  // One request for each command, both from the deliberate click on "Stop all".
  expect(stopped).toHaveLength(2)
})

test('a command that has moved is stopped only by a press that was meant for it', async ({ page, workspace: { agent, project } }) => {
  const sessionID = await agent.createSession({ model: 'steady' })
  for (const _ of ['one', 'two', 'three', 'four', 'five']) await agent.show(sessionID, 'background')
  // The list scrolls, and is as high with one command less.
  await page.setViewportSize({ width: 1280, height: 440 })
  await openWindow(page, sessionID)
  const shells = page.getByRole('group', { name: 'Commands in the background' })
  await shells.getByRole('button', { expanded: false }).click()
  const stops = shells.getByRole('button', { name: /^Stop node/ })
  await expect(stops).toHaveCount(5)
  // The pointer rests on the first command. When that is removed the others move up, and the
  // second comes to lie under it.
  await stops.first().click({ trial: true })
  const stopped: string[] = []
  page.on('request', (request) => request.method() === 'DELETE' && stopped.push(request.url()))

  const location = { directory: project }
  const { data } = await agent.client.shell.list({ location })
  await agent.client.shell.remove({ id: data[0]!.id, location })
  await expect(stops).toHaveCount(4)
  await page.mouse.down()
  await page.mouse.up()

  // By what grows below it, and before that is drawn.
  await stops.first().click({ trial: true })
  // The growth, the press and the click happen in one task, with no frame in between. The page has
  // to notice the shift without waiting for one to be drawn.
  await stops.first().evaluate((stop) => {
    stop.closest<HTMLElement>('[data-writes-to]')!.style.paddingBottom = '2rem'
    stop.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    stop.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  })

  // Whoever scrolls has seen where it goes.
  await stops.first().click({ trial: true })
  await page.mouse.wheel(0, 200)
  await stops.last().click()
  await expect(stops).toHaveCount(3)
  // Of the three presses only the last, made after scrolling, may have sent a request.
  expect(stopped).toHaveLength(1)
})

test('a side question leaves its session alone, and is discarded or kept', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/\/prompt/, /500/, /status of 404 .*\/message\//)
  const { agent } = workspace
  const sessionID = await agent.createSession({ title: 'Main' })
  await agent.prompt(sessionID, 'The main work')
  await agent.idle(sessionID)
  await openWindow(page, sessionID)
  const sessions = async () => (await agent.client.session.list({})).data
  const panel = page.getByRole('dialog', { name: 'btw' })

  await send(page, '/btw ')
  await expect(panel).toContainText('Ask about this session')
  // Only the first question is refused, so the same text can be sent again below.
  await page.route('**/prompt', (route) => route.fulfill({ status: 500, json: { message: 'Refused' } }), { times: 1 })
  // The session that was created for the question has to be deleted when its prompt is refused.
  // The wait is set up before sending.
  const deleted = page.waitForResponse((response) => response.request().method() === 'DELETE')
  await send(page, 'Why so?')
  await deleted
  await expect(composerOf(page)).toHaveText('Why so?')
  expect(await sessions()).toHaveLength(1)

  const otherWindow = await page.context().newPage()
  await openWindow(otherWindow, sessionID)
  await composerOf(otherWindow).fill('For the main')
  await composerOf(page).press('Enter')
  await expect(panel.getByRole('log')).toContainText('Why so?')
  await expect(otherWindow.getByRole('dialog', { name: 'btw' })).toBeVisible()
  // The panel opens in this window, too, while somebody is writing. It must not take the focus, so
  // the words still land in the field for the main session.
  await otherWindow.keyboard.type(' agent')
  await expect(composerOf(otherWindow)).toHaveText('For the main agent')
  await composerOf(otherWindow).fill('')
  await otherWindow.close()
  // The side session carries the history of the main one along, but the panel shows only what was
  // asked on the side.
  await expect(panel.getByRole('log')).not.toContainText('The main work')
  await expect(page.getByRole('tab', { name: /Why so/ })).toBeHidden()
  // There are exactly two sessions at this point, so the one that isn't the main one is the side
  // conversation.
  const sideId = (await sessions()).find(({ id }) => id !== sessionID)!.id
  await agent.idle(sideId)
  // On a busy machine the event of a scroll comes when there is more below already.
  await panel.getByRole('log').evaluate((log) => {
    new MutationObserver(() => log.dispatchEvent(new Event('scroll'))).observe(log, { childList: true, subtree: true })
  })
  // Requests of the side session are answered in the panel: first a permission, then a form.
  await agent.client.permission.create({ sessionID: sideId, action: 'shell', resources: ['run aside'] })
  await panel.getByRole('button', { name: 'Allow once' }).click()
  await agent.client.session.form.create({ sessionID: sideId, title: 'Aside', fields: [{ key: 'word', type: 'string', required: true }] })
  // Submitted empty on purpose, to see that the required field is asked for.
  await panel.getByRole('button', { name: 'Submit' }).click()
  await expect(panel).toContainText('This needs an answer.')
  await expectNoBarriers(panel.getByRole('group', { name: 'Aside' }))
  await panel.getByRole('textbox').fill('yes')
  await page.keyboard.press('Enter')
  await expect(panel.getByRole('textbox')).toBeHidden()

  // Loaded anew: the side conversation has to be there still before it is discarded.
  await openWindow(page, sessionID)
  await panel.getByRole('button', { name: 'Discard the side conversation' }).click()
  await expect.poll(sessions).toHaveLength(1)

  await send(page, '/btw ')
  await expect(panel).toContainText('Ask about this session')
  await send(page, 'And this?')
  await expect(panel.getByRole('log')).toContainText('And this?')
  await panel.getByRole('button', { name: 'Keep as a session of its own' }).click()
  await expect(page.locator('[data-session-row-main]', { hasText: 'And this?' }).first()).toBeVisible()
  await expect(panel).toBeHidden()
  // Neither of the side questions has reached the main session.
  expect(await promptsOf(workspace, sessionID)).toEqual(['The main work'])
})

/** Beside a session that has worked. */
async function openSideQuestion(page: Page, agent: Workspace['agent']) {
  const sessionID = await agent.createSession({ title: 'Main' })
  await agent.prompt(sessionID, 'The main work')
  await agent.idle(sessionID)
  await openWindow(page, sessionID)
  const panel = page.getByRole('dialog', { name: 'btw' })
  // The command without a question only opens the panel. What is sent next goes to the side
  // conversation.
  await send(page, '/btw ')
  await expect(panel).toContainText('Ask about this session')
  return { sessionID, panel }
}

test('a side conversation stays with its session when that moves to another folder', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const { sessionID, panel } = await openSideQuestion(page, agent)
  await send(page, 'Why so?')
  await expect(panel.getByRole('log')).toContainText('I cannot answer')
  // The page is done with the question.
  await page.waitForFunction(() => !Object.keys(localStorage).some((key) => key.startsWith('morvalen.unsent.')))

  const worktree = join(workspace.home, 'elsewhere')
  await git(project, 'worktree', 'add', worktree)
  await agent.client.session.move({ sessionID, directory: worktree })
  await expect(page.getByRole('banner')).toContainText('elsewhere')
  // Sent after the move, and still has to reach the same side session and not a new one or the
  // main one.
  await send(page, 'And here?')
  const sideId = (await agent.client.session.list({})).data.find(({ id }) => id !== sessionID)!.id
  await expect.poll(() => promptsOf(workspace, sideId)).toContain('And here?')
  await agent.idle(sideId)
  await openWindow(page, sessionID)
  // The s flag lets the dot match line breaks, so both questions are found in their order.
  await expect(panel.getByRole('log')).toContainText(/Why so\?.*And here\?/s)
  expect(await promptsOf(workspace, sessionID)).toEqual(['The main work'])
})

test('what is written on the side while the first question is on its way stays there, also when the session moves', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  const worktree = join(workspace.home, 'elsewhere')
  // Prepared beforehand, so that the session can move while the question is still held.
  await git(project, 'worktree', 'add', worktree)
  const { sessionID, panel } = await openSideQuestion(page, agent)
  let answer!: () => void
  const held = new Promise<void>((resolve) => (answer = resolve))
  // The server gets the question at once, and only its answer to the page is held. The agent's
  // reply can therefore appear while the page still takes the question for unsent.
  await page.route('**/prompt', async (route) => {
    const response = await route.fetch()
    await held
    await route.fulfill({ response })
  })
  await send(page, 'Why so?')
  await expect(panel.getByRole('log')).toContainText('I cannot answer')

  await composerOf(page).fill('And')
  await agent.client.session.move({ sessionID, directory: worktree })
  await expect(page.getByRole('banner')).toContainText('elsewhere')
  // Typed key by key, as fill would replace the "And" that was written before the move.
  await composerOf(page).pressSequentially(' here?')
  answer()
  await page.waitForFunction(() => !Object.keys(localStorage).some((key) => key.startsWith('morvalen.unsent.')))
  // When the page learns that the first question has arrived, it clears what it kept of that one
  // and must leave the new text alone.
  await expect(composerOf(page)).toHaveText('And here?')
  await page.keyboard.press('Enter')
  const sideId = (await agent.client.session.list({})).data.find(({ id }) => id !== sessionID)!.id
  // The list begins with the main prompt, because the side session was given the history of its
  // parent.
  await expect.poll(() => promptsOf(workspace, sideId)).toEqual(['The main work', 'Why so?', 'And here?'])
})

test('a prompt that is read back goes out only when a reading is taken', async ({ page, workspace }) => {
  // Saved before the window opens, so that it starts with the setting.
  await workspace.saveSettings({ readbackEnabled: true })
  const sessionID = await workspace.agent.createSession()
  await openWindow(page, sessionID)
  const panel = page.getByRole('region', { name: 'Repeat my task first' })
  await send(page, 'Make the upload faster.')
  await expect(panel).toContainText('This is how your prompt reads')
  await expectNoBarriers(panel)
  // Closing the panel gives the prompt back and sends nothing. The list below confirms it, as it
  // holds only the edited reading.
  await panel.getByRole('button', { name: 'Close the repeated task' }).click()
  await expect(composerOf(page)).toHaveText('Make the upload faster.')

  await composerOf(page).press('Enter')
  await panel.getByRole('button', { name: 'Edit this reading' }).click()
  await page.keyboard.type(' Keep the retries.')
  await page.keyboard.press('ControlOrMeta+Enter')
  await expect.poll(() => promptsOf(workspace, sessionID)).toEqual(['Make the upload faster. Keep the retries.'])
  await expect(panel).toBeHidden()
  // Both the agent and the page have to be at rest, or the next prompt would meet an answer that
  // is still running.
  await workspace.agent.idle(sessionID)
  await expect(page.getByRole('button', { name: 'Stop', exact: true })).toBeHidden()

  // What its reader misses in it they add to the text.
  await send(page, 'Make the download faster.')
  await panel.getByRole('button', { name: 'Read again' }).waitFor()
  await page.keyboard.type(' Not the upload.')
  await panel.getByRole('button', { name: 'Read again' }).click()
  await expect(panel).toContainText('Not the upload.')
  await composerOf(page).press('End')
  // Typed after the last reading. "Send as typed" has to take the text of the field, and so this
  // addition as well.
  await page.keyboard.type(' Thanks.')
  await panel.getByRole('button', { name: 'Send as typed' }).click()
  await expect
    .poll(async () => (await promptsOf(workspace, sessionID)).slice(1))
    .toEqual(['Make the download faster. Not the upload. Thanks.'])
  await expect(composerOf(page)).not.toContainText('download')
  await workspace.agent.idle(sessionID)
  await expect(page.getByRole('button', { name: 'Stop', exact: true })).toBeHidden()

  // What they add and then leave out is all that is still to be sent.
  await send(page, 'Make the list faster.')
  await panel.getByRole('button', { name: 'Read again' }).waitFor()
  await page.keyboard.type(' And the search.')
  // The reading was made before the addition and goes out without it. The field keeps "And the
  // search.", and further typing is added to that.
  await panel.getByRole('button', { name: 'Send this reading' }).last().click()
  await expect.poll(async () => (await promptsOf(workspace, sessionID)).at(-1)).toBe('Make the list faster.')
  await page.keyboard.type(' Please.')
  await expect(composerOf(page)).toHaveText('And the search. Please.')
})
