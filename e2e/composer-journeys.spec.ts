/*
 * Drives the chat composer in a browser against a running workspace, and compares what the page
 * shows with what the agent's session holds afterwards. The tests take page and workspace from
 * fixtures, open a chat with openChat or openBusyChat, act by keys, clicks and pastes, and then
 * poll readPrompts or readPromptTexts, because a prompt shows before it has arrived. Slow lines
 * are played by holding a request in page.route until a promise is resolved, and further devices
 * by a second page on the same session. Between prompts that must stay apart the tests wait for
 * agent.idle, since a text sent to a working agent goes to its queue.
 */
import type { Browser, Page } from '@playwright/test'
import { strToU8, zipSync } from 'fflate'
import { mkdir, readFile, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type Chat, chatOf, openBusyChat, openChat, pressOnMessage, readPrompts, readPromptTexts, shownSession } from './composer'
import { allowClipboard, openDevtools } from './engine'
import { compose } from './input-method'
import { togglePanel } from './panels-and-settings'
import { switchTo } from './requests'
import { openWay } from './way'
import { addProject, expect, git, openWindow, test, type Workspace } from './workspace'

// The first test and the one about the side panel find the model button by the name "Model:
// Instant", so they depend on this default. A test that needs another model names it when it
// creates the session, as the one about the photo does with "steady".
test.beforeEach(({ workspace }) => workspace.saveSettings({ defaultModel: 'demonstration/instant' }))

// The whole journey stays in one session, and its later steps live on the earlier ones: the
// prompts that ArrowUp finds near the end are the "/show" command and the picture that were sent
// in the middle. A step that is taken out or moved changes what those keys bring back.
test('a first prompt in a new project, then another model and agent, an image and commands', async ({ page, workspace }) => {
  const { agent } = workspace
  const lighthouse = await addProject(workspace, 'lighthouse')
  const chat = await openChat(page)
  await expect(chat.field).toBeFocused()

  // The text goes along to the project that is chosen after it.
  await page.keyboard.type('What is in ')
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.press('p')
  await page.getByPlaceholder('Search projects').fill('light')
  await page.keyboard.press('Enter')
  // Typed without a click into the field, so the focus must have come back from the project
  // search. "What is in " ends in a blank, which lets "@" begin a word of its own and open the
  // list of files.
  await page.keyboard.type('@RE')
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('main')
  await expect(page.getByRole('option', { name: /README\.md/ })).toBeVisible()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await expect(page.getByText('Attached files: README.md')).toBeVisible()
  const sessionID = await shownSession(page)
  // The page was opened before a project was chosen. The directory that the agent names shows that
  // the session was really made in lighthouse, which the text in the field alone would not prove.
  expect((await agent.client.session.get({ sessionID })).location.directory).toBe(lighthouse)
  expect(await readPromptTexts(agent, sessionID)).toEqual(['What is in @README.md '])
  await expect(chat.field).toBeFocused()
  await chat.expectEmpty()

  await agent.idle(sessionID)
  await chat.card.getByRole('button', { name: 'Model: Instant' }).click()
  await page.getByRole('option', { name: /Swift/ }).first().click()
  await chat.field.press('Tab')
  await expect(chat.card.getByRole('button', { name: /Agent: Plan/i })).toBeVisible()
  await chat.field.fill('Look at')
  await chat.paste({ images: ['shot.png'] })
  await expect(chat.attachments).toHaveCount(1)
  await chat.field.press('Enter')
  await expect(page.getByText('Attached images: shot.png')).toBeVisible()
  // Asked of the agent and not of the page, because the buttons could already say Plan and Swift
  // while the session still ran with the former choice.
  expect(await agent.client.session.get({ sessionID })).toMatchObject({ agent: 'plan', model: { id: 'swift' } })
  // A pasted picture stands in the text as its name in brackets, with a blank on either side where
  // one is needed: "Look at" was filled in without a blank at its end, and goes out as "Look at
  // [shot.png] ".
  expect((await readPrompts(agent, sessionID)).at(-1)).toMatchObject({ text: 'Look at [shot.png] ', files: [{ mime: 'image/png' }] })

  // The answer to the picture may still be running. Unless it is stopped and "Send" is back, the
  // next command would wait in the queue instead of starting. The exact name keeps out other
  // buttons whose names contain the word.
  await agent.client.session.interrupt({ sessionID })
  await expect(chat.card.getByRole('button', { name: 'Send', exact: true })).toBeVisible()
  await chat.send('/show stream seconds=1 rate=20')
  await expect(page.getByRole('heading', { name: 'The bread of the day' })).toBeVisible()
  await agent.idle(sessionID)

  // An exclamation mark at the start of an empty field makes the line a shell command. The sum is
  // there so that the check can't be met by the command's own text: "42-ok" appears only when a
  // shell has worked out 6 * 7, while the message itself reads "$((6 * 7))-ok".
  await page.keyboard.type('!echo $((6 * 7))-ok')
  await expect(chat.field).toHaveAccessibleName('Shell command')
  await page.keyboard.press('Enter')
  await expect.poll(async () => JSON.stringify(await agent.client.message.list({ sessionID }))).toContain('42-ok')
  // The next words are for the agent again.
  await page.keyboard.press('ArrowUp')
  // The newest prompt comes first, and the shell command that was sent after it is passed over.
  // The next step back brings the picture along with its words, and two steps forward lead to the
  // empty field again, where the picture must be gone, too.
  await expect(chat.field).toContainText('stream seconds=1 rate=20')
  await page.keyboard.press('ArrowUp')
  await expect(chat.field).toContainText(/Look at .*shot\.png/)
  await expect(chat.attachments).toHaveCount(1)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await expect(chat.attachments).toHaveCount(0)
  await chat.expectEmpty()

  // Tab alone changes the agent.
  await page.keyboard.press('Escape')
  // After Escape the same key moves the focus onward. Without this a user of the keyboard could
  // not leave the field, because earlier in this test Tab there switched the agent to Plan.
  await page.keyboard.press('Tab')
  await expect(chat.card.getByRole('button', { name: 'Attach files' })).toBeFocused()
})

test('queueing and steering while the agent works', async ({ page, workspace: { agent }, expectedErrors }) => {
  // The chat comes with an answer that is already streaming, and the prompt that began it counts
  // in everything below. It is the reason for the 2 in the number of prompts after the take-back,
  // and for the slice(1) where the texts are compared.
  const { chat, session } = await openBusyChat(page, agent)
  await chat.send('First in line')
  await expect(chat.queue).toContainText('First in line')
  // Sent with this key a message goes into the running answer, and takes along what waits in the
  // queue. Both become a single prompt, which the session later gives as "First in line\n\nSteer
  // at once".
  await chat.send('Steer at once', 'ControlOrMeta+Enter')
  await expect(chat.prompts.last()).toContainText(/First in line\s*Steer at once/)
  await expect(chat.queue).toBeHidden()

  // What the agent has not read yet is taken back without stopping it.
  expectedErrors.push(/status of 404 .*\/message\//)
  await chat.send('Not so fast', 'ControlOrMeta+Enter')
  // The page shows a message before it has arrived. Without waiting for the session to have it,
  // the revert could come first, and the test would no longer be about a prompt that the agent
  // holds but has not read.
  await expect.poll(() => readPromptTexts(agent, session)).toContain('Not so fast')
  await pressOnMessage(chat.prompts.filter({ hasText: 'Not so fast' }), 'Revert to this message')
  await expect(chat.field).toHaveText('Not so fast')
  // What is left is the prompt of the streaming answer and the joined one. "Stop" must still be
  // there, since taking back an unread prompt has no reason to end the answer.
  await expect(chat.prompts).toHaveCount(2)
  await expect(chat.card.getByRole('button', { name: 'Stop' })).toBeVisible()

  await chat.field.fill('Later @README.md too')
  await chat.card.getByRole('button', { name: 'Add to queue' }).click()
  await expect(chat.queue).toContainText('1 attached')
  // The field is not empty when the queued message comes back, so the words already begun and the
  // returning ones have to share it. The next steps check at which of them the caret ends up.
  await chat.field.fill('Meanwhile')
  await chat.queue.getByRole('button', { name: 'Edit' }).click()
  await expect(chat.field).toContainText('Later')
  // Whoever types on means this message, and not what was begun before.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  // The two frames before this give the page time to set the caret while it draws. It has to stand
  // at the end of the returned message, so that "too" is followed by "tonight". A caret left at
  // "Meanwhile" would put the word there instead.
  await page.keyboard.type(' tonight')
  await expect(chat.field).toContainText(/too\s+tonight/)
  // It goes along because it is named. Beside the text it would stay when its name is deleted.
  await expect(chat.attachments).toHaveCount(0)
  await chat.send('Later')
  await expect(chat.queue).toContainText('Later')
  // Over a slow line the message comes when the words that follow it have been sent, or are half written.
  let answer = () => {}
  // A promise runs its function at once, so `answer` already holds the resolver on the next line.
  // The variable is used again for the two later holds. Each of them sets it anew before its route
  // is in place, so a call of answer() releases the request that is held at that time.
  const isSent = new Promise<void>((resolve) => (answer = resolve))
  // This holds the request that takes a message out of the queue, and through `times` just one of
  // them. Later presses on "Edit" are not caught by this route, and need one of their own if they
  // are to be slow.
  await page.route('**/message-queue/**/take*', (route) => isSent.then(() => route.continue()), { times: 1 })
  await chat.queue.getByRole('button', { name: 'Edit' }).click()
  await page.keyboard.type(',')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Ano')
  answer()
  // "Later" was still on its way when a comma, Enter and "Ano" were typed. The comma belongs to
  // the message and Enter must wait for it, while "Ano" already begins the next one. In the queue
  // the comma is followed directly by the row's own note, so nothing of "Ano" slipped in.
  await expect(chat.queue).toContainText(/Later,\s*Sent/)
  await page.keyboard.type('ther')
  await expect(chat.field).toHaveText('Another')
  await chat.field.fill('')
  const isTyped = new Promise<void>((resolve) => (answer = resolve))
  // This time no Enter is pressed before the message is there, so it is only the typed letters
  // that have to find their place. "Later," from the queue and " ple" from the keyboard give
  // "Later, ple", and the rest is typed into the finished field.
  await page.route('**/message-queue/**/take*', (route) => isTyped.then(() => route.continue()), { times: 1 })
  await chat.queue.getByRole('button', { name: 'Edit' }).click()
  await page.keyboard.type(' ple')
  answer()
  await expect(chat.field).toHaveText('Later, ple')
  await page.keyboard.type('ase')
  await page.keyboard.press('Enter')
  await expect(chat.queue).toContainText('Later, please')
  // Two that are taken at once come in their order, and nothing is torn apart by what is typed meanwhile.
  await chat.send('Then rest')
  await expect(chat.queue).toContainText('Then rest')
  await chat.field.fill('Before')
  // The caret is put in front of "Before" to make the place matter. The returned messages must
  // come behind the words already begun, in the order of the queue, and what is typed meanwhile
  // behind the last of them: ", lo" and then "ng" end up as "Then rest, long".
  await chat.field.press('Home')
  const areTyped = new Promise<void>((resolve) => (answer = resolve))
  // Both requests wait for the same promise and are let go together, so their answers may arrive
  // in either order. The expected text proves that the order in the field does not depend on that.
  await page.route('**/message-queue/**/take*', (route) => areTyped.then(() => route.continue()), { times: 2 })
  for (const button of await chat.queue.getByRole('button', { name: 'Edit' }).all()) await button.click()
  await page.keyboard.type(', lo')
  answer()
  await expect(chat.queue).toBeHidden()
  await page.keyboard.type('ng')
  await expect(chat.field).toHaveText(/^Before\s*Later, please\s*Then rest, long$/)
  await chat.send('Later, please')
  await expect(chat.queue).toContainText('Later, please')

  // The command does not send its question at once, but leaves it in the field, where Enter asks
  // it. The answer comes in a dialog beside the running one. That "Later, please" still waits
  // afterwards shows that the question neither joined the queue nor took it along.
  await chat.send('/btw what is flour?')
  await expect(chat.field).toHaveText('what is flour?')
  await chat.field.press('Enter')
  await expect(page.getByRole('dialog').getByText('I cannot answer that')).toBeVisible()
  await chat.field.press('Escape')
  await expect(chat.queue).toContainText('Later, please')

  // The second of two quick clicks finds "Send" in its place, and sends nothing.
  const stop = chat.card.getByRole('button', { name: 'Stop' })
  // The observer lives on in the page after this call has returned, and keeps adding to the array.
  // The handle refers to that same array, so jsonValue reads later what was noted during the
  // clicks. The position is measured now, because the button has none once it has left the
  // document.
  const pressedNext = await stop.evaluateHandle((button) => {
    const { x, y } = button.getBoundingClientRect()
    const buttons: string[] = []
    // As long as the button is in the document nothing is noted. After that it is the label of
    // whatever button lies nine pixels inside the corner where "Stop" was, or "none" if there is
    // no button or it has no label.
    const note = () => button.isConnected || buttons.push(document.elementFromPoint(x + 9, y + 9)?.closest('button')?.ariaLabel ?? 'none')
    // The section is watched and not the button, because an observer on the button would hear
    // nothing of its own removal.
    new MutationObserver(note).observe(button.closest('section')!, { childList: true, subtree: true })
    return buttons
  })
  // The delay is the time between pressing and releasing in each of the two clicks. It leaves the
  // page a chance to replace the button before the second click comes down.
  await stop.dblclick({ delay: 100 })
  await expect(stop).toBeHidden()
  expect((await pressedNext.jsonValue())[0]).toBe('none')
  // Tried again as a whole until it holds. If the queued message still waits after the stop, Enter
  // in the empty field sends it, and if it has already gone, nothing is pressed. Either way the
  // session must end with the two texts, and without "Not so fast", which was taken back.
  await expect(async () => {
    if (await chat.queue.isVisible()) await chat.field.press('Enter')
    expect((await readPromptTexts(agent, session)).slice(1)).toEqual(['First in line\n\nSteer at once', 'Later, please'])
  }).toPass()
  // Stopped was the answer that it corrects.
  const answered = page.getByRole('blockquote')
  await expect(answered).toHaveText([/Steer at once/, /Later, please/])

  // Somebody who stops it for good leaves the last prompt without an answer.
  await agent.idle(session)
  // With 120 seconds the stream can't end by itself while the next two calls are made. The new
  // prompt is steered into it and the stop follows with no further message, so nothing comes that
  // this last prompt could be answered by.
  await agent.show(session, 'stream seconds=120 rate=2')
  await agent.client.session.prompt({ sessionID: session, text: 'Never mind', delivery: 'steer' })
  await agent.client.session.interrupt({ sessionID: session })
  await expect(page.getByRole('status').getByText('Stopped before it was finished')).toBeVisible()

  // A correction may be sent before the answer begins that it corrects.
  const begun = page.getByRole('article').filter({ hasText: /^The bread/ })
  // Earlier streams have left articles that begin in the same way, so their number is taken before
  // the new one starts. One more tells that the new answer has begun. A press on "Stop" before
  // that would test another moment than the one meant here.
  const count = await begun.count()
  await chat.send('/show stream seconds=120 rate=2')
  await chat.send('No, like this', 'ControlOrMeta+Enter')
  await expect(begun).toHaveCount(count + 1)
  await stop.click()
  await expect(answered.last()).toHaveText(/No, like this/)
})

// Unlike the double click in the test before, the field holds words here. A "Send" that appeared
// under the pointer too early would therefore have something to send.
test('a second press on "Stop" that comes late does not send the half-written message', async ({ page, workspace: { agent } }) => {
  const { chat } = await openBusyChat(page, agent)
  await chat.field.fill('Half a tho')
  const stop = chat.card.getByRole('button', { name: 'Stop' })
  const pressedLate = await stop.evaluateHandle((button) => {
    const { x, y } = button.getBoundingClientRect()
    const found: { button?: string } = {}
    // The section changes for many reasons while an answer streams, so the observer ignores what
    // happens as long as the button is in place. It then disconnects, so that the timer is set
    // once and measures from the first change after the removal.
    new MutationObserver((_changes, observer) => {
      if (button.isConnected) return
      observer.disconnect()
      // Looks 400 milliseconds after "Stop" has gone, which is about a late second press. No
      // button may lie at its old place even then.
      setTimeout(() => (found.button = document.elementFromPoint(x + 9, y + 9)?.closest('button')?.ariaLabel ?? 'none'), 400)
    }).observe(button.closest('section')!, { childList: true, subtree: true })
    return found
  })
  await stop.click()
  // Until the timer has fired the object is empty and so not equal to the expected one. Polling
  // therefore waits for the finding itself, and needs no pause of its own.
  await expect.poll(() => pressedLate.jsonValue()).toEqual({ button: 'none' })
  // Whoever means it can send soon after.
  await chat.card.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(chat.prompts.last()).toHaveText(/Half a tho/)
})

test('what is taken back survives a waiting message, and is in the composer only until it is restored', async ({
  page,
  workspace: { agent },
}) => {
  const { chat, session } = await openBusyChat(page, agent)
  await chat.send('Then this')
  await expect(chat.queue).toContainText('Then this')
  await pressOnMessage(chat.prompts.first(), 'Revert to this message')
  await expect(chat.field).toHaveText('/show stream seconds=120 rate=2')
  // The agent is free after the revert, yet the waiting message must not go out. It would be a new
  // prompt after the ones taken back, and then nothing could be restored. It leaves once "Restore"
  // is pressed, as the two texts below show.
  await expect(chat.queue).toContainText('Waits until you restore')
  await chat.card.getByRole('button', { name: 'Restore' }).click()
  await chat.expectEmpty()
  await expect.poll(() => readPromptTexts(agent, session)).toEqual([expect.stringContaining('stream'), 'Then this'])

  // What was sent into a run that had not read it yet goes with the others, and the agent never gets it.
  await agent.idle(session)
  await agent.show(session, 'stream seconds=120 rate=2')
  // The three are the first stream, "Then this" and the stream just started. The correction sent
  // next is the fourth, so a revert to "Then this" takes back three: itself, the stream, and the
  // correction that went into it.
  await expect(chat.prompts).toHaveCount(3)
  await chat.send('Make everything blue', 'ControlOrMeta+Enter')
  await expect.poll(() => readPromptTexts(agent, session)).toContain('Make everything blue')
  await pressOnMessage(chat.prompts.filter({ hasText: 'Then this' }), 'Revert to this message')
  await expect(chat.card).toContainText('Took back 3 messages')
  // Brought back one by one they are all there.
  await chat.send('/redo ')
  await expect(chat.card).toContainText('Took back 2 messages')
  // From two messages taken back this leads to none, so the second step brings two at once: the
  // prompt of the stream and the correction that was sent into it. With them all four are there
  // again.
  await chat.send('/redo ')
  await expect(chat.card.getByText(/^Took back/)).toBeHidden()
  await expect(chat.prompts).toHaveCount(4)
  await pressOnMessage(chat.prompts.filter({ hasText: 'Then this' }), 'Revert to this message')
  await expect(chat.card).toContainText('Took back 3 messages')
  // A new prompt makes the take-back final. The session then holds the first stream and this text,
  // and "Make everything blue" is gone without having been read.
  await chat.send('Make it simple')
  await expect.poll(() => readPromptTexts(agent, session)).toEqual([expect.stringContaining('stream'), 'Make it simple'])
})

test('what one device took back leaves its composer when another restores it unheard, and stays when it is gone for good', async ({
  page,
  browser,
  workspace: { agent, address },
}) => {
  const session = await agent.createSession()
  await agent.prompt(session, 'Paint the boat')
  await agent.idle(session)
  const chat = await openChat(page, session)
  // The second device reaches the same server by a way that the test can cut and mend, so it can
  // be made to miss what happens on the first one, which talks to the server directly.
  const way = await openWay(Number(new URL(address).port))
  const elsewhere = await openChat(await browser.newPage({ baseURL: way.address }), session)
  const takeBackAndLeave = async () => {
    await pressOnMessage(elsewhere.prompts.first(), 'Revert to this message')
    await expect(elsewhere.field).toHaveText('Paint the boat')
    // Both devices must know of the take-back before the line is cut. Otherwise the second one
    // might be cut off before its own request was finished, or the first would have no "Restore"
    // to press.
    for (const { card } of [chat, elsewhere]) await expect(card).toContainText('Took back')
    await way.cut()
  }
  await takeBackAndLeave()
  // Pressed while the other device hears nothing. When the line is mended it has to find out by
  // itself that its prompt is in the session again, and clear its field, or the same words would
  // be there twice.
  await chat.card.getByRole('button', { name: 'Restore' }).click()
  await expect(chat.prompts).toHaveCount(1)
  await way.mend()
  await elsewhere.expectEmpty()

  await takeBackAndLeave()
  // The same situation with the other outcome: a new prompt drops "Paint the boat" from the
  // session for good. The composer elsewhere then holds the last copy of these words, so they have
  // to stay although the take-back is over.
  await chat.send('Sell the boat')
  await expect(chat.prompts).toContainText(['Sell the boat'])
  await way.mend()
  await expect(elsewhere.prompts).toContainText(['Sell the boat'])
  await expect(elsewhere.field).toHaveText('Paint the boat')
  await way.cut()
})

test('who goes to a fork by key, out of a panel that lay over the chat, writes there', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  await agent.prompt(session, 'Paint the boat')
  await agent.idle(session)
  // In a window this narrow the panel lies over the chat instead of beside it, which the test
  // needs: the field that shall get the focus in the end is covered when the fork is ready.
  await page.setViewportSize({ width: 720, height: 450 })
  const chat = await openChat(page, session)
  let fork!: () => void
  const held = new Promise<void>((resolve) => (fork = resolve))
  // The fork is held until the user has typed something and gone to the files. Without the hold it
  // could open at once, and the offer to open it by button would not be needed.
  await page.route('**/fork*', (route) => held.then(() => route.continue()))
  await pressOnMessage(chat.prompts.first(), 'Fork from this message')
  await chat.field.pressSequentially('Meanwhile')
  await togglePanel(page, 'Files')
  const files = page.getByRole('tree', { name: 'Files of harbor' })
  await files.focus()
  await expect(files).toBeFocused()
  fork()
  await expect(page.getByRole('button', { name: 'Open', exact: true })).toBeVisible()
  // Goes to the offer and takes it without the mouse. The focus must therefore come out of the
  // file tree into the field by the program's own doing, and not because something in the chat was
  // clicked.
  for (const key of ['Alt+t', 'Tab', 'Enter']) await page.keyboard.press(key)
  await expect(chat.field).toHaveText('Paint the boat')
  await expect(chat.field).toBeFocused()
})

test('whoever reverts or forks over a slow line sees that it is on its way', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  await agent.prompt(session, 'Paint the boat')
  await agent.idle(session)
  const chat = await openChat(page, session)
  for (const name of ['Revert to this message', 'Fork from this message']) {
    let goOn = () => {}
    const mayGoOn = new Promise<void>((resolve) => (goOn = resolve))
    // The second round adds another route for the same addresses. Playwright asks the one that was
    // added last first, so the new promise holds the requests, although that of the first round
    // has long been resolved.
    await page.route('**/api/session/**', (route) => mayGoOn.then(() => route.continue()))
    await pressOnMessage(chat.prompts.first(), name)
    await expect(chat.prompts.first().getByRole('button', { name })).toHaveAttribute('aria-busy', 'true')
    goOn()
    await expect(chat.field).toHaveText('Paint the boat')
    // The revert has removed the prompt from the chat. It has to be brought back, and the field
    // emptied, so that the second round finds a message to fork from and can't mistake the old
    // text for the result of the fork.
    if (name.startsWith('Revert')) {
      await chat.card.getByRole('button', { name: 'Restore' }).click()
      await chat.expectEmpty()
    }
  }
})

test('nobody is told that the agent works while a photo is still on its way to it', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page, await agent.createSession({ model: 'steady' }))
  let goOn = () => {}
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve))
  // Holding the prompt's request stands for a photo that takes long to upload. The status must
  // speak of sending during that time, and may name the model at work only after the request has
  // gone through.
  await page.route('**/api/session/*/prompt*', async (route) => {
    await mayGoOn
    await route.continue()
  })
  const status = page.getByRole('status')
  await chat.drop(['photo.png'])
  await chat.send('What is this?')
  await expect(status.getByText('Sending…')).toBeVisible()
  goOn()
  await expect(status.getByText(/^Steady is /)).toBeVisible()
  await expect(status.getByText('Sending…')).toBeHidden()
})

test('no message promises to go out after the answer while it is still on its way to the queue', async ({ page, workspace: { agent } }) => {
  const { chat } = await openBusyChat(page, agent)
  let goOn = () => {}
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve))
  // The message goes to the queue here, because the agent is busy, so it is another request that
  // is held than in the test before. Until it has passed, the row may not promise when it will be
  // sent.
  await page.route('**/api/message-queue/**/items*', async (route) => {
    await mayGoOn
    await route.continue()
  })
  await chat.drop(['photo.png'])
  await chat.send('What is this?')
  await expect(chat.queue).toContainText('Sending…')
  goOn()
  await expect(chat.queue).toContainText('Sent after this answer')
})

test('a queued message takes no place behind one that is still on its way to the queue', async ({ page, workspace: { agent } }) => {
  const { chat } = await openBusyChat(page, agent)
  for (const text of ['Lamps', 'Quays']) await chat.send(text)
  const row = (text: string) => chat.queue.getByRole('listitem').filter({ hasText: text })
  // A row can be edited once the server has it. Waiting for this before the route is set keeps the
  // requests of "Lamps" and "Quays" out of the hold, which is meant for the third message alone.
  await expect(row('Quays').getByRole('button', { name: 'Edit' })).toBeEnabled()
  let goOn = () => {}
  const mayGo = new Promise<void>((resolve) => (goOn = resolve))
  await page.route('**/api/message-queue/**/items*', (route) => mayGo.then(() => route.continue()))
  await chat.drop(['photo.png'])
  await chat.send('What is this?')
  await expect(row('What is this?')).toBeVisible()
  await row('Lamps').getByRole('button', { name: 'Move in the queue' }).focus()
  // Space picks the row up, and two steps down would take "Lamps" from the first place to the
  // third. The third belongs to a message that the server doesn't know yet, so the row must stop
  // at the second, between "Quays" and "What is this?".
  for (const key of ['Space', 'ArrowDown', 'ArrowDown']) await page.keyboard.press(key)
  // Compares heights on the screen, because while a row is being moved its place in the document
  // need not tell where the user sees it. Both rows must be visible, since a hidden one has no
  // box.
  const isAbove = async (one: string, other: string) => (await row(one).boundingBox())!.y < (await row(other).boundingBox())!.y
  await expect.poll(() => isAbove('Quays', 'Lamps')).toBe(true)
  expect(await isAbove('Lamps', 'What is this?')).toBe(true)
  await page.keyboard.press('Space')
  goOn()
  // Waits until the held message has arrived, and looks at the order again. The late arrival must
  // neither undo the move nor push itself between the other two.
  await expect(row('What is this?').getByRole('button', { name: 'Edit' })).toBeEnabled()
  await expect(chat.queue.getByRole('listitem')).toContainText(['Quays', 'Lamps', 'What is this?'])
})

/**
 * The name is matched as a part of the label, so without a name this finds the button whichever
 * agent it shows. pickAgent uses that to open the menu, and the checks pass a name to ask for a
 * certain agent.
 */
const agentButton = (page: Page, name = '') => chatOf(page).card.getByRole('button', { name: `Agent: ${name}` })

async function pickAgent(page: Page, name: string): Promise<void> {
  await agentButton(page).click()
  await page.getByRole('menuitemradio', { name }).click()
}

/** A session whose first prompt went to the agent Plan, and the second to Build. */
async function planAndBuild(agent: Workspace['agent']): Promise<string> {
  const session = await agent.createSession()
  // The wait at the end of each round keeps the second prompt from falling into the first answer.
  // Tests rely on the result: the prompts read "First plan it" and "First build it", and a chat
  // opened on this session shows Build, the agent used last.
  for (const name of ['plan', 'build']) {
    await agent.client.session.switchAgent({ sessionID: session, agent: name })
    await agent.prompt(session, `First ${name} it`)
    await agent.idle(session)
  }
  return session
}

test('a prompt that comes back is for the agent that it was written for, unless another one was picked since', async ({
  page,
  workspace: { agent },
}) => {
  const session = await planAndBuild(agent)
  const chat = await openChat(page, session)
  await expect(agentButton(page, 'Build')).toBeVisible()
  await pressOnMessage(chat.prompts.first(), 'Revert to this message')
  await expect(chat.field).toHaveText('First plan it')
  // Nobody has picked an agent in this window, so the button follows the prompt: Plan with the
  // prompt that is taken back, Build again when it is restored, and Plan in the fork, which starts
  // from the same prompt.
  await expect(agentButton(page, 'Plan')).toBeVisible()
  await chat.card.getByRole('button', { name: 'Restore' }).click()
  await expect(agentButton(page, 'Build')).toBeVisible()
  await pressOnMessage(chat.prompts.first(), 'Fork from this message')
  await shownSession(page, session)
  await expect(chat.field).toHaveText('First plan it')
  await expect(agentButton(page, 'Plan')).toBeVisible()

  await openWindow(page, session)
  await expect(agentButton(page, 'Build')).toBeVisible()
  // From here on the choice is the user's own. "/undo" brings back a prompt that was written for
  // Build, and yet it must go out to Plan, as the session says at the end.
  await pickAgent(page, 'Plan')
  await chat.send('/undo ')
  await expect(chat.field).toHaveText('First build it')
  await chat.field.press('Enter')
  await expect.poll(async () => (await agent.client.session.get({ sessionID: session })).agent).toBe('plan')
})

/**
 * Both pages use the same server and session, but the second comes from a browser context of its
 * own and shares no storage with the first. It is returned as well, because a test may want to
 * hold requests of that device alone.
 */
async function openOnTwoDevices(page: Page, browser: Browser, { agent, address }: Workspace) {
  const session = await planAndBuild(agent)
  const chat = await openChat(page, session)
  const otherPage = await browser.newPage({ baseURL: address })
  return { chat, elsewhere: await openChat(otherPage, session), otherPage }
}

for (const isHere of [false, true]) {
  test(`an agent that was picked here stays when ${isHere ? 'this' : 'another'} device restores what another one has taken back`, async ({
    page,
    browser,
    workspace,
  }) => {
    const { chat, elsewhere } = await openOnTwoDevices(page, browser, workspace)
    await pressOnMessage(elsewhere.prompts.first(), 'Revert to this message')
    await expect(elsewhere.field).toHaveText('First plan it')
    await expect(chat.card).toContainText('Took back')
    await pickAgent(page, 'Plan')
    // When the other device restores, this page asks the server for the message, and the check has
    // to come after that answer. The wait is set up before the click, or a quick response could be
    // missed. If the button is pressed here there is no such request to wait for, and null passes
    // through the next await.
    const asked = isHere ? null : page.waitForResponse((response) => /\/message\/msg_/.test(response.url()))
    await (isHere ? chat : elsewhere).card.getByRole('button', { name: 'Restore' }).click()
    await (await asked)?.finished()
    await expect(chat.prompts).toHaveCount(2)
    // A choice that must not change gives no sign to wait for, and the check below would pass at
    // once. The pause gives a wrong switch back to Build the time to show.
    await page.waitForTimeout(300)
    await expect(agentButton(page, 'Plan')).toBeVisible()
  })
}

test('prompts that two devices have taken back leave both composers when they are restored', async ({ page, browser, workspace }) => {
  const { chat, elsewhere } = await openOnTwoDevices(page, browser, workspace)
  // The second round does the same with a reload in between. The composer must then know from what
  // it has stored, and not from memory, that its words came from a prompt that was taken back.
  for (const isReloaded of [false, true]) {
    await pressOnMessage(chat.prompts.last(), 'Revert to this message')
    await expect(chat.field).toHaveText('First build it')
    await expect(elsewhere.card).toContainText('Took back')
    // This goes further back than the first device did, so two prompts are gone in all. Each
    // composer keeps the one that it took itself: "First build it" here, "First plan it" there.
    // One press on "Restore" has to clear both.
    await pressOnMessage(elsewhere.prompts.first(), 'Revert to this message')
    await expect(elsewhere.field).toHaveText('First plan it')
    await expect(chat.prompts).toHaveCount(0)
    if (isReloaded) await page.reload()
    await expect(chat.card).toContainText('Took back 2')
    await expect(chat.field).toHaveText('First build it')
    await elsewhere.card.getByRole('button', { name: 'Restore' }).click()
    for (const each of [chat, elsewhere]) await each.expectEmpty()
  }
})

test('a prompt stays in its composer when another device has restored only what came before it', async ({ page, browser, workspace }) => {
  const { chat, elsewhere, otherPage } = await openOnTwoDevices(page, browser, workspace)
  await pressOnMessage(elsewhere.prompts.last(), 'Revert to this message')
  await expect(elsewhere.field).toHaveText('First build it')
  await expect(chat.card).toContainText('Took back')
  // The second device has taken back the last prompt, and now this one takes back the first as
  // well. "/redo" then restores "First plan it" alone, and "Sell it" makes the loss of "First
  // build it" final. The words in the other composer are therefore the last copy.
  await pressOnMessage(chat.prompts.first(), 'Revert to this message')
  await expect(elsewhere.prompts).toHaveCount(0)
  // Over a slow line the next message is there before the other device knows what has become of its prompt.
  let answer = () => {}
  const isSent = new Promise<void>((resolve) => (answer = resolve))
  // Set on the other device's page, so the first one works at full speed. Without a number of
  // times the route holds all requests for single messages until answer() is called, while news of
  // the new prompt still gets through.
  await otherPage.route(/\/message\/msg_/, (route) => isSent.then(() => route.continue()))
  await chat.send('/redo ')
  await expect(chat.prompts).toHaveCount(1)
  await chat.send('Sell it')
  await expect(elsewhere.prompts).toHaveText([/First plan it/, /Sell it/])
  answer()
  // The field must stay as it is, which can't be waited for. The pause lets the released answer
  // arrive and do its harm, if it does any.
  await page.waitForTimeout(300)
  await expect(elsewhere.field).toHaveText('First build it')
})

test('a queued message that is edited is for the agent that it was written for', async ({ page, workspace: { agent } }) => {
  const { chat } = await openBusyChat(page, agent)
  await pickAgent(page, 'Plan')
  await chat.send('Plan this, too')
  await expect(chat.queue).toContainText('Plan this, too')
  // Picks another agent after the message was queued. Without this step the button would say Plan
  // in any case, and the test could not tell whether the agent came back with the message.
  await pickAgent(page, 'Build')
  await chat.queue.getByRole('button', { name: 'Edit' }).click()
  await expect(chat.field).toHaveText('Plan this, too')
  await expect(agentButton(page, 'Plan')).toBeVisible()
})

test('a message is taken back only after a question when its files have changed since', async ({ page, workspace: { agent, project } }) => {
  const session = await agent.createSession({ title: 'Edits' })
  await agent.show(session, 'edit')
  await agent.idle(session)
  const chat = await openChat(page, session)
  await expect(chat.prompts).toHaveCount(1)
  const file = join(project, 'morvalen-demo/recipes/scale.mjs')
  const made = await readFile(file, 'utf8')
  // As if the user had written this a little later.
  await writeFile(file, `${made}// mine\n`)
  // The time of change is set five seconds ahead. Written right after the agent's own change, the
  // file could otherwise carry a time too close to it to count as changed later.
  await utimes(file, new Date(), new Date(Date.now() + 5_000))

  const question = page.getByRole('dialog', { name: 'Files have changed since' })
  await chat.send('/undo ')
  await expect(question).toContainText('scale.mjs')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect(question).toBeHidden()
  expect(await readFile(file, 'utf8')).toContain('// mine')
  await chat.send('/undo ')
  await question.getByRole('button', { name: 'Take back anyway' }).click()
  await expect(chat.prompts).toHaveCount(0)

  // The other way nothing is asked, unless somebody has written there meanwhile.
  const restore = chat.card.getByRole('button', { name: 'Restore' })
  // Brings back the file as it was right before the undo, and so with the user's line. Nothing is
  // asked, because nobody has touched the file since.
  await restore.click()
  await expect(restore).toBeHidden()
  expect(await readFile(file, 'utf8')).toContain('// mine')
  await chat.send('/undo ')
  await expect(chat.card).toContainText('its changes to 2 files')
  // The undo may have removed the folder together with the files that the agent made in it. With
  // `recursive` the call also passes if the folder is still there.
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, 'mine alone')
  // The question must also come in a window that has not seen the undo itself, so the page is
  // loaded anew before "Restore" is pressed.
  await page.reload()
  await restore.click()
  await expect(question).toContainText('is lost')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect(question).toBeHidden()
  expect(await readFile(file, 'utf8')).toBe('mine alone')
})

test('an undo asks before it takes back what somebody has written here beside an agent that is still at work', async ({
  page,
  workspace: { agent, project },
}) => {
  const file = join(project, 'notes.txt')
  await writeFile(file, 'old')
  const chat = await openChat(page, await agent.createSession())
  // This script stops at a question for permission that nobody answers here. The agent's run
  // therefore stays open through the whole test, while the user writes into the file.
  await chat.send('/show permission ')
  await expect(page.getByRole('button', { name: /Allow once/ })).toBeVisible()
  await togglePanel(page, 'Files')
  await page.getByRole('treeitem', { name: 'notes.txt' }).dblclick()
  await page.getByRole('textbox', { name: 'notes.txt' }).press('ControlOrMeta+a')
  await page.keyboard.type('mine')
  const question = page.getByRole('dialog', { name: 'Files have changed since' })
  // The first round shows that "Cancel" changes nothing, and leaves everything ready for the
  // second. In both the file must still say "mine" while the question is open. Only the last
  // answer brings back "old", which is polled for, since the dialog may close before the file is
  // written.
  for (const answer of ['Cancel', 'Take back anyway']) {
    await pressOnMessage(chat.prompts, 'Revert to this message')
    await expect(question).toContainText('notes.txt')
    expect(await readFile(file, 'utf8')).toBe('mine')
    await question.getByRole('button', { name: answer }).click()
    await expect(question).toBeHidden()
  }
  await expect(chat.prompts).toHaveCount(0)
  await expect.poll(() => readFile(file, 'utf8')).toBe('old')
})

test('an undo asks before it takes back what another session has changed meanwhile', async ({ page, workspace: { agent, project } }) => {
  // The two are created one after the other, as the second await starts when the first has
  // finished. Both work in the same project, so they change the same files.
  const [asking, editing] = [await agent.createSession({ title: 'Asks' }), await agent.createSession({ title: 'Edits' })]
  const chat = await openChat(page, asking)
  await chat.send('/show permission ')
  const allow = page.getByRole('button', { name: /Allow once/ })
  await expect(allow).toBeVisible()
  await agent.show(editing, 'edit')
  await agent.idle(editing)
  // Allowed only when the other session is done, so that its edits fall between the beginning and
  // the end of this session's turn. That is the case in which an undo of the one could take back
  // the work of the other.
  await allow.click()
  await expect(page.getByText('See what has changed')).toBeVisible()
  await chat.send('/undo ')
  const question = page.getByRole('dialog', { name: 'Another session has worked here, too' })
  await expect(question).toContainText('scale.mjs')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect(question).toBeHidden()
  // "Math.round" stands in the file since the other session's edit. That it is still there shows
  // that opening the question and cancelling it has put nothing back.
  expect(await readFile(join(project, 'morvalen-demo/recipes/scale.mjs'), 'utf8')).toContain('Math.round')
})

test('what is written into a file right after an undo is not lost when that is restored', async ({
  page,
  workspace: { agent, project },
}) => {
  const session = await agent.createSession({ title: 'Edits' })
  for (const script of ['read', 'edit']) {
    await agent.show(session, script)
    await agent.idle(session)
  }
  const chat = await openChat(page, session)
  await expect(chat.prompts).toHaveCount(2)
  const file = join(project, 'morvalen-demo/recipes/scale.mjs')
  // The files are put back by then, and the window is yet to look at them.
  await page.route('**/revert/stage**', async (route) => {
    // Sends the request on and keeps the reply. The server has put the files back when this
    // returns, but the page does not know it yet, and that is the gap in which somebody writes.
    const response = await route.fetch()
    // Keeps the new text clearly later than the undo's own writing, so that the two can be told
    // apart by time.
    await wait(100)
    await writeFile(file, 'mine')
    await route.fulfill({ response })
  })
  await chat.send('/undo ')
  await expect(chat.card).toContainText('its changes to 2 files')
  await expect.poll(() => readFile(file, 'utf8')).toBe('mine')

  await chat.card.getByRole('button', { name: 'Restore' }).click()
  const question = page.getByRole('dialog', { name: 'Files have changed since' })
  await expect(question).toContainText('scale.mjs')
  await page.keyboard.press('Escape')
  await expect(question).toBeHidden()
  // Escape has to count as a refusal: the file keeps what was written after the undo, and nothing
  // is restored over it.
  expect(await readFile(file, 'utf8')).toBe('mine')
})

test('undo, redo, timeline, fork and compact', async ({ page, workspace: { agent, project } }) => {
  const session = await agent.createSession({ title: 'Source' })
  for (const text of ['The first wish', 'The second wish']) {
    await agent.prompt(session, text)
    await agent.idle(session)
  }
  const chat = await openChat(page, session)
  await chat.field.click()
  await page.keyboard.type('/undo')
  // Waits for the list of commands before Enter is pressed. Enter then takes the entry, and that
  // runs the command without a second press. The later calls put a blank behind the command
  // instead.
  await expect(page.getByRole('option', { name: /^\/undo/ })).toBeVisible()
  await page.keyboard.press('Enter')
  await expect(chat.prompts).toHaveCount(1)
  await expect(chat.field).toHaveText('The second wish')
  await chat.send('/redo ')
  await expect(chat.prompts).toHaveCount(2)

  await chat.send('/timeline ')
  await expect(page.getByRole('dialog')).toContainText('The first wish')
  await page.keyboard.press('Escape')
  await expect(chat.field).toBeFocused()

  await chat.field.fill('/fork Another way')
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'map.txt', mimeType: 'text/plain', buffer: Buffer.from('Quay') })
  await expect(chat.attachments).toHaveCount(1)
  await chat.field.press('Enter')
  const fork = await shownSession(page, session)
  await expect(chat.prompts.last()).toContainText('Another way')
  // It shows before it has arrived, and an agent that knows nothing of it yet is idle.
  await expect.poll(() => readPromptTexts(agent, fork)).toHaveLength(3)
  // The words after "/fork" and the attached file must both arrive in the new session. It has the
  // two wishes and this prompt, three in all, while the session that it came from keeps its two.
  expect((await readPrompts(agent, fork)).at(-1)).toMatchObject({ files: [{ name: 'map.txt' }] })
  await agent.idle(fork)
  expect(await readPromptTexts(agent, session)).toHaveLength(2)

  await pressOnMessage(chat.prompts.last(), 'Fork from this message')
  const second = await shownSession(page, fork)
  await expect(chat.field).toHaveText('Another way')
  // A fork starts before the chosen message, so the third prompt comes into the field instead of
  // the chat, and the two wishes remain as its history.
  await expect(chat.prompts).toHaveCount(2)

  await page.getByText('I cannot answer that').last().hover()
  await page.getByRole('button', { name: 'More actions' }).last().click()
  await page.getByRole('menuitem', { name: 'Start a new session from this answer' }).click()
  await page.getByRole('switch', { name: 'In a worktree of its own' }).click()
  await page.getByRole('textbox', { name: 'Instructions' }).fill('Go on from here')
  await page.keyboard.press('ControlOrMeta+Enter')
  const third = await shownSession(page, second)
  // The new session has no history of its own. Its one prompt begins with the instructions and
  // carries the earlier conversation behind them, "The second wish" included. The pattern uses [^]
  // because that also matches line breaks.
  await expect.poll(() => readPromptTexts(agent, third)).toEqual([expect.stringMatching(/^Go on from here[^]*The second wish/)])
  const { directory } = (await agent.client.session.get({ sessionID: third })).location
  expect(directory).not.toBe(project)
  // A directory other than the project could still be any folder. Git itself has to list it as a
  // worktree of this repository.
  expect(await git(project, 'worktree', 'list')).toContain(directory)

  await agent.idle(third)
  await agent.prompt(third, 'Not this')
  await agent.idle(third)
  await chat.send('/undo ')
  await expect(chat.field).toHaveText('Not this')
  await chat.send('/compact ')
  await expect(page.getByText('Conversation summed up')).toBeVisible()
  await expect
    .poll(async () => (await agent.client.message.list({ sessionID: third })).data.map(({ type }) => type))
    .toContain('compaction')
  // "Not this" had come back by the undo and gave way to the typed command. It may not return to
  // the field when the command is done.
  await chat.expectEmpty()

  // What came back with a prompt leaves with it, also when its words gave way to the command.
  await agent.idle(third)
  await chat.field.fill('Look at')
  await chat.paste({ images: ['shot.png'] })
  await chat.field.press('Enter')
  await expect.poll(async () => (await readPromptTexts(agent, third)).at(-1)).toMatch(/^Look at/)
  await agent.idle(third)
  await chat.send('/undo ')
  await expect(chat.attachments).toHaveCount(1)
  await chat.send('/redo ')
  await expect(chat.attachments).toHaveCount(0)
  await expect(chat.prompts.last()).toContainText('Look at')
})

test('a chat in the side panel has a message, attachments, an agent, a model and a search of its own', async ({
  page,
  workspace: { agent },
}) => {
  const [first, second] = [await agent.createSession({ title: 'In front' }), await agent.createSession({ title: 'Beside' })]
  await openWindow(page, first)
  // The same helper serves both columns, since it looks for the composer within what it is given.
  // The cast is needed because map returns an array of unknown length, and not a pair.
  const [main, side] = ['main', 'pinned'].map((column) => chatOf(page.locator(`[data-chat-column="${column}"]`))) as [Chat, Chat]
  await main.ready()
  await main.field.fill('For the front')
  await main.paste({ images: ['front.png'] })
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  await expect(side.field).toBeFocused()
  // Waits until the menu has left the document, hidden remains included. As long as it is there it
  // could take the focus or the keys that are meant for the side chat.
  await expect(page.getByRole('menu', { includeHidden: true })).toHaveCount(0)
  await page.keyboard.type('For the side')
  await expect(side.field).toHaveText('For the side')
  await side.field.press('Tab')
  await expect(main.card.getByRole('button', { name: /Agent: Build/i })).toBeVisible()
  await side.field.press('ControlOrMeta+Shift+m')
  await page
    .getByRole('option', { name: /^Swift/ })
    .first()
    .click()
  await expect(side.card.getByRole('button', { name: 'Model: Swift' })).toBeVisible()
  await expect(main.card.getByRole('button', { name: 'Model: Instant' })).toBeVisible()

  // Puts the focus into the other chat on purpose. The file must go to the chat whose button was
  // pressed, and not to the one that had the focus.
  await main.field.focus()
  // The chooser's event is awaited before the click is made, because it could otherwise come
  // before anybody listens.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), side.card.getByRole('button', { name: 'Attach files' }).click()])
  await chooser.setFiles({ name: 'side.txt', mimeType: 'text/plain', buffer: Buffer.from('notes') })
  await expect(side.attachments).toContainText(['side.txt'])
  await expect(main.attachments).toHaveCount(1)
  // What is typed next is about the file.
  await expect(side.field).toBeFocused()

  await side.field.press('Enter')
  await expect.poll(() => readPrompts(agent, second)).toMatchObject([{ text: 'For the side', files: [{ name: 'side.txt' }] }])
  await main.field.press('Enter')
  await expect.poll(() => readPrompts(agent, first)).toMatchObject([{ text: 'For the front [front.png] ', files: [{ name: 'front.png' }] }])

  const search = page.locator('[data-chat-column="pinned"]').getByRole('search')
  await side.field.press('ControlOrMeta+f')
  await page.keyboard.type('the side')
  await expect(search.getByRole('status')).toHaveText('2/2')
  await page.keyboard.press('Escape')
  await expect(side.field).toBeFocused()
})

test('every script can be typed, undo is undo, and a flood of text or files gets a clear word', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ title: 'Typing' })
  const chat = await openChat(page, session)
  await chat.field.click()
  await compose(page, 'にほん')
  // This Enter confirms a word in an input method, as isComposing says, and must not send. If it
  // did, the session would later hold more than the one prompt expected.
  await chat.field.dispatchEvent('keydown', { key: 'Enter', isComposing: true })
  await page.keyboard.insertText('日本')
  await page.keyboard.insertText(' 中文 한국어 مرحبا 👩‍💻')
  await expect(chat.field).toHaveText('日本 中文 한국어 مرحبا 👩‍💻')

  // 330,000 lines of 16 characters are 5,280,000 characters. One undo has to remove them together,
  // and leave the words in front exactly as they were.
  await chat.paste({ text: 'a line of a log\n'.repeat(330_000) })
  await page.getByRole('button', { name: 'Paste as text' }).click()
  await expect(chat.field).toContainText('a line of a log')
  await page.keyboard.press('ControlOrMeta+z')
  await expect(chat.field).toHaveText('日本 中文 한국어 مرحبا 👩‍💻')
  await page.keyboard.press('Enter')
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['日本 中文 한국어 مرحبا 👩‍💻'])

  // What is pasted outlives the question what shall become of it. Whoever sends without an answer sends all.
  await page.keyboard.type('Look at this: ')
  await chat.paste({ text: 'one more line\n'.repeat(60) })
  await expect(page.getByRole('button', { name: 'Attach as file' })).toBeVisible()
  await page.reload()
  await chat.ready()
  await expect(chat.field).toContainText('one more line')
  await chat.paste({ text: 'and another\n'.repeat(60) })
  await expect(page.getByRole('button', { name: 'Attach as file' })).toBeVisible()
  // Pressed while the question about the second paste is open. Both texts must go out, the sixty
  // lines from before the reload and those just pasted, and the question must close with them.
  await chat.card.getByRole('button', { name: 'Send', exact: true }).click()
  await expect
    .poll(async () => (await readPromptTexts(agent, session)).at(-1))
    .toMatch(/^Look at this:\s+(one more line\s+){60}and another\n/)
  await expect(page.getByRole('button', { name: 'Attach as file' })).toBeHidden()
  await chat.expectEmpty()

  await chat.paste({ text: 'a line of a log\n'.repeat(330_000) })
  await page.getByRole('button', { name: 'Attach as file' }).click()
  await expect(chat.card.getByRole('button', { name: 'Remove pasted-text.txt' })).toBeAttached()
  await chat.drop(Array.from({ length: 200 }, (_, index) => `frame-${index}.png`))
  // The pasted text is already one attachment, and the message holds 50. That leaves room for 49
  // of the 200 pictures, so 151 are left out.
  await expect(page.getByText('Left out 151 of 200 files')).toBeVisible()
  await expect(chat.attachments).toHaveCount(50)
})

test('a long text goes where it was pasted, whatever is pressed in place of an answer', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page)
  const log = Array.from({ length: 60 }, (_, line) => `line ${line} of a log`).join('\n')
  const pasteLog = async () => {
    await chat.paste({ text: log })
    // The question takes the focus to its first answer. Whatever the test presses next therefore
    // starts from that button and not from the field, which is the situation all cases below are
    // about.
    await expect(page.getByRole('button', { name: 'Attach as file' })).toBeFocused()
  }
  // The text makes the field of a new session higher, and moves the buttons below it.
  await chat.field.fill('Look at this: ')
  await pasteLog()
  // Holds the button down for 50 milliseconds. If the question closed on the press and the layout
  // moved under the pointer, the release would land elsewhere and no list of models would open.
  await chat.card.getByRole('button', { name: /^Model:/ }).click({ delay: 50 })
  await expect(page.getByPlaceholder('Search models')).toBeFocused()
  await page.keyboard.press('Escape')
  await chat.field.press('Enter')
  const session = await shownSession(page)

  await agent.idle(session)
  await chat.expectEmpty()
  await page.keyboard.type('Old words')
  await page.keyboard.press('ControlOrMeta+a')
  await pasteLog()
  await chat.card.getByRole('button', { name: 'Send', exact: true }).click()

  // The first click lands in the middle of the field, and the words typed next go behind the log.
  // The double click is at the very start, so there they go in front of everything. The two differ
  // in the list of sent texts below.
  for (const press of [() => chat.field.click(), () => chat.field.dblclick({ position: { x: 1, y: 8 } })]) {
    await agent.idle(session)
    await chat.expectEmpty()
    await page.keyboard.type('Look at this: ')
    await pasteLog()
    await press()
    await page.keyboard.type(' What is it? ')
    await page.keyboard.press('Enter')
  }

  // Undo takes back the pasted text, not the words before it, and another chat finds nothing of it.
  await agent.idle(session)
  await chat.expectEmpty()
  await page.keyboard.type('Mind ')
  await pasteLog()
  await page.keyboard.press('ControlOrMeta+z')
  await page.keyboard.type('this!')
  // Moves the caret in front of the exclamation mark, so that the log is pasted into the middle of
  // the text: "Mind this", the log, and then "!". A paste that was simply added at the end would
  // show.
  await page.keyboard.press('ArrowLeft')
  await pasteLog()
  await page.goBack()
  await expect(chat.field).not.toContainText('Mind')
  await page.goForward()
  await expect(chat.field).toContainText('Mind')
  await chat.field.press('Enter')
  const sent = [`Look at this: ${log}`, log, `Look at this: ${log} What is it? `, ` What is it? Look at this: ${log}`, `Mind this${log}!`]
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(sent)

  // Whoever writes on has it as a file, also with a character that a Mac writes by Option.
  await agent.idle(session)
  await chat.expectEmpty()
  await pasteLog()
  await page.evaluate(() => Reflect.set(window, '__MORVALEN_PLATFORM__', 'darwin'))
  await page.keyboard.press('Alt+[')
  await expect(chat.field).toHaveText('pasted-text.txt [')
  await expect(chat.attachments).toHaveCount(1)
})

test('what is deleted from the text does not go out with it, and undo brings it back', async ({ page, workspace }) => {
  const { agent } = workspace
  // With this setting a long text becomes a file without a question, so the test can paste several
  // in a row.
  await workspace.saveSettings({ largeTextPasteBehavior: 'attach' })
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  const notes = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('Never cited') }
  await chat.card.locator('input[type=file]').setInputFiles(notes)
  await page.keyboard.type('Look at ')
  await chat.paste({ text: 'the first log\n'.repeat(60) })
  await chat.paste({ images: ['private.png'] })
  await expect(chat.attachments).toHaveCount(3)
  // The picture, and then the log: at once, so that they are one step for undo.
  for (const _part of ['blank', 'picture', 'blank', 'log']) await page.keyboard.press('Backspace')
  // The file that was picked by hand is named nowhere in the text. Deleting words can't be meant
  // for it, so it stays, while the picture and the log leave with their chips.
  await expect(chat.attachments).toHaveText([/notes/])
  await chat.paste({ text: 'the second log\n'.repeat(60) })
  // The new log gets a number although the first one is no longer in the text. Undo can still
  // bring that one back, and the two must not share a name then.
  await expect(chat.attachments).toHaveText([/notes/, /pasted-text-2/])
  // The first undo removes the second log, and the next restores what the four presses had
  // deleted. With the picked notes that makes three attachments again.
  for (const _step of ['second log', 'deleting']) await page.keyboard.press('ControlOrMeta+z')
  await expect(chat.attachments).toHaveCount(3)
  await chat.card.getByRole('button', { name: 'Remove private.png' }).press('Enter')
  await expect(chat.field).not.toContainText('private')
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.press('ControlOrMeta+x')
  await expect(chat.attachments).toHaveText([/notes/])
  await page.keyboard.press('ControlOrMeta+z')
  await expect(chat.attachments).toHaveCount(2)
  await page.keyboard.press('Enter')
  await expect.poll(() => readPrompts(agent, session)).toMatchObject([{ text: expect.stringMatching(/^Look at \[pasted-text.txt\]\s*$/) }])
  const [{ files = [] } = {}] = await readPrompts(agent, session)
  const contents = files.map(({ data }) => Buffer.from(data, 'base64').toString())
  // Read from what was sent and not from the page: the notes and the first log, but neither the
  // picture nor the second log, which were both removed before.
  expect(contents).toEqual([expect.stringContaining('Never cited'), expect.stringContaining('the first log')])
})

test('a file goes with its own name in the text alone, and with every place of it', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page, await agent.createSession())
  // One name is the end of the other. Whoever looked for the bare name in the text would find
  // "data.csv" in "old-data.csv" as well, and remove or keep the wrong file.
  for (const [count, name] of ['data.csv', 'old-data.csv'].entries()) {
    await chat.paste({ files: [[name, [65, 66]]] })
    await expect(chat.attachments).toHaveCount(count + 1)
  }
  const removeFirst = async (key: string) => {
    for (const press of ['ControlOrMeta+Home', 'Shift+ArrowRight', key]) await page.keyboard.press(press)
  }
  const removals = {
    'deleted by its chip': () => removeFirst('Delete'),
    'cut out': () => removeFirst('ControlOrMeta+x'),
    async 'named twice, and taken away above the text'() {
      await page.keyboard.press('ControlOrMeta+End')
      // Typed by hand, and yet it names the file as its chip does. Removing the file above the
      // text must take away both places, or the message would name something that doesn't go with
      // it.
      await page.keyboard.type('and [data.csv] again')
      await chat.card.getByRole('button', { name: 'Remove data.csv' }).press('Enter')
      await expect(chat.field).not.toContainText('[data.csv]')
      await chat.field.focus()
    },
  }
  for (const [way, remove] of Object.entries(removals)) {
    await test.step(way, async () => {
      await remove()
      await expect(chat.attachments).toHaveText([/^old-data/])
      await page.keyboard.press('ControlOrMeta+z')
      await expect(chat.attachments).toHaveText([/^data/, /^old-data/])
    })
  }
  // Whoever begins the words anew still means the files above them.
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('Anew')
  await expect(chat.field).toHaveText('Anew')
  await expect(chat.attachments).toHaveText([/^data/, /^old-data/])
})

test('words that are moved to another chat take along the logs that were pasted among them', async ({ page, context, workspace }) => {
  await allowClipboard(context)
  await workspace.saveSettings({ largeTextPasteBehavior: 'attach' })
  const { agent } = workspace
  const [right, wrong] = [await agent.createSession({ title: 'Right' }), await agent.createSession({ title: 'Wrong' })]
  const chat = await openChat(page, right)
  // This log gives the target chat a file of its own before anything is moved. The two from the
  // other chat then arrive where a name of theirs may already be taken.
  await chat.paste({ text: 'the log of the harbor\n'.repeat(60) })
  await expect(chat.attachments).toHaveCount(1)
  await switchTo(page, 'Wrong')
  await expect(chat.attachments).toHaveCount(0)
  await page.keyboard.type('And why ')
  for (const ship of ['first', 'second']) await chat.paste({ text: `the log of the ${ship} ship\n`.repeat(60) })
  await expect(chat.attachments).toHaveCount(2)
  for (const key of ['a', 'x']) await page.keyboard.press(`ControlOrMeta+${key}`)
  await expect(chat.attachments).toHaveCount(0)
  await switchTo(page, 'Right')
  await expect(chat.attachments).toHaveCount(1)
  await page.keyboard.press('ControlOrMeta+End')
  await page.keyboard.press('ControlOrMeta+v')
  await expect(chat.attachments).toHaveCount(3)
  await page.keyboard.press('Enter')
  await expect.poll(() => readPromptTexts(agent, right)).toHaveLength(1)
  const [{ text = '', files = [] } = {}] = await readPrompts(agent, right)
  // Leads from each name as it is cited to the first line of that file. Had two files kept the
  // same name, the later would replace the earlier in the map, and the comparison below would find
  // the same ship twice.
  const contents = new Map(files.map(({ name, data }) => [`[${name}]`, Buffer.from(data, 'base64').toString().split('\n')[0]]))
  // Each chip still stands for its own.
  expect(text.match(/\[.*?\]/g)?.map((citation) => contents.get(citation))).toEqual([
    'the log of the harbor',
    'the log of the first ship',
    'the log of the second ship',
  ])
  expect(await readPromptTexts(agent, wrong)).toEqual([])
})

test('a long message can be moved with its document, within its chat and to another one', async ({ page, context, workspace }) => {
  await allowClipboard(context)
  await workspace.saveSettings({ largeTextPasteBehavior: 'attach' })
  const { agent } = workspace
  const [right, wrong] = [await agent.createSession({ title: 'Right' }), await agent.createSession({ title: 'Wrong' })]
  const chat = await openChat(page, wrong)
  const plan = zipSync({
    'word/document.xml': strToU8('<w:p><w:t>The harbor</w:t></w:p><w:p><a:blip r:embed="1"/></w:p>'),
    'word/_rels/document.xml.rels': strToU8('<Relationships><Relationship Id="1" Type="x/image" Target="media/a.png"/></Relationships>'),
    'word/media/a.png': Uint8Array.from([137, 80, 78, 71, 13, 10, 26, 10, 0]),
  })
  // Sixty lines are long enough to become a file themselves when they are pasted from elsewhere.
  // Moved as a message they have to stay text, so the number of attachments may not grow beyond
  // the two that belong to the document.
  await chat.field.fill('A line of the task\n'.repeat(60))
  await chat.paste({ files: [['plan.docx', [...plan]]] })
  // One document gives two attachments, itself and the picture within it. The text names the
  // document, and the picture has to follow it through each cut and paste.
  const files = ['plan.docx', 'plan-image-1.png']
  await expect(chat.attachments).toHaveCount(files.length)
  // The first round cuts and pastes within the same chat, the second carries the message to the
  // other. The chat is the one reached in the round before, so the order of the names matters.
  for (const chatName of ['Wrong', 'Right']) {
    for (const key of ['a', 'x']) await page.keyboard.press(`ControlOrMeta+${key}`)
    await expect(chat.attachments).toHaveCount(0)
    await switchTo(page, chatName)
    await chat.field.click()
    await page.keyboard.press('ControlOrMeta+v')
    await expect(chat.attachments).toHaveCount(files.length)
  }
  await page.keyboard.press('Enter')
  await expect
    .poll(() => readPrompts(agent, right))
    .toMatchObject([{ text: expect.stringMatching(/^(A line of the task\n){60}.*plan\.docx/) }])
  expect((await readPrompts(agent, right))[0]?.files?.map(({ name }) => name)).toEqual(files)
})

test('undo leads from an earlier prompt back to the half-written one, with its own picture', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  // One is named in the words, the other stands above them alone.
  await chat.card.locator('input[type=file]').setInputFiles({ name: 'old.txt', mimeType: 'text/plain', buffer: Buffer.from('Old') })
  await expect(chat.attachments).toHaveCount(1)
  await chat.field.focus()
  await page.keyboard.type('The first ')
  await chat.paste({ images: ['old.png'] })
  await page.keyboard.press('Enter')
  await expect(chat.prompts).toHaveCount(1)
  await agent.idle(session)
  await page.keyboard.type('The second ')
  await chat.paste({ images: ['new.png'] })
  await expect(chat.attachments).toHaveCount(1)
  // ArrowUp leads to earlier prompts when the caret is at the start of the text, so it is brought
  // there first.
  for (const key of ['ControlOrMeta+Home', 'ArrowUp']) await page.keyboard.press(key)
  await expect(chat.field).toContainText('old.png')
  await page.keyboard.press('ControlOrMeta+z')
  await expect(chat.card.getByRole('button', { name: 'Remove new.png' })).toBeAttached()
  // Also when it was changed.
  for (const key of ['ControlOrMeta+Home', 'ArrowUp']) await page.keyboard.press(key)
  await expect(chat.attachments).toHaveCount(2)
  // The letter is a change to the earlier prompt. The first undo takes it out, and the second
  // leads back to the half-written message, where one picture has to be left instead of the two
  // files of the earlier prompt.
  for (const key of ['ControlOrMeta+End', 'x', 'ControlOrMeta+z', 'ControlOrMeta+z']) await page.keyboard.press(key)
  await expect(chat.field).toContainText('The second')
  await expect(chat.attachments).toHaveCount(1)
  await page.keyboard.press('Enter')
  await expect.poll(() => readPrompts(agent, session)).toMatchObject([{}, { text: 'The second [new.png] ', files: [{ name: 'new.png' }] }])
  await chat.expectEmpty()
})

test('undo brings back a message that has gone together with its file', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  await page.keyboard.type('The first ')
  await chat.paste({ images: ['image.png'] })
  await expect(chat.attachments).toHaveCount(1)
  await page.keyboard.press('Enter')
  await expect(chat.prompts).toHaveCount(1)
  await agent.idle(session)
  const waysBack = { 'undo of sending': 'ControlOrMeta+z', 'a look at earlier prompts': 'ArrowUp' }
  // Both ways run in the same chat. The second can start because the first ends with an empty
  // field and no attachment.
  for (const [way, key] of Object.entries(waysBack)) {
    await test.step(way, async () => {
      await page.keyboard.press(key)
      await expect(chat.attachments).toHaveCount(1)
      // The entries are run in the order written: delete everything, bring it back, delete it
      // again. Undo must restore the file together with the text also after the message has once
      // been sent. Before the undo nothing is selected.
      for (const [press, left] of Object.entries({ Delete: 0, 'ControlOrMeta+z': 1, Backspace: 0 })) {
        if (left === 0) await page.keyboard.press('ControlOrMeta+a')
        await page.keyboard.press(press)
        await expect(chat.attachments).toHaveCount(left)
      }
    })
  }
})

test('a picture that was deleted or sent comes into no later message that only names one like it', async ({
  page,
  context,
  workspace: { agent },
}) => {
  await allowClipboard(context)
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  const begin = async (words: string) => {
    await page.keyboard.type(words)
    await chat.paste({ images: ['image.png'] })
    await expect(chat.attachments).toHaveCount(1)
  }
  const send = async (count: number) => {
    await page.keyboard.press('Enter')
    await expect(chat.prompts).toHaveCount(count)
    await agent.idle(session)
  }
  await begin('The first ')
  await send(1)
  await begin('Private ')
  // The chip has a blank behind it, so the first press removes that and the second the picture.
  // "Private" is then sent without it.
  for (const _part of ['blank', 'chip']) await page.keyboard.press('Backspace')
  await expect(chat.attachments).toHaveCount(0)
  await send(2)
  await begin('Other ')
  // Copies the chip of the third message, so that the program has lately seen a picture under this
  // name on the clipboard. The copy of the first message's text that follows must not be mistaken
  // for it.
  for (const key of ['ControlOrMeta+Home', 'Shift+ArrowRight', 'ControlOrMeta+c']) await page.keyboard.press(key)
  await send(3)
  await pressOnMessage(chat.prompts.first(), 'Copy message')
  await expect(page.getByText('Copied', { exact: true })).toBeAttached()
  await chat.field.press('ControlOrMeta+v')
  await expect(chat.field).toHaveText('The first [image.png]')
  // The pasted text reads "[image.png]", but it came as words. Three pictures of that name have
  // been in this chat, one of them deleted, and none may be attached because of the name alone.
  await expect(chat.attachments).toHaveCount(0)
})

test('of several files with one name each goes with its own place in the text', async ({ page, context, workspace: { agent } }) => {
  await allowClipboard(context)
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  const pick = (content: string) =>
    chat.card.locator('input[type=file]').setInputFiles({ name: 'log.txt', mimeType: 'text/plain', buffer: Buffer.from(content) })
  await page.keyboard.type('The first ')
  await chat.paste({ files: [['log.txt', [...Buffer.from('first')]]] })
  await expect(chat.attachments).toHaveCount(1)
  await pick('picked')
  await expect(chat.attachments).toHaveCount(2)
  await chat.field.focus()
  for (const key of ['a', 'c', 'x']) await page.keyboard.press(`ControlOrMeta+${key}`)
  // Both files came as "log.txt" and are told apart by size: "first" has 5 bytes, "picked" has 6.
  // Cutting the text takes the pasted one along and leaves the picked one, which has no place in
  // the text.
  await expect(chat.attachments).toHaveText([/6 B/])
  await page.keyboard.press('ControlOrMeta+z')
  await expect(chat.attachments).toHaveCount(2)
  await page.keyboard.press('Enter')
  await expect(chat.prompts).toHaveCount(1)
  await agent.idle(session)

  await pick('second')
  await expect(chat.attachments).toHaveCount(1)
  await chat.field.focus()
  await page.keyboard.type('And ')
  for (const key of ['ControlOrMeta+Home', 'ArrowUp']) await page.keyboard.press(key)
  await expect(chat.field).toContainText('The first')
  await page.keyboard.press('ControlOrMeta+z')
  await expect(chat.field).toContainText('And')
  await expect(chat.attachments).toHaveCount(1)
  // The clipboard still holds the words that were cut before the first message was sent. Pasted
  // here they bring their file along, beside a new one that was picked under the same name.
  for (const key of ['ControlOrMeta+End', 'ControlOrMeta+v']) await page.keyboard.press(key)
  await expect(chat.attachments).toHaveCount(2)
  await page.keyboard.press('Enter')
  await expect.poll(() => readPrompts(agent, session)).toHaveLength(2)
  const { text = '', files = [] } = (await readPrompts(agent, session))[1] ?? {}
  // Pairs the question whether the text names a file with the file's content. "second" was picked
  // and is not named, "first" came with its chip. If both had kept one name, both would count as
  // named.
  expect(files.map(({ name, data }) => [text.includes(`[${name}]`), Buffer.from(data, 'base64').toString()])).toEqual([
    [false, 'second'],
    [true, 'first'],
  ])
})

test('beside a message that is taken back the half-written one keeps a picture of its own', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  const begin = async (words: string) => {
    await page.keyboard.type(words)
    // The words are also the content of the picture. Both pictures have the same name, so this is
    // how the last check tells which of them went out.
    await chat.paste({ files: [['image.png', [...Buffer.from(words)]]] })
    await expect(chat.attachments).toHaveCount(1)
  }
  await begin('First ')
  await page.keyboard.press('Enter')
  await expect(chat.prompts).toHaveCount(1)
  await agent.idle(session)
  await begin('Half ')
  await pressOnMessage(chat.prompts.first(), 'Revert to this message')
  await expect(chat.field).toContainText('First')
  await chat.field.focus()
  // The half-written words stand in the first line and the returned prompt below them. Selecting
  // to the end of that line and deleting removes "Half " with its picture, and the rest has to
  // keep the picture of "First ".
  for (const key of ['ControlOrMeta+Home', 'Shift+End', 'Delete', 'ControlOrMeta+End']) await page.keyboard.press(key)
  await page.keyboard.type(' again')
  await page.keyboard.press('Enter')
  await expect
    .poll(() => readPrompts(agent, session))
    .toMatchObject([{ text: 'First [image.png] again', files: [{ data: Buffer.from('First ').toString('base64') }] }])
})

test('a file goes with its chip also right after a reload, and from a queued message that is edited beside another one', async ({
  page,
  workspace: { agent },
}) => {
  const { chat } = await openBusyChat(page, agent)
  const pasteLog = (content: string) => chat.paste({ files: [['log.txt', [...Buffer.from(content)]]] })
  // The text ends with a chip and a blank. The first Backspace removes the blank and the second
  // the chip, and with it the file.
  const deleteLast = async () => {
    for (const key of ['ControlOrMeta+End', 'Backspace', 'Backspace']) await page.keyboard.press(key)
  }
  await page.keyboard.type('The first ')
  await pasteLog('first')
  await expect(chat.attachments).toHaveCount(1)
  await page.keyboard.press('Enter')
  await expect(chat.queue).toContainText('The first')
  await page.keyboard.type('The second ')
  await pasteLog('the second')
  await expect(chat.attachments).toHaveCount(1)
  // Until the server has it the queued message can't be edited.
  const edit = chat.queue.getByRole('button', { name: 'Edit' })
  await expect(edit).toBeEnabled()
  await edit.press('Enter')
  // The message already in the field comes first, with the 10 bytes of "the second", and the
  // edited one behind it, with the 5 of "first". Deleting the last chip must therefore leave the
  // file of 10 bytes.
  await expect(chat.attachments).toHaveText([/10 B/, /5 B/])
  await chat.field.focus()
  await deleteLast()
  await expect(chat.attachments).toHaveText([/10 B/])
  await page.reload()
  await expect(chat.attachments).toHaveCount(1)
  // After the reload the chip has to know its file again. If that tie were lost, the text would go
  // and the file would stay.
  await chat.field.press('ControlOrMeta+a')
  await page.keyboard.press('Delete')
  await expect(chat.attachments).toHaveCount(0)
})

test('an earlier prompt goes out again with its own pictures, although all have the same name', async ({
  page,
  browser,
  workspace: { agent, address },
}) => {
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  const readSent = async () => {
    const prompts = await readPrompts(agent, session)
    // The pictures are pasted before the word is typed, so the word is the last part of the text.
    // Together with the contents of the files it makes a row that can be compared with `sent`.
    return prompts.map(({ text, files = [] }) => [
      text.split(' ').at(-1),
      ...files.map(({ data }) => Buffer.from(data, 'base64').toString()),
    ])
  }
  const sent = [
    ['Boat', 'a'],
    ['Both', 'b', 'cc'],
    ['House', 'd'],
  ]
  for (const [index, [text, ...pictures]] of sent.entries()) {
    await chat.paste({ files: pictures.map((picture) => ['image.png', [...Buffer.from(picture)]]) })
    await expect(chat.attachments).toHaveCount(pictures.length)
    await page.keyboard.type(text!)
    await page.keyboard.press('Enter')
    await expect.poll(readSent).toEqual(sent.slice(0, index + 1))
    await agent.idle(session)
  }
  // What is sent again becomes the newest.
  for (const [index, [, ...pictures]] of sent.entries()) {
    // Three steps back reach another prompt each time, because the one sent last moves to the
    // front. At first the order is House, Both, Boat, and the third is Boat. After that it is
    // Boat, House, Both, and the third is Both, then House.
    for (const _step of sent) await page.keyboard.press('ArrowUp')
    await expect(chat.attachments).toHaveCount(pictures.length)
    await page.keyboard.press('Enter')
    await expect.poll(readSent).toEqual([...sent, ...sent.slice(0, index + 1)])
    await agent.idle(session)
  }
  // One that was changed waits with its own while another one goes out.
  await page.keyboard.press('ArrowUp')
  await page.keyboard.type('Blue ')
  for (const key of ['ControlOrMeta+Home', 'ArrowUp']) await page.keyboard.press(key)
  // The changed prompt is House, the newest, and the next one back is Both, which goes out first.
  // After that the field shows the changed House again, still with its own picture "d".
  for (const next of [sent[1], sent[2]]) {
    await expect(chat.field).toContainText(next![0]!)
    await expect(chat.attachments).toHaveCount(next!.length - 1)
    await page.keyboard.press('Enter')
    await expect.poll(async () => (await readSent()).at(-1)).toEqual(next)
    await agent.idle(session)
  }
  // Another browser finds them in the session, those that were sent twice as well only once.
  const elsewhere = await openChat(await browser.newPage({ baseURL: address }), session)
  // Counted from the newest and without repetitions there are the changed House, Both, House and
  // Boat. The fourth step therefore reaches Boat. If prompts sent twice were listed twice, it
  // would stop at an earlier one.
  for (const _step of [...sent, 'one more']) await elsewhere.field.press('ArrowUp')
  await expect(elsewhere.field).toContainText('Boat')
})

test('documents that an earlier prompt names go out again as they are by now, and each once', async ({ page, browser, workspace }) => {
  const { agent, project, address } = workspace
  const names = ['my plan.docx', 'list.docx']
  const write = async (words: string) => {
    const document = zipSync({ 'word/document.xml': strToU8(`<w:p><w:t>${words}</w:t></w:p>`) })
    for (const name of names) await writeFile(join(project, name), document)
  }
  await write('Two ships')
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  for (const name of names) {
    // Two letters are enough to bring up the file in the list, and the option is then clicked by
    // its exact name. That also works for the name with a blank in it.
    await chat.field.pressSequentially(`@${name.slice(0, 2)}`)
    await page.getByRole('option', { name, exact: true }).click()
  }
  const expectSent = async (count: number, words: string) => {
    await page.keyboard.press('Enter')
    await expect.poll(async () => (await readPrompts(agent, session)).length).toBe(count)
    const sent = (await readPrompts(agent, session)).at(-1)!.files!
    // Compares names and contents together, so a document that went along twice would fail the
    // check as well as one with old words. The third line of what was sent holds the text of the
    // document.
    expect(sent.map(({ name, data }) => [name, Buffer.from(data, 'base64').toString().split('\n')[2]])).toEqual(
      names.map((name) => [name, words]),
    )
    await agent.idle(session)
  }
  await expectSent(1, 'Two ships')
  await write('Three ships')
  // The files have been written anew since the first prompt. ArrowUp brings back the names, and
  // the contents have to be read again from the project, so "Three ships" goes out.
  await page.keyboard.press('ArrowUp')
  await expectSent(2, 'Three ships')
  // Another browser has them from the session alone.
  const other = await browser.newPage({ baseURL: address })
  const elsewhere = await openChat(other, session)
  await elsewhere.field.press('ArrowUp')
  await expect(elsewhere.attachments).toHaveCount(2)
  // expectSent reads this variable when it is called, so from here on it presses Enter in the
  // other browser.
  page = other
  await expectSent(3, 'Three ships')
  // A file of the same name from the user's own device does not stand for the one in the project.
  const upload = zipSync({ 'word/document.xml': strToU8('<w:p><w:t>Old ships</w:t></w:p>') })
  await elsewhere.paste({ files: [['list.docx', [...upload]]] })
  await expect(elsewhere.attachments).toHaveCount(1)
  await elsewhere.field.pressSequentially('Compare with @list.docx please')
  await elsewhere.field.press('Enter')
  // Two files, although both are called "list.docx": the one from the user's device and the one in
  // the project that the text names. If the name alone decided, one of them would be missing.
  await expect.poll(async () => (await readPrompts(agent, session))[3]?.files?.length).toBe(2)
})

test('a file that is dropped beside the message does not take the place of the window', async ({ page, workspace: { agent, project } }) => {
  const chat = await openChat(page, await agent.createSession())
  const devtools = await openDevtools(page)
  // The file is given by its path on disk, and the events are sent through the browser's own
  // input. Unlike events made by a script in the page, such a drop has the browser's usual effect
  // if the page doesn't prevent it, which is to open the file.
  const data = { items: [], files: [join(project, 'README.md')], dragOperationsMask: 1 }
  // First beside the message and then on it. If the browser opened the file after the first drop,
  // the composer would be gone, and the second round could not find its place.
  for (const place of [page.getByRole('region', { name: 'Conversation' }), chat.card]) {
    const { x, y, width, height } = (await place.boundingBox())!
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await devtools.send('Input.dispatchDragEvent', { type, x: x + width / 2, y: y + height / 2, data })
    }
  }
  await expect(chat.attachments).toHaveCount(1)
})
