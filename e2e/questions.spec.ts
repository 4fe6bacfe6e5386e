/*
 * Works the dialogs in which an agent asks for something: forms, questions, the consent to a web
 * search and permissions for commands. The tests create sessions through the agent, then either
 * let it show a prepared scene or create a form through its client, and answer in the browser as a
 * user would. Much of it follows text that isn't sent yet: through a change of session, a reload,
 * a second window, or a form that is dismissed elsewhere. Others check how a chat message serves
 * as the answer to what is asked.
 */
import { join } from 'node:path'
import { expectNoBarriers } from './barriers'
import { chatOf, openBusyChat, readPromptTexts } from './composer'
import { allowClipboard, skipFirefox } from './engine'
import { composerOf, switchTo } from './requests'
import { expect, git, openWindow, test } from './workspace'

test('a form with every kind of field is checked, kept and answered by keyboard', async ({ page, workspace, expectedErrors }) => {
  // Two replies are made to fail further down, and the errors they cause in the browser belong to
  // the test.
  expectedErrors.push(/\/reply/)
  const { agent } = workspace
  const sessionId = await agent.createSession({ title: 'Baking' })
  await agent.createSession({ title: 'Elsewhere' })
  // A stream that comes back and can't say what was missed makes the page read all its data again.
  const streams: { close(): Promise<void> }[] = []
  // Has to stand before the window opens, since sockets that are already open are not routed.
  await page.routeWebSocket(/./, (socket) => {
    const isReturn = socket.url().includes('lastEventId')
    // Only messages from the server are handled here; what the page sends still passes through by
    // itself. On a returning stream the ready frame gets replayReset, and other frames go on
    // unchanged.
    socket.connectToServer().onMessage((message) => {
      const frame = JSON.parse(String(message))
      socket.send(isReturn && frame.type === 'ready' ? JSON.stringify({ ...frame, replayReset: true }) : message)
    })
    streams.push(socket)
  })
  await openWindow(page, sessionId)
  await composerOf(page).focus()
  await agent.show(sessionId, 'form')
  const dock = page.getByRole('dialog', { name: 'A form with every kind of field' })
  const { keyboard } = page
  // Selecting everything first replaces what a refused answer left in the field: after 1.5 is
  // turned down, 49 takes its place instead of becoming 1.549.
  const answer = async (text: string) => {
    await keyboard.press('ControlOrMeta+a')
    await keyboard.type(text)
    await keyboard.press('Enter')
  }

  await expect(dock.getByRole('alert')).toContainText('The agent has a question')
  // The dialog announces itself as an alert but must not take the focus from somebody who is
  // writing.
  await expect(composerOf(page)).toBeFocused()
  await dock.getByRole('tab', { name: /Which flour/ }).press('Enter')
  await keyboard.press('ControlOrMeta+Enter')
  await expect(dock).toContainText('This needs an answer.')
  await expectNoBarriers(dock)

  await dock.getByRole('textbox', { name: 'Name of the bakery' }).focus()
  await keyboard.type('面包 Corner')
  // A second press without a release counts as a held key that repeats. It may move on by one
  // field only, so the focus has to rest on the address and not run past it.
  await keyboard.down('Enter')
  await keyboard.down('Enter')
  await keyboard.up('Enter')
  await expect(dock.getByRole('textbox', { name: 'Where to send the list' })).toBeFocused()
  await answer('nobody')
  await expect(dock).toContainText('Enter an email address.')
  await answer('me@example.com')

  await expect(dock.getByRole('radio', { name: /Wheat Recommended/ })).toBeFocused()
  await expectNoBarriers(dock)
  // Two steps down from the recommended flour lead to the choice of an own answer, and Enter opens
  // the field that takes the typed word.
  await keyboard.press('ArrowDown')
  await keyboard.press('ArrowDown')
  await keyboard.press('Enter')
  await expect(dock).toContainText('Write your own answer')
  await keyboard.type('spelt')

  await test.step('another session and a reload of the data cost nothing', async () => {
    await switchTo(page, 'Elsewhere')
    await expect(dock).toBeHidden()
    await switchTo(page, 'Baking')
    await dock.getByRole('textbox').focus()
    // Listening starts before the streams are closed, because the page may read its data again at
    // once.
    const reread = page.waitForResponse(/\/form(\/request)?(\?|$)/)
    // Taking the sockets out with splice leaves the list empty, so the new ones that connect
    // during the loop are not closed as well.
    for (const stream of streams.splice(0)) await stream.close()
    await reread
    await expect(dock.getByRole('textbox')).toHaveValue('spelt')
    await expect(dock.getByRole('textbox')).toBeFocused()
  })

  await test.step('nor does the end of the window, and the way back keeps the focus', async () => {
    // Only a reload would keep what belongs to the tab.
    await page.evaluate(() => sessionStorage.clear())
    await page.reload()
    await expect(dock.getByRole('textbox')).toHaveValue('spelt')
    // The names stand in the order in which Back meets them, the reverse of the order in which
    // they were filled in.
    for (const name of ['Where to send the list', 'Name of the bakery']) {
      await dock.getByRole('button', { name: 'Back' }).press('Enter')
      await expect(dock.getByRole('textbox', { name })).toBeFocused()
    }
    // Both answers were kept, so each Enter passes one field without typing, and the flour is
    // reached again.
    await keyboard.press('Enter')
    await keyboard.press('Enter')
    await dock.getByRole('textbox').focus()
  })

  await keyboard.press('Enter')
  // The same field is tried three times: 1.5 is no whole number, 49 is over the limit of 48, and 8
  // is taken. The next field does accept a fraction, 2.25.
  await answer('1.5')
  await expect(dock).toContainText('Enter a whole number.')
  await answer('49')
  await expect(dock).toContainText('Enter 48 or less.')
  await answer('8')
  await answer('2.25')
  await keyboard.press('Space')
  await expect(dock).toContainText('6 of 7')
  await keyboard.press('Space')
  await keyboard.press('Enter')
  // The presses pick a kind from the list and end in a field for an own one: the request below
  // holds sesame and the typed flax, in this order.
  for (const key of ['Space', 'Tab', 'Tab', 'Tab', 'Space']) await keyboard.press(key)
  await answer('flax')
  await expect(dock.getByRole('link', { name: 'Open link' })).toHaveAttribute('href', 'https://example.com/sourdough')

  // Each of these routes serves one request and is then spent. So the first attempt fails in the
  // network, the second is refused with a reason, and the third reaches the server. The answers
  // must survive both failures, since nothing is typed again.
  await page.route('**/form/*/reply*', (route) => route.abort(), { times: 1 })
  await dock.getByRole('button', { name: 'Submit' }).click()
  await expect(page.getByText('Your answers could not be sent')).toBeVisible()
  const refusal = { _tag: 'FormInvalidAnswerError', id: 'form', message: '"Flour" is sold out.' }
  await page.route('**/form/*/reply*', (route) => route.fulfill({ status: 400, json: refusal }), { times: 1 })
  await dock.getByRole('button', { name: 'Submit' }).click()
  await expect(page.getByText(refusal.message)).toBeVisible()
  const sent = page.waitForRequest(/\/form\/.*\/reply/)
  await dock.getByRole('button', { name: 'Submit' }).press('Enter')
  const request = await sent
  // Stands this late so that the steps before it are checked in Firefox too.
  skipFirefox(page, 'it tells tests nothing of what is posted')
  // The numbers must arrive as numbers, not as the text that was typed. No step above enters the
  // source, yet the reply has to carry it.
  expect(request.postDataJSON().answer).toEqual({
    name: '面包 Corner',
    mail: 'me@example.com',
    flour: 'spelt',
    hours: 8,
    salt: 2.25,
    seeds: true,
    kinds: ['sesame', 'flax'],
    source: 'demonstration',
  })
  await expect(page.getByText('This is what arrived')).toBeVisible()
  await expect(composerOf(page)).toBeFocused()
})

test('while the agent asks, too, the first Escape says what the second one does', async ({ page, workspace: { agent } }) => {
  const sessionId = await agent.createSession()
  await openWindow(page, sessionId)
  await agent.show(sessionId, 'question')
  const questions = page.getByRole('dialog', { name: 'Questions' })
  await expect(questions).toBeVisible()
  // The first press only warns, although a dialog is open. The second stops the agent, and its
  // question goes away with it.
  await composerOf(page).press('Escape')
  await expect(page.locator('[data-chat-column]').getByText('Press Esc again to stop')).toBeVisible()
  await composerOf(page).press('Escape')
  await agent.idle(sessionId)
  await expect(questions).toBeHidden()
})

test('forms wait their turn, a web search is allowed by one press, and a message that is sent at once answers what is asked', async ({
  page,
  workspace,
}) => {
  // Requests for icons of other sites are answered here with nothing, so the test doesn't depend
  // on the network.
  await page.route('https://*/favicon.ico', (route) => route.fulfill({ status: 204 }))
  const { agent } = workspace
  const sessionID = await agent.createSession()
  // Both forms exist before the window opens, so the first one shows and counts the other as
  // waiting. Its address is a script and no page, and must not be offered as a link.
  await agent.client.session.form.create({
    sessionID,
    title: 'First',
    fields: [{ key: 'link', type: 'external', url: 'javascript:alert(1)' }],
  })
  await agent.client.session.form.create({ sessionID, title: 'Second', fields: [{ key: 'word', type: 'string' }] })
  await openWindow(page, sessionID)
  const first = page.getByRole('dialog', { name: 'First' })
  await expect(first).toContainText('1 more waiting')
  await expect(first.getByRole('link')).toBeHidden()
  // The second form takes the place of the first between the two clicks. The second click must not
  // dismiss it too, or the next line would find no button to submit.
  await first.getByRole('button', { name: 'Dismiss' }).dblclick({ delay: 100 })
  await page.getByRole('dialog', { name: 'Second' }).getByRole('button', { name: 'Submit' }).click()

  await agent.show(sessionID, 'websearch')
  const consent = page.getByRole('dialog', { name: 'Search the web?' })
  await consent.getByRole('button', { name: 'Allow' }).click()
  await agent.idle(sessionID)
  await expect(consent).toBeHidden()

  await agent.show(sessionID, 'question')
  const questions = page.getByRole('dialog', { name: 'Questions' })
  await expect(questions).toBeVisible()
  const chat = chatOf(page)
  // In the middle of a message an answer is chosen, and stays so.
  await chat.field.click()
  await page.keyboard.type('No')
  await questions.getByRole('tab').last().click()
  // Choosing an answer with the mouse must leave the writing in the chat field: "No" before the
  // click and " times" after it have to join to "No times" there.
  const times = questions.getByRole('checkbox', { name: 'Times' })
  await times.click()
  await page.keyboard.type(' times')
  await expect.poll(() => chat.field.evaluate((field: HTMLTextAreaElement) => field.value ?? field.textContent)).toBe('No times')
  await expect(times).toBeChecked()
  await chat.send('No, list the files instead')
  // An ordinary message waits in the queue while a question is open. Sending it now turns it into
  // the answer, which closes the question and appears as a quotation.
  await expect(chat.queue).toContainText('Waits for your answer above')
  await chat.queue.getByRole('button', { name: 'Send now' }).click()
  await expect(questions).toBeHidden()
  const answered = page.getByRole('blockquote')
  await expect(answered).toHaveText('No, list the files instead')
  await agent.idle(sessionID)

  // The agent reads it before it asks for its next command.
  await agent.show(sessionID, 'permission')
  const command = page.getByRole('dialog', { name: 'Permission needed' })
  await expect(command).toContainText('node --version')
  await chat.send('Use npm instead')
  await chat.queue.getByRole('button', { name: 'Send now' }).click()
  // Earlier answers stay on the page as quotations too, so the newest is the last of them. The
  // agent has moved on to its next command by then.
  await expect(answered.last()).toHaveText('Use npm instead')
  await expect(command).toContainText('git status')
  // With the modifier held the message skips the queue and becomes the answer directly.
  await chat.send('Or nothing at all', 'ControlOrMeta+Enter')
  await expect(answered.last()).toHaveText('Or nothing at all')
})

test('in a low window with a long queue a question shows its title, and no button lies over the answers to choose from', async ({
  page,
  workspace: { agent },
}) => {
  await page.setViewportSize({ width: 720, height: 450 })
  const { chat, session: sessionID } = await openBusyChat(page, agent)
  // Waiting for each text to appear makes sure that all five are in the queue before the form
  // takes its share of the low window.
  for (const text of ['one', 'two', 'three', 'four', 'five']) {
    await chat.send(text)
    await expect(chat.queue).toContainText(text)
  }
  const options = ['Rye', 'Wheat', 'Spelt'].map((label) => ({ value: label, label }))
  await agent.client.session.form.create({ sessionID, title: 'Flour', fields: [{ key: 'flour', type: 'string', options }] })
  const dock = page.getByRole('dialog', { name: 'Flour' })
  const submit = dock.getByRole('button', { name: 'Submit' })
  await expect(submit).toBeEnabled()
  // A ratio of 1 demands that the whole button is visible, not just an edge of it.
  await expect(dock.getByRole('button', { expanded: true })).toBeInViewport({ ratio: 1 })
  // Compares the top of the button with the bottom of the group. If the answers began at 200 and
  // were 90 high, the button could start at 290 at the earliest. A null box would make the test
  // fail here.
  const answers = (await dock.getByRole('group', { name: 'Flour', exact: true }).boundingBox())!
  expect((await submit.boundingBox())!.y).toBeGreaterThanOrEqual(answers.y + answers.height)
  await dock.getByText('Spelt').click()
  await submit.click()
  await expect(dock).toBeHidden()
})

test('an answer that is still being written when somebody else dismisses the form becomes no message, and can be copied', async ({
  page,
  context,
  workspace,
}) => {
  await allowClipboard(context)
  const { agent } = workspace
  const sessionID = await agent.createSession()
  const { id: formID } = await agent.client.session.form.create({ sessionID, title: 'Bakery', fields: [{ key: 'name', type: 'string' }] })
  await openWindow(page, sessionID)
  const dock = page.getByRole('dialog', { name: 'Bakery' })
  await dock.getByRole('textbox').fill('Corner')
  // Cancelling through the client reaches the page like a dismissal by somebody else, while the
  // text in the field is still unsent.
  await agent.client.session.form.cancel({ sessionID, formID })
  await expect(dock).toBeHidden()
  // The user types on without noticing. The line breaks would send a message if these keys landed
  // in the chat field, so it must stay empty, and the copy holds only what was written before the
  // form went.
  await page.keyboard.type(' shop\nat the harbor\n')
  await chatOf(page).expectEmpty()
  await page.getByRole('button', { name: 'Copy what you wrote' }).click()
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('Corner')
  expect(await readPromptTexts(agent, sessionID)).toEqual([])
})

test('what was begun in one window and sent from another is not offered to be copied, what is lost at the side or in a subagent is', async ({
  page,
  context,
  workspace: { agent, project, home },
}) => {
  const directory = join(home, 'quay')
  await git(project, 'worktree', 'add', directory)
  const sessionID = await agent.createSession({ title: 'Beside', directory })
  // Without an argument the form goes to the session at the side; the subagent's session is passed
  // in near the end.
  const ask = (asking = sessionID) => {
    return agent.client.session.form.create({ sessionID: asking, title: 'Bakery', fields: [{ key: 'name', type: 'string' }] })
  }
  await openWindow(page, await agent.createSession())
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  const dock = page.getByRole('dialog', { name: 'Bakery' })
  const copy = page.getByRole('button', { name: 'Copy what you wrote' })

  await ask()
  // The text is typed in one window and must turn up in the other before it is sent there. After
  // that it has reached the agent, so there is nothing left to rescue.
  await dock.getByRole('textbox').fill('Corner')
  const other = await context.newPage()
  await openWindow(other, sessionID)
  const form = other.getByRole('dialog', { name: 'Bakery' })
  await expect(form.getByRole('textbox')).toHaveValue('Corner')
  await form.getByRole('button', { name: 'Submit' }).click()
  await expect(dock).toBeHidden()
  await expect(copy).toBeHidden()

  // This time the form is cancelled with its text unsent, so the copy must be offered, even though
  // the session is only open at the side.
  const { id: formID } = await ask()
  await dock.getByRole('textbox').fill('Pier')
  await agent.client.session.form.cancel({ sessionID, formID })
  await expect(copy).toBeVisible()

  // A subagent's own page has no composer, and shows its question behind the messages.
  await agent.show(sessionID, 'subagents')
  await agent.idle(sessionID)
  // Subagents are sessions of their own, found by the session that started them.
  const { data: subagents } = await agent.client.session.list({ parentID: sessionID })
  const subagent = subagents[0]!.id
  const { id: question } = await ask(subagent)
  await openWindow(other, subagent)
  // The field was created without a title, so its key serves as its label.
  await other.getByRole('textbox', { name: 'name' }).fill('Quay')
  await agent.client.session.form.cancel({ sessionID: subagent, formID: question })
  await expect(other.getByRole('button', { name: 'Copy what you wrote' })).toBeVisible()
})
