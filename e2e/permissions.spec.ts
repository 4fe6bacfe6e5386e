/*
 * Puts permission requests before the window and checks that each gets the answer the user meant,
 * and that the focus then goes where the user was writing. Requests are made through the agent's
 * client; the dock shows them, the test answers by mouse or key, and the replies sent by the page
 * are compared as entries like "per_a:once". A step waits with expectReady before a press that is
 * meant to count, since a request can show before its button takes an answer. Where the focus
 * matters, the tests type with page.keyboard and no new click, so the words end up wherever the
 * focus really is. Held routes widen the moment between an answer and its arrival.
 */
import type { Locator, Page } from '@playwright/test'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expectNoBarriers } from './barriers'
import { chatOf, openBusyChat, openChat, readPromptTexts } from './composer'
import { isFirefox } from './engine'
import { panelOf, togglePanel } from './panels-and-settings'
import { composerOf, recordReplies, switchTo } from './requests'
import { expect, openWindow, test, type Workspace } from './workspace'

const dockOf = (page: Page) => page.getByRole('dialog', { name: 'Permission needed' })
const allowOf = (page: Page) => dockOf(page).getByRole('button', { name: 'Allow once' })

/**
 * What the client takes to create a request, without the session, which askerOf fills in.
 */
type Request = Omit<Parameters<Workspace['agent']['client']['permission']['create']>[0], 'sessionID'>

/** Makes the session ask for a command of this name, or for whatever is given. The request's id is "per_" and the name. */
function askerOf({ agent }: Workspace, sessionID: string) {
  // Bound to one session, so a test with two chats makes one asker for each. Without a request of
  // its own, "a" asks for the shell command "run a", and the same text is what would be saved by
  // allowing it always.
  return async (name: string, request?: Request) => {
    const asked = request ?? { action: 'shell', resources: [`run ${name}`], save: [`run ${name}`] }
    // The effect has to be "ask". A request that a rule settles at once would never reach the
    // dock, and the test would fail much later for no visible reason.
    expect((await agent.client.permission.create({ sessionID, id: `per_${name}`, ...asked })).effect).toBe('ask')
  }
}

/**
 * The text may change to a new request while the button is still disabled, so both are waited for.
 * The text matches as a part of the dock's, so the names within one test must not contain one
 * another.
 */
async function expectReady(page: Page, text: string): Promise<void> {
  await expect(dockOf(page)).toContainText(text)
  await expect(allowOf(page)).toBeEnabled()
}

test('one press answers one request, and never one that was not read', async ({ page, workspace }) => {
  const sessionId = await workspace.agent.createSession()
  const ask = askerOf(workspace, sessionId)
  // The four wait side by side, so after each answer another one moves into the place under the
  // pointer. That is the danger which the steps below try out.
  for (const name of ['a', 'b', 'c', 'd']) await ask(name)
  const replies = recordReplies(page)
  await openWindow(page, sessionId)
  await composerOf(page).fill('half a thought')

  await test.step('a held shortcut', async () => {
    await expectReady(page, 'run a')
    await page.keyboard.down('Alt')
    await page.keyboard.down('Enter')
    await expectReady(page, 'run b')
    // A second down without an up counts as the repeat of a held key. The first press has answered
    // a; the repeat must not answer b.
    await page.keyboard.down('Enter')
    await page.keyboard.up('Enter')
    await page.keyboard.up('Alt')
  })

  await test.step('the keys that delete a word on a Mac', async () => {
    await page.evaluate(() => Object.defineProperty(navigator, 'platform', { value: 'MacIntel', configurable: true }))
    // On a Mac this deletes a word in the composer, so it must not refuse b. If it did, the
    // replies below would hold "per_b:reject".
    await composerOf(page).press('Alt+Backspace')
    // Removes only the property that was put on the object, so the browser's own value on the
    // prototype shows again for the later steps.
    await page.evaluate(() => Reflect.deleteProperty(navigator, 'platform'))
  })

  await test.step('a double click, however slow', async () => {
    await allowOf(page).click()
    await expectReady(page, 'run c')
    // The focus goes to the dock as a whole and not to the new Allow button, where the next Enter
    // or Space would allow c unread.
    await expect(dockOf(page)).toBeFocused()
    // It counts the clicks of a test by the clock.
    if (isFirefox(page.context())) return
    await allowOf(page).hover()
    // A clickCount of 2 marks the press as the second half of a double click, however much time
    // has passed since the first. It began on b and must not allow c.
    await page.mouse.down({ clickCount: 2 })
    await page.mouse.up({ clickCount: 2 })
  })

  await test.step('a press at the very moment when the composer moves it up', async () => {
    await expectReady(page, 'run c')
    // Looks at the button in every frame until its top changes, then clicks right after that
    // frame. evaluate returns while this goes on, so the watch is already running when the fill
    // below makes the composer higher.
    await allowOf(page).evaluate((button: HTMLElement) => {
      const { top } = button.getBoundingClientRect()
      const press = () => {
        if (button.getBoundingClientRect().top === top) requestAnimationFrame(press)
        // As soon as that was drawn.
        else setTimeout(() => button.click())
      }
      press()
    })
    // The second line makes the composer grow and pushes the dock up. The click falls on a button
    // that has only just come to this place, so c must still be waiting.
    await composerOf(page).fill('half a thought\nand the rest')
    await expectReady(page, 'run c')
    await composerOf(page).fill('half a thought')
  })

  await test.step('a press at the very moment when another request takes the place', async () => {
    // Set up before e is asked. An observer is called before the browser paints the change, so
    // this presses at a moment when nobody can have seen the new request.
    await dockOf(page).evaluate((dock) =>
      new MutationObserver((_changes, observer) => {
        if (!dock.textContent.includes('run e')) return
        // One attempt is enough; further changes in the dock must not press again.
        observer.disconnect()
        dock.querySelector<HTMLElement>('[aria-keyshortcuts="Alt+Enter"]')!.click()
        // Tries the shortcut too, a moment after the click. Neither may answer e.
        setTimeout(() => dock.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', altKey: true, bubbles: true })))
      }).observe(dock, { childList: true, subtree: true }),
    )
    await ask('e')
    await expectReady(page, 'run e')
  })

  await test.step('keys while the request can not be seen', async () => {
    await dockOf(page).getByRole('button', { name: 'Collapse the permission request' }).click()
    // The request is collapsed, so the shortcut must not answer it. Afterwards it has to be ready
    // again, still unanswered.
    await page.keyboard.press('Alt+Enter')
    await expectReady(page, 'run e')
    await page.keyboard.press('ControlOrMeta+p')
    await expect(page.getByRole('combobox')).toBeFocused()
    // Here the keys belong to the field of the open dialog and must not refuse the request behind
    // it.
    await page.keyboard.press('Alt+Backspace')
    await page.keyboard.press('Escape')
  })
  // Only two presses were meant: the first Alt+Enter for a and the click for b. Everything else
  // tried so far has to leave no trace here.
  expect(replies).toEqual(['per_a:once', 'per_b:once'])

  await test.step('by keyboard alone; a held Enter does not go on into the composer', async () => {
    await expectReady(page, 'run e')
    await expectNoBarriers(dockOf(page))
    await expect(dockOf(page).getByRole('alert')).toHaveText('The agent asks for permission: Run a command? run e')
    // The tabs stand in the order c, d, e with e selected, so one step to the left shows d.
    await dockOf(page).getByRole('tab', { selected: true }).press('ArrowLeft')
    await expectReady(page, 'run d')
    // Shift turns "once" into "always", as the reply for d shows below.
    await page.keyboard.press('Alt+Shift+Enter')
    await expectReady(page, 'run c')
    await page.keyboard.press('Alt+Enter')
    await expectReady(page, 'run e')
    // Going backwards from the composer, the Allow button is the first stop.
    await composerOf(page).press('Shift+Tab')
    await expect(allowOf(page)).toBeFocused()
    await page.keyboard.down('Enter')
    await expect(composerOf(page)).toBeFocused()
    // The key that allowed e is still held when the focus arrives in the composer. Its repeat must
    // neither send the message nor break the line, so the "!" has to follow directly on "half a
    // thought".
    await page.keyboard.down('Enter')
    await page.keyboard.up('Enter')
    await page.keyboard.type('!')
    await expect(composerOf(page)).toHaveText('half a thought!')
  })
  // Skips the two replies already checked. The next three are in the order of the presses: d, c,
  // e.
  expect(replies.slice(2)).toEqual(['per_d:always', 'per_c:once', 'per_e:once'])

  await test.step('one by mouse and the next by keys, in the middle of a message', async () => {
    for (const name of ['f', 'g']) await ask(name)
    // The newest request is shown first, so g comes before f.
    await expectReady(page, 'run g')
    await allowOf(page).click()
    await expectReady(page, 'run f')
    // How many stops lie before the button doesn't matter here; Tab is pressed until it has the
    // focus.
    while (!(await allowOf(page).evaluate((button) => button === document.activeElement))) await page.keyboard.press('Tab')
    // Pressed on the button and not typed: the composer's text is the same afterwards.
    await page.keyboard.press('Space')
    await expect(dockOf(page)).toBeHidden()
    await expect(composerOf(page)).toHaveText('half a thought!')
  })
  expect(replies.slice(5)).toEqual(['per_g:once', 'per_f:once'])
})

test('whoever allows something by mouse in the middle of another text writes on there, also before the answer has arrived', async ({
  page,
  workspace,
}) => {
  await writeFile(join(workspace.project, 'plan.txt'), '')
  const sessionId = await workspace.agent.createSession()
  const ask = askerOf(workspace, sessionId)
  await openWindow(page, sessionId)

  await togglePanel(page, 'Git')
  const commitMessage = panelOf(page).getByRole('textbox', { name: 'Commit message' })
  await commitMessage.click()
  await page.keyboard.type('Bake')
  for (const name of ['a', 'b']) await ask(name)
  // Both requests have to be there before the first answer, so that the next one shows while the
  // reply to the first is held.
  await expect(dockOf(page).getByRole('tab')).toHaveCount(2)
  // Holds back the next reply until the returned function is called. The executor of a promise
  // runs at once, so arrive is already the real resolver when it is returned. With times: 1 later
  // replies pass untouched. It has to be called before the press whose reply it is to hold; the
  // replies to forms match the pattern as well.
  const holdReply = async () => {
    let arrive = () => {}
    const late = new Promise<void>((resolve) => (arrive = resolve))
    await page.route('**/reply*', (route) => late.then(() => route.continue()), { times: 1 })
    return arrive
  }
  const arrive = await holdReply()
  await expectReady(page, 'run b')
  await allowOf(page).click()
  // The reply is still held here. The words can only reach the commit message if the focus goes
  // back at the press and doesn't wait for the answer.
  await page.keyboard.type(' more')
  arrive()
  await expectReady(page, 'run a')
  await allowOf(page).click()
  await expect(dockOf(page)).toBeHidden()
  await expect(commitMessage).toBeFocused()
  await page.keyboard.type(' bread')
  // Put together from three stretches: before the requests, during the held reply and after both
  // answers.
  await expect(commitMessage).toHaveValue('Bake more bread')

  await togglePanel(page, 'Files')
  await panelOf(page).getByRole('treeitem', { name: 'plan.txt' }).click()
  const file = panelOf(page).getByRole('textbox', { name: 'plan.txt' })
  await file.click()
  await page.keyboard.type('First')
  for (const name of ['c', 'd']) {
    await ask(name)
    await expectReady(page, `run ${name}`)
  }
  const arriveAgain = await holdReply()
  await allowOf(page).click()
  // Whoever waits for long presses once more.
  await expect(allowOf(page)).toBeDisabled()
  // The button is disabled while the answer is on its way. force skips Playwright's wait for an
  // enabled button, so the click is made as an impatient user would make it.
  await allowOf(page).click({ force: true })
  await page.keyboard.type(' the')
  arriveAgain()
  await expectReady(page, 'run c')
  await allowOf(page).click()
  await expect(dockOf(page)).toBeHidden()
  await expect(file).toBeFocused()
  await page.keyboard.type(' flour')
  // The second click on the disabled button has cost neither the focus nor a word.
  await expect(file).toHaveText('First the flour')

  // What is chosen in a form has the focus until that is sent.
  const form = page.getByRole('dialog', { name: 'Flour' })
  // Labels become the choices of the field. Without any the list is empty, and the form is then
  // filled in through a textbox. The returned function lets the reply to this form arrive.
  const askForFlour = async (...labels: string[]) => {
    const options = labels.map((label) => ({ value: label, label }))
    await workspace.agent.client.session.form.create({
      sessionID: sessionId,
      title: 'Flour',
      fields: [{ key: 'flour', type: 'string', options }],
    })
    return holdReply()
  }
  const arriveAtLast = await askForFlour('Rye', 'Wheat')
  await form.getByText('Rye').click()
  await form.getByRole('button', { name: 'Submit' }).click()
  // Submitting by mouse gives the focus back to the file although the reply has not arrived yet.
  await expect(file).toBeFocused()
  await page.keyboard.type(', then')
  arriveAtLast()
  await expect(form).toBeHidden()
  await page.keyboard.type(' salt')
  await expect(file).toHaveText('First the flour, then salt')
  const { field, expectEmpty } = chatOf(page)
  // None of the words typed so far may have gone into the message to the agent.
  await expectEmpty()

  // A half-written message gets it only then: whoever presses Enter once more would send that.
  await field.click()
  await page.keyboard.type('Half a')
  const arriveAfterAll = await askForFlour()
  await form.getByRole('textbox').fill('Rye')
  await expect(form.getByRole('button', { name: 'Submit' })).toBeEnabled()
  await page.keyboard.press('Enter')
  // The busy mark shows that the first Enter has submitted the form and the reply is held, so the
  // second Enter falls exactly into this gap.
  await expect(form.locator('[aria-busy="true"]')).toBeVisible()
  await page.keyboard.press('Enter')
  arriveAfterAll()
  await expect(form).toBeHidden()
  await page.keyboard.type(' thought')
  // A message sent by the second Enter would have left the field, and only " thought" would be in
  // it.
  await expect(field).toHaveText('Half a thought')
})

test('whoever has only read or copied something in a file, and then allows something by mouse, writes to the agent', async ({
  page,
  workspace,
}) => {
  await writeFile(join(workspace.project, 'plan.txt'), 'flour')
  const sessionId = await workspace.agent.createSession()
  const ask = askerOf(workspace, sessionId)
  await openWindow(page, sessionId)
  await togglePanel(page, 'Files')
  await panelOf(page).getByRole('treeitem', { name: 'plan.txt' }).click()
  const file = panelOf(page).getByRole('textbox', { name: 'plan.txt' })
  // Allows by mouse and then types without a click, so the words show who was given the focus.
  const allowAndWrite = async (name: string, words: string) => {
    await ask(name)
    await expectReady(page, `run ${name}`)
    await allowOf(page).click()
    await expect(dockOf(page)).toBeHidden()
    await page.keyboard.type(words)
  }

  await file.click()
  // Clicking into the file and paging through it is only reading, so "Sieve" goes to the agent.
  await page.keyboard.press('PageDown')
  await allowAndWrite('a', 'Sieve')
  await file.click()
  await page.keyboard.type(', salt')
  // Typing would have kept the file in use, but selecting all and copying ends that. It also makes
  // a mistake easy to see: words typed here would replace the whole selected text.
  for (const key of ['a', 'c']) await page.keyboard.press(`ControlOrMeta+${key}`)
  await allowAndWrite('b', ' it')
  await expect(file).toHaveText('flour, salt')

  await togglePanel(page, 'Git')
  const commitMessage = panelOf(page).getByRole('textbox', { name: 'Commit message' })
  await commitMessage.click()
  await page.keyboard.type('Bake')
  for (const key of ['a', 'c']) await page.keyboard.press(`ControlOrMeta+${key}`)
  // The same holds for the commit message, which is a field of another kind than the file.
  await allowAndWrite('c', ' twice')
  await expect(commitMessage).toHaveValue('Bake')
  // The words of the three rounds, "Sieve", " it" and " twice", have all come together in the
  // composer.
  await expect(chatOf(page).field).toHaveText('Sieve it twice')
})

test('whoever answers by mouse in the middle of a command types on in the terminal, also while the next request shows', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  const sessionID = await agent.createSession()
  const ask = askerOf(workspace, sessionID)
  await openWindow(page, sessionID)
  await page.keyboard.press('ControlOrMeta+j')
  // No Enter yet. The command is typed in pieces between the answers and runs only at the end, so
  // one lost piece spoils the file it writes.
  await page.keyboard.type('echo one')
  for (const name of ['a', 'b']) {
    await ask(name)
    await expectReady(page, `run ${name}`)
  }
  await allowOf(page).click()
  await expectReady(page, 'run a')
  // Typed while the request a is on show and waiting; the terminal must have the focus although
  // the dock is still there.
  await page.keyboard.type(' two')
  await allowOf(page).click()
  await expect(dockOf(page)).toBeHidden()

  // In a form the focus goes to its field first.
  await agent.client.session.form.create({ sessionID, title: 'Bakery', fields: [{ key: 'name', type: 'string' }] })
  const form = page.getByRole('dialog', { name: 'Bakery' })
  // Here the focus really leaves the terminal for the form's field, and submitting has to bring it
  // back.
  await form.getByRole('textbox').click()
  await page.keyboard.type('Corner')
  await form.getByRole('button', { name: 'Submit' }).click()
  await expect(form).toBeHidden()
  await page.keyboard.type(' three > count.txt\n')
  // The file doesn't exist until the shell has run the command; the catch makes that an empty
  // text, so the poll goes on. echo ends its line with a line break.
  await expect.poll(() => readFile(join(project, 'count.txt'), 'utf8').catch(() => '')).toBe('one two three\n')
  await chatOf(page).expectEmpty()
})

test('on a Mac Option with Enter is a new line of what is written, and allows from an empty message', async ({ page, workspace }) => {
  const sessionId = await workspace.agent.createSession()
  const replies = recordReplies(page)
  await openWindow(page, sessionId)
  // Makes the page take itself for one on a Mac, where Option is the key that Alt stands for.
  await page.evaluate(() => Object.defineProperty(navigator, 'platform', { value: 'MacIntel', configurable: true }))
  await composerOf(page).click()
  await page.keyboard.type('And')
  await askerOf(workspace, sessionId)('a')
  await expectReady(page, 'run a')
  const hint = allowOf(page).locator('kbd')
  // While something is written the keys belong to the text, so the button doesn't name them.
  await expect(hint).toBeHidden()
  // Neither the keys for "once" nor those for "always" may answer now; the replies are still empty
  // further down.
  for (const keys of ['Alt+Enter', 'Alt+Shift+Enter']) await page.keyboard.press(keys)
  for (const _letter of 'And') await page.keyboard.press('Backspace')
  await expect(hint).toBeVisible()
  await expectReady(page, 'run a')
  expect(replies).toEqual([])
  // The same keys as before, now with an empty message, allow the request.
  await page.keyboard.press('Alt+Enter')
  await expect(dockOf(page)).toBeHidden()
  expect(replies).toEqual(['per_a:once'])
})

test('two windows, a late reply, a request that is gone and a lost connection', async ({ page, context, workspace, expectedErrors }) => {
  // Names the errors that this test brings about itself with its late and its broken reply.
  expectedErrors.push(/\/reply/, /Failed to respond to permission/)
  const sessionId = await workspace.agent.createSession({ title: 'Asking' })
  const ask = askerOf(workspace, sessionId)
  // Asks the agent and not the page, so it tells what is really still open, whatever the windows
  // show.
  const waiting = async () => (await workspace.agent.client.permission.list({ sessionID: sessionId })).map(({ id }) => id)
  const other = await context.newPage()
  // Records the first window only. What the other one answers doesn't appear in the list.
  const replies = recordReplies(page)
  await ask('a')
  await ask('b')
  await Promise.all([openWindow(page, sessionId), openWindow(other, sessionId)])

  await test.step('a reply that is overtaken by the other window', async () => {
    let arrive = () => {}
    const late = new Promise<void>((resolve) => (arrive = resolve))
    // The route belongs to this page alone, so the other window can answer a while this reply is
    // held.
    await page.route('**/per_a/reply*', (route) => late.then(() => route.continue()))
    await dockOf(page).getByRole('button', { name: 'Deny' }).click()
    // Another look at the request does not make it answerable again.
    await dockOf(page).getByRole('tab').last().click()
    await expectReady(page, 'run b')
    await dockOf(page).getByRole('tab').first().click()
    await expect(allowOf(page)).toBeDisabled()
    await allowOf(other).click()
    // The answer from the other window moves this one on to b, although its own reply to a is
    // still held.
    await expectReady(page, 'run b')
    arrive()
    // Only now does the refusal reach the agent. It comes too late, and the user is told that it
    // didn't count.
    await expect(page.getByText('This request had already been answered or withdrawn.')).toBeVisible()
    expect(await waiting()).toEqual(['per_b'])
  })

  await test.step('an answer that does not arrive', async () => {
    await page.route('**/per_b/reply*', (route) => route.abort('internetdisconnected'))
    await allowOf(page).click()
    await expect(dockOf(page)).toContainText('Your answer was not confirmed')
    // The broken connection kept the answer from the agent, so the request is still open there and
    // the dock has to go on offering it.
    expect(await waiting()).toEqual(['per_b'])
    await page.unroute('**/per_b/reply*')
    await allowOf(page).click()
    await expect(dockOf(page)).toBeHidden()
    // The answer given in one window also clears the dock of the other.
    await expect(dockOf(other)).toBeHidden()
  })
  // a was refused here, though the other window's answer came first. b is listed twice: the first
  // attempt was cut off, the second arrived.
  expect(replies).toEqual(['per_a:reject', 'per_b:once', 'per_b:once'])

  await test.step('a run that is stopped takes its request along', async () => {
    await workspace.agent.show(sessionId, 'permission')
    await expect(allowOf(page)).toBeEnabled()
    // Stopping the run withdraws its request, so the dock goes without any answer.
    await workspace.agent.client.session.interrupt({ sessionID: sessionId })
    await expect(dockOf(page)).toBeHidden()
  })
})

test('what is asked shows whole before it can be allowed', async ({ page, workspace }) => {
  // The project's rules ask for every action on every resource. Written before the session is
  // made, so that they hold for the edit and the web address below too.
  await writeFile(
    join(workspace.project, 'opencode.json'),
    JSON.stringify({ permissions: [{ action: '*', resource: '*', effect: 'ask' }] }),
  )
  const sessionId = await workspace.agent.createSession()
  const ask = askerOf(workspace, sessionId)
  const replies = recordReplies(page)
  await openWindow(page, sessionId)
  const body = dockOf(page).getByRole('group', { name: 'Request' })
  // Counts the box and the parts in it whose content is wider than the box can show. A long word
  // that is cut off or needs sideways scrolling would make this more than 0.
  const expectNothingSideways = async () => {
    const cut = await body.evaluate(
      (box) => [box, ...box.querySelectorAll('*')].filter((part) => part.scrollWidth > box.clientWidth).length,
    )
    expect(cut).toBe(0)
  }

  // 600 letters without a break test the width, and 80 line breaks push the last command far below
  // what can be seen at first. The character before "fr" turns the direction of the text and could
  // make it read as something else.
  await ask('command', { action: 'shell', resources: ['x'], metadata: { command: `echo ${'x'.repeat(600)}${'\n'.repeat(80)}rm \u202Efr` } })
  await expect(dockOf(page).getByRole('button', { name: 'Deny' })).toBeEnabled()
  // Refusing is possible at once, allowing only after the end of the request has been on show.
  await expect(allowOf(page)).toBeDisabled()
  // Doesn't allow anything yet, as the empty replies below confirm. Afterwards the end of the
  // request is in view, and only then is the button ready.
  await page.keyboard.press('Alt+Enter')
  await expect(body.getByText('~/harbor')).toBeInViewport()
  // The character that turns the direction is spelled out, so the command can't pass for another
  // one.
  await expectReady(page, 'rm <U+202E>fr')
  await expectNothingSideways()
  // This request names nothing to be saved, so "always" is offered neither as a button nor, on the
  // next line, by its keys.
  await expect(dockOf(page).getByRole('button', { name: /Always allow/ })).toBeHidden()
  await page.keyboard.press('Alt+Shift+Enter')
  expect(replies).toEqual([])
  await allowOf(page).click()

  // The first line has 400 letters to test the width, the others 4. Numbered from 0, the last of
  // the 300 is "line299".
  const lines = Array.from({ length: 300 }, (_, index) => `+const line${index} = '${'y'.repeat(index === 0 ? 400 : 4)}'`)
  const files = [
    { file: 'src/long.ts', patch: `@@ -1,1 +1,300 @@\n-old\n${lines.join('\n')}` },
    { file: 'odd.txt', patch: 'no hunks in here' },
  ]
  await ask('diff', { action: 'edit', resources: ['src/long.ts', 'odd.txt'], metadata: { files } })
  await dockOf(page).getByRole('button', { name: 'Show the rest' }).click()
  // The second file has no proper patch. Its text must still show, since a part left out would be
  // allowed unseen.
  await expect(body.getByText('no hunks in here')).toBeInViewport()
  await expectReady(page, 'line299')
  // An element with just this word in it shows that the lines are split into tokens, also in a
  // patch of this length.
  await expect(body.getByText('const', { exact: true }).first()).toBeAttached()
  await expectNothingSideways()
  await allowOf(page).click()

  const url = `https://example.com/${'z'.repeat(500)}?end`
  await ask('address', { action: 'webfetch', resources: [url], metadata: { url, body: { secret: 1 } } })
  // The request names no method, so GET is shown. Nothing stands between it and the address in the
  // text of the page. The "?end" after 500 letters proves that the address isn't shortened.
  await expectReady(page, `GET${url}`)
  await expect(body).toContainText('"secret": 1')
  await expectNothingSideways()
})

test('a request of another session is noticed, and a mode answers for its own session only', async ({ page, workspace }) => {
  const { agent } = workspace
  const [here, there] = [await agent.createSession({ title: 'Here' }), await agent.createSession({ title: 'Away' })]
  await openWindow(page, here)
  await page.getByRole('button', { name: 'Permissions: ask first' }).click()
  await page.getByRole('menuitemradio', { name: 'Allow all' }).click()
  await expect(page.getByRole('button', { name: 'Permissions: allow everything' })).toBeVisible()
  // Brings the agent to ask in the session that allows all. It can become idle without a press, so
  // the mode has answered.
  await agent.show(here, 'permission')
  await agent.idle(here)

  await page.setViewportSize({ width: 1024, height: 768 })
  // Beside the list of sessions, which tells the same, it would go.
  const toggle = page.getByRole('button', { name: /^Sessions/ })
  await toggle.click()
  // The other session has kept its own mode, so this request has to wait and be noticed.
  await askerOf(workspace, there)('far')
  await expect(page.getByRole('button', { name: 'Open session' })).toBeVisible()
  await page.keyboard.press('ControlOrMeta+,')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('button', { name: 'General' }).click()
  // Name and value stay unsaved, which is why leaving the settings brings up a question.
  await settings.getByRole('textbox', { name: 'New variable' }).fill('TOKEN')
  await settings.getByRole('textbox', { name: 'Value' }).fill('half')
  // The first keys go to the notice, Tab to its button, and Enter presses it. With the unsaved
  // variable that leads to the question and not yet to the session.
  for (const key of ['Alt+t', 'Tab', 'Enter']) await page.keyboard.press(key)
  // Whoever stays with what is half typed there still has the notice, and not over the button.
  const question = page.getByRole('dialog', { name: 'Leave without saving?' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect(page.getByRole('button', { name: 'Open session' })).toBeVisible()
  await settings.getByRole('button', { name: 'Close' }).click()
  await question.getByRole('button', { name: 'Leave' }).click()
  // The settings are left now, so the same button leads straight to the request.
  await page.getByRole('button', { name: 'Open session' }).click()
  await expectReady(page, 'run far')
  await toggle.click()
  await switchTo(page, 'Here')
  // The dock belongs to the session that asks. Back in the first one there is nothing to answer.
  await expect(dockOf(page)).toBeHidden()
})

test('a request of a session beside the chat is noticed while its panel shows something else', async ({ page, workspace }) => {
  const { agent } = workspace
  const [here, there] = [await agent.createSession({ title: 'Here' }), await agent.createSession({ title: 'Away' })]
  await openWindow(page, here)
  await page.getByRole('button', { name: /^Away/ }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  // Two composers mean that the second chat is open at the side; one, after the switch to the
  // files, that it is covered and its request can't be seen there.
  await expect(composerOf(page)).toHaveCount(2)
  await togglePanel(page, 'Files')
  await expect(composerOf(page)).toHaveCount(1)
  await askerOf(workspace, there)('far')
  await page.getByRole('button', { name: 'Open session' }).click()
  await expectReady(page, 'run far')
})

test('who works in a panel over the chat is told that the agent waits there, and how it ended', async ({ page, workspace: { agent } }) => {
  // Narrow enough for the panel to lie over the chat and hide the dock.
  await page.setViewportSize({ width: 720, height: 450 })
  const sessionID = await agent.createSession()
  await openWindow(page, sessionID)
  await agent.show(sessionID, 'permission')
  await expect(dockOf(page)).toBeVisible()
  await togglePanel(page, 'Files')
  const mark = page.getByRole('button', { name: 'The agent waits for you' })
  await expect(mark).toBeVisible()
  // The live regions directly under the body, whose changes a screen reader speaks. The texts are
  // looked for there and not in the visible window.
  const said = page.locator('body > [aria-live="polite"]')
  await expect(said.filter({ hasText: 'Waits for you' })).toBeAttached()
  await agent.client.session.interrupt({ sessionID })
  // The end has to be told as well, and the mark goes away, since nobody waits any longer.
  await expect(said.filter({ hasText: 'Stopped' })).toBeAttached()
  await expect(mark).toBeHidden()
})

test('who follows a notice by key out of a panel over the chat can write there', async ({ page, workspace }) => {
  const { agent } = workspace
  const [here, there] = [await agent.createSession({ title: 'Here' }), await agent.createSession({ title: 'Away' })]
  await page.setViewportSize({ width: 720, height: 450 })
  await openWindow(page, here)
  // Once with the request in the chat under the panel and once with that of another session; the
  // way by key has to end in the composer both times.
  for (const session of [here, there]) {
    await togglePanel(page, 'Files')
    // The focus is put into the panel, so the keys start from there and not from the chat.
    await page.getByRole('treeitem', { name: 'README.md' }).focus()
    // The session's id serves as the name of the request, which makes the text different in each
    // round.
    await askerOf(workspace, session)(session)
    await expect(page.getByRole('button', { name: 'Open session' })).toBeVisible()
    for (const key of ['Alt+t', 'Tab', 'Enter']) await page.keyboard.press(key)
    await expectReady(page, `run ${session}`)
    await expect(page.getByRole('button', { name: 'Open session' })).toBeHidden()
    await expect(composerOf(page)).toBeFocused()
  }
})

test('a mode that is chosen while the session is being made holds in it', async ({ page }) => {
  const chat = await openChat(page)
  const mode = chat.card.getByRole('button', { name: /^Permissions/ })
  const choose = async (name: RegExp) => {
    await mode.click()
    await page.getByRole('menuitemradio', { name }).click()
  }
  // The executor sets it at once, which TypeScript can't see; hence the exclamation mark.
  let release!: () => void
  const held = new Promise<void>((resolve) => (release = resolve))
  // The pattern takes the path only where it ends after "session", so requests about one
  // particular session pass. Of those that match, only the POST that makes a session is held;
  // reading the list goes on.
  await page.route(/\/api\/session(\?|$)/, async (route) => {
    if (route.request().method() === 'POST') await held
    await route.continue()
  })
  await choose(/^Allow all/)
  await chat.send('Paint the ships')
  // The session doesn't exist yet for the server, so this choice has to be kept until it does and
  // must win over "Allow all", with which the message was sent.
  await choose(/^Ask/)
  // Also when the user has gone on to the next one by then.
  await page.getByRole('button', { name: 'New session' }).first().click()
  release()
  await page.getByRole('tab', { name: 'Paint the ships' }).click()
  await expect(chat.prompts).toHaveCount(1)
  // Read in the finished session: the later choice has held, and the message was sent once.
  await expect(mode).toHaveText('Ask')
})

test('keys that are pressed in a chat at the side allow and archive that one, and not the one in front', async ({
  page,
  workspace: { agent },
}) => {
  const [front, beside] = [await agent.createSession({ title: 'In front' }), await agent.createSession({ title: 'Beside' })]
  // Both sessions have an open request, so an answer that goes to the wrong one can be seen.
  for (const session of [front, beside]) await agent.show(session, 'permission')
  await openChat(page, front)
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  const side = chatOf(page.locator('[data-chat-column="pinned"]'))
  await side.ready()
  await side.field.click()
  // Two strokes, one after the other: the first opens the way for the "a", which brings up the
  // modes of the chat that has the focus.
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.press('a')
  await page.getByRole('menuitemradio', { name: /^Allow all/ }).click()
  // The chat at the side goes on after its mode has changed. The one in front must still have its
  // request.
  await agent.idle(beside)
  expect(await agent.client.permission.list({ sessionID: front })).toHaveLength(1)

  await side.field.click()
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.press('Backspace')
  // The question names the session at the side. It is enough to read it; nothing is archived.
  await expect(page.getByRole('dialog', { name: 'Archive this session?' })).toContainText('“Beside”')
})

test('of two chats that ask, only that which the keys would answer names them', async ({ page, workspace }) => {
  const { agent } = workspace
  const [front, beside] = [await agent.createSession({ title: 'In front' }), await agent.createSession({ title: 'Beside' })]
  const replies = recordReplies(page)
  // Both have room for the names of the keys.
  await page.setViewportSize({ width: 1800, height: 900 })
  await openChat(page, front)
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  const [main, side] = ['main', 'pinned'].map((column) => {
    const chat = page.locator(`[data-chat-column="${column}"]`)
    // allow and hint are looked for within the column, so the same names in the other chat don't
    // get in the way.
    return { field: composerOf(chat), allow: chat.getByRole('button', { name: 'Allow once' }), hint: chat.getByText('Alt+Enter') }
  }) as [Column, Column]

  await askerOf(workspace, beside)('beside')
  await main.field.click()
  // The button can be pressed by mouse, but the focus is in the other chat, where the keys would
  // not reach this request. So it must not name them.
  await expect(side.allow).toBeEnabled()
  await expect(side.hint).toBeHidden()
  await askerOf(workspace, front)('front')
  await expect(main.hint).toBeVisible()
  // The hint moves along with the focus, from one chat to the other.
  await side.field.click()
  await expect(side.hint).toBeVisible()
  await expect(main.hint).toBeHidden()

  // A dialog gives the focus back before it uncovers the page.
  await main.field.click()
  await page.keyboard.press('ControlOrMeta+p')
  await expect(page.getByRole('combobox')).toBeFocused()
  await page.keyboard.press('Escape')
  // Closing the dialog has to bring the hint back without another click into the chat.
  await expect(main.hint).toBeVisible()
  await expect(main.allow).toBeEnabled()
  await page.keyboard.press('Alt+Enter')
  await expect(main.allow).toBeHidden()
  // The answered chat keeps the focus, so the request at the side still doesn't name the keys.
  await expect(side.hint).toBeHidden()
  expect(replies).toEqual(['per_front:once'])
})

/**
 * One chat with its field, its Allow button and the hint that names the keys.
 */
type Column = Record<'field' | 'allow' | 'hint', Locator>

test('whoever has sent a message in one chat, and then allows something in the other by mouse, writes on in that', async ({
  page,
  workspace,
}) => {
  const { agent } = workspace
  const [front, beside] = [await agent.createSession({ title: 'In front' }), await agent.createSession({ title: 'Beside' })]
  await openChat(page, front)
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  const [main, side] = ['main', 'pinned'].map((column) => chatOf(page.locator(`[data-chat-column="${column}"]`)))
  await side!.ready()
  // Tried in both directions, so neither the chat in front nor the one at the side is favoured.
  for (const [session, asking, other] of [
    [front, main!, side!],
    [beside, side!, main!],
  ] as const) {
    await askerOf(workspace, session)(session)
    await expectReady(page, `run ${session}`)
    await other.field.click()
    await page.keyboard.type('Bake')
    await page.keyboard.press('Enter')
    // The message has been sent and nothing half written is left in the other chat. So there is no
    // text to go back to, and the focus belongs to the chat whose request is allowed.
    await other.expectEmpty()
    await allowOf(page).click()
    await expect(dockOf(page)).toBeHidden()
    await expect(asking.field).toBeFocused()
    await asking.field.fill('')
  }
})

test('Enter in an empty field refuses nothing that the agent asks, and what is to wait goes on waiting', async ({ page, workspace }) => {
  const replies = recordReplies(page)
  const { chat, session } = await openBusyChat(page, workspace.agent)
  // Enter alone and with the modifier are both tried, as either could do something with an empty
  // field.
  const pressBoth = async () => {
    for (const key of ['Enter', 'ControlOrMeta+Enter']) await chat.field.press(key)
  }
  await chat.send('Then this')
  // Pressed before any request is there: the waiting message must not be sent early.
  await pressBoth()
  await expect(chat.queue).toContainText('Then this')
  await askerOf(workspace, session)('a')
  await expectReady(page, 'run a')
  // Now the agent asks as well. The empty field must not turn these keys into an answer to it.
  await pressBoth()
  await allowOf(page).click()
  await expect(dockOf(page)).toBeHidden()
  expect(replies).toEqual(['per_a:once'])
  await expect(chat.queue).toContainText('Then this')
  // Only the message that made the agent busy has reached it; the second is still waiting.
  expect(await readPromptTexts(workspace.agent, session)).toHaveLength(1)
})

test('beside a terminal on a small laptop no word of an answer breaks', async ({ page, workspace: { agent } }) => {
  await page.setViewportSize({ width: 1366, height: 700 })
  // German labels are longer than the English ones and so more likely to break.
  await page.addInitScript(() => localStorage.setItem('morvalen.i18n.v1', JSON.stringify({ locale: 'de' })))
  const session = await agent.createSession()
  await openWindow(page, session)
  await page.keyboard.press('ControlOrMeta+j')
  await expect(page.locator('.mv-terminal-input')).toBeFocused()
  // Asked only after the terminal is open, so that the answers are laid out in the height that is
  // left.
  await agent.show(session, 'permission')
  const always = page.getByRole('button', { name: 'node --version immer erlauben' })
  await expect(always).toBeVisible()
  // Measures each word on its own. A range over a word has a rectangle for every line it touches,
  // so two different tops mean that it was broken. index and length put the range exactly around
  // the word.
  const broken = await always.locator('bdi').evaluate(({ firstChild }) => {
    const words = Array.from(firstChild!.textContent!.matchAll(/\S+/g), ({ 0: word, index }) => {
      const range = document.createRange()
      range.setStart(firstChild!, index)
      range.setEnd(firstChild!, index + word.length)
      return { word, lines: new Set(Array.from(range.getClientRects(), ({ top }) => top)).size }
    })
    return words.filter(({ lines }) => lines > 1)
  })
  // The words themselves are compared and not their number, so a failure names those that were
  // broken.
  expect(broken).toEqual([])
})

test('in a rather narrow chat long words of an answer take one line where there is room for them', async ({
  page,
  workspace: { agent },
}) => {
  await page.setViewportSize({ width: 860, height: 700 })
  await page.addInitScript(() => localStorage.setItem('morvalen.i18n.v1', JSON.stringify({ locale: 'de' })))
  const session = await agent.createSession()
  await agent.show(session, 'permission')
  await openWindow(page, session)
  const allow = page.getByRole('button', { name: 'Einmal erlauben' })
  await expect(allow).toBeVisible()
  const lineCount = await allow.evaluate((button) => {
    const words = document.createRange()
    // Takes the button's own text without its child elements, such as a hint for the keys, whose
    // rectangles would be counted too.
    words.selectNode([...button.childNodes].find((node) => node instanceof Text)!)
    // Each line of the text gives one rectangle, so 1 means that it was not wrapped.
    return words.getClientRects().length
  })
  expect(lineCount).toBe(1)
})
