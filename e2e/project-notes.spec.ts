/*
 * Drives the Notes panel in a browser against a running server and compares what the page shows
 * with what the server has stored. The tests open a window or a chat, switch the panel on with
 * togglePanel and then mostly type through page.keyboard, which writes to whatever has the focus,
 * so the order of steps is itself part of what is checked. The function from contextOf plays the
 * second writer and reads the stored notes, to-dos and plans from outside the page. Since the page
 * saves after the typing, stored state is mostly polled. Tests that provoke refused or failed
 * requests first add a pattern to expectedErrors.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { findBarriers } from './barriers'
import { chatOf, openChat } from './composer'
import { openSettings, panelOf, togglePanel } from './panels-and-settings'
import { expect, openWindow, test, type Workspace } from './workspace'

/** Speaks with the server as the agent's tools and other devices do. */
function contextOf({ address, project }: Workspace) {
  // The id is computed from the path with the function from the contract, and encoded so that it
  // stays one segment of the address whatever characters it holds.
  const base = `${address}/api/projects/${encodeURIComponent(projectIdForPath(project))}/context`
  return async (method: string, path = '', body?: object) => {
    // fetch rejects when the network fails, not on a status such as 409. A refused write therefore
    // comes back as a normal answer, and the caller has to look into it, as the loop in the test
    // of the plan does. Without a body the field stays undefined, which a GET needs, as fetch
    // throws when a GET carries one.
    const response = await fetch(base + path, {
      method,
      headers: { 'content-type': 'application/json', origin: address },
      body: body && JSON.stringify(body),
    })
    return response.json()
  }
}

test('a note is written by two at once, keeps its last words over a reload, and reaches the agent', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // Whoever was quicker.
  expectedErrors.push(/409/)
  // These calls leave from the test process, so neither a reload nor a page.route touches them.
  const call = contextOf(workspace)
  const id = await workspace.agent.createSession({ title: 'Tides' })
  await openChat(page, id)
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  // Whoever opens the panel writes in it, and not to the agent.
  await page.keyboard.type('Tides')
  // Shift+Enter breaks the line and the plain Enter at the end submits, so this becomes one note
  // of three lines. Its card is named after the first, “Tides”.
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('High at six')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('Low at noon')
  await page.keyboard.press('Enter')
  // Without exact, Playwright also accepts names that merely contain “Tides”, in any case of
  // letters.
  await panel.getByRole('button', { name: 'Tides', exact: true }).click()
  const editor = panel.getByRole('textbox', { name: 'Text of the note' })
  await expect(editor).toContainText('Low at noon')
  // Whoever opens a note goes on at its end.
  await page.keyboard.type(' sharp')
  await expect(editor).toContainText('Low at noon sharp')
  // So does whoever presses below its text.
  await page.keyboard.press('Control+Home')
  // boundingBox gives null for something invisible; the panel has been used above, so it is there.
  // The point is 20 pixels above its lower edge, well below three lines of text. Control+Home has
  // put the caret at the start, so if the press did nothing, the “!” would stand before “Tides”.
  const { x, y, height } = (await panel.boundingBox())!
  await page.mouse.click(x + 400, y + height - 20)
  await page.keyboard.type('!')
  await expect(editor).toContainText('Low at noon sharp!')
  // Takes the “!” away again, so the stored text expected below ends in “sharp”.
  await page.keyboard.press('Backspace')
  // Escape gives the focus back to the card, and that is why a mere Enter opens the note again a
  // few lines further down.
  await page.keyboard.press('Escape')
  await expect(panel.getByRole('button', { name: 'Tides', exact: true })).toBeFocused()
  await expect.poll(async () => (await call('GET')).notes[0].body).toBe('Tides\nHigh at six\nLow at noon sharp')
  await page.keyboard.press('Enter')
  await expect(editor).toBeFocused()
  expect(await findBarriers(page)).toEqual([])

  // The version is read after the poll has seen the last words stored, so that the change sent
  // below builds on the current text and not on an older one.
  const {
    notes: [note],
  } = await call('GET')
  await call('PATCH', `/notes/${note.id}`, { body: 'Tides\nHigh at seven\nLow at noon', version: note.version })
  // The other writer's text must have reached the open editor before the typing goes on. Otherwise
  // “, mostly” would be added to the old line that ends in “sharp”.
  await expect(editor).toContainText('High at seven')
  await editor.press('Control+End')
  await page.keyboard.type(', mostly')
  // Nothing waits for a save between the last key and the reload: the words have to outlast the
  // page.
  await page.reload()
  await expect.poll(async () => (await call('GET')).notes[0].body).toBe('Tides\nHigh at seven\nLow at noon, mostly')

  await panel.getByRole('button', { name: 'Tides', exact: true }).hover()
  await panel.getByRole('button', { name: 'Pin to this session, so that its agent knows' }).click()
  await expect(panel.getByText('Pinned')).toBeVisible()
  // A pin has to show outside the panel too, in the region that lists what the agent knows.
  await page.getByRole('button', { name: 'Work status' }).click()
  await expect(page.getByRole('region', { name: 'The agent also knows' })).toContainText('Tides')
  await page.keyboard.press('Escape')

  await panel.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Delete note' }).click()
  await expect(panel.getByText('No notes yet')).toBeVisible()
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(panel.getByRole('button', { name: 'Tides', exact: true })).toBeVisible()
  // Nor is it gone for good when an agent deletes it.
  await workspace.agent.show(id, 'drop-note')
  await expect(page.getByText('The agent has deleted the note “Tides”')).toBeVisible()
  await expect(panel.getByText('No notes yet')).toBeVisible()
  // The message of the first deletion may still be on the page with its own Undo. A click on a
  // locator that matches two elements throws, so the last one is taken.
  await page.getByRole('button', { name: 'Undo' }).last().click()
  await expect(panel.getByRole('button', { name: 'Tides', exact: true })).toBeVisible()
  await panel.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Delete note' }).click()
  // This time nobody presses Undo, and the page goes away at once. The deletion must still arrive
  // at the server.
  await page.reload()
  await expect.poll(async () => (await call('GET')).notes).toEqual([])
})

test('whoever looks at another section goes on behind what they had begun, and after closing the panel where they were', async ({
  page,
  workspace,
}) => {
  await openChat(page, await workspace.agent.createSession({ title: 'Quay' }))
  await togglePanel(page, 'Notes')
  // The panel is looked up anew at each call, so this works whichever section is shown.
  const show = (section: string) => panelOf(page).getByRole('button', { name: section, exact: true }).click()
  await show('To-dos')
  // No field is clicked before: choosing the section has to put the focus into its field.
  await page.keyboard.type('Ask Ben for')
  await show('Plans')
  await show('To-dos')
  // Proves that text and caret are both back. With the caret at the start the field would read “
  // the numbersAsk Ben for”.
  await page.keyboard.type(' the numbers')
  const field = panelOf(page).getByRole('textbox', { name: 'What is to be done?' })
  await expect(field).toHaveValue('Ask Ben for the numbers')
  // Moves the caret away from the end, so that a field which merely gets the focus at its end
  // after reopening would fail: “Today: ” has to land in front.
  await page.keyboard.press('Home')
  // Both rounds make the same call; the first closes the panel and the second opens it. The words
  // in the list just name the steps.
  for (const _ of ['close', 'open']) await togglePanel(page, 'Notes')
  await page.keyboard.type('Today: ')
  await expect(field).toHaveValue('Today: Ask Ben for the numbers')
})

test('the next note opens at a press, though the one above it has just got another line', async ({ page, workspace }) => {
  await openChat(page, await workspace.agent.createSession({ title: 'Quay' }))
  await togglePanel(page, 'Notes')
  const cardOf = (title: string) => panelOf(page).getByRole('button', { name: title, exact: true })
  // The later note comes to stand above the earlier one, hence the names. Waiting for the card
  // ensures that the first is submitted before the next is typed, and the focus must stay in the
  // field, as nothing clicks it again.
  for (const title of ['Lower', 'Upper']) {
    await page.keyboard.type(title)
    await page.keyboard.press('Enter')
    await expect(cardOf(title)).toBeVisible()
  }
  await cardOf('Upper').click()
  const editor = panelOf(page).getByRole('textbox', { name: 'Text of the note' })
  await expect(editor).toBeFocused()
  // In the editor Enter adds a line, unlike in the field for new notes, where it submits. The card
  // “Upper” thus gets taller and could push “Lower” down.
  await page.keyboard.press('Enter')
  await page.keyboard.type('More')
  // The note is saved as the mouse goes down, and what is drawn then must leave the next one where it is.
  await cardOf('Lower').hover({ position: { x: 60, y: 6 } })
  // A browser sends a click to an element when press and release both hit it. The pointer is 6
  // pixels below the upper edge of “Lower”, so if the card moved down by more than that within the
  // 90 milliseconds, the release would miss it and the note would stay closed.
  await page.mouse.down()
  await page.waitForTimeout(90)
  await page.mouse.up()
  // toHaveText compares the whole text, so “Upper” with its new line can't pass for it.
  await expect(editor).toHaveText('Lower')
  await expect(panelOf(page).getByRole('listitem').filter({ hasText: 'Upper' })).toContainText('More')
})

test('a field for notes that is drawn late takes no focus', async ({ page, workspace }) => {
  // In Safari a text area gets it with its selection.
  await page.addInitScript(() => {
    // The native method is kept before it is replaced, as the replacement still has to call it.
    const { setSelectionRange } = HTMLTextAreaElement.prototype
    // A function and not an arrow, because `this` has to be the text area that the method is
    // called on.
    HTMLTextAreaElement.prototype.setSelectionRange = function (...range) {
      this.focus()
      setSelectionRange.apply(this, range)
    }
  })
  await openChat(page, await workspace.agent.createSession({ title: 'Quay' }))
  await togglePanel(page, 'Notes')
  const note = panelOf(page).getByRole('textbox').first()
  // Leaves a draft that the page has to put back after the reload. Putting it back is the moment
  // at which the focus could be taken.
  await note.fill('Ask')
  // The empty function gives the variable a value from the start. The promise runs its callback at
  // once, so goOn already releases the script by the time anything calls it.
  let goOn = () => {}
  const arrival = new Promise<void>((resolve) => (goOn = resolve))
  // Holds back the script of the panel until goOn is called, so that the panel is drawn while
  // somebody is already typing elsewhere. The route has to stand before the reload that requests
  // the script.
  await page.route('**/assets/notes-panel.*.js', (route) => arrival.then(() => route.continue()))
  await page.reload()
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('When do')
  // Released in the middle of the sentence. Once “Ask” is back in the note, the panel is drawn,
  // and the rest of the sentence must still go to the chat.
  goOn()
  await expect(note).toHaveValue('Ask')
  await page.keyboard.type(' we start?')
  await expect(field).toHaveText('When do we start?')
  // focus() moves no caret as a click would, so “Ask Ben” also shows that the caret was left at
  // the end of the draft.
  await note.focus()
  await page.keyboard.type(' Ben')
  await expect(note).toHaveValue('Ask Ben')
})

test('to-dos are sorted, done and handed to an agent, and what others add meanwhile stays', async ({ page, workspace }) => {
  const call = contextOf(workspace)
  await openChat(page, await workspace.agent.createSession({ title: 'Quay' }))
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  await panel.getByRole('button', { name: 'To-dos' }).click()
  const field = panel.getByRole('textbox', { name: 'What is to be done?' })
  for (const text of ['Paint the boat', 'Mend the net', 'Buy rope']) {
    await page.keyboard.type(text)
    // The button is pressed here instead of Enter, and the next text is typed without a click, so
    // the focus has to return to the field. The empty value shows that the to-do was taken before
    // the next one begins.
    await panel.getByRole('button', { name: 'Add the to-do' }).click()
    await expect(field).toHaveValue('')
  }
  const rows = panel.getByRole('listitem')
  // Given a list, toHaveText checks the number, the order and the whole text of the rows at once.
  await expect(rows).toHaveText(['Paint the boat', 'Mend the net', 'Buy rope'])
  // The entry from outside is added when the three are stored, so that it is the fourth and its
  // place in the list is certain.
  await expect.poll(async () => (await call('GET')).todos.length).toBe(3)
  await call('POST', '/todos', { id: 'other', text: 'Feed the cat' })
  await expect(rows).toHaveCount(4)
  // A double click means one of them.
  const first = panel.getByRole('checkbox', { name: 'Done: Paint the boat' })
  // Two clicks on a plain checkbox would tick it and untick it again; here it has to stay ticked.
  await first.dblclick()
  await expect(first).toBeChecked()
  // As long as the pointer is there, the next press finds the row that it is meant for.
  await expect(rows).toHaveText(['Paint the boat', 'Mend the net', 'Buy rope', 'Feed the cat'])
  // Takes the pointer out of the panel, and now the completed row may sink to the end.
  await chatOf(page).field.hover()
  await expect(rows).toHaveText(['Mend the net', 'Buy rope', 'Feed the cat', 'Paint the boat'])
  await rows.nth(1).hover()
  // press() focuses the handle first and then sends the keys, so the row moves without a drag:
  // “Buy rope” goes from the second place to the first.
  await panel.getByRole('button', { name: 'Move “Buy rope”' }).press('Alt+Shift+ArrowUp')
  await expect(rows).toHaveText(['Buy rope', 'Mend the net', 'Feed the cat', 'Paint the boat'])
  await panel.getByRole('button', { name: 'Remove completed' }).click()
  await expect
    .poll(async () => (await call('GET')).todos.map(({ text }: { text: string }) => text))
    .toEqual(['Buy rope', 'Mend the net', 'Feed the cat'])
  expect(await findBarriers(page)).toEqual([])

  // Takes the top row, which is “Buy rope” since the sorting above. With another order the button
  // would not be found in that row.
  const handRope = async (where: string) => {
    await rows.nth(0).hover()
    await panel.getByRole('button', { name: 'Hand “Buy rope” to the agent' }).click()
    await page.getByRole('menuitem', { name: where }).click()
  }
  await handRope('Into this session')
  const { field: prompt } = chatOf(page)
  await expect(prompt).toContainText('Buy rope')
  await expect(prompt).toBeFocused()
  // What is typed next is no part of the block that it came in.
  await page.keyboard.type('First of all')
  // With exact, an element has to hold these words and nothing else. Had they joined the block
  // with the to-do, none would match.
  await expect(prompt.getByText('First of all', { exact: true })).toBeVisible()

  await handRope('In a new worktree…')
  const dialog = page.getByRole('dialog', { name: 'Work on it in a new worktree' })
  await dialog.getByRole('button', { name: 'Start' }).click()
  await expect(page.getByRole('article', { name: 'You', exact: true })).toContainText('Take care of this to-do: Buy rope')
  // The message is already on the page, so its session exists and one look is enough. A worktree
  // is a directory of its own, and that tells the new session from “Quay”, which runs in the
  // project.
  const { data: sessions } = await workspace.agent.client.session.list({ limit: 10 })
  expect(sessions.filter(({ location }) => location.directory !== workspace.project)).toHaveLength(1)
})

test('whoever deletes entries by keyboard goes on at the next one, and at last in the field for new ones', async ({ page, workspace }) => {
  const call = contextOf(workspace)
  // Two entries for each section, put on the server before the window opens: after the first
  // deletion there is a neighbour to go on at, after the second there is none.
  for (const name of ['Quay', 'Tides']) {
    await call('POST', '/notes', { id: name, body: name })
    await call('POST', '/todos', { id: name, text: name })
    await call('POST', '/plans', { id: name, title: name, body: 'Look' })
  }
  await openChat(page, await workspace.agent.createSession({ title: 'Harbour' }))
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  // Names what is left after the first entry is deleted. Among notes and plans the newer “Tides”
  // is on top and goes first, so “Quay” remains. To-dos keep the order in which they were added,
  // so “Quay” goes and “Tides” remains.
  for (const [section, next] of [
    ['Notes', 'Quay'],
    ['To-dos', 'Show all of “Tides”'],
    ['Plans', 'Quay'],
  ] as const) {
    await panel.getByRole('button', { name: section }).first().click()
    // The first round expects the focus on the remaining entry, the second in the last text field,
    // which is that for new entries.
    for (const heir of [panel.getByRole('button', { name: next, exact: true }), panel.getByRole('textbox').last()]) {
      // Both steps use Enter and not the mouse, since a click would set the focus by itself.
      await panel.getByRole('button', { name: 'More', exact: true }).first().press('Enter')
      await page.getByRole('menuitem', { name: 'Delete' }).press('Enter')
      await expect(heir).toBeFocused()
    }
  }
})

test('a plan is written, carried out and followed, though its file is changed meanwhile', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/409/)
  const call = contextOf(workspace)
  const planning = await workspace.agent.createSession({ title: 'Quay' })
  // Planning starts with the agent “Plan”, so that the change to “Build” for carrying it out can
  // be seen below.
  await workspace.agent.client.session.switchAgent({ sessionID: planning, agent: 'plan' })
  const chat = await openChat(page, planning)
  await expect(chat.card.getByRole('button', { name: 'Agent: Plan' })).toBeVisible()
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  await panel.getByRole('button', { name: 'Plans' }).click()
  await panel.getByRole('textbox', { name: 'Name a new plan' }).fill('Build a lighthouse')
  await page.keyboard.press('Enter')
  // Nobody waits until the plan is there.
  await page.keyboard.type('On the rocks')
  const editor = panel.getByRole('textbox', { name: 'Plan', exact: true })
  await expect(editor).toContainText('On the rocks')
  // insertText puts the text in as one piece of input without key events, so nothing that answers
  // to Enter can alter the lines of the list.
  await page.keyboard.insertText('\n- [ ] Walls\n- [ ] Lamp')
  await panel.getByRole('button', { name: 'Implement' }).click()
  await page.getByRole('menuitem', { name: 'In a new session…' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Start' }).click()
  await expect(page.getByRole('article', { name: 'You', exact: true })).toContainText('Implement the plan "Build a lighthouse".')
  await expect(chat.card.getByRole('button', { name: 'Agent: Build' })).toBeVisible()

  // The plan gets its link to the session some time after the message shows, hence the poll; until
  // then `session` may be undefined.
  await expect.poll(async () => (await call('GET')).plans[0].session?.sessionId).toBeTruthy()
  const {
    plans: [plan],
  } = await call('GET')
  // raw and version belong together and are both replaced in the loop below, therefore `let`.
  let { raw, version } = await call('GET', `/plans/${plan.id}`)
  expect(raw).toContain('- [ ] Lamp')
  await editor.press('Control+End')
  // Not waited for on purpose: the editor's save and the PUT below now compete for the same file.
  await page.keyboard.type(', bright')
  // toPass repeats the block until nothing in it throws. If the editor was first, the version is
  // out of date and the answer has no raw. The current pair is then fetched, the expectation fails
  // on undefined, and the next round ticks “Walls” in the newer text.
  await expect(async () => {
    const answer = await call('PUT', `/plans/${plan.id}`, { raw: raw.replace('[ ] Walls', '[x] Walls'), version })
    // On a slow machine the editor has saved first.
    if (!answer.raw) ({ raw, version } = await call('GET', `/plans/${plan.id}`))
    expect(answer.raw).toContain('[x] Walls')
  }).toPass()
  await expect(editor).toContainText('[x] Walls')
  // “Walls” is ticked and “Lamp” is open, hence 1 of 2.
  await expect(panel.getByRole('img', { name: '1 of 2 steps are done' })).toBeVisible()
  // Both changes must be in the file, the tick from outside and the “, bright” from the editor.
  // Either one alone would mean that a writer was overwritten.
  await expect.poll(async () => (await call('GET', `/plans/${plan.id}`)).raw).toContain('- [x] Walls\n- [ ] Lamp, bright')
  await panel.getByRole('button', { name: 'Read' }).click()
  await expect(panel.getByRole('heading', { name: 'Build a lighthouse' })).toBeVisible()
  expect(await findBarriers(page)).toEqual([])
  // The button for comments is used on selected text, and the comment then shows up on the card of
  // the chat and not in the panel.
  await panel.getByText('Lamp, bright').selectText()
  await page.getByRole('button', { name: 'Comment', exact: true }).click()
  await page.keyboard.type('How bright?')
  await page.keyboard.press('Control+Enter')
  await expect(chatOf(page).card.getByRole('button', { name: /Review comments/ })).toBeVisible()
})

test('an answer becomes a plan of the project, and a part of it a note', async ({ page, workspace }) => {
  const call = contextOf(workspace)
  const id = await workspace.agent.createSession({ title: 'Quay' })
  await workspace.agent.show(id, 'markdown')
  await workspace.agent.idle(id)
  await openChat(page, id)
  await page.getByRole('button', { name: 'More actions' }).last().click()
  await page.getByRole('menuitem', { name: 'Save as plan' }).click()
  const dialog = page.getByRole('dialog', { name: 'Save as plan' })
  await dialog.getByRole('textbox', { name: 'Title' }).fill('What to do')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await expect(panelOf(page).getByRole('heading', { name: 'What to do' })).toBeVisible()
  // Saving and opening together must leave a single plan.
  expect((await call('GET')).plans).toHaveLength(1)

  await page.getByText('An emoji or two').first().selectText()
  await page.getByRole('toolbar', { name: 'Selected text' }).getByRole('button', { name: 'Note' }).click()
  // toMatchObject ignores fields that aren't named, but the list has to have the same length:
  // exactly one note, which knows that it came from a selection and from which session.
  await expect.poll(async () => (await call('GET')).notes).toMatchObject([{ source: 'selection', origin: { sessionId: id } }])
})

test('while the memory is switched off, nothing asks for it, and it is there as soon as it is on, here or in another window', async ({
  page,
  workspace,
}) => {
  const body = JSON.stringify({ id: 'tides', title: 'Tides', body: 'Twice a day', type: 'fact' })
  // Stored before the memory is switched off, so that there is an entry to be seen once it is on.
  await fetch(`${workspace.address}/api/agent-memory?scope=global`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body,
  })
  await workspace.saveSettings({ agentMemoryToolEnabled: false })
  await openWindow(page)
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  // toBeHidden also passes while the panel isn't drawn yet. Waiting for its heading first makes
  // the check of the button mean something.
  await expect(panel.getByRole('heading', { name: 'No notes yet' })).toBeVisible()
  const memory = panel.getByRole('button', { name: 'Memory' })
  await expect(memory).toBeHidden()
  // Saved at the server, as another window would do it. The click below waits until the button
  // turns up without a reload.
  await workspace.saveSettings({ agentMemoryToolEnabled: true })
  await memory.click()
  await expect(panel.getByText('Tides')).toBeVisible()

  await workspace.saveSettings({ agentMemoryToolEnabled: false })
  await expect(memory).toBeHidden()
  // The second way to switch it on is the setting in this very window.
  const settings = await openSettings(page, 'General')
  await settings.getByRole('switch', { name: 'Remember things' }).click()
  await page.keyboard.press('Escape')
  await expect(memory).toBeVisible()
  // Nobody clicks “Memory” this time: the section has to come back with its entries by itself.
  await expect(panel.getByText('Tides')).toBeVisible()
})

test('a damaged file that is first needed in the middle of the work is named at once', async ({ page, workspace }) => {
  // The wait is set up before the window opens, or a quick answer could be missed. It also makes
  // sure that the window has had its first answer about damaged files before there is one, so the
  // notice can't stem from that.
  await Promise.all([page.waitForResponse(/\/api\/system\/damaged-files/), openWindow(page)])
  await writeFile(join(workspace.home, 'data/magic-prompts.json'), '{"cut')
  // This request makes the server read the cut file. It still answers with 200, so the damage
  // reaches the user through the notice and not as a failed call.
  expect((await page.request.get('/api/magic-prompts')).status()).toBe(200)
  // The flag s lets the dots match line breaks as well, as name and reason may stand on different
  // lines.
  await expect(page.getByRole('region', { name: /Notices/ })).toContainText(/magic-prompts.json was damaged.*kept as/s)
  // The server would name it in the windows of the next tests, too.
  await page.close()
  await workspace.restart()
})

test('what has arrived although its answer was lost is there once, and is not said to have failed', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/ERR_FAILED/)
  await workspace.agent.createSession({ title: 'Tides' })
  await openWindow(page)
  const loseAnswer = async (call: string, change: () => Promise<void>) => {
    // route.fetch() carries the request to the server and waits until it is done; abort() then
    // tells the page that the network failed. The change is stored, but the page can't know. With
    // times: 1 the second attempt goes through.
    await page.route(call, (route) => route.fetch().then(() => route.abort()), { times: 1 })
    // An aborted request yields no response, so what is awaited here is the answer to the repeated
    // one. The wait has to start before the change, or that answer could slip by.
    await Promise.all([page.waitForResponse(call), change()])
  }
  await togglePanel(page, 'Notes')
  const panel = panelOf(page)
  // The pattern fits the fields of both sections, so the same locator serves notes and to-dos.
  const field = panel.getByRole('textbox', { name: /^(Write a note|What is to be done)/ })
  await field.fill('High at six')
  await loseAnswer('**/context/notes', () => field.press('Enter'))
  await panel.getByRole('button', { name: 'To-dos' }).click()
  await field.fill('Paint the boat')
  await loseAnswer('**/context/todos', () => field.press('Enter'))
  await expect(field).toHaveValue('')
  await page.getByText('Tides').first().click({ button: 'right' })
  await loseAnswer('**/sessions/*/metadata?*', () => page.getByRole('menuitem', { name: 'Pin' }).click())
  await expect(page.getByText(/could not be/)).toHaveCount(0)
  const { notes, todos } = await contextOf(workspace)('GET')
  // Each was sent twice and must be stored once.
  expect([notes, todos].map(({ length }) => length)).toEqual([1, 1])
})

test('a note that was still on its way when the page ended stands in its field again', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/ERR_FAILED|NetworkError|access control/)
  await openChat(page, await workspace.agent.createSession({ title: 'Tides' }))
  await togglePanel(page, 'Notes')
  // Aborted before it reaches the server, so the text exists in the page alone.
  await page.route(/\/context\/notes/, (route) => route.abort())
  const field = panelOf(page).getByRole('textbox', { name: 'Write a note' })
  await field.fill('High at six')
  await field.press('Enter')
  // The field empties at once though nothing is stored. After the reload the route still aborts,
  // and the text has to be back.
  await expect(field).toHaveValue('')
  await page.reload()
  await expect(field).toHaveValue('High at six')

  // Also when the next one follows before the others can be read.
  await field.press('Enter')
  // Now the reading of the context fails too, not just the saving: the pattern fits /context and
  // /context/notes, each at its end or before a “?”.
  await page.route(/\/context(\/notes)?(\?|$)/, (route) => route.abort())
  await page.reload()
  await field.fill('Slack at nine')
  await field.press('Enter')
  // The second note was sent while the first still waited. The first has to stand in the field
  // again instead of being replaced.
  await expect(field).toHaveValue('High at six')
  await page.unrouteAll()
  // Set up before the key is pressed, and matched by content, because the other note may be sent
  // as well. postData() is null for requests without a body, and the comparison with true turns
  // undefined into a plain no.
  const saved = page.waitForResponse((response) => response.request().postData()?.includes('High at six') === true)
  await field.press('Enter')
  await saved
  await expect(panelOf(page).getByRole('button', { name: 'High at six' })).toBeVisible()

  // Only the answer is still missing.
  await page.route(/\/context\/notes/, (route) => void route.fetch().catch(() => {}))
  // The route above passes the request on but neither fulfils nor aborts it, so the page goes on
  // waiting while the server already has the note.
  await field.fill('Low at noon')
  await field.press('Enter')
  // The three are “High at six”, “Slack at nine” and “Low at noon”. Reloading before the last is
  // stored would repeat the earlier case instead of this one.
  await expect.poll(async () => (await contextOf(workspace)('GET')).notes).toHaveLength(3)
  await page.reload()
  await expect(panelOf(page).getByRole('button', { name: 'Low at noon' })).toBeVisible()
  // The note is found in the list, so its text must not return to the field, from where it could
  // be sent a second time.
  await expect(field).toHaveValue('')
})

test('a new note is there before the server has it, and takes more words', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/409/)
  await openChat(page, await workspace.agent.createSession({ title: 'Tides' }))
  await togglePanel(page, 'Notes')
  let arrive!: () => void
  const isBack = new Promise<void>((resolve) => (arrive = resolve))
  // The pattern ends after “notes”, so the creation is held back, while a request to the address
  // of a single note would pass.
  await page.route(/\/context\/notes$/, (route) => isBack.then(() => route.continue()))
  const field = panelOf(page).getByRole('textbox', { name: 'Write a note' })
  await field.fill('High at six')
  await field.press('Enter')
  // The card can be opened although its creation is still waiting at the route.
  await panelOf(page).getByRole('button', { name: 'High at six' }).click()
  await page.getByRole('textbox', { name: 'Text of the note' }).press('ControlOrMeta+End')
  await page.keyboard.type(', low at noon')
  // The card takes its name from the text typed so far, before the server has heard of either
  // part.
  await expect(panelOf(page).getByRole('button', { name: 'High at six, low at noon' })).toBeVisible()
  arrive()
  // One note with the whole text: the later words must not be lost to the creation, nor become a
  // second note.
  await expect.poll(async () => (await contextOf(workspace)('GET')).notes).toMatchObject([{ body: 'High at six, low at noon' }])
})
