/*
 * Drives the prompt field in a real browser and checks what the field, its lists and the
 * conversation show after typing, input-method composition, pastes, drops and taps. A typical test
 * makes a session with the agent, opens a window on it, finds the field and reads back what became
 * of the input. Where the order of keys and answers matters, a route waits on a promise that the
 * test resolves itself, so keys can be pressed while a search, a script or a new session is still
 * on its way. Since the page reacts late, checks are mostly retried until they hold, and a read
 * that isn't retried relies on the steps before it.
 */
import type { Locator, Page } from '@playwright/test'
import { strToU8, zipSync } from 'fflate'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { findBarriers } from './barriers'
import { chatOf, handOver, openBusyChat, openChat, readPromptTexts } from './composer'
import { openDevtools } from './engine'
import { compose } from './input-method'
import { togglePanel } from './panels-and-settings'
import { expect, openWindow, removeModels, test } from './workspace'

/**
 * A locator is looked up anew at each use. One constant therefore still finds the field after a
 * plain text field has been replaced by a contenteditable editor, as happens in the Android tests,
 * because both have the role of a textbox.
 */
const promptOf = (page: Page) => page.locator('[data-chat-input="true"]').getByRole('textbox')
const attachmentsOf = (page: Page) => page.getByRole('list', { name: 'Attachments' }).getByRole('listitem')

/** The row that a screen reader is told of while the focus stays in the field. */
async function announced(field: Locator): Promise<string | undefined> {
  // Follows the id in `aria-activedescendant` to its element and reads the text there. The result
  // is undefined when no element has that id, and the row changes a moment after a key, so callers
  // poll.
  return field.evaluate((element) => document.getElementById(element.getAttribute('aria-activedescendant') ?? '')?.textContent)
}

test('input methods write every script, and undo takes back what was done in this chat', async ({ page, workspace }) => {
  await openWindow(page, await workspace.agent.createSession())
  const prompt = promptOf(page)
  await prompt.click()
  const inputMethod = await openDevtools(page)
  // Each step replaces the whole unfinished word and sets the caret behind it, as an input method
  // does while candidates change. The final text differs from the last step on purpose: 'ni hao'
  // is composed, '你好' is what stays.
  const write = async (steps: string[], text: string) => {
    for (const step of steps)
      await inputMethod.send('Input.imeSetComposition', { text: step, selectionStart: step.length, selectionEnd: step.length })
    // The Enter that takes a candidate sends nothing.
    await inputMethod.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
    // Puts the chosen text in the place of the open composition and ends it. Without this the next
    // keys would run into an unfinished word.
    await inputMethod.send('Input.insertText', { text })
  }
  // The marks for bold are opened before the composition and closed after it, so the word is
  // composed inside text that is being styled.
  await page.keyboard.type('**a')
  await write(['n', 'ni', 'ni h', 'ni hao'], '你好')
  // The mention is typed to its end with a blank behind it. The field then shows the name without
  // its "@", which is why the expected text has a bare README.md.
  await page.keyboard.type('** @README.md ')
  await write(['に', 'にほ', 'にほん'], '日本')
  await write(['ㅎ', '하', '한'], '한')
  // One visible sign made of several code points with joiners between them. It has to stay in one
  // piece.
  await page.keyboard.insertText('👩‍👩‍👧')
  await expect(prompt).toHaveText('**a你好** README.md 日本한👩‍👩‍👧')
  await expect(prompt.getByText('a你好')).toHaveCSS('font-weight', '600')

  await page.keyboard.press('Shift+Enter')
  // The Arabic word stands on a line of its own, so that line can run from right to left while the
  // one above doesn't.
  await page.keyboard.insertText('مرحبا')
  await expect(prompt.getByText('مرحبا')).toHaveCSS('direction', 'rtl')
  // Taken before everything is deleted, to compare with what a single undo brings back.
  const written = await prompt.textContent()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.press('Backspace')
  await expect(prompt).not.toContainText('日本')
  // Also after a look at what was said.
  await page.getByRole('region', { name: 'Conversation' }).click()
  // Sent to the page, not to the field: `prompt.press` would focus the field first and hide
  // whether undo also works after a click in the conversation.
  await page.keyboard.press('ControlOrMeta+z')
  await expect(prompt).toHaveText(written!)
  await prompt.press('ControlOrMeta+Shift+Z')
  await expect(prompt).not.toContainText('日本')

  await page.keyboard.type('for the first chat')
  await page.getByRole('button', { name: 'New session' }).first().click()
  await expect(prompt).not.toContainText('first chat')
  // The new chat has nothing to undo yet. If the history were shared, the words of the first chat
  // would come back here, and the exact match on 'fresh' would fail.
  await prompt.press('ControlOrMeta+z')
  await page.keyboard.type('fresh')
  await expect(prompt).toHaveText('fresh')

  // Nothing is taken back unseen, as after a press beside the title of a panel.
  await togglePanel(page, 'Changes')
  await page.getByRole('button', { name: 'Expand panel' }).click()
  await page.mouse.click(600, 22)
  // The focus is outside the field and the panel is expanded, so this undo must change nothing.
  // That can only be seen once the panel is restored: 'fresh' is still there.
  await page.keyboard.press('ControlOrMeta+z')
  await page.getByRole('button', { name: 'Restore panel' }).click()
  await expect(prompt).toHaveText('fresh')
})

test('on Windows, too, both keys for it bring back what was undone', async ({ page, workspace }) => {
  // An init script runs before the scripts of the page, so it has to be added before the chat is
  // opened. Set later, it could miss code that reads the platform at the start.
  await page.addInitScript(() => Object.defineProperty(navigator, 'platform', { value: 'Win32' }))
  const chat = await openChat(page, await workspace.agent.createSession())
  await chat.expectEmpty()
  await chat.field.click()
  await page.keyboard.type('Again')
  // Each round begins and ends with 'Again' in the field, so the second key is tried from the same
  // state as the first.
  for (const redo of ['Control+y', 'Control+Shift+z']) {
    await page.keyboard.press('Control+z')
    await chat.expectEmpty()
    await page.keyboard.press(redo)
    await expect(chat.field).toHaveText('Again')
  }
})

test('words below a pasted stack trace are no code, and lines of code keep their indentation', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ model: 'steady' })
  const chat = await openChat(page, session)
  await chat.expectEmpty()
  await chat.field.click()
  const trace = 'TypeError: loaf is undefined\n    at bake (/app/oven.ts:3:4)'
  await chat.paste({ text: trace })
  // Home stops behind the four blanks of the second line, not before them. The break made there
  // leaves a line of four blanks and indents the rest by four again, which is what the `replace`
  // in the expected text stands for.
  await page.keyboard.press('Home')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.press('End')
  // The caret is back at the end of the trace. 'Why?' must not take over the four blanks of the
  // line above the empty one, whereas inside the fence 'bake()' is typed without blanks and
  // arrives with the two of '  if (late)'.
  for (const line of ['', 'Why?', '```', '  if (late)', 'bake()']) {
    await page.keyboard.press('Shift+Enter')
    await page.keyboard.type(line)
  }
  // The fence is still open here, and Enter has to send all the same.
  await page.keyboard.press('Enter')
  // Compares what reached the agent, not what is drawn, since blanks at the start of a line are
  // easily lost in a comparison of visible text.
  await expect
    .poll(() => readPromptTexts(agent, session))
    .toEqual([`${trace.replace('\n', '\n    \n')}\n\nWhy?\n\`\`\`\n  if (late)\n  bake()`])
})

test('in a Hebrew prompt code and addresses keep their order, and the arrow keys go by it', async ({ page, workspace }) => {
  await openWindow(page, await workspace.agent.createSession())
  const prompt = promptOf(page)
  await prompt.click()
  await page.keyboard.type('תקן `a()` או `/etc` ראה https://a.test/b/ ועוד')
  const code = prompt.getByText('`a()`', { exact: true })
  // Measures the left edge of each character with a range one character wide. It reads only the
  // first child node, so the text handed in must lie in a single text node. Rounding takes out
  // differences of less than a pixel.
  const placesIn = (text: Locator) =>
    text.evaluate((element) =>
      Array.from(element.textContent!, (_, at) => {
        const sign = document.createRange()
        sign.setStart(element.firstChild!, at)
        sign.setEnd(element.firstChild!, at + 1)
        return Math.round(sign.getBoundingClientRect().left)
      }),
    )
  for (const text of [code, prompt.getByText('`/etc`', { exact: true }), prompt.getByText('https://a.test/b/', { exact: true })]) {
    const places = await placesIn(text)
    // `toSorted` gives a copy, so the places are compared with their own ascending order. Left
    // edges that rise from character to character mean that the text runs from left to right
    // within the Hebrew line.
    expect(places).toEqual(places.toSorted((one, other) => one - other))
  }

  await page.keyboard.press('Home')
  // The keys go by what is seen. Four steps to the left pass 'תקן ', which leads to the right edge
  // of the code; two more pass its closing backtick and the ')'. The caret is then between the
  // brackets, and '1' gives `a(1)`. Counted in the order of the text, six steps would end before
  // the '('.
  for (let step = 0; step < 6; step += 1) await page.keyboard.press('ArrowLeft')
  await page.keyboard.type('1')
  await expect(prompt).toHaveText('תקן `a(1)` או `/etc` ראה https://a.test/b/ ועוד')
})

test.describe('on Android', () => {
  const userAgent = 'Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Mobile Safari/537.36'
  // Holds for the whole group: `tap` needs a context with touch, and the narrow window can be
  // overridden by a test with `setViewportSize`.
  test.use({ userAgent, viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

  test('the editor comes for a text with marks, without the keyboard leaving, and goes with the message', async ({ page, workspace }) => {
    await openWindow(page, await workspace.agent.createSession())
    const prompt = promptOf(page)
    await prompt.tap()
    // Leaves a lasting mark on the body when the focus goes to no other element, even for an
    // instant. A check of the focus at the end would miss such a gap. It is set up after the first
    // tap, so it covers the change from the plain field to the editor.
    await page.evaluate(() => {
      // A keyboard on a screen goes when nothing takes the focus after its field.
      addEventListener('focusout', ({ relatedTarget }) => relatedTarget || document.body.setAttribute('data-left', ''))
    })
    await page.keyboard.type('Mend ')
    await compose(page, 'th')
    await page.keyboard.insertText('the')
    // `toHaveValue` works only on a form field, so this also shows that the plain text field is
    // still in use at this point.
    await expect(prompt).toHaveValue('Mend the')
    await page.keyboard.type(' pier of `main`')
    // One press for each character of ' of `main`', ten in all, which puts the caret right behind
    // 'pier'. The 's' typed next makes it 'piers'.
    for (const _ of ' of `main`') await page.keyboard.press('ArrowLeft')
    await page.keyboard.type('s', { delay: 20 })
    // The editor has taken the place of the text field. The letters that follow must go on at the
    // same caret, in the middle of the text and not at its end.
    await expect(prompt).toHaveAttribute('contenteditable', 'true')
    await page.keyboard.type(' and', { delay: 20 })
    await expect(prompt).toHaveText('Mend the piers and of `main`')
    await expect(prompt.getByText('`main`')).toHaveClass('mv-prompt-code')
    await expect(page.locator('body')).not.toHaveAttribute('data-left')

    await test.step('what is typed right after a tap goes on where the caret is', async () => {
      // The editor takes a second for what it makes of a tap.
      await page.waitForTimeout(1_100)
      // On a phone the field may be small again before the tap, which then leads to where one has left off.
      await page.setViewportSize({ width: 700, height: 1000 })
      await prompt.blur()
      // The typing follows the tap without a wait, so a caret that is set late would show as
      // letters in the wrong place.
      await prompt.tap({ position: { x: 300, y: 12 } })
      await page.keyboard.type(' harbor', { delay: 20 })
      await expect(prompt).toHaveText('Mend the piers and of `main` harbor')
    })
    await page.getByRole('button', { name: /^Send/ }).tap()
    // Only the words before the code are looked for, as the code is an element of its own in the
    // transcript.
    await expect(page.locator('.mv-transcript').getByText('Mend the piers and of')).toBeVisible()
    // With the message gone the plain field is back, or there would be no value to read.
    await expect(prompt).toHaveValue('')
    await prompt.tap()
    await page.keyboard.type('Thanks ')
    await compose(page, 'a lot')
    // The event is dispatched without pointer or focus events, so nothing but the app itself can
    // end the word. The button may have any of the three names, depending on whether the agent is
    // still at work on the message before.
    await page.getByRole('button', { name: /^(Send|Queue|Steer)/ }).dispatchEvent('click')
    await expect(prompt).toHaveValue('')
  })

  test('a word that is begun after the tap on Send goes on in the session that comes meanwhile', async ({ page }) => {
    // The promise runs its function at once, so `finish` is set before it is ever called; the `!`
    // tells the compiler as much.
    let finish!: () => void
    const held = new Promise<void>((resolve) => (finish = resolve))
    // Matches the address only where it ends after `session` or goes on with a query. Requests for
    // something below a session pass unhindered.
    await page.route(/\/api\/session(\?|$)/, (route) => held.then(() => route.continue()))
    // Opened without a session, so the first message has to bring one into being, and that request
    // is the one held back.
    await openWindow(page)
    const prompt = promptOf(page)
    await prompt.fill('Paint the boat')
    await page.getByRole('button', { name: /^Send/ }).tap()
    await prompt.tap()
    const keyboard = await openDevtools(page)
    await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Unidentified', windowsVirtualKeyCode: 229 })
    // The next word is begun while the session doesn't exist yet. The answer is let through only
    // after that, so the change of session falls in the middle of the word.
    await compose(page, 'th')
    finish()
    await expect(page).toHaveURL(/session=/)
    await expect(page.locator('.mv-transcript').getByText('Paint the boat', { exact: true })).toBeVisible()
    // Carries the same word on from 'th' to 'then'. The field must hold 'then' alone: a word cut
    // off by the change could leave its first letters standing twice.
    await compose(page, 'then')
    await expect(prompt).toHaveValue('then')
  })

  test('in the middle of a word a tap that sends puts the keyboard away, and what comes back for editing is written on', async ({
    page,
    workspace,
  }) => {
    const { chat } = await openBusyChat(page, workspace.agent)
    await chat.field.tap()
    await page.keyboard.type('Paint the ')
    await compose(page, 'boat')
    await chat.card.getByRole('button', { name: 'Add to queue' }).tap()
    await expect(chat.queue).toContainText('Paint the boat')
    await expect(chat.field).toHaveValue('')
    // On this narrow screen the focus leaves the field after the tap, and with it the keyboard.
    await expect(chat.field).not.toBeFocused()
    await chat.field.tap()
    await compose(page, 'Also')
    await chat.queue.getByRole('button', { name: 'Edit' }).tap()
    // The queued message is put behind what is already in the field, with an empty line between.
    // The caret must be at the very end: 4 characters of 'Also', 2 line breaks and 14 of 'Paint
    // the boat' make 20. It is polled because the text may be there before the caret.
    await expect.poll(() => chat.field.evaluate((field: HTMLTextAreaElement) => field.selectionStart)).toBe('Also\n\nPaint the boat'.length)
    await compose(page, ' red')
    await expect(chat.field).toHaveValue('Also\n\nPaint the boat red')
  })

  test('on a wide screen a tap on Send in the middle of a word leaves an empty field with the keyboard', async ({ page, workspace }) => {
    // Replaces the narrow window of the group before the page is opened.
    await page.setViewportSize({ width: 1180, height: 800 })
    await openWindow(page, await workspace.agent.createSession())
    const prompt = promptOf(page)
    await prompt.tap()
    await page.keyboard.type('good ')
    // The editor comes here for plain words, without any marks in them.
    await expect(prompt).toHaveAttribute('contenteditable', 'true')
    await compose(page, 'morning')
    await page.getByRole('button', { name: /^Send/ }).tap()
    await expect(page.locator('.mv-transcript').getByText('good morning', { exact: true })).toBeVisible()
    await expect(prompt).not.toContainText('good')
    // Unlike on the narrow screen, the field keeps the focus, so the next message can be typed at
    // once.
    await expect(prompt).toBeFocused()
  })
})

test('a message that is sent in the middle of a composed word leaves the field', async ({ page, workspace }) => {
  const session = await workspace.agent.createSession()
  await openWindow(page, session)
  const prompt = promptOf(page)
  await prompt.click()
  const inputMethod = await openDevtools(page)
  await page.keyboard.type('good ')
  // The word stays open: no text is inserted to end it, and the caret stands behind its seven
  // letters.
  await inputMethod.send('Input.imeSetComposition', { text: 'morning', selectionStart: 7, selectionEnd: 7 })
  // A tap, unlike a press of the mouse, leaves the keyboard of a phone composing.
  await page.getByRole('button', { name: /^Send/ }).dispatchEvent('click')
  await expect(page.locator('.mv-transcript').getByText('good morning', { exact: true })).toBeVisible()
  // Leaving the field ends whatever composition is left. A word the field still held would be
  // written back at this moment, hence the check after the blur and not before.
  await prompt.blur()
  await expect(prompt).not.toContainText('morning')
  // Nor does every browser end the word at a press of the mouse.
  await workspace.agent.idle(session)
  await prompt.click()
  await compose(page, 'evening')
  await page.getByRole('button', { name: /^Send/ }).click()
  await expect(page.locator('.mv-transcript').getByText('evening', { exact: true })).toBeVisible()
  await expect(prompt).not.toContainText('evening')
})

test('a long prompt keeps its styling, stays inside a low window, and in focus mode has its lists at the caret', async ({
  page,
  workspace,
}) => {
  await page.setViewportSize({ width: 900, height: 360 })
  await openWindow(page, await workspace.agent.createSession())
  const prompt = promptOf(page)
  // 300 lines of marks inside a fence and one line behind it. The last words are bold only if the
  // fence has been followed through to its end.
  await prompt.fill(`\`\`\`\n${'**code**\n'.repeat(300)}\`\`\`\n**words** `)
  await expect(prompt.getByText('words')).toHaveCSS('font-weight', '600')
  // Inside the fence the asterisks are plain text, so the weight stays normal down to the last
  // line that is drawn.
  await expect(prompt.getByText('code').last()).toHaveCSS('font-weight', '400')
  // In a window 360 pixels high the prompt must stop growing and scroll within itself. Its top
  // edge stays more than 100 pixels below that of the window.
  await expect.poll(async () => (await page.locator('[data-chat-input="true"]').boundingBox())?.y).toBeGreaterThan(100)

  await page.setViewportSize({ width: 900, height: 700 })
  // The prompt gives its room back, and takes it again.
  const height = async () => (await page.locator('[data-chat-input="true"]').boundingBox())!.height
  // Emptied with keys, so that the deletion is a step which the undo below can take back.
  await prompt.press('ControlOrMeta+a')
  await prompt.press('Delete')
  await expect.poll(height).toBeLessThan(50)
  await prompt.press('ControlOrMeta+z')
  await expect.poll(height).toBeGreaterThan(250)

  await page.getByRole('button', { name: 'Focus mode' }).click()
  // Not `fill`, which selects only the lines that are drawn.
  await prompt.press('ControlOrMeta+a')
  await page.keyboard.insertText('first\nsecond ')
  await page.keyboard.type('@')
  // Both boxes are measured again at each try, since the list may appear or move between two
  // readings. A box that isn't there yet makes the try fail, and it is repeated.
  await expect(async () => {
    const [line, list] = [(await prompt.getByText('second').boundingBox())!, (await page.getByRole('listbox').boundingBox())!]
    // The distance from the lower edge of the line to the upper edge of the list. With a line at
    // 100 that is 20 high and a list at 126 it is 6, which passes; a list far above or below fails
    // alike.
    expect(Math.abs(list.y - line.y - line.height)).toBeLessThan(12)
  }).toPass({ timeout: 15_000 })
  await page.getByRole('button', { name: 'Focus mode' }).focus()
  await expect(page.getByRole('listbox')).toBeHidden()
})

test('whoever opens another session from focus mode sees it, and finds the half-written message again', async ({
  page,
  workspace: { agent },
}) => {
  const [written, other] = [await agent.createSession({ title: 'Written' }), await agent.createSession({ title: 'Other' })]
  // Both sessions are at rest with an answer before the window opens, so that the last article is
  // there to be looked for in either.
  for (const session of [written, other]) {
    await agent.show(session, 'text')
    await agent.idle(session)
  }
  await openWindow(page, written)
  // Finds the last article of whichever session is open, so the same locator serves for both.
  const answer = page.getByRole('article').last()
  await promptOf(page).fill('Half a long message')
  await page.getByRole('button', { name: 'Focus mode' }).click()
  await expect(answer).toBeHidden()
  // Whoever only looks something up goes on in it.
  await page.getByRole('button', { name: 'Usage', exact: true }).click()
  const usage = page.getByRole('heading', { name: 'Usage' })
  await expect(usage).toBeVisible()
  await page.goBack()
  await expect(usage).toBeHidden()
  // Still hidden: the way back from the usage page leads into focus mode again, not out of it.
  await expect(answer).toBeHidden()
  await page.locator('[data-left-sidebar]').getByText('Other').click()
  await expect(page).toHaveURL(new RegExp(other))
  // Focus mode doesn't carry over to the session that is opened from it.
  await expect(answer).toBeVisible()
  await page.getByRole('button', { name: 'Focus mode' }).click()
  await expect(answer).toBeHidden()
  // One step back leaves both the focus mode and this session. The first session then shows its
  // answer along with the unsent message.
  await page.goBack()
  await expect(promptOf(page)).toHaveText('Half a long message')
  await expect(answer).toBeVisible()
})

test('commands, skills, snippets, agents and files are suggested, announced and chosen by keyboard', async ({ page, workspace }) => {
  const files = { 'jobs/nightly.ts': '', '.opencode/skills/deploy/SKILL.md': '---\nname: deploy\ndescription: Ships it\n---\nShip.\n' }
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(workspace.project, path)), { recursive: true })
    await writeFile(join(workspace.project, path), text)
  }
  // The alias is what gets typed further down, so the snippet must be found by it and not just by
  // its name.
  await page.request.post('/api/config/snippets/terse', { data: { content: 'Be brief.', aliases: ['tt'], scope: 'global' } })
  await openWindow(page, await workspace.agent.createSession())
  const prompt = promptOf(page)
  await prompt.click()

  await page.keyboard.type('/')
  await expect.poll(() => announced(prompt)).toContain('/init')
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => announced(prompt)).toContain('Take back the last message')
  // The list is scrolled by the keys of the field, which the check cannot know.
  const parts = '[data-slot="suggestion-list"], [data-chat-input]'
  expect(await findBarriers(page, (axe) => axe.include(parts).disableRules('scrollable-region-focusable'))).toEqual([])
  // Closes the list but leaves the '/' standing. The first `choose` therefore types only 'sho' and
  // completes '/sho'.
  await page.keyboard.press('Escape')
  await expect(page.getByRole('listbox', { name: 'Commands' })).toBeHidden()
  await expect(prompt).not.toHaveAttribute('aria-activedescendant')

  const choose = async (typed: string, row: string, key: string) => {
    await page.keyboard.type(typed)
    // Waits for the row before the key is pressed. Keys that come ahead of their list are a case
    // of their own and follow below.
    await expect.poll(() => announced(prompt)).toContain(row)
    await page.keyboard.press(key)
  }
  await choose('sho', '/show', 'Tab')
  await choose('$dep', 'Ships it', 'Enter')
  await choose('#tt', 'Be brief.', 'Enter')
  await choose('@expl', '@explore', 'Tab')
  await choose('@nightl', 'jobs/nightly.ts', 'Enter')
  // The blanks between the words come from the choosing, as none are typed. The command stays in
  // the text with its slash, while the others are shown without their sign; '#tt' keeps the alias
  // that was typed.
  await expect(prompt).toHaveText('/show deploy tt explore jobs/nightly.ts')
  for (const title of ['$deploy', '#tt', '@explore', '@jobs/nightly.ts']) await expect(prompt.getByTitle(title)).toBeVisible()
  // An agent that is mentioned doesn't become the agent of the session.
  await expect(page.getByRole('button', { name: 'Agent: Build' })).toBeVisible()

  // A key that comes before its list takes what the list finds; where that is nothing, the words are sent as they are.
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('See @nightl')
  await page.keyboard.press('Enter')
  await expect(prompt).toHaveText('See jobs/nightly.ts')
  let answer = () => {}
  // `answer` is assigned anew for each hold further down, so a hold must be released before the
  // next one is set up.
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/fs/find*', (route) => isAnswered.then(() => route.continue()))
  await page.keyboard.type('and @nightl')
  await page.keyboard.press('Enter')
  // Typed without a blank in front, while the search is still held. The blank before 'twice' in
  // the result comes with the file.
  await page.keyboard.type('twice')
  answer()
  await expect(prompt).toHaveText('See jobs/nightly.ts and jobs/nightly.ts twice')
  await page.keyboard.type(', @zoe')
  // Nothing is found for this mention, so the same key that chose a file above now sends the
  // message.
  await page.keyboard.press('Enter')
  await expect(page.getByRole('article', { name: 'You', exact: true })).toContainText('twice, @zoe')
  // All that is typed behind such a key has its turn, too: the next mention, and the Enter that sends.
  const isAnsweredLater = new Promise<void>((resolve) => (answer = resolve))
  // The route added last is asked first, so this hold applies although the earlier, released one
  // is still in place.
  await page.route('**/api/fs/find*', (route) => isAnsweredLater.then(() => route.continue()))
  // Three Enters are waiting when the search is let through. The first two take a file each, and
  // the third, behind 'now', sends the message; played in any other order the text would come out
  // different.
  for (const words of ['Both @nigh', 'and @READ', 'now']) {
    // Nor does a letter in capitals behind it get in its way.
    await page.keyboard.press('Shift')
    await page.keyboard.type(words)
    await page.keyboard.press('Enter')
  }
  await page.keyboard.press('Shift')
  answer()
  await expect(page.getByRole('article', { name: 'You', exact: true }).last()).toContainText('Both nightly.ts and README.md now')
  const isAnsweredLast = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/fs/find*', (route) => isAnsweredLast.then(() => route.continue()))
  await page.keyboard.type('Only @night')
  await page.keyboard.press('Enter')
  // The first Enter chooses the file, the second sends. Neither may be swallowed while the search
  // is held.
  await page.keyboard.press('Enter')
  answer()
  await expect(page.getByRole('article', { name: 'You', exact: true }).last()).toContainText('Only nightly.ts')
  await page.keyboard.type('with @zoe')
  // Here the list has already answered that there is nothing. An open but empty list must not keep
  // Enter from sending.
  await expect(page.getByText('No agents or files found')).toBeVisible()
  await page.keyboard.press('Enter')
  await expect(page.getByRole('article', { name: 'You', exact: true }).last()).toContainText('with @zoe')
  await page.keyboard.type('in #fff')
  await expect(page.getByText('No snippets found')).toBeVisible()
  await page.keyboard.press('Enter')
  await expect(page.getByRole('article', { name: 'You', exact: true }).last()).toContainText('in #fff')
})

test('the list behind "@" shows the whole name of each file, however deep it lies', async ({ page, workspace: { project, agent } }) => {
  const folder = join(project, 'src/main/java/org/harbor/billing/invoices')
  // The last name mixes two directions of writing, which makes it the hardest to show whole. All
  // three begin alike, so a name cut short could not be told from the others.
  const names = ['BillingRepository.java', 'BillingRequest.java', 'BillingReport חשבונית.java']
  await mkdir(folder, { recursive: true })
  for (const name of names) await writeFile(join(folder, name), '')
  await page.setViewportSize({ width: 390, height: 800 })
  await openWindow(page, await agent.createSession())
  await promptOf(page).click()
  await page.keyboard.type('@billingre')
  for (const name of names) {
    const shown = page.getByRole('option').getByText(name, { exact: true })
    await expect(shown).toBeInViewport({ ratio: 1 })
    // Text that is wider than its box has a larger `scrollWidth`. A difference of 0 means that no
    // part of the name is cut off, which the text itself would not reveal. The name is passed
    // along to label a failure.
    expect(await shown.evaluate((element) => element.scrollWidth - element.clientWidth), name).toBe(0)
  }
})

test('the keys go through a list below a mouse at rest, of which Safari tells as if it moved', async ({ page, workspace: { project } }) => {
  // Numbers of two digits sort the same as text and as numbers, so the row at index 3 is
  // boat-13.js.
  for (let number = 10; number < 30; number += 1) await writeFile(join(project, `boat-${number}.js`), '')
  await openWindow(page)
  const prompt = promptOf(page)
  await prompt.click()
  await page.keyboard.type('See @boat')
  const options = page.getByRole('option')
  const selected = page.getByRole('option', { selected: true })
  const { x, y } = (await options.nth(3).boundingBox())!
  // What keeps such moves away comes a moment after the window.
  await expect(async () => {
    // Every try starts with this move. After a failed or finished round the mouse may be one pixel
    // further on, so coming back counts as a real move and selects the row again.
    await page.mouse.move(x + 9, y + 9)
    await expect(selected).toHaveText('boat-13.js')
    await page.keyboard.press('ArrowDown')
    // The same point as before: an event without any movement, as comes when a list scrolls below
    // a mouse at rest. The row chosen by the key must stay.
    await page.mouse.move(x + 9, y + 9)
    await expect(selected).toHaveText('boat-14.js', { timeout: 500 })
    // A hand that sets out again chooses.
    await page.mouse.move(x + 10, y + 9)
    await expect(selected).toHaveText('boat-13.js')
  }).toPass()
})

test('a key chooses a file also while the lists are still being fetched', async ({ page }) => {
  let arrive = () => {}
  const isThere = new Promise<void>((resolve) => (arrive = resolve))
  // Holds back the script with the libraries of the editor, so the keys below are pressed before
  // the editor can be there. They must be kept and take effect in their order.
  await page.route(/\/assets\/editor-libraries/, (route) => isThere.then(() => route.continue()))
  await page.goto('/')
  const prompt = promptOf(page)
  await prompt.click()
  await page.keyboard.type('See @READ')
  await page.keyboard.press('Enter')
  await page.keyboard.type('first')
  arrive()
  await expect(prompt).toHaveText('See README.md first')
})

test('words that end like a mention are sent, and what follows is kept, though no list comes', async ({ page }) => {
  let arrive = () => {}
  const isThere = new Promise<void>((resolve) => (arrive = resolve))
  await page.route(/\/assets\/editor-libraries/, (route) => isThere.then(() => route.continue()))
  // This handler never answers, so the search stays open for the whole test. Enter must not wait
  // for it without end.
  await page.route('**/api/fs/find*', () => {})
  await page.goto('/')
  const { card, prompts } = chatOf(page)
  await promptOf(page).click()
  await page.keyboard.type('Ask @zoe')
  await page.keyboard.press('Enter')
  await page.keyboard.type('and Max')
  await card.getByRole('button', { name: 'Send' }).click()
  arrive()
  // With a list, the texts are looked for in this order. Two messages show that the Enter and the
  // press on Send each sent their own words, not one joined text.
  await expect(prompts).toContainText(['Ask @zoe', 'and Max'])

  await promptOf(page).click()
  // The same again now that the libraries have arrived and only the search is missing. Both Enters
  // send, and what is typed behind the second stays in the field.
  await page.keyboard.type('Thank @zoe')
  await page.keyboard.press('Enter')
  await page.keyboard.type('and @max')
  await page.keyboard.press('Enter')
  await page.keyboard.type('too')
  await expect(prompts).toContainText(['Ask @zoe', 'and Max', 'Thank @zoe', 'and @max'])
  await expect(promptOf(page)).toHaveText('too')
})

test('words that end like a mention stay apart from what follows where there is no model to send them to', async ({ page, workspace }) => {
  // Done before the window opens, so that the page never gets to see a model.
  await removeModels(workspace)
  let answer = () => {}
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/fs/find*', (route) => isAnswered.then(() => route.continue()))
  await openWindow(page)
  await promptOf(page).click()
  await page.keyboard.type('Thank @')
  // The list is open before the name is typed, so the Enter meets a list that is waiting and not
  // one that is yet to come.
  await expect(page.getByRole('listbox')).toBeVisible()
  await page.keyboard.type('zoe')
  await page.keyboard.press('Enter')
  await page.keyboard.type('twice')
  answer()
  await expect(promptOf(page)).toHaveText('Thank @zoe twice')
})

test('in the prompt of a task, too, every Enter has its turn once the files are there', async ({ page }) => {
  let answer = () => {}
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/fs/find*', (route) => isAnswered.then(() => route.continue()))
  await openWindow(page)
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  await page.getByRole('button', { name: 'New task' }).click()
  // The field of the dialog is found by its own name, as `promptOf` looks only inside the chat
  // input.
  const prompt = page.getByRole('dialog', { name: 'New task' }).getByRole('textbox', { name: 'Prompt' })
  await prompt.click()
  await page.keyboard.type('Thank @')
  await expect(page.getByRole('listbox')).toBeVisible()
  await page.keyboard.type('zoe')
  await page.keyboard.press('Enter')
  await page.keyboard.type('See @READ')
  await page.keyboard.press('Enter')
  await page.keyboard.type('first')
  answer()
  // There is nothing to send here, so an Enter without a match begins a new line, while the next
  // one takes the file. Each line of the editor is one element, which is why two texts are
  // expected.
  await expect(prompt.locator('.cm-line')).toHaveText(['Thank @zoe', 'See README.md first'])
})

test('a file that comes while an input method is writing leaves its word whole', async ({ page, workspace }) => {
  let answer = () => {}
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/fs/find*', (route) => isAnswered.then(() => route.continue()))
  await openWindow(page, await workspace.agent.createSession())
  const prompt = promptOf(page)
  await prompt.click()
  await page.keyboard.type('See @')
  await expect(page.getByRole('listbox')).toBeVisible()
  await page.keyboard.type('READ')
  await page.keyboard.press('Enter')
  await compose(page, 'にほ')
  // Set up before the search is let through; afterwards the response could be over before anyone
  // waits for it.
  const isFound = page.waitForResponse(/fs\/find.*file/)
  answer()
  await (await isFound).finished()
  // The list has time to write it.
  await page.waitForTimeout(200)
  // Goes on with the word that was open when the file arrived. Had the file been written into the
  // middle of it, parts of the word would be left over beside the final 日本.
  await compose(page, 'にほん')
  await page.keyboard.insertText('日本')
  await expect(prompt).toHaveText('See README.md 日本')
})

test('images, documents, long texts and heaps of files are taken or refused with a clear word', async ({ page, workspace }) => {
  // A model that can't read images. The image is attached all the same, and a message tells of it.
  await openWindow(page, await workspace.agent.createSession({ model: 'plain' }))
  const prompt = promptOf(page)
  await prompt.click()
  await handOver(prompt, 'paste', { images: ['image.png'] })
  await expect(prompt.getByTitle('image.png')).toBeVisible()
  await expect(page.getByText('Plain cannot read images')).toBeVisible()
  await attachmentsOf(page).getByRole('img', { name: 'image.png' }).click()
  await expect(page.getByRole('dialog')).toBeVisible()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Remove image.png' }).click()
  await expect(attachmentsOf(page)).toHaveCount(0)

  // Builds a zip archive with a single entry at the given path. The bytes are spread into a plain
  // array of numbers, like those written out by hand for tool.exe.
  const document = (path: string) => [...zipSync({ [path]: strToU8('<w:p><w:t>Hello</w:t></w:p>') })]
  await handOver(prompt, 'drop', {
    files: [
      ['plan.docx', document('word/document.xml')],
      ['evil.docx', document('../x.xml')],
      ['tool.exe', [77, 90, 0]],
    ],
  })
  await expect(page.getByText('Could not attach evil.docx, tool.exe')).toBeVisible()
  // A refused file doesn't take the others of the same drop with it.
  await expect(attachmentsOf(page)).toHaveText([/plan\.docx/])

  await handOver(prompt, 'drop', { files: Array.from({ length: 200 }, (_, index) => [`note-${index}.txt`, [65]]) })
  // The limit is 50 attachments and plan.docx already counts as one. So 49 of the 200 notes are
  // taken, note-0 to note-48, and 151 are left out.
  await expect(page.getByText('Left out 151 of 200 files')).toBeVisible()
  await expect(attachmentsOf(page)).toHaveCount(50)
  await expect(prompt.getByTitle('note-48.txt')).toBeAttached()

  // 100,000 lines of 50 characters, five million in all, with marks in each line.
  await handOver(prompt, 'paste', { text: 'a *long* line of a log, fifty characters in all..\n'.repeat(100_000) })
  await expect(page.getByRole('button', { name: 'Attach as file' })).toBeFocused()
  // Turns down the offer to attach the text as a file. The text stays in the prompt, and the focus
  // goes back there, as the next words are inserted without a click.
  await page.keyboard.press('Escape')
  await page.keyboard.insertText('the end')
  await expect(prompt.getByText('the end')).toBeInViewport()
  await page.keyboard.press('ControlOrMeta+z')
  // The first undo takes back 'the end', the second the whole paste.
  await page.keyboard.press('ControlOrMeta+z')
  await expect(prompt).not.toContainText('line of a log')
})

test('a quote waits as a chip, where its comment is edited, cancelled, saved and removed', async ({ page, workspace }) => {
  const session = await workspace.agent.createSession()
  await workspace.agent.prompt(session, 'Hello')
  await workspace.agent.idle(session)
  await page.request.post('/api/config/snippets/terse', { data: { content: 'Be brief.', scope: 'global' } })
  await openWindow(page, session)
  // Three clicks select the paragraph, and the quote is made from that selection.
  await page.locator('main p', { hasText: 'Hello' }).first().click({ clickCount: 3 })
  await page.getByRole('button', { name: /^Quote/ }).click()

  const chip = page.getByRole('button', { name: 'Quotes 1' })
  const popover = page.getByRole('group', { name: 'Quotes' })
  await chip.press('Enter')
  await popover.getByRole('button', { name: 'Edit comment' }).click()
  await page.keyboard.type('never mind')
  // Drops the comment but leaves the popover open, as the next step uses it without opening it
  // again.
  await page.keyboard.press('Escape')
  await expect(popover).not.toContainText('never mind')

  await popover.getByRole('button', { name: 'Edit comment' }).click()
  await page.keyboard.type('why #te')
  await page.getByRole('option', { name: /terse/ }).click()
  // No blank is typed before 'so': choosing the snippet has already put one there, as the saved
  // comment shows.
  await page.keyboard.type('so')
  // A press outside does two things: it closes the popover and saves the comment. The popover has
  // to be opened again to see that.
  await promptOf(page).click()
  await expect(popover).toBeHidden()
  await chip.click()
  await expect(popover).toContainText('why #terse so')
  await popover.getByRole('button', { name: 'Remove' }).click()
  // This was the only quote, so the chip goes with it.
  await expect(chip).toBeHidden()
})
