/*
 * Checks in a real browser that a half-written message, with its quote and files, is neither lost
 * nor sent twice when pages reload, crash, close or lose an answer. The tests drive the composer
 * through page helpers and then ask the agent which prompts arrived, so what the window shows and
 * what was delivered are compared separately. Failures are staged in two ways: routes that refuse,
 * swallow or cut off a request, and a local storage put back to an earlier state. Other tests
 * follow the caret and the focus through changes from other windows, session switches, scrollbars
 * and dialogs. Order matters throughout: a route or storage copy has to be in place before the
 * typing or sending it is meant to disturb.
 */
import type { Locator, Page } from '@playwright/test'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chatOf, openBusyChat, openChat, readPrompts, readPromptTexts, shownSession } from './composer'
import { openDevtools } from './engine'
import { readKeptDrafts } from './kept-drafts'
import { openSettings, panelOf, settingsOf, togglePanel } from './panels-and-settings'
import { expect, openWindow, test } from './workspace'

test.beforeEach(({ workspace }) => workspace.saveSettings({ defaultModel: 'demonstration/instant' }))

/**
 * Matches the prompt call of whichever session the page shows, since some tests send before they
 * know the id. The id may not contain a slash, so deeper paths don't match by accident.
 */
const promptCall = /\/api\/session\/[^/]+\/prompt/
/**
 * Stands in for the server's answer when it cannot write. The ENOSPC in the message is what the
 * page has to turn into its words about a full disk.
 */
const fullDisk = { status: 500, json: { _tag: 'UnknownError', message: 'ENOSPC: no space left on device, write' } }

/**
 * Needs a reply with this sentence on the page, so a prompt must have been answered before. The
 * triple click selects the paragraph, which the Quote button then takes. The last match is used
 * because earlier replies may read the same.
 */
async function writeWithEverything(page: Page, text: string): Promise<void> {
  await page.getByText('I cannot answer that').last().click({ clickCount: 3 })
  await page.getByRole('button', { name: 'Quote', exact: true }).click()
  await chatOf(page).field.fill(text)
  await chatOf(page).paste({ images: ['shot.png'] })
  await expectEverything(page, text)
}

/**
 * Text, file and quote are checked together, because a draft that comes back with only one of them
 * counts as lost. The text is only searched for, so anything around it doesn't matter.
 */
async function expectEverything(page: Page, text: string): Promise<void> {
  const { card, field, attachments } = chatOf(page)
  await expect(field).toContainText(text)
  await expect(attachments).toHaveCount(1)
  await expect(card.getByRole('button', { name: /Quote/ })).toBeVisible()
}

// Elsewhere all pages of a test share one process, and would crash together.
test(
  'a draft outlives another session, a crash and a second window and goes out once',
  { tag: '@whole-browser' },
  async ({ page, context, workspace: { agent } }) => {
    // Only the first session is needed by its id; the second is reached by its title in the page.
    const [session] = [await agent.createSession({ title: 'Kept' }), await agent.createSession({ title: 'Elsewhere' })]
    await agent.prompt(session, 'Hello')
    await openWindow(page, session)
    await writeWithEverything(page, 'Half a thought')

    await page.getByText('Elsewhere').first().click()
    await chatOf(page).expectEmpty()
    // The files must stay behind as well as the words: a draft belongs to its session, not to the
    // composer on the screen.
    await expect(chatOf(page).card.getByRole('listitem')).toHaveCount(0)
    await page.getByText('Kept').first().click()
    await expectEverything(page, 'Half a thought')

    const second = await context.newPage()
    await openWindow(second, session)
    await expectEverything(second, 'Half a thought')
    await chatOf(second).field.fill('A whole thought')
    // The first page is not reloaded here, so the new text has to reach it while it is open.
    await expect(chatOf(page).field).toHaveText('A whole thought')

    // A page that crashes says no goodbye.
    const devtools = await openDevtools(second)
    // The wait is set up before the command goes out, so the crash cannot slip past it. The
    // command itself is not awaited, as a crashed page may never answer it; void leaves
    // Promise.all with the crash event alone, and the catch keeps a broken connection from failing
    // the test.
    await Promise.all([second.waitForEvent('crash'), void devtools.send('Page.crash').catch(() => {})])
    const third = await context.newPage()
    await openWindow(third, session)
    await expectEverything(third, 'A whole thought')
    await chatOf(third).ready()
    await chatOf(third).field.press('Enter')

    // The message went out from the third page, yet the first still showed the same draft. Were it
    // not emptied there too, the same words could be sent again.
    await chatOf(page).expectEmpty()
    await expect(chatOf(page).card.getByRole('listitem')).toHaveCount(0)
    await expect(chatOf(page).card.getByRole('button', { name: /Quote/ })).toBeHidden()
    // The list has to match in length as well, so a second copy of the message would not pass.
    await expect
      .poll(() => readPrompts(agent, session))
      .toMatchObject([{ text: 'Hello' }, { text: 'A whole thought', files: [{ name: 'shot.png' }] }])
  },
)

/** Answers what begins anew after a crash: browsers bring local storage to the disk only now and then. */
async function noteDisk(page: Page) {
  // The spread copies the entries as they are now. Whatever is written to local storage between
  // this call and the returned function is missing afterwards, so call this before the step whose
  // loss is to be tried.
  const onDisk = await page.evaluate(() => ({ ...localStorage }))
  return async () => {
    // The old page stays open a little longer, so that saving it does with a delay can still
    // happen.
    await page.waitForTimeout(2_000)
    const context = page.context()
    const next = await context.newPage()
    // Closed without running its unload handlers, as in a crash: the page gets no last chance to
    // save.
    await page.close()
    // An empty page, whose own icon keeps browsers from looking for another one.
    await next.route('**/health', (route) => route.fulfill({ contentType: 'text/html', body: '<link rel="icon" href="data:,">' }), {
      times: 1,
    })
    // Local storage belongs to an origin, so the page has to be on the app's own address before it
    // can be changed. The empty answer keeps the app from starting and reading the newer entries
    // first.
    await next.goto('/health')
    // Clearing comes first, because assigning alone would leave behind the keys that were added
    // after the copy was made.
    await next.evaluate((stored) => {
      localStorage.clear()
      Object.assign(localStorage, stored)
    }, onDisk)
    // The page is still at the empty answer; the caller opens the app in it.
    return next
  }
}

test('a crash of the browser takes nothing that was typed, and brings back nothing that was sent', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession()
  const first = await openChat(page, session)
  // Copied while the field is empty, so the restored local storage knows nothing of the words
  // typed next. They have to come back from somewhere else.
  const crash = await noteDisk(page)
  await first.field.fill('Half a thought')
  const second = await openChat(await crash(), session)
  await expect(second.field).toHaveText('Half a thought')
  await second.ready()
  // This time the copy is made with the draft still unsent. After the crash local storage is back
  // at that older state, and the page must not take the sent words for a draft.
  const crashAgain = await noteDisk(second.card.page())
  await second.field.press('Enter')
  // The prompt has to be with the agent before the crash, or the test would try a lost send
  // instead of a finished one.
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Half a thought'])
  const third = await openChat(await crashAgain(), session)
  await expect(third.prompts).toHaveCount(1)
  await third.expectEmpty()
})

test('a crash just after a message has left sends it no second time', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page, await agent.createSession())
  let copy = ''
  // The request is held while the drafts are read, so the copy shows what a crash at that very
  // moment would leave. If nothing was kept, the copy stays empty and the check below fails.
  await page.route(promptCall, async (route) => {
    copy = (await readKeptDrafts(page)).find(({ id }) => id.startsWith('morvalen.unsent.'))?.text ?? ''
    await route.continue()
  })
  await chat.send('Once')
  await expect(chat.prompts).toHaveText([/Once/])
  // By its id the next page finds it in the session.
  await expect.poll(() => copy).toContain('"messageId"')
})

test('a crash of the browser takes no new command and no new task that somebody was writing', async ({ page }) => {
  // Opens a fresh dialog in whichever window it is given, so the same steps serve for writing the
  // task and for finding it after the crash.
  const openTask = async (window: Page) => {
    await window.getByRole('button', { name: 'Scheduled tasks' }).click()
    await window.getByRole('button', { name: 'New task' }).click()
    return window.getByRole('dialog', { name: 'New task' }).getByRole('textbox', { name: 'Prompt' })
  }
  await openWindow(page)
  // Made before either text is typed, so neither can come back out of the restored local storage.
  const crash = await noteDisk(page)
  const settings = await openSettings(page, 'Commands')
  await settings.getByRole('button', { name: 'New command' }).first().click()
  await settings.getByRole('textbox', { name: 'Prompt' }).fill('Ship it')
  await page.keyboard.press('Escape')
  await (await openTask(page)).fill('Look after the boats')

  const next = await crash()
  await openWindow(next)
  // A command that was never saved has its own entry in the list, and its words are found by
  // opening that.
  await (await openSettings(next, 'Commands')).getByRole('button', { name: /Not created/ }).click()
  await expect(settingsOf(next).getByRole('textbox', { name: 'Prompt' })).toHaveValue('Ship it')
  await next.keyboard.press('Escape')
  // The new task has no such entry: a newly opened dialog brings the words back by itself.
  await expect(await openTask(next)).toHaveText('Look after the boats')
})

test('of two new sessions that are begun in two windows each keeps its words and files, over a reload too, and when its window closes', async ({
  page,
  context,
  workspace: { agent },
}) => {
  // No session is named, so both windows begin a new one. With no id to tell the drafts apart,
  // they could easily be mixed up.
  const [one, other] = [await openChat(page), await openChat(await context.newPage())]
  const attachToOther = async (name: string) => {
    const file = { name, mimeType: 'text/plain', buffer: Buffer.from('Oak') }
    await other.card.page().locator('input[type=file]').first().setInputFiles(file)
  }
  // The two windows take turns on purpose. If they shared one draft, a later step in one would
  // change the count in the other: here one must end with one file and the other with three,
  // though both paste an image of the same name.
  await attachToOther('notes.txt')
  await expect(other.attachments).toHaveCount(1)
  await one.field.fill('Like this ')
  await one.paste({ images: ['image.png'] })
  await expect(one.attachments).toHaveCount(1)
  await attachToOther('plan.txt')
  await expect(other.attachments).toHaveCount(2)
  await other.field.fill('Something else ')
  await other.paste({ images: ['image.png'] })
  await expect(other.attachments).toHaveCount(3)
  await expect(one.attachments).toHaveCount(1)
  for (const chat of [one, other]) {
    // Opens the app again in the same page, which serves as the reload; both drafts must return to
    // their own windows.
    await openWindow(chat.card.page())
    await chat.ready()
  }
  await expect(one.attachments).toHaveCount(1)
  await expect(other.attachments).toHaveCount(3)
  // With runBeforeUnload the page may run its handlers, but close then returns without waiting for
  // the end. The close event is therefore awaited, and listened for before the call.
  await Promise.all([other.card.page().waitForEvent('close'), other.card.page().close({ runBeforeUnload: true })])
  // The first window is still open, so three files prove that this new chat took up the closed
  // window's draft and not the one still being written.
  const next = await openChat(await context.newPage())
  await expect(next.field).toContainText('Something else')
  await expect(next.attachments).toHaveCount(3)
  // Nobody else finds it, too. What an open window is writing stays there, whatever is begun and sent beside it.
  const third = await openChat(await context.newPage())
  await third.expectEmpty()
  await third.send('A third task')
  await shownSession(third.card.page())
  // The fixed tuple types let text and names be taken apart with their own types. Files are
  // compared in the order in which they were attached, and the one-entry list fails if a session
  // received a second prompt.
  for (const [chat, text, names] of [
    [next, 'Something else', ['notes.txt', 'plan.txt', 'image.png']],
    [one, 'Like this', ['image.png']],
  ] as const) {
    await chat.field.press('Enter')
    const session = await shownSession(chat.card.page())
    const sent = { text: expect.stringContaining(text), files: names.map((name) => ({ name })) }
    await expect.poll(() => readPrompts(agent, session)).toMatchObject([sent])
  }

  // What a closed window had half written is there for the next new session of any other, also where that one had sent its own before.
  const left = next.card.page()
  const begin = (window: Page) => window.getByRole('button', { name: 'New session', exact: true }).click()
  for (const chat of [one, next]) await begin(chat.card.page())
  await one.field.fill('Sent')
  // The first window's words must be stored before the second one writes, so that both drafts
  // exist side by side when one is sent and the other is left.
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).toContain('Sent')
  await next.field.fill('Left behind')
  await next.paste({ images: ['image.png'] })
  await expect(next.attachments).toHaveCount(1)
  await one.field.press('Enter')
  await one.expectEmpty()
  await Promise.all([left.waitForEvent('close'), left.close({ runBeforeUnload: true })])
  // This window has already sent a message of its own, and still its next new session has to pick
  // up what was left.
  await begin(third.card.page())
  await expect(third.field).toContainText('Left behind')
  await expect(third.attachments).toHaveCount(1)

  // Whoever fetches from an open window what is half written there sends it from both.
  const former = await shownSession(page)
  // The reload below would cut off a prompt still on its way, so its arrival is awaited first.
  await expect.poll(() => readPrompts(agent, former)).toHaveLength(1)
  await page.reload()
  // The third window is still open with this draft, so it is not handed over unasked; it has to be
  // chosen by name.
  await page.getByRole('banner').getByRole('button', { name: 'Left behind' }).click()
  await expect(one.field).toContainText('Left behind')
  await one.field.press('End')
  await page.keyboard.type('and found')
  // From here both windows write the same draft: words typed in one appear in the other, and
  // sending from one empties both.
  await expect(third.field).toContainText('and found')
  await one.field.press('Enter')
  await third.expectEmpty()
})

test('what another window writes moves no caret', async ({ page, context, workspace: { agent } }) => {
  const session = await agent.createSession()
  const { field } = await openChat(page, session)
  await field.fill('One three')
  // Five steps back from the end of nine characters put the caret at 4, just before "three".
  for (let step = 0; step < 'three'.length; step += 1) await field.press('ArrowLeft')
  const other = await openChat(await context.newPage(), session)
  // Six characters are added in front, so the caret has to move from 4 to 10 to stay before
  // "three". Left at 4, it would put the next words into "Zero.".
  await other.field.fill('Zero. One three')
  await expect(field).toHaveText('Zero. One three')
  await page.keyboard.type('two ')
  await expect(field).toHaveText('Zero. One two three')
})

test('after a look at another session a message goes on where it was left', async ({ page, workspace: { agent } }) => {
  const [session] = [await agent.createSession({ title: 'Left' }), await agent.createSession({ title: 'Looked at' })]
  const { field } = await openChat(page, session)
  await field.click()
  await page.keyboard.type('One three')
  for (let step = 0; step < 'three'.length; step += 1) await page.keyboard.press('ArrowLeft')
  await page.getByText('Looked at').first().click()
  await chatOf(page).expectEmpty()
  // Typed without a click into the field, so changing the session must have put the focus there by
  // itself.
  await page.keyboard.type('Another')
  await page.getByText('Left').first().click()
  await expect(field).toHaveText('One three')
  // Again no click: the caret has to be back at 4, before "three", and not at the end or the start
  // of the text.
  await page.keyboard.type('two ')
  await expect(field).toHaveText('One two three')
})

test('whoever scrolls the message or what lies beside it by a scrollbar writes on where they were', async ({ page, workspace }) => {
  // A hundred paragraphs make the preview longer than its panel, so there is something to scroll.
  await writeFile(join(workspace.project, 'README.md'), 'A line\n\n'.repeat(100))
  const session = await workspace.agent.createSession()
  const { field } = await openChat(page, session)
  await togglePanel(page, 'Files')
  await page.getByRole('treeitem', { name: 'README.md' }).click()
  // Tests have no scrollbars: this takes the press in place of one.
  await page.addStyleTag({ content: '.cm-scroller.cm-scroller, .overflow-auto { border-inline-end: 20px solid transparent !important }' })
  // The box includes the border of 20 pixels, so 10 from the right edge is its middle. A press
  // there lands on the scroller itself and not on its content, much as on a scrollbar.
  const pressScrollbar = async (scroller: Locator) => {
    const { x, y, width } = (await scroller.boundingBox())!
    await page.mouse.click(x + width - 10, y + 10)
  }
  const preview = panelOf(page).getByRole('region', { name: 'README.md' }).last()
  await expect(preview).toContainText('A line')
  await field.fill('One four')
  // The caret stands at 4, before "four". Each press on a scrollbar is followed by typing without
  // a click into the field: "two " goes in at 4 and "three " at 8, which gives the expected line
  // only if focus and caret both stay.
  for (let step = 0; step < 'four'.length; step += 1) await field.press('ArrowLeft')
  await pressScrollbar(chatOf(page).card.locator('.cm-scroller'))
  await page.keyboard.type('two ')
  await pressScrollbar(preview)
  await page.keyboard.type('three ')
  await expect(field).toHaveText('One two three four')

  // A press beside a list closes it, also when the list has a field for the search.
  await chatOf(page)
    .card.getByRole('button', { name: /Instant|Steady/ })
    .click()
  const search = page.getByRole('combobox', { name: 'Search models' })
  await expect(search).toBeFocused()
  await pressScrollbar(preview)
  await expect(search).toBeHidden()

  // What lies beside the message for good doesn't, so an answer to the agent is written on, too.
  await workspace.agent.show(session, 'form')
  const answer = page.getByRole('textbox', { name: 'Name of the bakery' })
  await answer.fill('Corner')
  await pressScrollbar(preview)
  await page.keyboard.type(' Shop')
  await expect(answer).toHaveValue('Corner Shop')

  // Whoever doesn't write scrolls on with the keys.
  await page.getByRole('tree').focus()
  // Here the focus was in the tree and not in a text field, so the press may move it: PageDown has
  // to scroll the preview.
  await pressScrollbar(preview)
  await page.keyboard.press('PageDown')
  await expect.poll(() => preview.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(0)
})

test('what is written as soon as a dialog closes goes on where the message was left, also on a slow machine', async ({
  page,
  workspace: { agent },
}) => {
  const { field } = await openChat(page, await agent.createSession())
  await field.fill('One ')
  await page.keyboard.press('ControlOrMeta+,')
  // The dialog must hold the focus before the slow handler is added, so that only its closing is
  // slowed down.
  await expect(page.getByRole('combobox', { name: 'Search settings' })).toBeFocused()
  await page.evaluate(() => {
    // Keeps the page busy for 300 milliseconds whenever the focus moves. The keys sent right after
    // Escape then arrive while the focus is still on its way back to the message, and none may be
    // lost.
    const work = () => {
      for (const end = performance.now() + 300; performance.now() < end;);
    }
    addEventListener('focusin', work)
  })
  await page.keyboard.press('Escape')
  await page.keyboard.type('two three')
  await expect(field).toHaveText('One two three')
})

test('a send that fails gives all back, and one cut off by a reload goes out after it', async ({
  page,
  expectedErrors,
  workspace: { agent },
}) => {
  expectedErrors.push(/Message send failed/, /status of 500/, /status of 404 .*\/message\//)
  const chat = await openChat(page)

  // A first message comes back into the session that was made for it.
  await page.route(promptCall, (route) => route.fulfill(fullDisk), { times: 1 })
  await chat.send('Hello')
  await expect(page.getByText(/disk is full\. Free some space/)).toBeVisible()
  // The session exists although its first prompt failed. The words have to come back there, and
  // the retry must not make another one.
  const sessionID = await shownSession(page)
  await expect(chat.field).toHaveText('Hello')
  await chat.field.press('Enter')

  await writeWithEverything(page, 'With a quote')
  await page.route(promptCall, (route) => route.fulfill(fullDisk), { times: 1 })
  // The draft looks complete before sending too, so the failed answer has to arrive before the
  // check says anything about what came back.
  await Promise.all([page.waitForResponse(promptCall), chat.field.press('Enter')])
  await expectEverything(page, 'With a quote')

  // A handler that does nothing leaves the request open: it has left the page, but neither the
  // server nor an answer is ever reached.
  await page.route(promptCall, () => {}, { times: 1 })
  await Promise.all([page.waitForRequest(promptCall), chat.field.press('Enter')])
  await openWindow(page, sessionID)
  await expect(page.getByText('Attached images: shot.png')).toBeVisible()
  const { data } = await agent.client.message.list({ sessionID, order: 'asc' })
  // Other types are filtered out. "Hello" and the quoted message give one user entry each, with a
  // single synthetic one between them; a message sent twice would make the list longer.
  expect(data.map(({ type }) => type).filter((type) => type === 'user' || type === 'synthetic')).toEqual(['user', 'synthetic', 'user'])
})

test('what a window had not sent when it went away goes out by the one beside it', async ({
  page,
  context,
  expectedErrors,
  workspace: { agent },
}) => {
  expectedErrors.push(/status of 404 .*\/message\//)
  const session = await agent.createSession()
  // Open on a new session of its own, so this window has to send a message that was written
  // neither in it nor in the session it shows.
  await openChat(page)
  const other = await context.newPage()
  const chat = await openChat(other, session)
  // The prompt never reaches the server from this window, so the one that arrives in the end can
  // only come from the first.
  await other.route(promptCall, () => {}, { times: 1 })
  await Promise.all([other.waitForRequest(promptCall), chat.send('Hello')])
  // Nobody turns to the first window.
  await other.goto('about:blank')
  await expect.poll(() => readPromptTexts(agent, session)).toEqual(['Hello'])
})

test('a command whose answer is lost comes back with a warning, and never goes out again by itself', async ({
  page,
  expectedErrors,
  workspace: { agent },
}) => {
  expectedErrors.push(/ERR_FAILED/, /Message send failed/)
  const session = await agent.createSession({ title: 'Far away', model: 'steady' })
  const chat = await openChat(page, session)
  // The fetch lets the server carry out the command, and the abort then hides the answer. To the
  // page this looks the same as a command that never arrived, so sending it again unasked could
  // run it twice.
  await page.route(/\/api\/session\/[^/]+\/command/, async (route) => {
    await route.fetch()
    await route.abort()
  })
  await chat.send('/show stream seconds=120 rate=5')
  await expect(page.getByText('Show stream seconds=120 rate=5')).toBeVisible()
  await expect(page.getByText(/did not confirm the command/)).toBeVisible()
  await expect(chat.field).toHaveText('/show stream seconds=120 rate=5')
  await expect(chat.queue).toBeHidden()
  // The handler may still be at work when the test ends; errors from that are of no interest.
  await page.unrouteAll({ behavior: 'ignoreErrors' })
  expect(await readPromptTexts(agent, session)).toHaveLength(1)
})

test('a failed send returns the queue, and a very long draft outlives a reload', async ({ page, expectedErrors, workspace: { agent } }) => {
  expectedErrors.push(/Message send failed/, /status of 500/, /status of 404 .*\/message\//)
  const { chat, session } = await openBusyChat(page, agent)
  await chat.send('Waits in line')
  await expect(chat.queue.getByRole('button', { name: 'Send now' })).toBeEnabled()

  await page.route(promptCall, (route) => route.fulfill(fullDisk), { times: 1 })
  // These keys send at once instead of adding to the queue, so the failure falls on this message
  // while another one waits.
  await chat.send('My own words', 'ControlOrMeta+Enter')
  await expect(page.getByText(/disk is full/)).toBeVisible()
  await expect(chat.field).toHaveText('My own words')
  await expect(chat.queue.getByRole('button', { name: 'Send now' })).toBeEnabled()

  // Sixteen characters, 20,000 times, make 320,000 before the last words.
  await chat.paste({ text: `${'a line of a log\n'.repeat(20_000)}the very end` })
  await page.getByRole('button', { name: 'Paste as text' }).click()
  // The reload may only come once the long text is stored, or the test would measure how fast
  // saving is.
  await page.waitForFunction(() => localStorage.getItem('morvalen.chatDrafts.v2')?.includes('a line of a log'))
  await openWindow(page, session)
  await expect(chat.queue).toContainText('Waits in line')
  // So long a text is not drawn all at once, and a single key press may come before the end can be
  // reached. The short timeout makes each round press again.
  await expect(async () => {
    await chat.field.press('ControlOrMeta+End')
    await expect(chat.field).toContainText('the very end', { timeout: 500 })
  }).toPass()
  expect(await readPromptTexts(agent, session)).toHaveLength(1)
})

test('a message is in its queue once when the page goes away as it is added or taken', async ({ page, workspace: { agent } }) => {
  const { chat, session } = await openBusyChat(page, agent)
  // The server adds the message, but the page never hears of it, as the answer is fetched and not
  // passed on. After the reload it must find the message in the queue instead of adding it again.
  await page.route('**/message-queue/sessions/*/items*', (route) => route.fetch())
  await chat.send('Only once')
  await expect(chat.queue.getByRole('button', { name: 'Edit' })).toBeEnabled()
  await openWindow(page, session)
  // Waits until nothing is kept as unsent any more; only then is it settled that the queue holds
  // the message and the field stays empty.
  await page.waitForFunction(() => !Object.keys(localStorage).some((key) => key.startsWith('morvalen.unsent.')))
  await expect(chat.queue).toContainText('Only once')
  await chat.expectEmpty()

  // The same for taking: the server has removed the message, but the page goes away before it gets
  // it. The message must then be back in the queue.
  await page.route('**/message-queue/**/take*', (route) => route.fetch())
  await chat.queue.getByRole('button', { name: 'Edit' }).click()
  await expect(chat.queue).toBeHidden()
  await openWindow(page, session)
  await expect(chat.queue).toContainText('Only once')
  await expect(chat.queue.getByRole('button', { name: 'Edit' })).toBeEnabled()
})

test('the middle button closes a tab, and pastes nothing into the message', async ({ page, workspace: { agent } }) => {
  const { field, expectEmpty } = await openChat(page, await agent.createSession({ title: 'Quay' }))
  await field.click()
  // On Linux the middle button pastes what was selected last.
  await page.keyboard.type('Selected before')
  // Selecting the words makes them what a middle click would paste; deleting them leaves the field
  // empty, so any text found there at the end was pasted.
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.press('Delete')
  for (const name of ['Notes', 'Git']) await togglePanel(page, name)
  const tab = panelOf(page).getByRole('tab', { name: 'Git' })
  await tab.click({ button: 'middle' })
  await expect(tab).toBeHidden()
  await expectEmpty()
})
