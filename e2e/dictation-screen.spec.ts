/*
 * Checks how dictation shares the screen with pages, questions of the agent and the keyboard. The
 * tests speak through a simulated service whose `answer` function decides what comes back: words,
 * a refusal, or either of them held back until the test lets go. That `service` is one shared
 * object, so tests that replace `answer` keep the original and put it back. Several tests compare
 * positions before and after words arrive, because a button must not move away from under a
 * finger. The others follow the keys through recording, failure and another try.
 */
import { openChat } from './composer'
import { dictationOf, holdBack, ownService, refuse, service, useSpeech } from './dictation'
import { expect, test } from './workspace'

useSpeech()

test('nobody is recorded behind a page: its words come, and the next recording shows the chat', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  await openChat(page, await workspace.agent.createSession())
  const { heard, panel } = dictationOf(page)
  const archive = page.getByRole('region', { name: 'Archive' })
  // Below the page it has no role.
  const written = page.locator('[data-chat-input="true"]')
  await page.keyboard.press('ControlOrMeta+Alt+v')
  await heard(2)
  await page.getByRole('button', { name: 'Archived sessions', exact: true }).click()
  await expect(archive).toBeVisible()
  // The words are looked for while the archive still covers the chat, so leaving the recording
  // must have written them into the draft behind it.
  await expect(written).toContainText('1 2')
  // The same keys that began the first recording now also close the archive, since the panel
  // belongs to the chat beneath it.
  await page.keyboard.press('ControlOrMeta+Alt+v')
  await expect(archive).toBeHidden()
  await expect(panel).toBeVisible()
})

test('below a question of the agent there is room to say what is wrong, also on a phone', async ({ page, workspace }) => {
  await page.setViewportSize({ width: 390, height: 844 })
  // The address comes after the spread and so replaces the working one. Connections to it fail,
  // which leads to the message that the service can't be reached.
  await workspace.saveSettings({ ...ownService(), sttServerUrl: 'http://127.0.0.1:9/v1' })
  const session = await workspace.agent.createSession()
  await workspace.agent.show(session, 'question')
  await openChat(page, session)
  const { start, panel, press } = dictationOf(page)
  await start()
  const trouble = panel.getByRole('alert')
  await expect(trouble).toContainText('The speech service can’t be reached. The recording goes on.')
  // A ratio of 1 wants the whole message on the screen. By default a visible sliver would be
  // enough.
  await expect(trouble).toBeInViewport({ ratio: 1 })
  await press('Cancel')
})

test('held sideways, what the agent asks makes room for a failure, and comes back with the words', async ({ browser, workspace }) => {
  const { agent, address, saveSettings } = workspace
  await saveSettings(ownService())
  const session = await agent.createSession()
  await agent.show(session, 'question')
  const context = await browser.newContext({ baseURL: address, viewport: { width: 844, height: 390 }, hasTouch: true, isMobile: true })
  const page = await context.newPage()
  const { field } = await openChat(page, session)
  const { start, press, panel, recorded } = dictationOf(page)
  const answers = page.getByRole('dialog', { name: 'Questions' }).getByRole('radio')
  // Taken before the service is set to refuse, so that the later try can succeed.
  const { answer } = service
  service.answer = refuse
  await start()
  await recorded('0:04')
  await expect(answers.first()).toBeVisible()
  await press('Insert')
  // A trial tap waits until the button could really be hit, without pressing it. It shows that the
  // failure has found room before the answers are expected to be hidden.
  await panel.getByRole('button', { name: 'Try again' }).tap({ trial: true })
  await expect(answers.first()).toBeHidden()
  service.answer = answer
  await press('Try again')
  await expect(field).toContainText('1 2')
  await expect(answers.first()).toBeVisible()
  await context.close()
})

test('held sideways, the buttons of a new session stay under the finger when the words come', async ({ page, workspace }) => {
  await page.setViewportSize({ width: 844, height: 390 })
  await workspace.saveSettings(ownService())
  const { answer } = service
  // The answer waits until `goOn` is called. The button can so be measured before any words exist,
  // and the text of twenty sentences then fills several lines.
  const goOn = holdBack(() => 'They fill several lines. '.repeat(20))
  await openChat(page)
  const { start, panel, recorded } = dictationOf(page)
  await start()
  await recorded('0:01')
  const insert = panel.getByRole('button', { name: 'Insert', exact: true })
  const place = await insert.boundingBox()
  goOn()
  await expect(panel).toContainText('several lines')
  // The whole box is compared, so neither a shift nor a change of size goes unnoticed.
  expect(await insert.boundingBox()).toEqual(place)
  service.answer = answer
})

test('keys lead to a dictation that has failed, try it again, and leave the agent as it is', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page, await workspace.agent.createSession())
  const { start, panel, recorded } = dictationOf(page)
  const { answer } = service
  service.answer = refuse
  await start()
  await recorded('0:04')
  await page.keyboard.press('Enter')
  const retry = panel.getByRole('button', { name: 'Try again' })
  await expect(retry).toBeVisible()
  // A failure doesn't take the focus. Whoever was typing stays in the field and gets to the panel
  // with Shift+Tab.
  await expect(chat.field).toBeFocused()
  await page.keyboard.press('Shift+Tab')
  await expect(panel.locator(':focus')).toBeVisible()
  // In the field, Shift+Tab could also change the agent. "Build" still being there shows that the
  // keys only moved the focus.
  await expect(chat.card.getByRole('button', { name: 'Build' })).toBeVisible()
  await retry.focus()
  // Keeps the second try under way until `fail` is called. Only in that time do the dictation keys
  // bring the message about the last words.
  const fail = holdBack(refuse)
  await page.keyboard.press('Enter')
  await expect(chat.field).toBeFocused()
  await page.keyboard.press('ControlOrMeta+Alt+v')
  await expect(page.getByText('your last words are still being written down')).toBeVisible()
  fail()
  await expect(retry).toBeVisible()
  service.answer = answer
  // With a failed recording waiting, these keys try it again instead of starting a new one, so the
  // first words "1 2" arrive.
  await page.keyboard.press('ControlOrMeta+Alt+v')
  await expect(chat.field).toContainText('1 2')
})

test('keys for what lies in front leave the recording alone, and after that Enter ends it wherever one was reading', async ({
  page,
  workspace,
}) => {
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  await workspace.agent.show(session, 'compact')
  const chat = await openChat(page, session)
  const { start, heard, panel } = dictationOf(page)
  // Moves attention from the message field to an earlier prompt, so the final Enter isn't pressed
  // from the place where one writes.
  await chat.prompts.first().click()
  await start()
  await heard(2)
  // Escape must close only what the keys have opened. If it reached the dictation as well, the
  // panel would be gone.
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.press('Escape')
  await expect(panel).toBeVisible()
  await page.keyboard.press('ControlOrMeta+p')
  await expect(page.getByRole('combobox')).toBeFocused()
  await page.keyboard.press('Escape')
  // Enter would choose an entry while the palette is open, so the test waits until it has closed.
  await expect(page.getByRole('combobox')).toBeHidden()
  await page.keyboard.press('Enter')
  await expect(chat.field).toContainText('1 2')
})

test('nothing moves between the first word and the draft, which a screen reader hears of', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page, await workspace.agent.createSession())
  const { start, heard, panel } = dictationOf(page)
  await chat.field.fill('Count: please')
  // Seven steps back put the cursor right behind "Count:". The words have to appear there, between
  // the two parts of the draft, and not at its end.
  for (let step = 0; step < ' please'.length; step += 1) await chat.field.press('ArrowLeft')
  // Measured with the draft already in place. The same box must hold during the writing down and
  // after the words have come.
  const place = await chat.card.boundingBox()
  const status = chat.card.getByRole('status')
  await start()
  await heard(3)
  await expect(panel).toContainText(/Count: 1 2 3.* please/)
  await expect(status).toContainText('Listening')
  const { answer } = service
  // Stretches the moment of writing down, in which "Insert this much" and its status can be seen.
  // The normal answer follows once `goOn` is called.
  const goOn = holdBack(answer)
  await page.keyboard.press('Enter')
  await expect(panel.getByRole('button', { name: 'Insert this much' })).toBeVisible()
  await expect(status).toContainText('Writing down')
  expect(await chat.card.boundingBox()).toEqual(place)
  goOn()
  service.answer = answer
  await expect(status).toContainText('Your words are in the message')
  expect(await chat.card.boundingBox()).toEqual(place)
})

test('what the agent asks stays under the finger until the words are there', async ({ browser, workspace }) => {
  const { agent, address, saveSettings } = workspace
  await saveSettings(ownService())
  const { answer } = service
  const words = 'They fill several lines of a telephone. '
  // The recording may end before its first number.
  const writeDown: typeof answer = ({ samples }) => words.repeat(Math.ceil(samples.length / 16_000))
  service.answer = writeDown
  const session = await agent.createSession()
  await agent.client.permission.create({ sessionID: session, action: 'shell', resources: ['npm test'], save: ['npm *'] })
  const context = await browser.newContext({ baseURL: address, viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  const page = await context.newPage()
  await openChat(page, session)
  const { start, panel, press } = dictationOf(page)
  const allow = page.getByRole('button', { name: 'Allow once' })
  await start()
  await expect(panel).toContainText(/\d:\d\d/)
  // At the press the composer grows out of its one row.
  await allow.tap({ trial: true })
  // Notes the button's rounded top edge in every frame from here on. The handle refers to the
  // living set inside the page, so reading it later covers all the steps in between, even jumps
  // that last a single frame.
  const places = await allow.evaluateHandle((button) => {
    const seen = new Set<number>()
    const look = () => {
      seen.add(Math.round(button.getBoundingClientRect().top))
      requestAnimationFrame(look)
    }
    look()
    return seen
  })
  // Three repeats mean that the text has grown over several lines while the positions were being
  // noted.
  await expect(panel).toContainText(words.repeat(3))
  const fail = holdBack(refuse)
  await press('Insert')
  await expect(panel.getByRole('button', { name: 'Insert this much' })).toBeVisible()
  fail()
  await expect(panel).toContainText('Your recording is kept.')
  // A set keeps each value once, so a length of 1 means that the button stood at the same height
  // in all frames, through the pressing and the failure too.
  expect(await places.evaluate((seen) => [...seen])).toHaveLength(1)
  service.answer = writeDown
  await press('Try again')
  await expect(panel).toBeHidden()
  service.answer = answer
  await context.close()
})

test('a request can be answered by its keys while somebody speaks', async ({ page, workspace }) => {
  const { agent } = workspace
  await workspace.saveSettings(ownService())
  const session = await agent.createSession()
  await openChat(page, session)
  const { start, heard, panel } = dictationOf(page)
  await start()
  await heard(1)
  await agent.client.permission.create({ sessionID: session, action: 'shell', resources: ['npm test'] })
  // Right after it has come no key is for it.
  await expect(page.getByRole('button', { name: 'Allow once' })).toHaveAttribute('aria-disabled', 'false')
  await page.keyboard.press('Alt+Enter')
  // The list is asked on the server, where the request disappears once it has been answered. The
  // panel alone could not show that.
  await expect.poll(async () => (await agent.client.permission.list({ sessionID: session })).length).toBe(0)
  // The time still runs in the panel, so the answer by key has not ended the recording.
  await expect(panel).toContainText(/\d:\d\d/)
})
