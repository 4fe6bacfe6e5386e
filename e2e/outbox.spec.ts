/*
 * Checks that a written message reaches its own session exactly once and in order, whatever
 * happens on the way: lost networks, reloads, closed windows, slow worktrees or a second window.
 * The usual pattern is to hold a request with a route, act while it waits, let it go, and then
 * compare what the page shows with the prompts that the agent has received. Holding functions hand
 * back the call that lets go, and that call has to come after the steps that need the delay.
 * Comparisons with the complete list of prompts catch duplicates and strays as well as losses.
 */
import type { Page } from '@playwright/test'
import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { chatOf, openBusyChat, openChat, readPrompts, readPromptTexts, shownSession } from './composer'
import type { Agent } from './prompt'
import { openWay } from './way'
import { expect, openWindow, test, type Workspace } from './workspace'

// A worker would fetch behind the back of what is held up here.
test.use({ serviceWorkers: 'block' })
// First messages in new sessions need a model, and many tests here begin without naming one.
test.beforeEach(({ workspace }) => workspace.saveSettings({ defaultModel: 'demonstration/instant' }))

const health = '**/api/opencode/health*'

/** Each of several messages goes out after the answer to the one before. */
const patiently = { timeout: 60_000 }

/** Converting waits until the answered function is called. */
async function holdConversions(page: Page): Promise<() => void> {
  // The exclamation mark is sound because a promise runs its executor at once: "release" is set
  // before the function returns.
  let release!: () => void
  const held = new Promise<void>((resolve) => (release = resolve))
  // All matching requests wait for the same promise. Once it is resolved, later ones pass without
  // delay, so one release is enough for several files.
  await page.route(/text-attachments/, (route) => held.then(() => route.continue()))
  return release
}

function attachCapture(page: Page, name: string): Promise<void> {
  // A valid capture with no entries is enough to start a conversion. The file is set on the input
  // directly, so no file chooser opens.
  const capture = { name, mimeType: 'application/json', buffer: Buffer.from('{"log":{"entries":[]}}') }
  return chatOf(page).card.locator('input[type="file"]').setInputFiles(capture)
}

test('a file belongs to the message it was chosen for, whatever the window shows when it is ready', async ({
  page,
  workspace: { agent },
}) => {
  const [elsewhere, later] = [await agent.createSession({ title: 'Elsewhere' }), await agent.createSession({ title: 'Later' })]
  // Held before the page opens, so that the code for converting cannot have been fetched already
  // when the first file is attached.
  const release = await holdConversions(page)
  const chat = await openChat(page)
  await attachCapture(page, 'trip.har')
  await expect(chat.attachments).toHaveText([/trip\.har.*Converting/])
  await chat.send('What went wrong here?')
  await chat.expectEmpty()

  // Neither this one waits for it, nor does it get what was meant for the new session.
  await page.getByText('Elsewhere').first().click()
  // The first message is still held by its file at this moment. Its arrival in the other session
  // shows that one waiting message does not block the rest.
  await chat.send('Quite another matter')
  await expect.poll(() => readPromptTexts(agent, elsewhere)).toEqual(['Quite another matter'])
  await page.getByText('Later').first().click()
  await attachCapture(page, 'draft.har')
  // Leaves "draft.har" behind in "Later", still converting, so that a file and an unsent draft are
  // both under way when the release comes.
  await page.getByText('Elsewhere').first().click()
  await expect(chat.attachments).toHaveCount(0)
  release()

  const made = page.getByText('What went wrong here?')
  await made.first().click()
  const session = await shownSession(page, elsewhere)
  await expect.poll(() => readPrompts(agent, session)).toMatchObject([{ text: 'What went wrong here?', files: [{ name: 'trip.har' }] }])
  expect(await readPromptTexts(agent, elsewhere)).toEqual(['Quite another matter'])
  await page.getByText('Later').first().click()
  // The lookahead accepts the name only when "Converting" does not follow it. The file is ready in
  // its draft, and the empty prompt list below shows that being ready did not send it.
  await expect(chat.attachments).toHaveText([/draft\.har(?!.*Converting)/])
  expect(await readPrompts(agent, later)).toEqual([])
})

test('a message waits for OpenCode in sight and over a reload, and goes out once', async ({
  page,
  expectedErrors,
  workspace: { agent },
}) => {
  // The last: on a busy machine they are still being read when the network goes.
  expectedErrors.push(/status of 503/, /ERR_INTERNET_DISCONNECTED/, /WebSocket/, /Failed to load (agents|commands|skills|MCP configs)/)
  const chat = chatOf(page)
  // The server itself runs on. Only the health answer is replaced, and removing the route later is
  // what lets the message go.
  await page.route(health, (route) => route.fulfill({ status: 503, json: { healthy: false } }))
  await page.goto('/')
  await chat.send('Are you there?')
  await chat.expectEmpty()
  await expect(page.getByText('Waiting for OpenCode')).toBeVisible()
  await page.reload()
  // The reload comes while the health check still fails, so these words can come only from what
  // the page had stored.
  await expect(page.getByRole('status').getByText('Are you there?')).toBeVisible()
  await page.unroute(health)
  const session = await shownSession(page)
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Are you there?'])
  await chat.expectEmpty()
  // The page has heard that it arrived.
  await page.waitForFunction(() => !Object.keys(localStorage).some((key) => key.startsWith('morvalen.unsent.')))
  // Opened again only after the stored entry is gone. Otherwise the second half could begin with a
  // message that still counts as unsent.
  await openWindow(page, session)
  await chat.ready()

  await page.context().setOffline(true)
  await chat.send('Still there?')
  await expect(page.getByRole('article', { name: 'Waiting' })).toContainText('Still there?')
  await page.context().setOffline(false)
  await expect(chat.prompts).toHaveCount(2)
  await expect(page.getByRole('article', { name: 'Waiting' })).toBeHidden()
  // The complete list is compared, so a repeat of the first message after either the reload or the
  // lost network would fail here.
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Are you there?', 'Still there?'])
})

test('without a network a queued message that is to go at once waits in its row', async ({
  page,
  expectedErrors,
  workspace: { agent },
}) => {
  expectedErrors.push(/ERR_INTERNET_DISCONNECTED/, /WebSocket/, /Failed to/)
  const { chat, session } = await openBusyChat(page, agent)
  await chat.send('Waits in line')
  const sendNow = chat.queue.getByRole('button', { name: 'Send now' })
  await expect(sendNow).toBeEnabled()
  await page.context().setOffline(true)
  await expect(page.getByText('The server does not answer')).toBeVisible()
  // Sending at once, taking it back and sending again all happen offline. The button has to become
  // usable again in between, and no waiting message may appear in the chat beside the row.
  await sendNow.click()
  await chat.queue.getByRole('button', { name: 'Take back' }).click()
  await expect(sendNow).toBeEnabled()
  await expect(page.getByRole('article', { name: 'Waiting' })).toHaveCount(0)
  await sendNow.click()
  await page.context().setOffline(false)
  // Coming back online delivers the message without another click: the last choice made offline
  // was to send it.
  await expect(chat.queue).toBeHidden()
  await expect.poll(() => readPromptTexts(agent, session)).toContain('Waits in line')
})

test('what is written for a session goes on in a new one when somebody else deletes it', async ({
  page,
  expectedErrors,
  workspace: { agent },
}) => {
  // The window may still be reading it.
  expectedErrors.push(/status of 404 .*\/message/)
  const session = await agent.createSession({ title: 'Short-lived' })
  const chat = await openChat(page, session)
  await chat.field.fill('Half a thought')
  await agent.client.session.remove({ sessionID: session })
  await expect(page.getByText('The session you were writing in was deleted')).toBeVisible()
  await expect(chat.field).toHaveText('Half a thought')
  // The address must no longer name the deleted session, or a reload would ask for it again. The
  // half-written words are by then the draft of a new one.
  expect(new URL(page.url()).searchParams.get('session')).toBeNull()
})

/** Begins a new session, which is made only when `release` is called. */
async function beginSlowly(page: Page, agent: Agent) {
  const elsewhere = await agent.createSession({ title: 'Elsewhere' })
  let release!: () => void
  const held = new Promise<void>((resolve) => (release = resolve))
  // The pattern ends after "session" or at its query, so requests below it, such as those for a
  // prompt, are not touched. Reading the list passes at once; making a session waits.
  await page.route(/\/api\/session(\?|$)/, async (route) => {
    if (route.request().method() === 'POST') await held
    await route.continue()
  })
  // The window opens on an existing session first, so there is a place to compare with and the new
  // one begins by a click. No session is made until a message is sent.
  const chat = await openChat(page, elsewhere)
  const begin = () => page.getByRole('button', { name: 'New session' }).first().click()
  await begin()
  return { elsewhere, chat, begin, release }
}

test('what is written behind the first message of a session follows it, also when the user has gone on', async ({
  page,
  workspace: { agent },
}) => {
  const { elsewhere, chat, begin, release } = await beginSlowly(page, agent)
  // The request that makes the session is held, so both messages and the draft after them belong
  // to a session without an id.
  await chat.send('Mend the roof')
  await chat.send('Then paint it')
  await chat.field.fill('And perhaps')
  // A second new session begins while the first is still unmade. It must start empty, and what is
  // written in it must not join the first one.
  await begin()
  await chat.expectEmpty()
  await chat.field.fill('Quite another matter')
  release()

  await page.getByRole('tab', { name: 'Mend the roof' }).click()
  const session = await shownSession(page, elsewhere)
  // Two prompts and no third: "And perhaps" was never sent, and has to be found in the field of
  // this session instead.
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Mend the roof', 'Then paint it'])
  await expect(chat.field).toHaveText('And perhaps')
  await begin()
  await expect(chat.field).toHaveText('Quite another matter')
})

test('after a reload a half-written new session stays apart from the one whose first message is still on its way', async ({
  page,
  workspace: { agent },
}) => {
  const { elsewhere, chat, begin, release } = await beginSlowly(page, agent)
  // The wait is set up before the message is sent, since the request may leave during the sending
  // itself.
  const leaving = page.waitForRequest((request) => request.method() === 'POST' && request.url().endsWith('/api/session'))
  await chat.send('Mend the roof')
  await leaving
  await begin()
  await chat.field.pressSequentially('Quite another matter')
  // The reload comes before the release, so the page that asked for the session never gets its
  // answer. The route stays in force for the reloaded page, whose own attempt is let through by
  // the same call.
  await page.reload()
  release()
  await page.getByText('Mend the roof').first().waitFor()
  // The draft of the second session must stay in the field although the first message appears
  // beside it. Each of the two is checked in its own place.
  await expect(chat.field).toHaveText('Quite another matter')
  await page.getByText('Mend the roof').first().click()
  const session = await shownSession(page, elsewhere)
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Mend the roof'])
  await chat.expectEmpty()
})

test('without a network messages wait in their order, and can be taken back', async ({
  page,
  expectedErrors,
  workspace: { address, agent },
}) => {
  expectedErrors.push(/ERR_CONNECTION/, /Failed to load/, /WebSocket/)
  const session = await agent.createSession({ title: 'Far away' })
  // The page is opened through an address of its own that leads to the server's port. Cutting that
  // way breaks the connection for this page while the server keeps running.
  const way = await openWay(Number(new URL(address).port))
  const chat = chatOf(page)
  await page.goto(`${way.address}/?session=${session}`)
  await chat.ready()
  // Without a worker there is only what the page has fetched by then.
  await page.waitForFunction(() => performance.getEntriesByType('resource').some(({ name }) => name.includes('/assets/parts.')))
  // The picture is attached before the cut, and has to be visible in the waiting message
  // afterwards, when nothing can be loaded any more.
  await chat.drop(['photo.png'])
  await expect(chat.attachments).toHaveCount(1)
  await way.cut()
  await chat.send('First')
  await expect(page.getByRole('article', { name: 'Waiting' })).toContainText('First')
  await expect(page.getByRole('article', { name: 'Waiting' }).getByRole('img', { name: 'photo.png' })).toBeVisible()
  await chat.send('Second')
  await chat.send('Third')
  // The first message counts as on its way and shows in the chat; those behind it form the queue.
  // So three messages give one waiting article and two rows.
  await expect(chat.queue.getByRole('listitem')).toHaveText([/Second/, /Third/])
  // The exact name matters: by default a name matches in part, and "Send" would also find "Send
  // now" in the queue.
  await expect(chat.card.getByRole('button', { name: 'Send', exact: true })).toBeDisabled()
  await chat.queue.getByRole('button', { name: 'Take back' }).first().click()
  await expect(chat.field).toHaveText('Second')
  await way.mend()
  // "Second" was taken back, so the order that arrives is "First", "Third". The words taken back
  // must stay in the field while the others go out.
  await expect.poll(() => readPromptTexts(agent, session), patiently).toEqual(['First', 'Third'])
  await expect(chat.queue).toBeHidden()
  await expect(chat.field).toHaveText('Second')
  // The page is closed before the way is cut for good, so no open page is left to report the loss.
  await page.close()
  await way.cut()
})

test('what follows a message is in sight before the window knows whether the agent works', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  // It starts as an empty function so that it can be called in any case; the promise replaces it
  // at once with its own resolver.
  let goOn = () => {}
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve))
  await page.route('**/api/session/active', (route) => mayGoOn.then(() => route.continue()))
  const chat = await openChat(page, session)
  await chat.send('First')
  await chat.send('Second')
  // The window has no answer yet about which sessions are active. The second message must still be
  // visible in the queue, rather than appear only after the answer.
  await expect(chat.queue).toContainText('Second')
  goOn()
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['First', 'Second'])
})

test('a command shows at once, and once', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ title: 'Commands' })
  const chat = await openChat(page, session)
  let release!: () => void
  const held = new Promise<void>((resolve) => (release = resolve))
  // Only the command's own request is held. What shows until then is the page's own copy, which
  // the real prompt has to replace: one prompt and no waiting article remain.
  await page.route('**/command', (route) => held.then(() => route.continue()))
  await chat.send('/show markdown')
  await expect(page.getByRole('article', { name: 'Waiting' })).toContainText('/show markdown')
  release()
  await expect(chat.prompts).toHaveCount(1)
  await expect(page.getByRole('article', { name: 'Waiting' })).toBeHidden()
})

test('what is written behind a command that is still on its way waits for the answer to it', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ model: 'steady' })
  const chat = await openChat(page, session)
  let release!: () => void
  const held = new Promise<void>((resolve) => (release = resolve))
  await page.route('**/command', (route) => held.then(() => route.continue()))
  // The answer is made to last two minutes, far longer than the checks below need. The message
  // behind it therefore stays in the queue while they run.
  await chat.send('/show stream seconds=120 rate=2')
  await chat.send('Then add tests')
  await expect(chat.queue).toContainText('Then add tests')
  release()
  await expect(chat.queue).toContainText('Sent after this answer')
  await expect(chat.prompts).toHaveCount(1)
  // Only the command has arrived, in the wording the session keeps, with a capital and no slash.
  // The second message is still in the queue.
  expect(await readPromptTexts(agent, session)).toEqual(['Show stream seconds=120 rate=2'])
})

test('Escape twice right after sending stops the agent before it has begun', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page)
  const stop = async () => {
    await chat.field.press('Escape')
    await chat.field.press('Escape')
  }
  let makeSession!: () => void
  // Resolves when the request to make the session has arrived, not when it is answered. The
  // assignment is evaluated before the resolve call, so "makeSession" is set by the time the test
  // goes on.
  const isBeingMade = new Promise<void>((resolve) => {
    void page.route(/\/api\/session(\?|$)/, async (route) => {
      if (route.request().method() === 'POST') await new Promise<void>((goOn) => resolve(void (makeSession = goOn)))
      await route.continue()
    })
  })
  await chat.send('run sleep 60')
  await isBeingMade
  // The session does not exist yet, so the stop has nothing to address. It has to be remembered
  // and applied once the session is made, which the outcome "interrupted" shows.
  await stop()
  makeSession()
  const session = await shownSession(page)
  await expect.poll(async () => (await agent.client.session.get({ sessionID: session })).outcome).toBe('interrupted')

  // The second half stops a message that has not left the page, because its file is held. Here
  // there is nothing to interrupt, and the words return to the field.
  const convert = await holdConversions(page)
  await attachCapture(page, 'trip.har')
  await chat.send('What went wrong here?')
  await expect(page.getByRole('article', { name: 'Waiting' })).toBeVisible()
  await stop()
  await expect(chat.field).toHaveText('What went wrong here?')
  convert()
  await expect(chat.attachments).toHaveText([/trip\.har(?!.*Converting)/])
  // The prompt that was stopped before leaving never arrived, even after its file was converted.
  expect(await readPromptTexts(agent, session)).toEqual(['run sleep 60'])
})

test('a reload while a session is being made makes no second one', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page)
  // The session is there, and the page never hears of it.
  let isMade = false
  // The first request reaches the server and is then left without an answer, so the session exists
  // and the page waits in vain. The flag turns only after the server has answered, and later
  // requests pass as usual.
  await page.route(/\/api\/session(\?|$)/, async (route) => {
    if (isMade || route.request().method() !== 'POST') return route.continue()
    await route.fetch()
    isMade = true
  })
  await chat.send('Only once')
  await expect.poll(() => isMade).toBe(true)
  // By now the server has the session. The reloaded page has to send its message into that one, so
  // the complete list of sessions below holds a single id.
  await page.reload()
  const session = await shownSession(page)
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Only once'])
  expect((await agent.client.session.list({})).data.map(({ id }) => id)).toEqual([session])
})

/** First messages wait for the setup of their worktrees, which waits until the answered function is called. */
async function holdSetup({ project, address, home }: Workspace, ...end: string[]): Promise<() => Promise<void>> {
  // The setup looks ten times a second for a file in the home folder and goes on when it exists.
  // Commands given in "end" run after that: "exit 3" makes the setup fail once it has been let go.
  const commands = [`until test -e ${home}/go-on; do sleep 0.1; done`, ...end]
  const setup = { projectPath: project, setupWorktree: commands, setupWorktreeWait: true }
  const config = `${address}/api/projects/${encodeURIComponent(projectIdForPath(project))}/config`
  // The settings have to be stored before a worktree is made. The flag for waiting in them is what
  // holds the first message back until the commands are done.
  await fetch(config, { method: 'PUT', headers: { 'content-type': 'application/json' }, body: JSON.stringify(setup) })
  // An empty file is enough, because the loop tests only whether it exists.
  return () => writeFile(join(home, 'go-on'), '')
}

test('a first message waits for the setup of its new worktree, also after a reload, can be taken back so long, and goes out once', async ({
  page,
  workspace,
}) => {
  const { agent } = workspace
  const endSetup = await holdSetup(workspace)
  const chat = await openChat(page)
  let makeWorktree!: () => void
  const held = new Promise<void>((resolve) => (makeWorktree = resolve))
  // Two delays follow each other: this route holds the making of the worktree, and the file in the
  // home folder holds its setup afterwards.
  await page.route('**/api/git/worktrees?*', (route) => held.then(() => route.continue()))
  await page.getByRole('button', { name: 'New worktree' }).click()
  await chat.send('Only once')
  makeWorktree()
  await expect(page.getByText('Setting up the worktree')).toBeVisible()
  // Taking the message back is tried while the setup runs. The focus must return to the field,
  // since the next step presses Enter on the keyboard without clicking.
  await chat.card.getByRole('button', { name: 'Take back' }).click()
  await expect(chat.field).toHaveText('Only once')
  await expect(chat.field).toBeFocused()
  await page.keyboard.press('Enter')
  await expect(page.getByText('Starting the session')).toBeVisible()
  // The next page begins with the list of worktrees that this one has left, which may not know of the setup yet.
  await page.route('**/api/git/project-repositories*', () => {})
  // Runs on the next load, before the page's own code, and makes the stored list older than it is:
  // the first mark of a running setup is removed and the first "pending" becomes "ready". The list
  // must already be stored, as the replacement needs a text to work on.
  await page.addInitScript(() => {
    const list = localStorage.getItem('mv.sessions.worktrees')!
    localStorage.setItem('mv.sessions.worktrees', list.replace(',"isBeingSetUp":true', '').replace('"pending"', '"ready"'))
  })
  await page.reload()
  await expect(page.getByText('Starting the session')).toBeVisible()
  await expect(page.getByText('Setting up the worktree')).toBeVisible()
  // Although the stored list now calls the worktree ready, the setup is still waiting for its
  // file. No session may have been made from that claim.
  expect((await agent.client.session.list({})).data).toEqual([])
  await endSetup()
  const session = await shownSession(page)
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Only once'])
  await chat.expectEmpty()
})

test('a first message that waits for its worktree is found from the next new session, and what was written after it', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  const endSetup = await holdSetup(workspace)
  await agent.createSession({ title: 'Elsewhere' })
  let makeWorktree!: () => void
  const held = new Promise<void>((resolve) => (makeWorktree = resolve))
  await page.route('**/api/git/worktrees?*', (route) => held.then(() => route.continue()))
  const chat = await openChat(page)
  await page.getByRole('button', { name: 'New worktree' }).click()
  await chat.send('Light the lamp')
  // These words are written after the first message but not sent. They have to be found again
  // together with it, in the same unsent session.
  await chat.field.pressSequentially('And then')
  await page.getByText('Elsewhere').first().click()
  await page.getByRole('button', { name: 'New session' }).first().click()
  await chat.expectEmpty()
  // The new session starts with an empty field, yet its card names the message that is still
  // waiting and offers a way back to it.
  await expect(chat.card.getByText('Light the lamp')).toBeVisible()
  const open = chat.card.getByRole('button', { name: 'Open', exact: true })
  await expect(open).toBeVisible()
  await chat.field.pressSequentially('Sweep the pier')
  // Both are still in the same folder: they would become one message.
  await expect(open).toBeHidden()
  makeWorktree()
  // The click waits until the button is shown again. That happens once the worktree exists,
  // because the two drafts then belong to different folders.
  await open.click()
  await expect(chat.field).toHaveText('And then')
  await chat.card.getByRole('button', { name: 'Take back' }).click()
  // The field already held "And then", so the message taken back joins words that are there, and
  // the check asks for a part of the text. The next line replaces all of it.
  await expect(chat.field).toContainText('Light the lamp')
  await chat.field.fill('Light both lamps')
  await chat.field.press('Enter')
  await endSetup()
  const session = await shownSession(page)
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Light both lamps'])
  const { data } = await agent.client.session.list({})
  expect(data.find(({ id }) => id === session)!.location.directory).not.toBe(project)
  // One session was there from the start and one was made for the message. Taking it back and
  // sending it in new words must not leave a third.
  expect(data).toHaveLength(2)
  await page.getByRole('button', { name: 'New session' }).first().click()
  // The third draft was written in the project's own folder and must have outlived both the detour
  // to the waiting message and its delivery.
  await expect(chat.field).toHaveText('Sweep the pier')
})

test('the next new session begins with a first message whose worktree could not be set up, and in that worktree', async ({
  page,
  expectedErrors,
  workspace,
}) => {
  // A minute that passes at once leaves the server no time to answer.
  expectedErrors.push(/Message send failed/, /WebSocket/)
  const { agent, project } = workspace
  // The added command ends the setup with a failure as soon as it is let go, so the message has a
  // worktree but no finished setup.
  const endSetup = await holdSetup(workspace, 'exit 3')
  const elsewhere = await agent.createSession({ title: 'Elsewhere' })
  const chat = await openChat(page)
  await page.getByRole('button', { name: 'New worktree' }).click()
  await chat.send('Light the lamp')
  // Before the worktree is there.
  await page.getByText('Elsewhere').first().click()
  await page.getByRole('button', { name: 'New session' }).first().click()
  // A second first message goes out in the meantime and gets its session. The failed one must not
  // be mistaken for it or be lost behind it.
  await chat.send('Another matter')
  await shownSession(page, elsewhere)
  // Installed before the setup ends, so that a timer started when the notice appears already
  // belongs to this clock and is reached by the minute that is run later.
  await page.clock.install()
  await endSetup()
  const notice = page.getByText('The message was not sent')
  await expect(notice).toBeVisible()
  // Whoever was away finds it all the same.
  await page.clock.runFor(60_000)
  await expect(notice).toBeVisible()
  await page.getByText('Elsewhere').first().click()
  await page.getByRole('button', { name: 'New session' }).first().click()
  // A new session begins with the failed message, and the notice goes because its purpose is
  // fulfilled.
  await expect(chat.field).toHaveText('Light the lamp')
  await expect(notice).toBeHidden()
  await chat.field.press('Enter')
  const session = await shownSession(page)
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Light the lamp'])
  // The second attempt uses the worktree that was made at first: the folder of the session is not
  // that of the project.
  expect((await agent.client.session.get({ sessionID: session })).location.directory).not.toBe(project)
})

test('after a first message that came back from its worktree, the next new session goes on with what was half written meanwhile', async ({
  page,
  expectedErrors,
  workspace,
}) => {
  expectedErrors.push(/Message send failed/)
  const endSetup = await holdSetup(workspace, 'exit 3')
  const chat = await openChat(page, await workspace.agent.createSession({ title: 'Elsewhere' }))
  const begin = () => page.getByRole('button', { name: 'New session' }).first().click()
  await begin()
  await page.getByRole('button', { name: 'New worktree' }).click()
  await chat.send('Light the lamp')
  await page.getByText('Elsewhere').first().click()
  await begin()
  await chat.expectEmpty()
  // While the first message waits, another draft is begun. The failure must not overwrite it, and
  // opening the notice must not either.
  await chat.field.pressSequentially('Sweep the pier')
  await endSetup()
  const notice = page.getByRole('listitem').filter({ hasText: 'The message was not sent' })
  await notice.getByRole('button', { name: 'Open' }).click()
  await expect(chat.field).toHaveText('Light the lamp')
  await chat.field.press('Enter')
  await shownSession(page)
  await begin()
  // With the failed message sent, the next new session goes back to the draft that was begun in
  // between.
  await expect(chat.field).toHaveText('Sweep the pier')
})

// The same loss is tried with a project and without one. Without projects the session gets a
// folder from elsewhere, so its existence on disk is checked for both.
for (const place of ['a project', 'a chat']) {
  test(`a first message for ${place} that is sent again after its answer was lost makes no second session`, async ({
    page,
    expectedErrors,
    workspace: { agent, saveSettings },
  }) => {
    expectedErrors.push(/ERR_FAILED/, /Message send failed/)
    if (place === 'a chat') await saveSettings({ projects: [] })
    const chat = await openChat(page)
    let isCut = true
    await page.route(/\/api\/session(\?|$)/, async (route) => {
      if (!isCut || route.request().method() !== 'POST') return route.continue()
      // The server handles the request in full before the page is told that it failed. The page
      // therefore cannot know that a session exists, and every attempt made during the cut reaches
      // the server too.
      await route.fetch()
      await route.abort()
    })
    await chat.send('Only once')
    await expect(chat.field).toHaveText('Only once')
    isCut = false
    await chat.field.press('Enter')
    const session = await shownSession(page)
    await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Only once'])
    const { data } = await agent.client.session.list({})
    // However often the making was asked for, one session may exist, and it is the one that
    // received the message.
    expect(data.map(({ id }) => id)).toEqual([session])
    expect(existsSync(data[0]!.location.directory)).toBe(true)
  })
}

test('a message that nobody has thought of since yesterday waits for its user', async ({
  page,
  context,
  expectedErrors,
  workspace: { agent },
}) => {
  expectedErrors.push(/ERR_INTERNET_DISCONNECTED/, /Failed to load|Failed to fetch/, /WebSocket/)
  const session = await agent.createSession({ title: 'Yesterday' })
  const chat = await openChat(page, session)
  await context.setOffline(true)
  await chat.send('Delete the old branch')
  await expect(page.getByRole('article', { name: 'Waiting' })).toBeVisible()
  // Closed while still offline, so this page has no chance to send the message when the network
  // returns.
  await page.close()
  await context.setOffline(false)
  const next = await context.newPage()
  // The clock is set one day ahead before the page loads: 24 times 3,600,000 milliseconds. The
  // stored message is then a day old from the first moment this window looks at it.
  await next.clock.install({ time: Date.now() + 24 * 3600_000 })
  await openWindow(next, session)
  // An old message is put back into the field instead of being sent. The network is available
  // here, so the empty prompt list below is not for want of a connection.
  await expect(chatOf(next).field).toHaveText('Delete the old branch')
  expect(await readPromptTexts(agent, session)).toEqual([])
})

/** Three that are still to be sent when their window is closed. Answers their session. */
async function leaveMessages(page: Page, agent: Agent, expectedErrors: RegExp[]): Promise<string> {
  expectedErrors.push(/ERR_INTERNET_DISCONNECTED/, /Failed to load|Failed to fetch/, /WebSocket/)
  const session = await agent.createSession({ title: 'In the tunnel' })
  const context = page.context()
  const chat = await openChat(page, session)
  await context.setOffline(true)
  for (const text of ['First', 'Second', 'Third']) await chat.send(text)
  // The page is closed only after both later messages are in the queue, so that all three have
  // been taken over from the field by then.
  await expect(chat.queue.getByRole('listitem')).toHaveText([/Second/, /Third/])
  await page.close()
  await context.setOffline(false)
  return session
}

test('messages that a closed window has left go on in their order, also when a slow one is looked for twice', async ({
  page,
  context,
  expectedErrors,
  workspace: { agent },
}) => {
  const session = await leaveMessages(page, agent, expectedErrors)

  const next = await context.newPage()
  // As long as on a machine that is busy with other things.
  await next.addInitScript(() => {
    // Listeners on a database transaction are called a second and a half late, without their
    // event. This stretches the time in which the left messages are being read, so that the test
    // can act inside it.
    Reflect.set(IDBTransaction.prototype, 'addEventListener', function (this: EventTarget, type: string, listener: () => void) {
      EventTarget.prototype.addEventListener.call(this, type, () => setTimeout(listener, 1_500))
    })
  })
  await next.goto(`/?session=${session}`)
  // Runs in the page and asks the browser for the locks now held. One whose name has this prefix
  // means that the left messages are being looked after.
  const isBeingRead = async () => (await navigator.locks.query()).held?.some(({ name }) => name?.startsWith('morvalen.unsent.'))
  // Asked every 50 milliseconds, to catch the lock while the slowed reading still holds it.
  await expect.poll(() => next.evaluate(isBeingRead), { intervals: [50] }).toBe(true)
  // The focus event makes the page look for left messages a second time while the first look is
  // unfinished. If both took them, the complete list below would show repeats or another order.
  await next.evaluate(() => void window.dispatchEvent(new Event('focus')))
  await expect.poll(() => readPromptTexts(agent, session), patiently).toEqual(['First', 'Second', 'Third'])
})

test('messages that a closed window has left go on in their order, also when two windows are opened at once', async ({
  page,
  context,
  expectedErrors,
  workspace: { agent },
}) => {
  const session = await leaveMessages(page, agent, expectedErrors)
  const windows = [await context.newPage(), await context.newPage()]
  // Both pages exist before either loads, and then load together, so each may find the same three
  // messages. They must still go out once and in order.
  await Promise.all(windows.map((next) => next.goto(`/?session=${session}`)))
  await expect.poll(() => readPromptTexts(agent, session), patiently).toEqual(['First', 'Second', 'Third'])
})

test('without https a second window leaves the message alone that the first one is sending', async ({
  page,
  context,
  workspace: { agent },
}) => {
  // Browsers offer these locks only on secure pages. Setting the property on the prototype for the
  // whole context takes them from both windows, so they have to agree in another way.
  await context.addInitScript(() => Object.defineProperty(Navigator.prototype, 'locks', { value: undefined }))
  const session = await agent.createSession({ title: 'At home' })
  let release!: () => void
  const held = new Promise<void>((resolve) => (release = resolve))
  // Held for the first window alone. A prompt sent by the second one would pass at once, so the
  // message would arrive early if that window took it over.
  await page.route(/\/prompt$/, (route) => held.then(() => route.continue()))
  const chat = await openChat(page, session)
  await chat.send('Only once')
  const second = await openChat(await context.newPage(), session)
  // The message of the first window must not turn up as a draft in the second, where the user
  // could send it again.
  await second.expectEmpty()
  release()
  await expect(second.prompts).toHaveText([/Only once/])
  await second.expectEmpty()
  await chat.expectEmpty()
})

test('a side question is in sight after a reload, whether it was still being written or on its way', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession({ title: 'Main' })
  // The side question needs a session that has already begun, so a first prompt is answered before
  // the page opens.
  await agent.prompt(session, 'The main work')
  await agent.idle(session)
  const chat = await openChat(page, session)
  await chat.send('/btw Why so?')
  // The command word leaves the field once the side question has begun, and the question stays.
  // Opening the window again must bring back the same state.
  await expect(chat.field).toHaveText('Why so?')
  await openWindow(page, session)
  await chat.ready()
  await expect(chat.field).toHaveText('Why so?')

  // The handler neither answers nor passes the request on, so the question stays on its way until
  // the window is opened again.
  await page.route(/\/prompt$/, () => {})
  const asked = page.waitForRequest(/\/prompt$/)
  await chat.field.press('Enter')
  await asked
  await openWindow(page, session)
  // The question comes back with its command word. As plain words it would go to the main session
  // when sent again.
  await expect(chat.field).toHaveText('/btw Why so?')
})

test('a message that is stopped on its way comes back, and what of it arrives all the same is stopped there', async ({
  page,
  expectedErrors,
  workspace: { agent },
}) => {
  // Whether it has arrived is asked until that is sure.
  expectedErrors.push(/status of 404/)
  const session = await agent.createSession({ title: 'On the way' })
  const chat = await openChat(page, session)
  // Set up before the message is sent. The request is needed later for its body, not just as a
  // sign that it has left.
  const leaving = page.waitForRequest(/\/prompt$/)
  await page.route(/\/prompt$/, () => {})
  await chat.drop(['photo.png'])
  await expect(chat.attachments).toHaveCount(1)
  await chat.send('run sleep 60')
  // The page chooses the id of a message itself and sends it along. Keeping id and text lets the
  // test deliver the very same message later.
  const { id, text } = (await leaving).postDataJSON() as { id: string; text: string }
  await expect(page.getByText(/Instant is working|Sending…/).first()).toBeVisible()
  await chat.card.getByRole('button', { name: 'Stop' }).click()
  // From here on the message counts as taken back: text and picture are in the field again, and no
  // prompt is left in the chat.
  await expect(chat.field).toHaveText('run sleep 60')
  await expect(chat.attachments).toHaveCount(1)
  await expect(chat.prompts).toHaveCount(0)
  await expect(chat.card.getByRole('button', { name: 'Send', exact: true })).toBeVisible()

  // Plays the late arrival: the server gets the message under the id that the page has already
  // stopped. The page must recognise it by that id and interrupt it, although nobody presses
  // "Stop" again.
  await agent.client.session.prompt({ sessionID: session, id, text })
  await expect(chat.prompts).toHaveText([/run sleep 60/])
  await agent.idle(session)
  expect((await agent.client.session.get({ sessionID: session })).outcome).toBe('interrupted')
})

test('what is sent while a new worktree is made for its session is for that worktree', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession({ title: 'Mover' })
  const chat = await openChat(page, session)
  let release!: () => void
  const held = new Promise<void>((resolve) => (release = resolve))
  // Only the making of a worktree is held. Other requests to the same address, such as reading the
  // list, get a promise that is already resolved and pass at once.
  await page.route('**/api/git/worktrees?*', (route) =>
    (route.request().method() === 'POST' ? held : Promise.resolve()).then(() => route.continue()),
  )
  await page.locator('[data-session-row]').getByRole('button', { name: 'Mover', exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to worktree' }).click()
  await page.getByRole('menuitem', { name: 'New worktree' }).click()
  // The message names a file, so it shows for which folder it was prepared. It is sent while the
  // move is held, and nothing may arrive until then.
  await chat.send('Does @README.md say it?')
  await expect(page.getByText('The session is being moved').first()).toBeVisible()
  expect(await readPrompts(agent, session)).toEqual([])
  release()
  await expect.poll(() => readPrompts(agent, session)).toHaveLength(1)
  // Read after the message has arrived, when the move is done. Earlier it would still give the
  // project's folder.
  const { directory } = (await agent.client.session.get({ sessionID: session })).location
  expect(directory).not.toBe(project)
  // The path of the mentioned file must lie in the new worktree. Had it been worked out when the
  // message was written, it would point into the project the session has left.
  expect(await readPrompts(agent, session)).toMatchObject([{ files: [{ source: { uri: `file://${directory}/README.md` } }] }])
})
