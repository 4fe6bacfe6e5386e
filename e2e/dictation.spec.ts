/*
 * Checks that dictated words reach the draft or note they were spoken for, through lost
 * connections, restarts, reloads, failing services and changes of chat, window or server. The
 * speech service of the tests answers with numbers counted from 1, so a lost, doubled or misplaced
 * piece shows in the text. A test swaps `service.answer` to make the service fail, wait or invent
 * something, and puts the saved `answer` back before it retries. Where no words can be heard,
 * progress is told by the recorded time instead.
 */
import type { Page } from '@playwright/test'
import { join } from 'node:path'
import { openSpeechService } from '../server/voice/test-speech-service'
import { projectIdForPath } from '../src/contract/projects'
import { chatOf, handOver, openChat, readPromptTexts } from './composer'
import { dictationOf, holdBack, openDraftIn, ownService, refuse, service, useSpeech } from './dictation'
import { openDevtools } from './engine'
import { hostOf, useHost } from './hosts'
import { panelOf, togglePanel } from './panels-and-settings'
import { createRepository, expect, test } from './workspace'

useSpeech()

/** Every number from 1 on, once and in order. */
function expectAllNumbers(text: string, atLeast: number): void {
  // `1 2 3` becomes `[1, 2, 3]` and passes. `1 2 2` fails at its third place, a word becomes `NaN`
  // and fails, and an empty text fails too, as it gives `[0]` where `[1]` is expected.
  const numbers = text.trim().split(/\s+/).map(Number)
  expect(numbers).toEqual(numbers.map((_, index) => index + 1))
  expect(numbers.length).toBeGreaterThanOrEqual(atLeast)
}

test('words appear while they are spoken, go into the draft, and can be sent at once', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, press, panel } = dictationOf(page)
  await chat.field.fill('Count:')
  // What the mouse has pressed last is gone: the key that ends it is for the dictation all the same.
  await chat.card.getByRole('button', { name: 'Agent: Build' }).click()
  await page.getByRole('menuitemradio', { name: 'Build' }).click()
  // The menu that had the focus is closed, and the shortcut has to start the dictation from
  // wherever the focus is now.
  await page.keyboard.press('ControlOrMeta+Alt+v')
  await heard(4)
  await page.keyboard.press('Enter')
  await expect(panel).toBeHidden()
  const first = await chat.field.innerText()
  expect(first).toMatch(/^Count: 1 /)
  expectAllNumbers(first.replace('Count:', ''), 4)

  await start()
  await heard(3)
  await press('Insert and send')
  await expect(chat.prompts).toContainText(first.trim())
  const sent = await chat.prompts.getByText('Count:').innerText()
  // The second dictation counts from 1 again, so the first part is cut off before the check. With
  // `Count: 1 2 3 4` that is 14 characters, and ` 1 2 3` or more is left.
  expectAllNumbers(sent.slice(first.trim().length), 3)
})

test('nothing is lost when the connection breaks, the server starts anew and the speech service fails', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // The numbers come at the pace of speech, and the test waits for 48 of them with a cut and a
  // restart in between, so it gets more time.
  test.setTimeout(150_000)
  expectedErrors.push(/WebSocket|ERR_CONNECTION|Failed to load resource|EventSource/)
  // Who walks out of reach has a connection that stays open and says nothing, and gets no other.
  let isCut = false
  await page.routeWebSocket(/\/api\/dictation\/ws/, (socket) => {
    // While the line is cut, a new connection is closed at once. One that is already open is
    // treated differently below: it stays open and carries nothing.
    if (isCut) return void socket.close()
    const server = socket.connectToServer()
    let isAlive = true
    const carry = (end: { send(message: string | Buffer): void }) => (message: string | Buffer) => {
      // Both directions share `isAlive`, and it never turns true again. A message that comes
      // during the cut makes it false, and later ones are dropped even when `isCut` is false
      // again. The page therefore has to open a new connection to go on.
      isAlive &&= !isCut
      if (isAlive) end.send(message)
    }
    socket.onMessage(carry(server))
    server.onMessage(carry(socket))
  })
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, press, panel, recorded } = dictationOf(page)
  await start()
  await heard(4)
  isCut = true
  await expect(panel).toContainText('No connection to the server. The recording goes on.')
  // The recorded time goes on during the cut. What was said meanwhile has to be delivered
  // afterwards, which the full row of numbers at the end proves.
  await recorded('0:18')
  isCut = false
  await heard(45)
  await workspace.restart()
  await heard(48)

  const { answer } = service
  // The service fails just when the rest is to be written down. The retry has to use the recording
  // from its beginning to its end, including what was said before the cut and the restart.
  service.answer = refuse
  await press('Insert')
  await expect(panel).toContainText('The service answered with status 500. Your recording is kept.')
  await expect(panel.getByRole('button', { name: 'Try again' })).toBeVisible()
  service.answer = answer
  await press('Try again')
  await expect(panel).toBeHidden()
  expectAllNumbers(await chat.field.innerText(), 48)
})

test('who turns to another chat, or loads the page anew, finds the words where they were said', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession({ title: 'First' })
  await workspace.agent.createSession({ title: 'Second' })
  const chat = await openChat(page, session)
  const { start, heard, panel, recorded } = dictationOf(page)
  const openFromSidebar = (name: string) => page.locator('[data-session-row]').getByRole('button', { name, exact: true }).click()
  await start()
  await heard(4)
  // Leaving the chat ends the dictation without any key. The words must not follow into the chat
  // that is opened, so `Second` is checked before going back.
  await openFromSidebar('Second')
  await expect(panel).toBeHidden()
  await chat.expectEmpty()
  await openFromSidebar('First')
  await expect(chat.field).toContainText('1 2 3 4')

  // A recording of which no word is known yet outlives the page, too.
  const { answer } = service
  service.answer = refuse
  await chat.field.fill('Count:')
  await start()
  await recorded('0:05')
  // The page asks before it is left during a recording. The handler has to be there before the
  // reload, and with `once` it answers this one question.
  page.once('dialog', (question) => question.accept())
  await page.reload()
  await expect(panel).toContainText('The service answered with status 500. Your recording is kept.')
  service.answer = answer
  // The service works again, so the kept recording is written down after this reload without
  // anybody pressing a button.
  await page.reload()
  await expect(chat.field).toContainText('Count: 1 2')
  await expect(panel).toBeHidden()
  // One more reload shows that the words were saved in the draft and that the recording is not
  // written down a second time: doubled numbers would fail the check below.
  await page.reload()
  await chat.ready()
  expectAllNumbers((await chat.field.innerText()).replace('Count:', ''), 4)
})

test('nobody is recorded in a chat whose panel was closed, and the words are there', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  await workspace.agent.createSession({ title: 'Beside' })
  await openChat(page, await workspace.agent.createSession({ title: 'In front' }))
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  // Two chats are on the page. `chatOf` is given the side panel, so that the button and the field
  // are those of `Beside` and not of the chat in front.
  const { card, field } = chatOf(panelOf(page))
  const { heard, panel } = dictationOf(page)
  await card.getByRole('button', { name: 'Dictate' }).click()
  await heard(4)
  await page.getByRole('button', { name: 'Close panel' }).click()
  await togglePanel(page, 'Other session')
  // Closing the panel ended the recording, and the chat that is opened again has its words with
  // nothing left running.
  await expect(field).toContainText('1 2 3 4')
  await expect(panel).toBeHidden()
})

test('who goes to another server while speaking finds the words where they were said', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  await useHost(page, 'desktop')
  const chat = await openChat(page, await workspace.agent.createSession())
  const { start, heard } = dictationOf(page)
  const shell = await hostOf(page)
  // The address stays the same and only the key changes. The page has to keep drafts apart by the
  // key, or the words would show up in the draft of `host:other`.
  const goTo = (runtimeKey: string) =>
    shell.evaluate(({ switchServer }, endpoint) => switchServer(endpoint), { apiBaseUrl: workspace.address, runtimeKey })
  await start()
  await heard(4)
  await goTo('host:other')
  await chat.expectEmpty()
  await goTo('local')
  await expect(chat.field).toContainText('1 2 3 4')
})

test('the words come where the caret was, also after a reload, and tear no word of an input method apart', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, panel } = dictationOf(page)
  const { answer } = service
  // Ends with the answer held back, so that a test can change the text around the place of the
  // words before they arrive.
  const dictate = async () => {
    await start()
    await heard(3)
    const goOn = holdBack(answer)
    await page.keyboard.press('Enter')
    return goOn
  }
  await chat.field.fill('Count:')
  const goOnAfterReload = await dictate()
  // Text is added behind the place of the words and then in front of it, which moves the place by
  // the five characters of `Now. `. It has to survive the reload as well, as the words must still
  // land between `Count:` and `please`.
  await page.keyboard.type('please')
  await page.keyboard.press('Home')
  await page.keyboard.type('Now. ')
  await page.reload()
  await expect(panel).toContainText('Writing down what you said')
  goOnAfterReload()
  await expect(panel).toBeHidden()
  await expect(chat.field).toHaveText(/^Now. Count: 1 2 3 .*\d please$/)

  await chat.field.fill('')
  // Resolves when a message with `"final"` comes in. The listener has to be there before the
  // dictation opens its connection, as connections that are already open are not reported.
  const arrival = new Promise<void>((resolve) =>
    page.on('websocket', (socket) => {
      socket.on('framereceived', ({ payload }) => String(payload).includes('"final"') && resolve())
    }),
  )
  const keyboard = await openDevtools(page)
  // Sets the unfinished word of an input method, with the caret at its end. Ordinary typing makes
  // no such word, so it is sent through the browser's own protocol.
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  service.answer = answer
  const goOn = await dictate()
  await page.keyboard.type('a')
  await compose('にほ')
  goOn()
  service.answer = answer
  // The words must be in the page while the composition is still open; without this wait they
  // could come after it and the test would prove nothing. The composition then goes on from `にほ`
  // to `にほん` and ends as `日本`, unbroken, behind the numbers.
  await arrival
  await compose('にほん')
  await keyboard.send('Input.insertText', { text: '日本' })
  await expect(panel).toBeHidden()
  await expect(chat.field).toHaveText(/^1 2 3 .*\d a日本$/)
})

test('the draft of one project shows nothing of what was said in another one', async ({ page, workspace }) => {
  const quay = await createRepository(join(workspace.home, 'quay'))
  const projects = [workspace.project, quay].map((path) => ({ id: projectIdForPath(path), path }))
  await workspace.saveSettings({ ...ownService(), projects })
  const chat = await openChat(page)
  const { start, press, panel, recorded } = dictationOf(page)
  const { answer } = service
  // The failure leaves a recording that waits for a retry. It belongs to the draft of the first
  // project, so the draft of `quay` offers a fresh `Dictate`, and the retry is found again on the
  // way back.
  service.answer = refuse
  await start()
  await recorded('0:05')
  await press('Insert')
  // A failure is told before the server has given up.
  await expect(panel.getByRole('button', { name: 'Try again' })).toBeVisible()
  await openDraftIn(page, 'quay')
  await expect(panel).toBeHidden()
  await expect(chat.card.getByRole('button', { name: 'Dictate' })).toBeVisible()
  service.answer = answer
  await openDraftIn(page, 'harbor')
  await press('Try again')
  await expect(chat.field).toContainText('1 2 3 4')
})

test('nothing of a recording is loaded before somebody speaks, nor once all of it is written down', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  // Collects the requests for the three scripts of the dictation. The pattern asks for something
  // between the name and `js`, so `dictation.js` on its own would not count.
  const loaded: string[] = []
  page.on(
    'request',
    (request) => /\/(dictation|dictation-panel|kept-recordings)\.[^/]+js$/.test(request.url()) && loaded.push(request.url()),
  )
  const chat = await openChat(page)
  await expect(chat.card.getByRole('button', { name: 'Dictate' })).toBeVisible()
  await page.waitForLoadState('networkidle')
  expect(loaded).toEqual([])
  const { start, heard, press } = dictationOf(page)
  await start()
  await heard(2)
  // The three hits also prove that the pattern fits the names of the scripts. Without them, the
  // empty lists before and after could mean that it matches nothing.
  expect(loaded).toHaveLength(3)
  await press('Insert')
  await expect(chat.field).toContainText('1 2')
  // The database for recordings is removed some time after the words have come, so this is polled.
  // It has to be gone before the reload, as a kept recording would be a reason to load the scripts
  // again.
  await expect
    .poll(() => page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name)))
    .not.toContain('morvalen-recordings')
  // Empties the array in place, because the listener goes on adding to this same one.
  loaded.length = 0
  await page.reload()
  await expect(chat.card.getByRole('button', { name: 'Dictate' })).toBeVisible()
  await page.waitForLoadState('networkidle')
  expect(loaded).toEqual([])
})

test('no recording stays in the browser once its session is deleted, or nothing unsent is to be kept', async ({
  page,
  context,
  workspace,
}) => {
  await workspace.saveSettings(ownService())
  const [deleted, other] = [await workspace.agent.createSession(), await workspace.agent.createSession()]
  // Reads the keys straight from the browser's database. A key is a list that begins with its
  // owner, and those beginning with `recording` are kept. There is no handler for a failure, so an
  // error would show as a timeout.
  const readOwners = (window: Page) =>
    window.evaluate(
      () =>
        new Promise<string[]>((resolve) => {
          indexedDB.open('morvalen-drafts').addEventListener('success', ({ target }) => {
            const { result } = target as IDBOpenDBRequest
            const keys = result.transaction('records').objectStore('records').getAllKeys()
            keys.addEventListener('success', () =>
              resolve((keys.result as string[][]).map(([owner]) => owner!).filter((owner) => owner.startsWith('recording'))),
            )
          })
        }),
    )
  // Leaves a recording behind as a user does who closes the window while speaking. Closing with
  // `runBeforeUnload` does not wait for the window to be gone, hence the poll until `page` alone
  // is left.
  const leaveRecording = async (session: string) => {
    const window = await context.newPage()
    await openChat(window, session)
    const { start, recorded } = dictationOf(window)
    await start()
    await recorded('0:03')
    window.once('dialog', (question) => question.accept())
    await window.close({ runBeforeUnload: true })
    await expect.poll(() => context.pages().length).toBe(1)
  }
  await openChat(page)
  await leaveRecording(deleted)
  // Shows that there is something to remove. Without it, the empty list that follows would prove
  // nothing.
  expect(await readOwners(page)).toContain('recordings')
  await workspace.agent.client.session.remove({ sessionID: deleted })
  await expect.poll(() => readOwners(page)).toEqual([])

  await leaveRecording(other)
  expect(await readOwners(page)).toContain('recordings')
  await workspace.saveSettings({ persistDraftMessages: false })
  // The setting is changed on the server, and the page clears what is left once it has loaded
  // anew.
  await page.reload()
  await expect.poll(() => readOwners(page)).toEqual([])
})

test('where the browser keeps nothing for the page, dictating works all the same', async ({ page, workspace }) => {
  // Runs before the scripts of the page, so they meet a browser that refuses locks from the start.
  // The words have to come without them.
  await page.addInitScript(() => {
    LockManager.prototype.request = () => Promise.reject(new DOMException('', 'SecurityError'))
  })
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, press } = dictationOf(page)
  await start()
  await heard(2)
  await press('Insert')
  await expect(chat.field).toContainText('1 2')
})

test('what the service makes up never runs as a command, and an empty answer costs no recording', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  const chat = await openChat(page, session)
  const { start, press, panel, recorded } = dictationOf(page)
  const { answer } = service
  // Typed by hand, a leading `!` begins a shell command. Here it comes from the service, so it has
  // to stay plain text in the draft, unsent although sending was asked for.
  service.answer = () => '! touch made-up'
  await start()
  await recorded('0:02')
  await press('Insert and send')
  await expect(page.getByText('Your dictated message was not sent')).toBeVisible()
  await expect(chat.field).toHaveText('! touch made-up ')
  await expect(chat.field).not.toHaveAccessibleName('Shell command')
  expect(await readPromptTexts(workspace.agent, session)).toEqual([])

  await chat.field.fill('')
  // An empty answer is a success for the connection but brings no words. It has to be treated like
  // a failure, with the recording kept for the retry.
  service.answer = () => ''
  await start()
  await recorded('0:04')
  await press('Insert')
  await expect(panel).toContainText('The speech service found no words. Your recording is kept.')
  service.answer = answer
  await press('Try again')
  await expect(chat.field).toContainText('1 2')
})

test('who changes the speech service while speaking, or begins in another window, loses no word', async ({ page, context, workspace }) => {
  // A service that takes requests and never answers. What is said meanwhile can only be recorded,
  // and it has to be written down later by another service.
  const silent = await openSpeechService(() => new Promise(() => {}))
  await workspace.saveSettings({ ...ownService(), sttServerUrl: silent.address })
  const session = await workspace.agent.createSession()
  const chat = await openChat(page, session)
  const { start, heard, panel, recorded } = dictationOf(page)
  await start()
  await recorded('0:04')
  await workspace.saveSettings({ sttServerUrl: '' })
  await expect(panel).toContainText('No speech service is set up.')
  await workspace.saveSettings(ownService())
  // Eight numbers counted from 1 show that the time with the silent service and the time without
  // any are both included.
  await heard(8)

  const otherPage = await context.newPage()
  await openChat(otherPage, session)
  const other = dictationOf(otherPage)
  // A dictation in the second window ends the one in the first, whose words go into its draft.
  await other.start()
  await other.heard(2)
  await expect(panel).toBeHidden()
  await expect(chat.field).toContainText(/^1 2 3 4 5 6 7 8 /)
  silent.close()

  const before = await chat.field.innerText()
  await other.heard(4)
  otherPage.once('dialog', (question) => question.accept())
  await otherPage.close({ runBeforeUnload: true })
  // The event is sent by hand, as coming back to the window would do it. The page then takes over
  // what was left behind by the closed one.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  // The earlier text goes into the pattern as it is, which works because numbers and spaces have
  // no special meaning there. The new words have to follow it, counted from 1.
  await expect(chat.field).toContainText(new RegExp(`^${before.trim()}\\s+1 2 3 4 `))
})

test('whoever has no speech service yet is led to it, and told why there is no microphone', async ({ page, workspace }) => {
  await workspace.saveSettings({ sttProvider: 'openai-compatible' })
  const chat = await openChat(page)
  const { start, panel, press } = dictationOf(page)
  await start()
  await expect(panel).toContainText('No speech service is set up.')
  await press('Voice settings')
  const address = page.getByRole('textbox', { name: 'Address of the speech service' })
  await address.fill(service.address)
  await address.press('Enter')
  // The retry below needs the address on the server, so this waits until the saved settings have
  // it.
  await expect
    .poll(async () => (await fetch(`${workspace.address}/api/config/settings`)).json())
    .toMatchObject({ sttServerUrl: service.address })
  await page.keyboard.press('Escape')
  await press('Try again')
  await expect(chat.field).toContainText('1')

  await page.evaluate(() => {
    // A call takes the next name off the list, so the order has to match the sentences below, and
    // one start may ask for the microphone just once.
    const refusals = ['NotAllowedError', 'OverconstrainedError']
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', refusals.shift()))
  })
  for (const sentence of ['The browser may not use the microphone.', 'No microphone was found.']) {
    await start()
    await expect(page.getByText(sentence)).toBeVisible()
    await expect(panel).toBeHidden()
  }
})

test('what is pasted while somebody speaks comes into the draft, too', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, panel } = dictationOf(page)
  await start()
  await heard(2)
  // The paste is given to the panel and not to the field. Text and words are looked for apart from
  // each other, so their order in the message is left open.
  await handOver(panel, 'paste', { text: 'pasted' })
  await page.keyboard.press('ControlOrMeta+Enter')
  await expect(chat.prompts).toContainText(/pasted/)
  await expect(chat.prompts).toContainText(/1 2/)
})

test('words are said into a note', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  await openChat(page)
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  const field = panel.getByRole('textbox', { name: 'Write a note' })
  await field.fill('Count: ')
  await panel.getByRole('button', { name: 'Dictate' }).click()
  // Notes have no chat around them, so the panel is driven by its own labels. The long limits
  // leave time for the recording and for an answer that fails.
  await expect(panel.getByRole('group', { name: 'Listening…' })).toContainText('0:04', { timeout: 60_000 })
  const { answer } = service
  service.answer = refuse
  await panel.getByRole('button', { name: 'Insert' }).click()
  await expect(panel.getByRole('alert')).toContainText('Your recording is kept', { timeout: 60_000 })
  service.answer = answer
  await panel.getByRole('button', { name: 'Try again' }).click()
  // What was in the note stays in front of the words, also after a failure and a retry.
  await expect(field).toHaveValue(/^Count: 1 2\b/)
  await expect(panel.getByRole('button', { name: 'Dictate' })).toBeVisible()
})
