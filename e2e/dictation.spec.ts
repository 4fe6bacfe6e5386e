import type { Page } from '@playwright/test'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findChromium, findHeadlessShell, withoutOwnPages } from '../scripts/chromium.mjs'
import { openSpeechService } from '../server/voice/test-speech-service'
import { projectIdForPath } from '../src/contract/projects'
import { chatOf, handOver, openBusyChat, openChat, readPromptTexts, shownSession } from './composer'
import { openDevtools } from './engine'
import type { Agent } from './prompt'
import { panelOf, togglePanel } from './panels-and-settings'
import { hearNumbers, recordNumbers } from './spoken-numbers'
import { createRepository, expect, test } from './workspace'

const recording = join(tmpdir(), 'morvalen-spoken-numbers.wav')
const fakeMicrophone = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream', `--use-file-for-fake-audio-capture=${recording}%noloop`]

test.use({
  launchOptions: { executablePath: findHeadlessShell() ?? findChromium() ?? undefined, args: [...withoutOwnPages, ...fakeMicrophone] },
})

test.skip(({ browserName }) => browserName !== 'chromium', 'only Chromium takes a file for a microphone')

let service: Awaited<ReturnType<typeof openSpeechService>>

test.beforeAll(async () => {
  recordNumbers(recording, 58)
  service = await openSpeechService(({ samples }) => hearNumbers(samples))
})
// Where all is skipped it was never opened.
test.afterAll(() => service?.close())

const refuse: typeof service.answer = (_, response) => {
  response.writeHead(500).end()
  return null
}

/** Until the answered function is called, the service thinks. */
function holdBack(answer: typeof service.answer): () => void {
  let goOn = () => {}
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve))
  service.answer = (...speech) => mayGoOn.then(() => answer(...speech))
  return goOn
}

const ownService = () => ({ sttProvider: 'openai-compatible', sttServerUrl: service.address })

function dictationOf(page: Page) {
  // Over the composer while somebody speaks, and above its text after that.
  const panel = page.getByRole('dialog', { name: 'Dictation' }).or(page.getByRole('group', { name: 'Dictation' }))
  return {
    panel,
    start: () => chatOf(page).card.getByRole('button', { name: 'Dictate' }).click(),
    press: (name: string) => panel.getByRole('button', { name, exact: true }).click(),
    heard: (number: number) => expect(panel.getByRole('insertion')).toContainText(new RegExp(`\\b${number}\\b`), { timeout: 60_000 }),
    recorded: (time: string) => expect(panel).toContainText(time, { timeout: 60_000 }),
  }
}

/** Every number from 1 on, once and in order. */
function expectAllNumbers(text: string, atLeast: number): void {
  const numbers = text.trim().split(/\s+/).map(Number)
  expect(numbers).toEqual(numbers.map((_, index) => index + 1))
  expect(numbers.length).toBeGreaterThanOrEqual(atLeast)
}

test('words appear while they are spoken, go into the draft, and can be sent at once', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, press, panel } = dictationOf(page)
  await chat.field.fill('Count:')
  await start()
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
  expectAllNumbers(sent.slice(first.trim().length), 3)
})

test('nothing is lost when the connection breaks, the server starts anew and the speech service fails', async ({ page, workspace, expectedErrors }) => {
  test.setTimeout(150_000)
  expectedErrors.push(/WebSocket|ERR_CONNECTION|Failed to load resource|EventSource/)
  // Who walks out of reach has a connection that stays open and says nothing, and gets no other.
  let isCut = false
  await page.routeWebSocket(/\/api\/dictation\/ws/, (socket) => {
    if (isCut) return void socket.close()
    const server = socket.connectToServer()
    let isAlive = true
    const carry = (end: { send(message: string | Buffer): void }) => (message: string | Buffer) => {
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
  await recorded('0:18')
  isCut = false
  await heard(45)
  await workspace.restart()

  const { answer } = service
  service.answer = refuse
  await press('Insert')
  await expect(panel).toContainText('The speech service failed (500). Your recording is kept.')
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
  page.once('dialog', (question) => question.accept())
  await page.reload()
  await expect(panel).toContainText('The speech service failed (500). Your recording is kept.')
  service.answer = answer
  await page.reload()
  await expect(chat.field).toContainText('Count: 1 2')
  await expect(panel).toBeHidden()
  await page.reload()
  await chat.ready()
  expectAllNumbers((await chat.field.innerText()).replace('Count:', ''), 4)
})

test('one writes on while the words are awaited, and nothing goes out without them', async ({ page, workspace: { agent, saveSettings } }) => {
  await saveSettings(ownService())
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  const { start, heard, panel } = dictationOf(page)
  await chat.field.fill('Count: up')
  for (let step = 0; step < ' up'.length; step += 1) await chat.field.press('ArrowLeft')
  await start()
  await heard(3)
  const { answer } = service
  const goOn = holdBack(answer)
  await page.keyboard.press('Enter')
  await page.keyboard.type('as here: ')
  await chat.paste({ images: ['tide.png'] })
  await expect(chat.attachments).toHaveCount(1)
  await expect(chat.field).toContainText('tide.png')
  await page.keyboard.press('Enter')
  await expect(panel).toContainText('Sends once written')
  await page.keyboard.type(', please')
  await expect(panel).toContainText('Writing down what you said')
  await page.keyboard.press('Enter')
  goOn()
  service.answer = answer
  await expect.poll(() => readPromptTexts(agent, session)).toEqual([expect.stringMatching(/^Count: 1 2 3 .*\d as here: \[tide.png\] ?, please up$/)])
  await chat.expectEmpty()
})

test('the words come where the caret was, also after a reload, and tear no word of an input method apart', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, panel } = dictationOf(page)
  const { answer } = service
  const dictate = async () => {
    await start()
    await heard(3)
    const goOn = holdBack(answer)
    await page.keyboard.press('Enter')
    return goOn
  }
  await chat.field.fill('Count:')
  const goOnAfterReload = await dictate()
  await page.keyboard.type('please')
  await page.keyboard.press('Home')
  await page.keyboard.type('Now. ')
  await page.reload()
  await expect(panel).toContainText('Writing down what you said')
  goOnAfterReload()
  await expect(panel).toBeHidden()
  await expect(chat.field).toHaveText(/^Now. Count: 1 2 3 .*\d please$/)

  await chat.field.fill('')
  const arrival = new Promise<void>((resolve) => page.on('websocket', (socket) => {
    socket.on('framereceived', ({ payload }) => String(payload).includes('"final"') && resolve())
  }))
  const keyboard = await openDevtools(page)
  const compose = (text: string) => keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  service.answer = answer
  const goOn = await dictate()
  await page.keyboard.type('a')
  await compose('にほ')
  goOn()
  service.answer = answer
  await arrival
  await compose('にほん')
  await keyboard.send('Input.insertText', { text: '日本' })
  await expect(panel).toBeHidden()
  await expect(chat.field).toHaveText(/^1 2 3 .*\d a日本$/)
})

test('a failure sends nothing, and keeps nobody from writing', async ({ browser, workspace }) => {
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  const context = await browser.newContext({ baseURL: workspace.address, viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  const page = await context.newPage()
  const chat = await openChat(page, session)
  const { start, press, panel, recorded } = dictationOf(page)
  const send = chat.card.getByRole('button', { name: 'Send' })
  const { answer } = service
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
  await expect(panel).toContainText('The speech service failed (500). Your recording is kept.')
  await expect(chat.field).toHaveValue('Typed')
  await send.tap()
  await expect(chat.prompts).toHaveText('Typed')
  service.answer = answer
  await press('Try again')
  await expect(chat.field).toHaveValue(/^1 2 3 4 /)
  await context.close()
})

test('a double click on "Insert and send" sends once, and leaves the agent at work', async ({ page, workspace: { agent, saveSettings } }) => {
  await saveSettings(ownService())
  const { chat } = await openBusyChat(page, agent)
  const { start, heard, panel } = dictationOf(page)
  await start()
  await heard(2)
  await panel.getByRole('button', { name: 'Insert and send' }).dblclick()
  await expect(chat.queue).toContainText(/1 2/)
  await expect(chat.card.getByRole('button', { name: 'Stop' })).toBeVisible()
})

test('the draft of one project shows nothing of what was said in another one', async ({ page, workspace }) => {
  const quay = await createRepository(join(workspace.home, 'quay'))
  const projects = [workspace.project, quay].map((path) => ({ id: projectIdForPath(path), path }))
  await workspace.saveSettings({ ...ownService(), projects })
  const chat = await openChat(page)
  const { start, press, panel, recorded } = dictationOf(page)
  const { answer } = service
  service.answer = refuse
  await start()
  await recorded('0:05')
  await press('Insert')
  await expect(panel).toContainText('Your recording is kept.')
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
  const loaded: string[] = []
  page.on('request', (request) => /\/(dictation|dictation-panel|kept-recordings)\.[^/]+js$/.test(request.url()) && loaded.push(request.url()))
  const chat = await openChat(page)
  await expect(chat.card.getByRole('button', { name: 'Dictate' })).toBeVisible()
  await page.waitForLoadState('networkidle')
  expect(loaded).toEqual([])
  const { start, heard, press } = dictationOf(page)
  await start()
  await heard(2)
  expect(loaded).toHaveLength(3)
  await press('Insert')
  await expect(chat.field).toContainText('1 2')
  await expect.poll(() => page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name))).not.toContain('morvalen-recordings')
  loaded.length = 0
  await page.reload()
  await expect(chat.card.getByRole('button', { name: 'Dictate' })).toBeVisible()
  await page.waitForLoadState('networkidle')
  expect(loaded).toEqual([])
})

test('no recording stays in the browser once its session is deleted, or nothing unsent is to be kept', async ({ page, context, workspace }) => {
  await workspace.saveSettings(ownService())
  const [deleted, other] = [await workspace.agent.createSession(), await workspace.agent.createSession()]
  const readOwners = (window: Page) => window.evaluate(() => new Promise<string[]>((resolve) => {
    indexedDB.open('morvalen-drafts').addEventListener('success', ({ target }) => {
      const { result } = target as IDBOpenDBRequest
      const keys = result.transaction('records').objectStore('records').getAllKeys()
      keys.addEventListener('success', () => resolve((keys.result as string[][]).map(([owner]) => owner!).filter((owner) => owner.startsWith('recording'))))
    })
  }))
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
  expect(await readOwners(page)).toContain('recordings')
  await workspace.agent.client.session.remove({ sessionID: deleted })
  await expect.poll(() => readOwners(page)).toEqual([])

  await leaveRecording(other)
  expect(await readOwners(page)).toContain('recordings')
  await workspace.saveSettings({ persistDraftMessages: false })
  await page.reload()
  await expect.poll(() => readOwners(page)).toEqual([])
})

test('where the browser keeps nothing for the page, dictating works all the same', async ({ page, workspace }) => {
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

test('what was to be sent is sent, also when its new session has been left meanwhile', async ({ page, workspace: { agent, saveSettings } }) => {
  await saveSettings(ownService())
  const other = await agent.createSession({ title: 'Second' })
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
  const readNew = async () => {
    const { data } = await agent.client.session.list()
    const made = data.find(({ id }) => id !== other)
    return made ? readPromptTexts(agent, made.id) : []
  }
  await expect.poll(readNew).toEqual([expect.stringMatching(/^Count:\s+1 2 3/)])
  expect(await shownSession(page)).toBe(other)
})

test('a message that waits for its words leaves the keyboard where somebody writes, and takes along no later comment', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'flour.txt'), 'rye\n')
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  const chat = await openChat(page, session)
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Changes' }).click()
  const line = page.getByRole('region', { name: 'flour.txt' }).locator('[data-line][tabindex="0"]')
  const comment = page.getByRole('textbox', { name: 'Comment on Line 1' })
  const { start, heard, press, panel } = dictationOf(page)
  const { answer } = service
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
  await page.keyboard.type('Why ')
  goOn()
  service.answer = answer
  await expect(chat.prompts).toContainText('1 2')
  await expect.poll(() => readPromptTexts(workspace.agent, session)).toEqual([expect.stringMatching(/^1 2\b.*\d$/)])
  await page.keyboard.type('rye?')
  await expect(comment).toHaveText('Why rye?')

  await chat.field.hover()
  const goOnAgain = await sendLater()
  await expect(comment).toBeHidden()
  await line.focus()
  await page.keyboard.type('Or oats?')
  await comment.press('Enter')
  await expect(panel).toContainText('Writing down what you said')
  goOnAgain()
  service.answer = answer
  await expect(chat.field).toContainText('1 2')
  await expect(chat.prompts).toHaveCount(1)
})

test('a command that is typed before the words are there runs at once, and gets none of them', async ({ page, workspace: { agent, saveSettings } }) => {
  await saveSettings(ownService())
  const session = await agent.createSession()
  const chat = await openChat(page, session)
  await chat.send('An earlier prompt')
  await expect(chat.prompts).toHaveCount(1)
  const { start, heard, panel } = dictationOf(page)
  const { answer } = service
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
  await page.keyboard.type('!echo $((6 * 7))-ok')
  goOn()
  service.answer = answer
  await expect(panel).toContainText('once you leave the shell')
  await page.keyboard.press('Enter')
  await expect.poll(async () => JSON.stringify(await agent.client.message.list({ sessionID: session }))).toContain('"echo $((6 * 7))-ok"')
  await page.keyboard.press('Escape')
  await expect(chat.field).toHaveText(/^1 2\b.*\d $/)

  // An earlier prompt that is only being looked at gets none either.
  await chat.field.fill('Count:')
  const goOnAgain = await dictate()
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('ArrowUp')
  await expect(chat.field).toHaveText('An earlier prompt')
  goOnAgain()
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

  await workspace.saveSettings({ readbackEnabled: false })
  const goOnArchived = await sendAndLeave()
  const body = JSON.stringify({ directory: project, ids: [session], archivedAt: Date.now() })
  await fetch(`${address}/api/morvalen/sessions/archive`, { method: 'POST', headers: { 'content-type': 'application/json' }, body })
  await expect(page.locator(`[data-session-row="${session}"]`)).toBeHidden()
  goOnArchived()
  await expectUnsent(/^1 2\b.* 1 2\b/)
})

test('Escape takes back the sending, then the dictation, and only then means the agent', async ({ page, workspace: { agent, saveSettings } }) => {
  await saveSettings(ownService())
  const { chat } = await openBusyChat(page, agent)
  const { start, heard, panel } = dictationOf(page)
  const { answer } = service
  await start()
  await heard(4)
  const goOn = holdBack(answer)
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await expect(panel).toContainText('Sends once written')
  await page.keyboard.press('Escape')
  await expect(panel).toContainText('Writing down what you said')
  await page.keyboard.press('Escape')
  await expect(panel).toBeHidden()
  await expect(page.getByText('again to stop')).toBeHidden()
  goOn()
  service.answer = answer
  await page.getByRole('button', { name: 'Bring back' }).click()
  await expect(chat.field).toContainText('1 2 3 4')
  await chat.field.press('Escape')
  await chat.field.press('Escape')
  await expect(chat.card.getByRole('button', { name: 'Stop' })).toBeHidden()
})

test('a message that waits for its words refuses nothing that the agent asks meanwhile', async ({ page, workspace: { agent, saveSettings } }) => {
  await saveSettings({ ...ownService(), followUpBehavior: 'steer' })
  const { session } = await openBusyChat(page, agent)
  const { start, heard, press, panel } = dictationOf(page)
  const { answer } = service
  await start()
  await heard(2)
  const goOn = holdBack(answer)
  await press('Insert and send')
  await expect(panel).toContainText('Sends once written')
  await agent.client.permission.create({ sessionID: session, id: 'per_late', action: 'shell', resources: ['npm test'] })
  const allow = page.getByRole('button', { name: 'Allow once' })
  await expect(allow).toBeVisible()
  goOn()
  service.answer = answer
  await expect(panel).toBeHidden()
  await expect.poll(() => readPromptTexts(agent, session)).toContainEqual(expect.stringMatching(/^1 2 /))
  await expect(allow).toBeVisible()
  expect((await agent.client.permission.list({ sessionID: session })).map(({ id }) => id)).toEqual(['per_late'])
})

test('what the service makes up never runs as a command, and an empty answer costs no recording', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  const chat = await openChat(page, session)
  const { start, press, panel, recorded } = dictationOf(page)
  const { answer } = service
  service.answer = () => '! touch made-up'
  await start()
  await recorded('0:02')
  await press('Insert and send')
  await expect(page.getByText('Your dictated message was not sent')).toBeVisible()
  await expect(chat.field).toHaveText('! touch made-up ')
  await expect(chat.field).not.toHaveAccessibleName('Shell command')
  expect(await readPromptTexts(workspace.agent, session)).toEqual([])

  await chat.field.fill('')
  service.answer = () => ''
  await start()
  await recorded('0:04')
  await press('Insert')
  await expect(panel).toContainText('The speech service found no words. Your recording is kept.')
  service.answer = answer
  await press('Try again')
  await expect(chat.field).toContainText('1 2')
})

/** Says something for the draft, whose words are held back, and sends it. */
async function sendUnwritten(page: Page, text: string): Promise<() => void> {
  const { start, heard, press, panel } = dictationOf(page)
  const { field } = chatOf(page)
  const { answer } = service
  await field.fill(text)
  // The words take the place of this one.
  if (text.endsWith('now')) await field.press('ControlOrMeta+Shift+ArrowLeft')
  await start()
  await heard(2)
  const goOn = holdBack(answer)
  await press('Insert and send')
  await expect(panel).toContainText('Sends once written')
  return () => {
    goOn()
    service.answer = answer
  }
}

async function openDraftIn(page: Page, project: string): Promise<void> {
  const row = page.locator('[data-sidebar-sticky-header]', { hasText: project })
  await row.hover()
  await row.getByRole('button', { name: 'New session in this project' }).click()
}

/** The folder of every session, and what was sent there. */
async function readAllPrompts(agent: Agent) {
  const { data } = await agent.client.session.list()
  return Promise.all(data.map(async ({ id, location }) => [location.directory, ...(await readPromptTexts(agent, id))]))
}

test('a new session of the same project shows the message that waits for its words, which goes out once and leaves an empty draft', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  let finish!: () => void
  const held = new Promise<void>((resolve) => (finish = resolve))
  await page.route(/\/api\/git\/worktrees(\?|$)/, async (route) => {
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
  await chat.expectEmpty()
  finish()
  await expect.poll(() => readAllPrompts(agent)).toEqual([[expect.stringContaining('worktrees'), expect.stringMatching(/^One: 1 2\b.*\d$/)]])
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
  await expect(page.getByText('Your dictated message is still in here')).toBeVisible()
  await expect(panel).not.toContainText('Sends once written')
  await page.keyboard.press('Enter')
  await expect(panel).toContainText('Sends once written')
  await openDraftIn(page, 'harbor')
  await page.getByRole('button', { name: 'New worktree', exact: true }).click()
  await expect(page.getByRole('combobox', { name: 'Branch' })).not.toContainText('main')
  await expect(panel).not.toContainText('Sends once written')
  goOn()
  await expect(chat.field).toContainText('1 2')
  expect(await readAllPrompts(agent)).toEqual([])
})

test('a draft of another project has nothing of a message that waits for its words, which gets its own folder', async ({ page, workspace }) => {
  const { agent, home, project } = workspace
  const quay = await createRepository(join(home, 'quay'))
  await workspace.saveSettings({ ...ownService(), projects: [project, quay].map((path) => ({ id: projectIdForPath(path), path })) })
  const chat = await openChat(page)
  const { panel } = dictationOf(page)
  const goOn = await sendUnwritten(page, 'One:')
  await openDraftIn(page, 'quay')
  await expect(panel).toBeHidden()
  await chat.expectEmpty()
  await chat.field.fill('Another')
  goOn()
  await expect.poll(() => readAllPrompts(agent)).toEqual([[project, expect.stringMatching(/^One: 1 2\b.*\d$/)]])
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
  await Promise.all([page.waitForEvent('crash'), void devtools.send('Page.crash').catch(() => {})])
  goOn()

  const nextPage = await context.newPage()
  const notice = nextPage.getByText('Your dictated message was not sent')
  const next = await openChat(nextPage, session)
  await expect(notice).toBeVisible()
  await nextPage.getByRole('button', { name: 'Open', exact: true }).click()
  await expect(next.field).toHaveText(/^One: 1 2\b[\d ]*$/)
  await expectAll(next)
  await expect(nextPage.getByText('The words are in the draft')).toBeVisible()
  expect(await readAllPrompts(workspace.agent)).toEqual([[workspace.project]])
  await context.close()
})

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
  await expect(written).toContainText('1 2')
  await page.keyboard.press('ControlOrMeta+Alt+v')
  await expect(archive).toBeHidden()
  await expect(panel).toBeVisible()
})

test('who changes the speech service while speaking, or begins in another window, loses no word', async ({ page, context, workspace }) => {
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
  await heard(8)

  const otherPage = await context.newPage()
  await openChat(otherPage, session)
  const other = dictationOf(otherPage)
  await other.start()
  await other.heard(2)
  await expect(panel).toBeHidden()
  await expect(chat.field).toContainText(/^1 2 3 4 5 6 7 8 /)
  silent.close()

  const before = await chat.field.innerText()
  await other.heard(4)
  otherPage.once('dialog', (question) => question.accept())
  await otherPage.close({ runBeforeUnload: true })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(chat.field).toContainText(new RegExp(`^${before.trim()}\\s+1 2 3 4 `))
})

test('below a question of the agent there is room to say what is wrong, also on a phone', async ({ page, workspace }) => {
  await page.setViewportSize({ width: 390, height: 844 })
  await workspace.saveSettings({ ...ownService(), sttServerUrl: 'http://127.0.0.1:9/v1' })
  const session = await workspace.agent.createSession()
  await workspace.agent.show(session, 'question')
  await openChat(page, session)
  const { start, panel, press } = dictationOf(page)
  await start()
  const trouble = panel.getByRole('alert')
  await expect(trouble).toContainText('The speech service cannot be reached. The recording goes on.')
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
  const { answer } = service
  service.answer = refuse
  await start()
  await recorded('0:03')
  await expect(answers.first()).toBeVisible()
  await press('Insert')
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
  const goOn = holdBack(() => 'They fill several lines. '.repeat(20))
  await openChat(page)
  const { start, panel, recorded } = dictationOf(page)
  await start()
  await recorded('0:01')
  const insert = panel.getByRole('button', { name: 'Insert', exact: true })
  const place = await insert.boundingBox()
  goOn()
  await expect(panel).toContainText('several lines')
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
  await recorded('0:03')
  await page.keyboard.press('Enter')
  const retry = panel.getByRole('button', { name: 'Try again' })
  await expect(retry).toBeVisible()
  await expect(chat.field).toBeFocused()
  await page.keyboard.press('Shift+Tab')
  await expect(panel.locator(':focus')).toBeVisible()
  await expect(chat.card.getByRole('button', { name: 'Build' })).toBeVisible()
  await retry.focus()
  const fail = holdBack(refuse)
  await page.keyboard.press('Enter')
  await expect(chat.field).toBeFocused()
  await page.keyboard.press('ControlOrMeta+Alt+v')
  await expect(page.getByText('your last words are still being written down')).toBeVisible()
  fail()
  await expect(retry).toBeVisible()
  service.answer = answer
  await page.keyboard.press('ControlOrMeta+Alt+v')
  await expect(chat.field).toContainText('1 2')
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
  await expect.poll(async () => (await fetch(`${workspace.address}/api/config/settings`)).json()).toMatchObject({ sttServerUrl: service.address })
  await page.keyboard.press('Escape')
  await press('Try again')
  await expect(chat.field).toContainText('1')

  await page.evaluate(() => {
    const refusals = ['NotAllowedError', 'OverconstrainedError']
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', refusals.shift()))
  })
  for (const sentence of ['The browser may not use the microphone.', 'No microphone was found.']) {
    await start()
    await expect(page.getByText(sentence)).toBeVisible()
    await expect(panel).toBeHidden()
  }
})

test('a click that comes late stops nobody, until the mouse has left the place', async ({ page, workspace: { agent, saveSettings } }) => {
  await saveSettings(ownService())
  const { chat } = await openBusyChat(page, agent)
  const { start, heard, press } = dictationOf(page)
  let stops = 0
  page.on('request', (request) => (stops += Number(request.url().endsWith('/interrupt'))))
  await start()
  await heard(2)
  await press('Insert and send')
  await expect(chat.queue).toContainText('2')
  await page.mouse.down()
  await page.mouse.up()
  await chat.field.press('x')
  expect(stops).toBe(0)
  await chat.field.hover()
  await chat.card.getByRole('button', { name: 'Stop' }).click()
  await expect.poll(() => stops).toBe(1)
})

test('keys for what lies in front leave the recording alone, and after that Enter ends it wherever one was reading', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const session = await workspace.agent.createSession()
  await workspace.agent.show(session, 'compact')
  const chat = await openChat(page, session)
  const { start, heard, panel } = dictationOf(page)
  await chat.prompts.first().click()
  await start()
  await heard(2)
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.press('Escape')
  await expect(panel).toBeVisible()
  await page.keyboard.press('ControlOrMeta+p')
  await expect(page.getByRole('combobox')).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(page.getByRole('combobox')).toBeHidden()
  await page.keyboard.press('Enter')
  await expect(chat.field).toContainText('1 2')
})

test('nothing moves between the first word and the draft, which a screen reader hears of', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page, await workspace.agent.createSession())
  const { start, heard, panel } = dictationOf(page)
  await chat.field.fill('Count: please')
  for (let step = 0; step < ' please'.length; step += 1) await chat.field.press('ArrowLeft')
  const place = await chat.card.boundingBox()
  const status = chat.card.getByRole('status')
  await start()
  await heard(3)
  await expect(panel).toContainText(/Count: 1 2 3.* please/)
  await expect(status).toContainText('Listening')
  const { answer } = service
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
  service.answer = ({ samples }) => words.repeat(Math.ceil(samples.length / 16_000))
  const session = await agent.createSession()
  await agent.client.permission.create({ sessionID: session, action: 'shell', resources: ['npm test'], save: ['npm *'] })
  const context = await browser.newContext({ baseURL: address, viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  const page = await context.newPage()
  await openChat(page, session)
  const { start, panel, press } = dictationOf(page)
  const allow = page.getByRole('button', { name: 'Allow once' })
  await start()
  await expect(panel).toContainText(/\d:\d\d/)
  const places = await allow.evaluateHandle((button) => {
    const seen = new Set<number>()
    const look = () => {
      seen.add(Math.round(button.getBoundingClientRect().top))
      requestAnimationFrame(look)
    }
    look()
    return seen
  })
  await expect(panel).toContainText(words.repeat(3))
  const fail = holdBack(refuse)
  await press('Insert')
  await expect(panel.getByRole('button', { name: 'Insert this much' })).toBeVisible()
  fail()
  await expect(panel).toContainText('Your recording is kept.')
  expect(await places.evaluate((seen) => [...seen])).toHaveLength(1)
  service.answer = answer
  await press('Try again')
  await expect(panel).toBeHidden()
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
  await expect.poll(async () => (await agent.client.permission.list({ sessionID: session })).length).toBe(0)
  await expect(panel).toContainText(/\d:\d\d/)
})

test('what is pasted while somebody speaks comes into the draft, too', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  const chat = await openChat(page)
  const { start, heard, panel } = dictationOf(page)
  await start()
  await heard(2)
  await handOver(panel, 'paste', { text: 'pasted' })
  await page.keyboard.press('ControlOrMeta+Enter')
  await expect(chat.prompts).toContainText(/pasted/)
  await expect(chat.prompts).toContainText(/1 2/)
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
  await chat.field.press('x')
  goOn()
  service.answer = answer
  await expect(page.getByText('Not sent, as you wrote on')).toBeVisible()
  await expect(chat.field).toContainText('2')
})

test('words are said into a note', async ({ page, workspace }) => {
  await workspace.saveSettings(ownService())
  await openChat(page)
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  const field = panel.getByRole('textbox', { name: 'Write a note' })
  await field.fill('Count: ')
  await panel.getByRole('button', { name: 'Dictate' }).click()
  await expect(panel.getByRole('group', { name: 'Listening…' })).toContainText('0:04', { timeout: 60_000 })
  await panel.getByRole('button', { name: 'Insert' }).click()
  await expect(field).toHaveValue(/^Count: 1 2\b/)
  await expect(panel.getByRole('button', { name: 'Dictate' })).toBeVisible()
})
