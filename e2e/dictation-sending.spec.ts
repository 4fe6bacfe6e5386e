/*
 * Checks what becomes of a message that is sent before the speech service has written down its
 * words: it waits, then goes out once, unless the user takes it back, the service fails or its
 * chat may no longer send. Timing is steered through the shared `service` object: `holdBack`
 * returns a function that lets the answer go, and the saved `answer` is put back afterwards for
 * later requests. Between the two, a test types, leaves the chat or crashes the page. The outcome
 * is read from the page and, in many tests, from the prompts that reached the agent.
 */
import type { Page } from '@playwright/test'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { chatOf, openBusyChat, openChat, readPromptTexts, shownSession } from './composer'
import { dictationOf, holdBack, openDraftIn, ownService, refuse, service, useSpeech } from './dictation'
import { openDevtools } from './engine'
import type { Agent } from './prompt'
import { createRepository, expect, test } from './workspace'

useSpeech()

/** Says something for the draft, whose words are held back, and sends it. */
async function sendUnwritten(page: Page, text: string): Promise<() => void> {
  // The draft is filled before the dictation starts, because the words go where the caret or the
  // selection is. The caller has to call the returned function, or the message goes on waiting.
  const { start, heard, press, panel } = dictationOf(page)
  const { field } = chatOf(page)
  const { answer } = service
  await field.fill(text)
  // The words take the place of this one.
  if (text.endsWith('now')) await field.press('ControlOrMeta+Shift+ArrowLeft')
  // With `One: now` the selection is `now`, so the dictation turns the draft into `One: 1 2 …`.
  // With `One:` nothing is selected, and the words follow the text.
  await start()
  await heard(2)
  // Two numbers have been heard by now, so what is held back is the writing down that the message
  // waits for, not the first sign of life of the dictation.
  const goOn = holdBack(answer)
  await press('Insert and send')
  // Seeing this text proves that the page has taken the order to send. Without the wait, a caller
  // that leaves or crashes the page next could be faster than the click.
  await expect(panel).toContainText('Sends once written')
  return () => {
    goOn()
    service.answer = answer
  }
}

/** The folder of every session, and what was sent there. */
async function readAllPrompts(agent: Agent) {
  // Gives one list for a session, its folder first and then its prompts, in the order in which the
  // agent lists the sessions. A session without prompts gives `[folder]`, and no session at all
  // gives `[]`, so a comparison with the whole result also shows that no session too many was
  // made.
  const { data } = await agent.client.session.list()
  return Promise.all(data.map(async ({ id, location }) => [location.directory, ...(await readPromptTexts(agent, id))]))
}

test('one writes on while the words are awaited, and nothing goes out without them', async ({
  page,
  workspace: { agent, saveSettings },
}) => {
  await saveSettings(ownService())
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  const { start, heard, panel } = dictationOf(page)
  await chat.field.fill('Count: up')
  // Three steps to the left, the length of ` up`, put the caret right behind `Count:`. The words
  // have to land there, in the middle of the draft.
  for (let step = 0; step < ' up'.length; step += 1) await chat.field.press('ArrowLeft')
  await start()
  await heard(3)
  const { answer } = service
  const goOn = holdBack(answer)
  // This Enter ends the dictation without sending. What is typed next lands behind the place that
  // is kept for the words.
  await page.keyboard.press('Enter')
  await page.keyboard.type('as here: ')
  await chat.paste({ images: ['tide.png'] })
  await expect(chat.attachments).toHaveCount(1)
  await expect(chat.field).toContainText('tide.png')
  // The second Enter asks for the sending, and typing `, please` takes that back, which is why the
  // panel returns to its earlier text. The third Enter asks again, and that request is the one
  // that counts.
  await page.keyboard.press('Enter')
  await expect(panel).toContainText('Sends once written')
  await page.keyboard.type(', please')
  await expect(panel).toContainText('Writing down what you said')
  await page.keyboard.press('Enter')
  goOn()
  service.answer = answer
  // The pattern holds the whole order: `Count:`, the numbers at the kept place, what was typed and
  // pasted after it, and ` up` at the end. The list has a single entry, so the request that was
  // taken back has sent nothing of its own.
  await expect
    .poll(() => readPromptTexts(agent, session))
    .toEqual([expect.stringMatching(/^Count: 1 2 3 .*\d as here: \[tide.png\] ?, please up$/)])
  await chat.expectEmpty()
})

test('a failure sends nothing, and keeps nobody from writing', async ({ browser, workspace }) => {
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  // The phone-like page needs a context of its own, as touch and the mobile view are set when a
  // context is made. The test closes it at the end.
  const context = await browser.newContext({
    baseURL: workspace.address,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  })
  const page = await context.newPage()
  const chat = await openChat(page, session)
  const { start, press, panel, recorded } = dictationOf(page)
  const send = chat.card.getByRole('button', { name: 'Send' })
  const { answer } = service
  // What is held back here is the refusal, and from before the start on. So no words can be heard,
  // and the test goes by the recorded time instead.
  const fail = holdBack(refuse)
  await start()
  await recorded('0:05')
  await press('Insert')
  // A keyboard on the screen would cover the words.
  await expect(chat.field).not.toBeFocused()
  await chat.field.tap()
  await page.keyboard.type('Typed')
  await send.tap()
  await expect(panel).toContainText('Sends once written')
  fail()
  await expect(panel).toContainText('The service answered with status 500. Your recording is kept.')
  // The order to send fell with the failure, and the typed text is still in the draft. The next
  // tap on Send therefore sends `Typed` alone, without waiting for the recording.
  await expect(chat.field).toHaveValue('Typed')
  await send.tap()
  await expect(chat.prompts).toHaveText('Typed')
  // The service has to work again before the retry, which uses the kept recording. The words then
  // come into the draft that the sending has emptied.
  service.answer = answer
  await press('Try again')
  await expect(chat.field).toHaveValue(/^1 2 3 4 /)
  await context.close()
})

test('a double click on "Insert and send" sends once, and leaves the agent at work', async ({
  page,
  workspace: { agent, saveSettings },
}) => {
  await saveSettings(ownService())
  const { chat } = await openBusyChat(page, agent)
  const { start, heard, panel } = dictationOf(page)
  await start()
  await heard(2)
  // The first click ends the dictation and may change what lies under the mouse, so the second one
  // could hit another button. That Stop is still there shows that the agent was not interrupted.
  await panel.getByRole('button', { name: 'Insert and send' }).dblclick()
  await expect(chat.queue).toContainText(/1 2/)
  await expect(chat.card.getByRole('button', { name: 'Stop' })).toBeVisible()
})

test('what was to be sent is sent, also when its new session has been left meanwhile', async ({
  page,
  workspace: { agent, saveSettings },
}) => {
  await saveSettings(ownService())
  const other = await agent.createSession({ title: 'Second' })
  // Opened without a session, the chat is a draft, and its session is made by the sending. The
  // click on `Second` below thus leaves a session that has yet to come into being.
  const chat = await openChat(page)
  const { start, heard, press, panel } = dictationOf(page)
  await chat.field.fill('Count:')
  await start()
  await heard(3)
  const { answer } = service
  const goOn = holdBack(answer)
  await press('Insert and send')
  await page.locator('[data-session-row]').getByRole('button', { name: 'Second', exact: true }).click()
  await expect(panel).toBeHidden()
  goOn()
  service.answer = answer
  // Looks for the session that is not `other`, and gives an empty list as long as there is none,
  // so that the poll goes on instead of failing on a missing id.
  const readNew = async () => {
    const { data } = await agent.client.session.list()
    const made = data.find(({ id }) => id !== other)
    return made ? readPromptTexts(agent, made.id) : []
  }
  await expect.poll(readNew).toEqual([expect.stringMatching(/^Count:\s+1 2 3/)])
  // The sending in the background must not bring its new session to the front.
  expect(await shownSession(page)).toBe(other)
})

test('a message that waits for its words leaves the keyboard where somebody writes, and takes along no later comment', async ({
  page,
  workspace,
}) => {
  await writeFile(join(workspace.project, 'flour.txt'), 'rye\n')
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  const chat = await openChat(page, session)
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Changes' }).click()
  const line = page.getByRole('region', { name: 'flour.txt' }).locator('[data-line][tabindex="0"]')
  const comment = page.getByRole('textbox', { name: 'Comment on Line 1' })
  const { start, heard, press, panel } = dictationOf(page)
  const { answer } = service
  // Used twice in this test, so the answer has to be put back in between: the second dictation
  // must hear its numbers before its own answer is held.
  const sendLater = async () => {
    await start()
    await heard(2)
    const goOn = holdBack(answer)
    await press('Insert and send')
    await expect(panel).toContainText('Sends once written')
    return goOn
  }
  const goOn = await sendLater()
  await line.focus()
  // Half of the comment is typed before the words arrive and half after the message has gone out.
  // If the sending took the focus, `rye?` would end up elsewhere and the comment would stay at
  // `Why `.
  await page.keyboard.type('Why ')
  goOn()
  service.answer = answer
  await expect(chat.prompts).toContainText('1 2')
  // The pattern is closed at both ends and allows numbers alone, so nothing of the comment that is
  // being written can have gone along.
  await expect.poll(() => readPromptTexts(workspace.agent, session)).toEqual([expect.stringMatching(/^1 2( \d+)*$/)])
  await page.keyboard.type('rye?')
  await expect(comment).toHaveText('Why rye?')

  await chat.field.hover()
  const goOnAgain = await sendLater()
  await expect(comment).toBeHidden()
  await line.focus()
  await page.keyboard.type('Or oats?')
  // Enter finishes the comment, which then belongs to the draft. This takes the sending back, as
  // the panel shows, and the words stay in the draft with the comment: the count of prompts
  // remains at one.
  await comment.press('Enter')
  await expect(panel).toContainText('Writing down what you said')
  goOnAgain()
  service.answer = answer
  await expect(chat.field).toContainText('1 2')
  await expect(chat.prompts).toHaveCount(1)
})

test('a command that is typed before the words are there runs at once, and gets none of them', async ({
  page,
  workspace: { agent, saveSettings },
}) => {
  await saveSettings(ownService())
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  await chat.send('An earlier prompt')
  await expect(chat.prompts).toHaveCount(1)
  const { start, heard, panel } = dictationOf(page)
  const { answer } = service
  // Enter ends the dictation here without asking to send. The message is not waiting to go out,
  // but the words still have a place in the draft to come to.
  const dictate = async () => {
    await start()
    await heard(2)
    const goOn = holdBack(answer)
    await page.keyboard.press('Enter')
    await expect(panel).toContainText('Writing down what you said')
    return goOn
  }
  const goOn = await dictate()
  await page.keyboard.type('/timeline')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('dialog', { name: 'Timeline' })).toBeVisible()
  await page.keyboard.press('Escape')
  await chat.field.focus()
  // The words arrive while a shell command is being typed. They must not become part of it, so the
  // panel keeps them until the shell is left.
  await page.keyboard.type('!echo $((6 * 7))-ok')
  goOn()
  service.answer = answer
  await expect(panel).toContainText('once you leave the shell')
  await page.keyboard.press('Enter')
  // The quotes belong to what is looked for: in the JSON they show that the command is this text
  // and nothing more. The output would read `42-ok`, so it cannot be taken for the command.
  await expect.poll(async () => JSON.stringify(await agent.client.message.list({ sessionID: session }))).toContain('"echo $((6 * 7))-ok"')
  await page.keyboard.press('Escape')
  // Escape has left the shell, and the numbers that were kept come into the draft, with a space
  // behind them for whatever is written next.
  await expect(chat.field).toHaveText(/^1 2( \d+)* $/)

  // An earlier prompt that is only being looked at gets none either.
  await chat.field.fill('Count:')
  const goOnAgain = await dictate()
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('ArrowUp')
  await expect(chat.field).toHaveText('An earlier prompt')
  goOnAgain()
  // The panel is gone although the shown text has not changed: the words went into the draft
  // behind the earlier prompt. ArrowDown brings that draft back, now as `Count: 1 2 …`.
  service.answer = answer
  await expect(panel).toBeHidden()
  await expect(chat.field).toHaveText('An earlier prompt')
  await page.keyboard.press('ArrowDown')
  await expect(chat.field).toHaveText(/^Count: 1 2\b/)
})

test('nothing goes out unseen from a chat that was left, when it is to be read back or was archived', async ({ page, workspace }) => {
  const { agent, project, address } = workspace
  await workspace.saveSettings({ ...ownService(), readbackEnabled: true })
  const session = await agent.createSession({ title: 'First' })
  await agent.createSession({ title: 'Second' })
  const chat = await openChat(page, session)
  const { start, heard, press, panel } = dictationOf(page)
  const { answer } = service
  // Leaves `First` with a message that still waits. The hidden panel shows that the switch is
  // done, so the words that are let go afterwards find the chat in the background.
  const sendAndLeave = async () => {
    await start()
    await heard(2)
    const goOn = holdBack(answer)
    await press('Insert and send')
    await page.locator('[data-session-row]').getByRole('button', { name: 'Second', exact: true }).click()
    await expect(panel).toBeHidden()
    return goOn
  }
  const notice = page.getByText('Your dictated message was not sent')
  // The notice comes first, because it tells that the page has decided. Only then does an empty
  // list of prompts mean that the message was held back and not merely late. `Open` also leads
  // back to `First`, where the next round begins.
  const expectUnsent = async (text: RegExp) => {
    service.answer = answer
    await expect(notice).toBeVisible()
    await page.getByRole('button', { name: 'Open', exact: true }).click()
    await expect(chat.field).toHaveText(text)
    expect(await readPromptTexts(agent, session)).toEqual([])
  }
  const goOn = await sendAndLeave()
  goOn()
  await expectUnsent(/^1 2\b/)
  await expect(notice).toBeHidden()

  // With reading back switched off, the archived session is the one reason left for not sending.
  await workspace.saveSettings({ readbackEnabled: false })
  const goOnArchived = await sendAndLeave()
  const body = JSON.stringify({ directory: project, ids: [session], archivedAt: Date.now() })
  await fetch(`${address}/api/morvalen/sessions/archive`, { method: 'POST', headers: { 'content-type': 'application/json' }, body })
  // The row has to be gone before the words are let go. Otherwise they could arrive while the page
  // still takes the session for an open one.
  await expect(page.locator(`[data-session-row="${session}"]`)).toBeHidden()
  goOnArchived()
  // The draft still holds the numbers of the first round, so those of the second follow them and
  // the count starts at 1 again.
  await expectUnsent(/^1 2\b.* 1 2\b/)
})

test('Escape takes back the sending, then the dictation, and only then means the agent', async ({
  page,
  workspace: { agent, saveSettings },
}) => {
  await saveSettings(ownService())
  const { chat } = await openBusyChat(page, agent)
  const { start, heard, panel } = dictationOf(page)
  const { answer } = service
  await start()
  await heard(4)
  const goOn = holdBack(answer)
  // The first Enter ends the dictation, the second asks to send. The two Escapes below undo these
  // steps in reverse order.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await expect(panel).toContainText('Sends once written')
  await page.keyboard.press('Escape')
  await expect(panel).toContainText('Writing down what you said')
  await page.keyboard.press('Escape')
  await expect(panel).toBeHidden()
  // Neither of the two Escapes may count as the first half of stopping the agent, or a single
  // further press would stop it.
  await expect(page.getByText('again to stop')).toBeHidden()
  goOn()
  service.answer = answer
  await page.getByRole('button', { name: 'Bring back' }).click()
  await expect(chat.field).toContainText('1 2 3 4')
  // Nothing of the dictation is pending any more, so now two presses in the field do stop the
  // agent.
  await chat.field.press('Escape')
  await chat.field.press('Escape')
  await expect(chat.card.getByRole('button', { name: 'Stop' })).toBeHidden()
})

test('a message that waits for its words refuses nothing that the agent asks meanwhile', async ({
  page,
  workspace: { agent, saveSettings },
}) => {
  await saveSettings({ ...ownService(), followUpBehavior: 'steer' })
  const { session } = await openBusyChat(page, agent)
  const { start, heard, press, panel } = dictationOf(page)
  const { answer } = service
  await start()
  await heard(2)
  const goOn = holdBack(answer)
  await press('Insert and send')
  await expect(panel).toContainText('Sends once written')
  // The request comes in after the sending was ordered and before the words are there. The message
  // must go out without answering it, so it is looked for afterwards both on the page and in the
  // agent's own list.
  await agent.client.permission.create({ sessionID: session, id: 'per_late', action: 'shell', resources: ['npm test'] })
  const allow = page.getByRole('button', { name: 'Allow once' })
  await expect(allow).toBeVisible()
  goOn()
  service.answer = answer
  await expect(panel).toBeHidden()
  // Other prompts may stand in the list of a busy chat, so one that begins with `1 2` is enough.
  await expect.poll(() => readPromptTexts(agent, session)).toContainEqual(expect.stringMatching(/^1 2 /))
  await expect(allow).toBeVisible()
  expect((await agent.client.permission.list({ sessionID: session })).map(({ id }) => id)).toEqual(['per_late'])
})

test('a new session of the same project shows the message that waits for its words, which goes out once and leaves an empty draft', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  // The function given to `new Promise` runs at once, so `finish` is set before anything can call
  // it. The `!` tells the compiler so.
  let finish!: () => void
  const held = new Promise<void>((resolve) => (finish = resolve))
  await page.route(/\/api\/git\/worktrees(\?|$)/, async (route) => {
    // Holds back the making of a worktree and lets other requests to this address pass. The
    // message then waits for two things, its words and its folder, which the test releases one
    // after the other.
    if (route.request().method() === 'POST') await held
    await route.continue()
  })
  await page.getByRole('button', { name: 'New worktree' }).click()
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('Creating a worktree')
  const goOn = await sendUnwritten(page, 'One:')
  await openDraftIn(page, 'harbor')
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('main')
  await expect(dictationOf(page).panel).toContainText('Sends once written')
  await expect(chat.field).toHaveText('One:')
  goOn()
  // The words are there, but the worktree is not. The draft has to be empty already at this point,
  // or the same message could be sent from it a second time.
  await chat.expectEmpty()
  finish()
  // One session with one prompt, in the folder of the worktree: neither the wait nor the change of
  // draft has doubled it or moved it to the project folder.
  await expect
    .poll(() => readAllPrompts(agent))
    .toEqual([[expect.stringContaining('worktrees'), expect.stringMatching(/^One: 1 2( \d+)*$/)]])
  await chat.send('Two')
  await expect(chat.prompts).toHaveText(/^Two/)
  await expect.poll(() => readAllPrompts(agent)).toContainEqual([project, 'Two'])
})

test('a new session begun in the draft of a waiting message takes it neither along nor elsewhere unasked', async ({ page, workspace }) => {
  const { agent } = workspace
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { panel } = dictationOf(page)
  const goOn = await sendUnwritten(page, 'One:')
  await openDraftIn(page, 'harbor')
  await chat.field.press('End')
  await page.keyboard.type(' Second task')
  await page.keyboard.press('Enter')
  // The first Enter after writing on sends nothing: it brings the notice, and the earlier order to
  // send is off. The second Enter, given knowingly, orders it anew for all that is in the draft.
  await expect(page.getByText('Your dictated message is still in here')).toBeVisible()
  await expect(panel).not.toContainText('Sends once written')
  await page.keyboard.press('Enter')
  await expect(panel).toContainText('Sends once written')
  await openDraftIn(page, 'harbor')
  // Another place for the session also takes the order back, so the words come into the draft, and
  // the empty list below shows that no session was made.
  await page.getByRole('button', { name: 'New worktree', exact: true }).click()
  await expect(page.getByRole('combobox', { name: 'Branch' })).not.toContainText('main')
  await expect(panel).not.toContainText('Sends once written')
  goOn()
  await expect(chat.field).toContainText('1 2')
  expect(await readAllPrompts(agent)).toEqual([])
})

test('a draft of another project has nothing of a message that waits for its words, which gets its own folder', async ({
  page,
  workspace,
}) => {
  const { agent, home, project } = workspace
  const quay = await createRepository(join(home, 'quay'))
  // Both projects have to be in the settings, with ids made from their paths, so that a draft can
  // be opened in either one.
  await workspace.saveSettings({ ...ownService(), projects: [project, quay].map((path) => ({ id: projectIdForPath(path), path })) })
  const chat = await openChat(page)
  const { panel } = dictationOf(page)
  const goOn = await sendUnwritten(page, 'One:')
  await openDraftIn(page, 'quay')
  await expect(panel).toBeHidden()
  await chat.expectEmpty()
  // Text of its own in the second draft shows that the message, when it goes out in the
  // background, neither takes this text along nor clears it.
  await chat.field.fill('Another')
  goOn()
  await expect.poll(() => readAllPrompts(agent)).toEqual([[project, expect.stringMatching(/^One: 1 2( \d+)*$/)]])
  await expect(chat.field).toHaveText('Another')
})

test('a message that waits for its words outlives a crash whole, and is never sent by itself', async ({ browser, workspace }) => {
  await writeFile(join(workspace.project, 'flour.txt'), 'rye\n')
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  // The next test would wait for the crashed page in the context that all tests share.
  const context = await browser.newContext({ baseURL: workspace.address })
  const page = await context.newPage()
  const chat = await openChat(page)
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Changes' }).click()
  await page.getByRole('region', { name: 'flour.txt' }).locator('[data-line][tabindex="0"]').focus()
  // The finished comment and the pasted picture belong to the message as much as its text does, so
  // `expectAll` looks for both before the crash and after it.
  await page.keyboard.type('Why rye?')
  await page.keyboard.press('Enter')
  await chat.paste({ images: ['tide.png'] })
  const expectAll = async ({ card, attachments }: typeof chat) => {
    await expect(attachments).toHaveCount(1)
    await expect(card.getByRole('button', { name: 'Review comments 1' })).toBeVisible()
  }
  await expectAll(chat)
  const goOn = await sendUnwritten(page, 'One: now')
  // A page that crashes says no goodbye.
  const devtools = await openDevtools(page)
  // `void` turns the command into `undefined`, so only the crash event is waited for: the page
  // that should answer is gone. The event is listened for before the command is sent, so that it
  // cannot be missed.
  await Promise.all([page.waitForEvent('crash'), void devtools.send('Page.crash').catch(() => {})])
  goOn()

  // A second page of the same context shares the browser's storage with the crashed one, and that
  // is where the message has to be found.
  const nextPage = await context.newPage()
  const notice = nextPage.getByText('Your dictated message was not sent')
  const next = await openChat(nextPage, session)
  await expect(notice).toBeVisible()
  await nextPage.getByRole('button', { name: 'Open', exact: true }).click()
  await expect(next.field).toHaveText(/^One: 1 2\b[\d ]*$/)
  await expectAll(next)
  await expect(nextPage.getByText('The words are in the draft')).toBeVisible()
  // The one entry is the session made at the start, with its folder and no prompt. No session was
  // made for the message either.
  expect(await readAllPrompts(workspace.agent)).toEqual([[workspace.project]])
  await context.close()
})

test('a click that comes late stops nobody, until the mouse has left the place', async ({ page, workspace: { agent, saveSettings } }) => {
  await saveSettings(ownService())
  const { chat } = await openBusyChat(page, agent)
  const { start, heard, press } = dictationOf(page)
  let stops = 0
  // Counts the requests that stop the agent: `Number` makes 1 of a matching address and 0 of
  // another.
  page.on('request', (request) => (stops += Number(request.url().endsWith('/interrupt'))))
  await start()
  await heard(2)
  await press('Insert and send')
  await expect(chat.queue).toContainText('2')
  // The mouse has not moved since `Insert and send`, so this is a click on whatever has taken the
  // button's place. It must not stop the agent. Once the mouse has been over the field, a click on
  // Stop counts again.
  await page.mouse.down()
  await page.mouse.up()
  await chat.field.press('x')
  expect(stops).toBe(0)
  await chat.field.hover()
  await chat.card.getByRole('button', { name: 'Stop' }).click()
  await expect.poll(() => stops).toBe(1)
})

test('whoever takes the sending back by writing on is told', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, press } = dictationOf(page)
  await start()
  await heard(2)
  const { answer } = service
  const goOn = holdBack(answer)
  await press('Insert and send')
  // A single typed letter is enough to take the sending back. The words still come into the draft,
  // and the notice explains why they did not go out.
  await chat.field.press('x')
  goOn()
  service.answer = answer
  await expect(page.getByText('Not sent, as you wrote on')).toBeVisible()
  await expect(chat.field).toContainText('2')
})
