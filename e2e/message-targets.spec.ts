/*
 * Follows words on their way to a message: comments on selected passages, quotes, commands,
 * conflict details and files chosen with @. Each test sets up sessions through the agent, works in
 * the page as a reader would, moves to another chat, panel, window or project in between, and then
 * checks where the draft, its pictures or the keyboard focus ended up. The final proof is often
 * what the agent received, read back with readPrompts. The two helpers at the top find and select
 * words, and the tests about comments and quotes build on them.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from '@playwright/test'
import { type Chat, chatOf, handOver, openBusyChat, openChat, readPrompts, shownSession } from './composer'
import { allowClipboard } from './engine'
import { togglePanel } from './panels-and-settings'
import { switchTo } from './requests'
import { addProject, expect, git, openWindow, test } from './workspace'

const commentOf = (page: Page) => page.getByRole('dialog', { name: 'Comment' })

/** Of these words in an answer. */
async function placeOf(column: Locator, words: string): Promise<{ x: number; y: number }> {
  // A passage inside a text node has no element of its own to point at, so it is selected for a
  // moment just to measure it.
  await select(column, words)
  const place = await column.evaluate(() => {
    const { left, top, height } = getSelection()!.getRangeAt(0).getBoundingClientRect()
    // The selection must go before the pointer does anything: it would keep the toolbar open, and
    // the toolbar could cover the words that are to be pointed at.
    getSelection()!.removeAllRanges()
    // Ten pixels inside the left edge and halfway down. A passage at left 200, top 300 with a
    // height of 20 gives the point 210, 310.
    return { x: left + 10, y: top + height / 2 }
  })
  await expect(column.page().getByRole('toolbar', { name: 'Selected text' })).toBeHidden()
  return place
}

/** Selects the words in an answer, and waits for what can be done with them. */
async function select(column: Locator, words: string): Promise<void> {
  const paragraph = column.getByRole('paragraph').filter({ hasText: words }).first()
  await expect(paragraph).toBeVisible()
  await paragraph.evaluate((root, wanted) => {
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    // The loop has no body: it stops at the first text node that holds the words, and currentNode
    // stays there. The words must therefore stand within a single text node. A phrase that runs on
    // into inline code or bold text is not found this way.
    while (walker.nextNode() && !walker.currentNode.nodeValue?.includes(wanted));
    const start = walker.currentNode.nodeValue!.indexOf(wanted)
    // As the press of a mouse does. A field that kept the focus would take the selection back with its next change.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    // The offsets count characters in that one text node. In "Amounts are now rounded to two
    // decimals" the words "two decimals" begin at 27 and are 12 long, so the selection runs from
    // 27 to 39.
    getSelection()!.setBaseAndExtent(walker.currentNode, start, walker.currentNode, start + wanted.length)
  }, words)
  await expect(column.page().getByRole('toolbar', { name: 'Selected text' })).toBeVisible()
}

test('a comment and its picture wait for the chat that they were begun in, whatever was touched or opened since', async ({
  page,
  workspace: { agent },
}) => {
  const [first, second] = [await agent.createSession({ title: 'In front' }), await agent.createSession({ title: 'Beside' })]
  // Both sessions show the same script, so the same words stand in both columns. That is why the
  // selections below are made in the main column and not in the page as a whole.
  for (const session of [first, second]) {
    await agent.show(session, 'edit')
    await agent.idle(session)
  }
  await openWindow(page, first)
  const column = page.locator('[data-chat-column="main"]')
  const [main, side] = ['main', 'pinned'].map((name) => chatOf(page.locator(`[data-chat-column="${name}"]`))) as [Chat, Chat]
  await main.ready()
  await page.getByText('Beside', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  // Leaves a draft in the side chat, which tells the two chats apart once the same session is
  // shown in the main column.
  await side.field.fill('For the side')

  await select(column, 'two decimals')
  await page.getByRole('button', { name: 'Comment', exact: true }).click()
  await commentOf(page).getByRole('textbox').fill('Like this')
  await handOver(commentOf(page).getByRole('textbox'), 'paste', { images: ['look.png'] })
  // Moves the focus into the other chat while the comment is open. The picture must still land in
  // the main chat, where the words were selected, as the two counts below check.
  await side.field.click()
  await commentOf(page).getByRole('button', { name: 'Add to message' }).click()
  await expect(main.attachments).toHaveCount(1)
  await expect(side.attachments).toHaveCount(0)

  // Halfway through the next comment the main column goes on to another session.
  await select(column, 'Amounts')
  await page.getByRole('button', { name: 'Comment', exact: true }).click()
  await commentOf(page).getByRole('textbox').fill('And these')
  await handOver(commentOf(page).getByRole('textbox'), 'paste', { images: ['more.png'] })
  await page.getByText('Beside', { exact: true }).first().click()
  await expect(page).toHaveURL(new RegExp(second))
  await expect(commentOf(page)).toBeHidden()
  // The column is the same but now shows the other session, so its attachments are those of that
  // session: none. For the same reason its field holds the text that was written in the side
  // panel.
  await expect(main.attachments).toHaveCount(0)
  await expect(main.field).toHaveText('For the side')
  await page.getByText('In front', { exact: true }).first().click()
  // One picture from the finished comment and one from the comment that was cut short. Nobody
  // pressed "Add to message" for the second, so leaving the session must have kept it.
  await expect(main.attachments).toHaveCount(2)

  // The same while the comment on a marked passage is being changed.
  const { x, y } = await placeOf(column, 'Amounts')
  // Two steps give the page more than one pointer event, with the last one on the marked words,
  // which opens their comment.
  await page.mouse.move(x, y, { steps: 2 })
  await commentOf(page).getByRole('button', { name: 'Edit comment' }).click()
  await page.keyboard.type(' too')
  await page.getByText('Beside', { exact: true }).first().click()
  // The change to the comment was not confirmed either. Whether " too" was kept shows at the end,
  // in the text of the sent prompt.
  await expect(commentOf(page)).toBeHidden()
  await page.getByText('In front', { exact: true }).first().click()
  await expect(main.attachments).toHaveCount(2)
  await main.send('See above')
  // Waits for the new prompt before its files are counted, as an earlier read would find nothing
  // to count.
  await expect.poll(async () => (await readPrompts(agent, first)).at(-1)).toMatchObject({ text: 'See above' })
  expect((await readPrompts(agent, first)).at(-1)!.files).toHaveLength(2)
  await expect(main.prompts.last()).toContainText(/And these.* too/)
})

test('a comment that was given up by mistake comes back with its picture, also when its chat has left the screen', async ({
  page,
  workspace: { agent },
}) => {
  const [first, second] = [await agent.createSession({ title: 'In front' }), await agent.createSession({ title: 'Beside' })]
  await agent.show(first, 'edit')
  await agent.idle(first)
  await openWindow(page, first)
  const chat = chatOf(page)
  await chat.ready()
  const column = page.locator('[data-chat-column="main"]')
  const field = commentOf(page).getByRole('textbox')
  const undo = page.getByRole('button', { name: 'Undo' })
  // Returns once the comment has the focus, because the callers type with the bare keyboard and
  // would otherwise send their letters elsewhere.
  const begin = async (words: string) => {
    await select(column, words)
    await page.getByRole('button', { name: 'Comment', exact: true }).click()
    await expect(field).toBeFocused()
  }

  // A comment without words is given up first. It must leave no offer to undo: the count of one
  // further down would be two if it did.
  await begin('two decimals')
  await page.keyboard.press('Escape')
  await expect(field).toBeHidden()
  await begin('two decimals')
  await page.keyboard.type('Like this')
  await handOver(field, 'paste', { images: ['look.png'] })
  await page.keyboard.press('Escape')
  // Only where words would be lost.
  await expect(undo).toHaveCount(1)
  await begin('Amounts')
  await page.keyboard.type('And these')
  // Undo is pressed while another comment is half written. The field goes over to the one that
  // comes back, and "And these" must not be lost by that: the sent prompt at the end has to
  // contain it.
  await undo.click()
  // An offer is used up by one press, so the Escape further down has to bring a new one.
  await expect(undo).toHaveCount(0)
  await expect(field).toContainText('Like this')
  // There is no click before this, so it also checks that the restored comment has the focus with
  // the caret behind its words.
  await page.keyboard.type('one')
  await page.keyboard.press('Escape')

  await page.getByText('Beside', { exact: true }).first().click()
  await expect(page).toHaveURL(new RegExp(second))
  // The offer is still there though another session is on screen. The comment goes back to its own
  // chat: nothing is attached here, and one picture is found after the return.
  await undo.click()
  await expect(chat.attachments).toHaveCount(0)
  await page.getByText('In front', { exact: true }).first().click()
  await expect(chat.attachments).toHaveCount(1)
  await chat.send('See above')
  // The order counts: "And these" was kept while "Like this" was given up, so the restored comment
  // stands behind it, with the word that was added after the first undo.
  await expect(chat.prompts.last()).toContainText(/And these.*Like this.*one/)
})

test('in a narrow window comments stay below the panel that covers the chat, and what Escape took from one that waits comes back', async ({
  page,
  workspace: { agent },
}) => {
  // At this width an open panel covers the chat, so togglePanel switches between seeing the one
  // and the other.
  await page.setViewportSize({ width: 390, height: 800 })
  const session = await agent.createSession()
  await agent.show(session, 'edit')
  await agent.idle(session)
  await openWindow(page, session)
  const chat = chatOf(page)
  await chat.ready()
  const column = page.locator('[data-chat-column="main"]')
  const comment = commentOf(page)
  const undo = page.getByRole('button', { name: 'Undo' })

  await select(column, 'two decimals')
  await page.getByRole('button', { name: 'Comment', exact: true }).click()
  await page.keyboard.type('Like this')
  await togglePanel(page, 'Notes')
  await expect(comment).toBeHidden()
  await togglePanel(page, 'Notes')
  // Gives the comment up while the chat is in view. The panel is then opened again, so that undo
  // is pressed where the comment cannot be shown.
  await comment.getByRole('textbox').press('Escape')
  await togglePanel(page, 'Notes')
  // The second click hits an offer that the first has already used. Neither may bring the comment
  // up above the panel, and the next step shows that it was restored all the same.
  await undo.dblclick()
  await expect(undo).toBeHidden()
  await expect(comment).toBeHidden()
  await togglePanel(page, 'Notes')

  const { x, y } = await placeOf(column, 'two decimals')
  await page.mouse.move(x, y, { steps: 2 })
  await comment.getByRole('button', { name: 'Edit comment' }).click()
  await page.keyboard.type(' one')
  await page.keyboard.press('Escape')
  // Escape drops the change and leaves the comment as it was before the edit. The undo after it
  // then brings back " one".
  await expect(comment).toHaveText('Like this')
  await undo.click()
  await expect(undo).toBeHidden()
  // The same comment is now edited from the list of quotes in the composer and no longer from the
  // marked words. Both ways must lead to the same text, which grows from "Like this" to "Like this
  // one" to "Like this one here".
  await chat.card.getByRole('button', { name: 'Quotes 1' }).click()
  await page.getByRole('group', { name: 'Quotes' }).getByRole('button', { name: 'Edit comment' }).click()
  await page.keyboard.type(' here')
  await page.keyboard.press('Escape')
  await undo.click()
  await chat.send('See above')
  await expect(chat.prompts.last()).toContainText('Like this one here')
})

test('with a side conversation unfolded a quote shows there, and a prompt that is taken back goes to the session itself', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession({ title: 'Main' })
  await agent.show(session, 'edit')
  await agent.idle(session)
  await agent.prompt(session, 'Paint the boat')
  await agent.idle(session)
  await openWindow(page, session)
  const chat = chatOf(page)
  await chat.ready()
  // Sending this command does not prompt the session: it turns the composer over to the side
  // conversation, which the attribute shows.
  await chat.send('/btw ')
  await expect(chat.card).toHaveAttribute('data-btw-composer')
  await select(page.locator('[data-chat-column="main"]'), 'two decimals')
  await page.keyboard.press('ControlOrMeta+l')
  const quotes = chat.card.getByRole('button', { name: /^Quotes/ })
  await expect(quotes).toBeVisible()
  // Together with the quote this makes a draft that belongs to the side conversation. It must
  // neither mix with the prompt that is taken back nor be overwritten by it.
  await chat.field.fill('Half a question')

  await chat.prompts.filter({ hasText: 'Paint the boat' }).getByRole('button', { name: 'Revert to this message' }).press('Enter')
  await expect(chat.card).not.toHaveAttribute('data-btw-composer')
  await expect(chat.field).toHaveText('Paint the boat')
  await expect(quotes).toHaveCount(0)
  await chat.field.fill('')
  // Opening the side conversation again brings its own draft back, which proves that it was put
  // aside and not dropped when the revert closed it.
  await chat.send('/btw ')
  await expect(chat.field).toHaveText('Half a question')
  await expect(quotes).toBeVisible()
})

test('a command that is chosen in front of a text runs, and the text stays for the next message', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession({ title: 'Main' })
  await agent.prompt(session, 'Paint the boat')
  await agent.idle(session)
  await openWindow(page, session)
  const chat = chatOf(page)
  await chat.ready()
  await chat.field.fill('fix the login bug')
  // The command is typed in front of the existing text, so the field then reads "/compfix the
  // login bug" with the caret behind "/comp".
  await chat.field.press('ControlOrMeta+Home')
  await page.keyboard.type('/comp')
  // Enter chooses the option only once the list is there, so the test waits for it before pressing
  // the key.
  await expect(page.getByRole('option', { name: /compact/ })).toBeVisible()
  await page.keyboard.press('Enter')
  const kinds = async () => (await agent.client.message.list({ sessionID: session, order: 'asc' })).data.map(({ type }) => type)
  await expect.poll(kinds).toContain('compaction')
  await expect(chat.field).toHaveText('fix the login bug')
  // Still the one prompt from the start. The compaction ran without sending the text that remained
  // in the field.
  expect(await readPrompts(agent, session)).toHaveLength(1)
})

test('the details of a conflict go to the agent with the words that ask for it, and with no others', async ({
  page,
  context,
  workspace,
}) => {
  const { agent, project } = workspace
  // The order makes the conflict. The branch idea is created from main before main gets its own
  // commit, so both change the README from the same base. The other way round, idea would already
  // contain the commit of main, and the merge would simply move ahead.
  for (const [branch, text] of [
    ['idea', 'Theirs'],
    ['main', 'Ours'],
  ] as const) {
    await git(project, 'switch', branch === 'main' ? 'main' : '--create=idea')
    await writeFile(join(project, 'README.md'), `${text}\n`)
    await git(project, '-c', 'user.name=Mira', '-c', 'user.email=mira@example.org', 'commit', '--all', `--message=${text}`)
  }
  // A merge with conflicts makes git exit with an error. That is the wanted state here, so the
  // rejection is swallowed and the conflict stays in the folder.
  await git(project, 'merge', 'idea').catch(() => {})
  const session = await agent.createSession({ title: 'Main' })
  await openWindow(page, session)
  const chat = chatOf(page)
  await chat.ready()
  await togglePanel(page, 'Git')
  const hand = async () => {
    await page.getByRole('button', { name: 'Resolve with the agent' }).click()
    await page.getByRole('button', { name: 'Resolve here' }).click()
    await expect(chat.field).toContainText('conflict')
  }
  // The details travel as a synthetic message beside the prompt and are not part of the text in
  // the field. They are therefore counted in the agent's history.
  const readHidden = async () => {
    const { data } = await agent.client.message.list({ sessionID: session, order: 'asc' })
    return data.filter((message) => message.type === 'synthetic' && message.text.includes('conflict context')).length
  }
  await hand()
  // The words that asked for help have been replaced, so the details must not go along. The count
  // is read after the prompt has arrived, as zero would prove nothing before that.
  await chat.send('Bake bread')
  await expect.poll(() => readPrompts(agent, session)).toHaveLength(1)
  expect(await readHidden()).toBe(0)
  await agent.idle(session)
  await hand()
  // The reload comes between handing over and sending, so both the words and the details tied to
  // them have to survive it.
  await page.reload()
  await chat.ready()
  await expect(chat.field).toContainText('conflict')
  await chat.field.press('Enter')
  await expect.poll(() => readPrompts(agent, session)).toHaveLength(2)
  // One in total: the first message added none, and this one added its own.
  expect(await readHidden()).toBe(1)

  // What waits in the same folder for a new worktree doesn't take it along.
  await page.route(/\/api\/git\/worktrees(\?|$)/, () => {})
  // The route above is caught and left without an answer, so a request for worktrees stays open
  // from here on. The session begun with this shortcut can thus still be waiting when the conflict
  // is handed over.
  await page.keyboard.press('ControlOrMeta+Shift+n')
  await chat.field.fill('Paint the boat')
  await page.getByRole('navigation').getByText('Main', { exact: true }).click()
  await page.getByRole('button', { name: 'Resolve with the agent' }).click()
  await page.getByRole('button', { name: 'In a new session' }).click()
  await expect(chat.field).toContainText('conflict')
  // The session for the conflict stands on the existing branch, where the half-merged files are,
  // and did not take over the choice of the one that waits.
  await expect(page.getByRole('combobox', { name: 'Branch' })).toHaveText('main')

  // Nor does what another window is writing there.
  await chat.field.fill('Sing')
  // A second page of the same browser context shares its storage with the first, so two windows
  // now write drafts for the same folder.
  const other = await context.newPage()
  await openWindow(other, session)
  await other.getByRole('button', { name: 'Resolve with the agent' }).click()
  await other.getByRole('button', { name: 'In a new session' }).click()
  await expect(chatOf(other).field).toHaveText(/^Resolve/)
  await expect(chat.field).toHaveText('Sing')
})

test('whoever writes elsewhere while a prompt is taken back goes on there', async ({ page, workspace: { agent, project } }) => {
  // An uncommitted file gives the Git panel something to commit, and with it the field for the
  // message.
  await writeFile(join(project, 'pier.txt'), 'Wet\n')
  const session = await agent.createSession({ title: 'Main' })
  await agent.prompt(session, 'Paint the boat')
  await agent.idle(session)
  await openWindow(page, session)
  const chat = chatOf(page)
  await chat.ready()
  await togglePanel(page, 'Git')
  const commit = page.getByRole('textbox', { name: 'Commit message' })
  await expect(commit).toBeVisible()
  // A gate for the request below. The promise runs its function at once, so goOn already holds the
  // real resolve when it is called later. Until then the revert hangs, which leaves time to move
  // the focus.
  let goOn = () => {}
  const mayGoOn = new Promise<void>((resolve) => (goOn = resolve))
  await page.route('**/revert/stage**', (route) => mayGoOn.then(() => route.continue()))
  await chat.send('/undo ')
  await commit.click()
  await page.keyboard.type('Mend the')
  goOn()
  await expect(chat.field).toHaveText('Paint the boat')
  // By then the focus would have gone.
  await page.waitForTimeout(300)
  // No click precedes these letters. They reach the commit message only if the returned prompt did
  // not draw the focus to itself.
  await page.keyboard.type(' pier')
  await expect(commit).toHaveValue('Mend the pier')
  await expect(chat.field).toHaveText('Paint the boat')
})

test('whoever wrote elsewhere before is led to the queued message that is to be edited', async ({
  page,
  workspace: { agent, project },
}) => {
  await writeFile(join(project, 'pier.txt'), 'Wet\n')
  // The agent is still at work in this chat, so the message that follows is queued and can be
  // edited there.
  const { chat } = await openBusyChat(page, agent)
  await chat.send('Paint the boat')
  await togglePanel(page, 'Git')
  await page.getByRole('textbox', { name: 'Commit message' }).fill('Mend the pier')
  // The counterpart to the test before: here the reader asks for the message, so the focus does
  // move from the commit message to the composer.
  await chat.queue.getByRole('button', { name: 'Edit' }).click()
  await expect(chat.field).toHaveText('Paint the boat')
  await expect(chat.field).toBeFocused()
})

test('whoever writes in a file while the session on screen is deleted elsewhere goes on there, and leaves it only with a new session', async ({
  page,
  workspace: { agent, project },
}) => {
  await writeFile(join(project, 'pier.txt'), 'Wet\n')
  const session = await agent.createSession({ title: 'Main' })
  await openWindow(page, session)
  const chat = chatOf(page)
  await chat.ready()
  await togglePanel(page, 'Files')
  await page.getByRole('treeitem', { name: 'pier.txt' }).click()
  // The filter looks for the word that stays unchanged, so the locator still finds the line after
  // more has been typed at its end.
  const line = page.locator('.cm-line').filter({ hasText: 'Wet' })
  await line.click()
  await page.keyboard.press('End')
  await page.keyboard.type(' and')
  // Goes through the agent's client and not through the page, as if another window had deleted the
  // session.
  await agent.client.session.remove({ sessionID: session })
  await expect(page.getByRole('heading', { name: /What shall we work on/ })).toBeVisible()
  // Typed blind after the page has changed to its start view. The letters must land in the file,
  // and the composer must stay empty.
  await page.keyboard.type(' cold')
  await expect(line).toHaveText('Wet and cold')
  await chat.expectEmpty()

  await page.keyboard.press('ControlOrMeta+n')
  await expect(chat.field).toBeFocused()
})

test('a file that was chosen with @ is still the same when its message goes to another project, moved or pasted', async ({
  page,
  context,
  workspace,
}) => {
  await allowClipboard(context)
  const { agent, project } = workspace
  const lantern = await addProject(workspace, 'lantern')
  await writeFile(join(project, 'schema.sql'), '')
  await agent.createSession({ title: 'At the harbor' })
  const session = await agent.createSession({ title: 'In the lantern', directory: lantern })
  const chat = await openChat(page)
  await chat.field.click()
  for (const name of ['README.md', 'schema.sql']) {
    await page.keyboard.type(`@${name.slice(0, 4)}`)
    await expect(page.getByRole('option', { name })).toBeVisible()
    await page.keyboard.press('Enter')
  }
  await page.keyboard.type('?')
  // The arrow puts the caret in front of the question mark before the project is changed by
  // keyboard. The "too" typed afterwards lands there only if the caret has survived the move.
  for (const key of ['ArrowLeft', 'ControlOrMeta+k', 'p']) await page.keyboard.press(key)
  await page.getByRole('dialog', { name: 'Project' }).getByRole('option', { name: 'lantern' }).click()
  // Seen from the other project the files are named with their folder. In their own project the
  // same references are shown by the bare name, as the first case of the loop expects.
  const inLantern = /harbor\/README\.md\s*harbor\/schema\.sql\s*too\?/
  await expect(chat.field).toHaveText(/harbor\/schema\.sql/)
  await page.keyboard.type('too')
  await expect(chat.field).toHaveText(inLantern)

  for (const [title, shown] of [
    ['At the harbor', /^\s*README\.md\s*schema\.sql\s*too\?/],
    ['In the lantern', inLantern],
  ] as const) {
    // Selects everything and cuts it. The first round carries the text from the new session to the
    // harbor, the second from there to the lantern, so the references pass through the clipboard
    // in both directions.
    for (const key of ['a', 'x']) await chat.field.press(`ControlOrMeta+${key}`)
    await switchTo(page, title)
    await chat.expectEmpty()
    await chat.field.press('ControlOrMeta+v')
    await expect(chat.field).toHaveText(shown)
  }
  await chat.field.press('Enter')
  // However the names are shown, the agent must get the address of the original file in the harbor
  // project. The session that receives it belongs to the lantern.
  const files = ['README.md', 'schema.sql'].map((name) => ({ source: { uri: `file://${join(project, name)}` } }))
  await expect.poll(() => readPrompts(agent, session)).toMatchObject([{ files }])
  // Also when it is sent once more.
  await chat.field.press('ArrowUp')
  await expect(chat.field).toHaveText(inLantern)
  await chat.field.press('Enter')
  await expect.poll(() => readPrompts(agent, session)).toMatchObject([{ files }, { files }])
})

test('a file that was chosen without a project is still the same after a look at another project', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const lantern = await addProject(workspace, 'lantern')
  await agent.createSession({ title: 'In the lantern', directory: lantern })
  const chat = await openChat(page)
  for (const key of ['ControlOrMeta+k', 'p']) await page.keyboard.press(key)
  // This entry stands among the projects but means a chat without one.
  await page.getByRole('dialog', { name: 'Project' }).getByRole('option', { name: 'Chat' }).click()
  await chat.field.click()
  await page.keyboard.type('@READ')
  await expect(page.getByRole('option', { name: 'README.md' })).toBeVisible()
  await page.keyboard.press('Enter')
  await switchTo(page, 'In the lantern')
  await chat.expectEmpty()
  await page.goBack()
  // After the detour the reference is shown with its folder, since there is no project that the
  // bare name could belong to.
  await expect(chat.field).toHaveText(/harbor\/README\.md/)
  await chat.field.press('Enter')
  const files = [{ source: { uri: `file://${join(project, 'README.md')}` } }]
  // The session comes into being with this message, so its id is read from the page again in each
  // attempt.
  await expect.poll(async () => readPrompts(agent, await shownSession(page))).toMatchObject([{ files }])
})
