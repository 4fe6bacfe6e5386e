/*
 * Drives the comments that somebody writes on changed lines, files and rendered documents, from
 * the first click until the agent has them. Most tests commit some files, change them on disk,
 * open a window with the panel of changes, and then write by number, key, selection or finger.
 * Files are rewritten, renamed or committed while a comment is open, to see that it keeps its
 * words, its line and the focus. What was sent is read back from the agent's messages and not from
 * the page. Steps build on each other within a test, since keys go to whatever has the focus.
 */
import type { Locator, Page } from '@playwright/test'
import { mkdir, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expectNoBarriers } from './barriers'
import { chatOf, handOver, openBusyChat, readPrompts, shownSession } from './composer'
import { skipFirefox } from './engine'
import { panelOf, togglePanel } from './panels-and-settings'
import { expect, git, openWindow, test } from './workspace'

// Somebody reads what the agent has done, and answers line by line.

const fileOf = (page: Page, name: string) => panelOf(page).getByRole('region', { name })
/**
 * A changed line can have its number twice, once beside the old text and once beside the new. The
 * last one in the document is taken.
 */
const numberOf = (page: Page, file: string, line: number) => fileOf(page, file).locator(`[data-column-number="${line}"]`).last()
const fieldFor = (page: Page, lines: string) => page.getByRole('textbox', { name: `Comment on ${lines}` })
/**
 * The card is the group around a comment and bears the same label as its field. It is also there
 * when the comment is saved and has no field, so a visible card doesn't mean that somebody can
 * type.
 */
const cardFor = (page: Page, lines: string) => page.getByRole('group', { name: `Comment on ${lines}` })

const numbered = (changes: Record<number, string> = {}) => {
  return Array.from({ length: 30 }, (_, index) => `${changes[index + 1] ?? `line ${index + 1}`}\n`).join('')
}

/** Files with a change in their tenth line. */
async function changeFiles(project: string, names: readonly string[]): Promise<void> {
  // The plain text has to be committed before the changed one is written. Otherwise the files
  // would be new as a whole, instead of differing in one line with a few unchanged ones around it,
  // which the tests comment on, too.
  for (const name of names) await writeFile(join(project, name), numbered())
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Files')
  for (const name of names) await writeFile(join(project, name), numbered({ 10: 'ten' }))
}

async function openChanges(page: Page, session: string): Promise<void> {
  await openWindow(page, session)
  await togglePanel(page, 'Changes')
}

test('comments on several files go out with one message, and come back when it fails', async ({
  page,
  expectedErrors,
  workspace: { project, agent },
}) => {
  expectedErrors.push(/Message send failed/, /status of 500/, /status of 404 .*\/message\//)
  await changeFiles(project, ['one.txt', 'two.txt'])
  const session = await agent.createSession()
  await openChanges(page, session)

  // With the mouse, over three lines.
  await numberOf(page, 'one.txt', 9).hover()
  await page.mouse.down()
  await numberOf(page, 'one.txt', 11).hover()
  await page.mouse.up()
  await fieldFor(page, 'Lines 9–11').fill('Why ten?')
  await fieldFor(page, 'Lines 9–11').press('Enter')
  await expect(chatOf(page).field).toBeFocused()
  await expectNoBarriers(panelOf(page))

  // With the keys: whoever types on a line is writing about it, and goes on from there.
  await fileOf(page, 'two.txt').locator('[data-line][tabindex="0"]').focus()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Shift+ArrowDown')
  await page.keyboard.type('Both of them')
  await expect(fieldFor(page, 'Lines 8–9')).toHaveText('Both of them')
  await page.keyboard.press('Enter')
  await expect(cardFor(page, 'Lines 8–9')).toBeVisible()
  await expect(fileOf(page, 'two.txt').locator('[data-line="9"]')).toBeFocused()

  // The second click of the pair falls on whatever stands there once the editing has begun. It
  // must neither close the field nor move the caret, because the next words are expected at the
  // end: "Why ten? And not 10?".
  await cardFor(page, 'Lines 9–11').getByRole('button', { name: 'Edit comment' }).dblclick()
  await page.keyboard.type(' And not 10?')
  await page.getByRole('button', { name: 'Save', exact: true }).click()

  const chat = chatOf(page)
  // Only one prompt is refused. The route is used up after that, so the second Enter further down
  // reaches the real server.
  await page.route(/\/prompt$/, (route) => route.fulfill({ status: 500, json: { _tag: 'UnknownError', message: 'no' } }), { times: 1 })
  await chat.field.fill('See to these')
  // The wait for the response is set up together with the key press, so that a quick answer isn't
  // missed. Once it is there, the cards are checked after the failure and not before the sending.
  await Promise.all([page.waitForResponse(/\/prompt$/), chat.field.press('Enter')])
  await expect(cardFor(page, 'Lines 9–11')).toContainText('Why ten? And not 10?')
  await expect(cardFor(page, 'Lines 8–9')).toBeVisible()

  // The way back from the composer.
  await chat.card.getByRole('button', { name: /Review comments/ }).click()
  await page.getByTitle('Show it in the file').last().click()
  await expect(cardFor(page, 'Lines 8–9')).toBeFocused()

  // Nothing is filled in again here. The words of the message must have come back to the composer
  // by themselves, as the check for "See to these" in the sent messages shows.
  await chat.field.press('Enter')
  await expect(cardFor(page, 'Lines 9–11')).toBeHidden()
  const readSent = async () => JSON.stringify((await agent.client.message.list({ sessionID: session })).data)
  for (const words of ['See to these', 'Why ten? And not 10?', 'Both of them']) await expect.poll(readSent).toContain(words)
})

test('a queued message says how many comments it has taken along', async ({ page, workspace: { project, agent } }) => {
  await changeFiles(project, ['one.txt'])
  const { chat } = await openBusyChat(page, agent)
  await togglePanel(page, 'Changes')
  for (const line of [9, 11]) {
    await numberOf(page, 'one.txt', line).click()
    await fieldFor(page, `Line ${line}`).fill('Why?')
    await page.keyboard.press('Enter')
  }
  // The agent is still busy, so the message waits in the queue. The comments leave the panel at
  // once all the same, and the queue entry is the place that tells of both.
  await chat.send('See to these')
  await expect(chat.queue).toContainText('2 attached')
  await expect(cardFor(page, 'Line 9')).toBeHidden()
})

test('of two new sessions that are begun in two windows each keeps its own comments, over a reload too', async ({
  page,
  context,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['one.txt'])
  // A second page of the same context shares its storage with the first one. That is what could
  // mix up the comments of the two windows.
  const other = await context.newPage()
  await openWindow(page)
  await togglePanel(page, 'Changes')
  await openWindow(other)
  const comment = async (window: Page, line: number, text: string) => {
    await numberOf(window, 'one.txt', line).click()
    await fieldFor(window, `Line ${line}`).fill(text)
  }
  // The first window has no words yet when the second one gets its own.
  await comment(page, 9, 'First')
  await page.keyboard.press('Enter')
  await comment(other, 11, 'Second')
  await other.keyboard.press('Enter')
  await chatOf(other).field.fill('Another task')
  // No Enter follows, so this one stays an open field. It has to outlast the reload as a field,
  // and not turn into a saved comment.
  await comment(page, 12, 'Half-written')
  await chatOf(page).field.fill('One task')
  for (const window of [page, other]) {
    await expect(chatOf(window).card.getByRole('button', { name: 'Review comments 1' })).toBeVisible()
    await window.reload()
    await chatOf(window).ready()
  }
  await expect(cardFor(page, 'Line 9')).toBeVisible()
  await expect(cardFor(other, 'Line 11')).toBeVisible()
  await expect(fieldFor(other, 'Line 12')).toBeHidden()

  // The session is looked up anew with each call. Both windows were opened without one, so which
  // session they show is only settled after sending.
  const readSent = async (window: Page) => JSON.stringify((await agent.client.message.list({ sessionID: await shownSession(window) })).data)
  await chatOf(other).field.press('Enter')
  await expect.poll(() => readSent(other)).toContain('Second')
  // What the other window shows now is its own.
  await page.reload()
  await chatOf(page).ready()
  await expect(fieldFor(page, 'Line 12')).toHaveText('Half-written')
  await chatOf(page).field.press('Enter')
  for (const words of ['First', 'Half-written']) await expect.poll(() => readSent(page)).toContain(words)
  // These two checks don't wait, and prove something only because the comments that do belong to
  // each session have been seen there before.
  expect(await readSent(page)).not.toContain('Second')
  expect(await readSent(other)).not.toContain('First')
})

test('a window that opens later and begins another task takes no comments out of the first one', async ({
  page,
  context,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['one.txt'])
  await openWindow(page)
  await togglePanel(page, 'Changes')
  await numberOf(page, 'one.txt', 9).click()
  await fieldFor(page, 'Line 9').fill('First')
  await page.keyboard.press('Enter')
  await numberOf(page, 'one.txt', 12).click()
  await fieldFor(page, 'Line 12').fill('Half-written')
  const other = await context.newPage()
  await openWindow(other)
  // As long as neither window has words in its composer, the later one shows the comments, too.
  // The words typed next decide whose they are.
  await expect(cardFor(other, 'Line 9')).toBeVisible()
  await chatOf(page).field.fill('One task')
  // Storage is shared, so the second window can tell when the draft of the first one has been
  // written. Typing there before that would leave open which task was begun first.
  await expect.poll(() => other.evaluate(() => JSON.stringify({ ...localStorage }))).toContain('One task')
  await chatOf(other).ready()
  await chatOf(other).field.fill('Another task')
  await expect(cardFor(other, 'Line 9')).toBeHidden()
  // This message goes out while the first window still holds its comments. Neither the saved nor
  // the half-written one may go with it, which the reload of the first window then shows.
  await chatOf(other).field.press('Enter')
  const readSent = async (window: Page) => JSON.stringify((await agent.client.message.list({ sessionID: await shownSession(window) })).data)
  await expect.poll(() => readSent(other)).toContain('Another task')
  await page.reload()
  await chatOf(page).ready()
  await expect(cardFor(page, 'Line 9')).toBeVisible()
  await expect(fieldFor(page, 'Line 12')).toHaveText('Half-written')
  await chatOf(page).field.press('Enter')
  for (const words of ['One task', 'First', 'Half-written']) await expect.poll(() => readSent(page)).toContain(words)
})

test('a press beside the words of a comment, also by finger, leads back into them', async ({ browser, workspace }) => {
  const { agent, project, address } = workspace
  await changeFiles(project, ['one.txt'])
  const session = await agent.createSession()
  for (const hasTouch of [false, true]) {
    // A page made from the browser gets a context of its own, with its own storage, so the comment
    // of the mouse round isn't there in the touch round. The address has to be given because the
    // settings of the page fixture don't apply.
    const page = await browser.newPage({ baseURL: address, hasTouch })
    await openChanges(page, session)
    await numberOf(page, 'one.txt', 10).click()
    await fieldFor(page, 'Line 10').fill('Why')
    // Takes the focus out of the field, so that the press below has something to bring back.
    await chatOf(page).field.click()
    // The label of the card is pressed and not the words. The caret must still end up behind
    // "Why", or the result wouldn't read "Why ten?".
    const place = cardFor(page, 'Line 10').getByText('Line 10')
    await (hasTouch ? place.tap() : place.click())
    await page.keyboard.type(' ten?')
    await expect(fieldFor(page, 'Line 10')).toHaveText('Why ten?')
    await page.close()
  }
})

test('a comment on a long line that has changed since keeps its buttons in sight', async ({ page, workspace: { project, agent } }) => {
  // One line of 600 signs, which is 15 times 40, without a line break. It is far wider than the
  // panel, and the quote of the old line in the comment is just as long.
  await writeFile(join(project, 'long.txt'), 'So it goes on. '.repeat(40))
  await openChanges(page, await agent.createSession())
  await numberOf(page, 'long.txt', 1).click()
  await page.keyboard.type('Why?')
  await writeFile(join(project, 'long.txt'), 'Short.')
  await expect(fileOf(page, 'long.txt').getByText('These lines have changed since:')).toBeVisible()
  // A ratio of 1 asks for the whole button. Without it a visible edge would be enough, and a
  // button pushed halfway out of the panel would pass.
  await expect(fileOf(page, 'long.txt').getByRole('button', { name: 'Comment', exact: true })).toBeInViewport({ ratio: 1 })
})

test('a comment follows its lines, and nothing half-written is lost', async ({ page, workspace: { project, agent } }) => {
  await changeFiles(project, ['one.txt'])
  const session = await agent.createSession({ title: 'Reviewed' })
  await agent.createSession({ title: 'Elsewhere' })
  await openChanges(page, session)
  // Some click twice everywhere, also where the first click closes an empty comment above.
  await numberOf(page, 'one.txt', 8).click()
  await expect(fieldFor(page, 'Line 8')).toBeFocused()
  await numberOf(page, 'one.txt', 10).dblclick()
  await page.keyboard.type('Ready')
  await page.keyboard.press('Enter')
  await numberOf(page, 'one.txt', 12).click()
  await page.keyboard.type('Ha')
  // Its digits, beside the button.
  await numberOf(page, 'one.txt', 12).click({ position: { x: 6, y: 10 } })
  await expect(fieldFor(page, 'Line 12')).toBeFocused()
  await page.keyboard.type('lf')
  const toolbar = page.getByRole('toolbar', { name: 'What is shown' })
  // Both layouts draw the lines anew, there and back. The field has to keep its words and the
  // focus through both.
  for (const layout of ['Show side by side', 'Show in one column']) await toolbar.getByRole('button', { name: layout }).click()
  await expect(fieldFor(page, 'Line 12')).toBeFocused()

  // Lines are written above while somebody writes.
  await writeFile(join(project, 'one.txt'), `first\nsecond\n${numbered({ 10: 'ten' })}`)
  // Two new lines at the top push the comments along: 10 becomes 12 and 12 becomes 14. The field
  // gets another label by this, but not another place for the caret, since " of" is typed without
  // a click.
  await expect(cardFor(page, 'Line 12')).toContainText('Ready')
  await expect(fieldFor(page, 'Line 14')).toBeFocused()
  await page.keyboard.type(' of')

  // Comments belong to their session. In the other one neither the saved nor the open one may
  // show, and on the way back the open field still has its words.
  await page.getByText('Elsewhere').first().click()
  await expect(page.getByText('Ready', { exact: true })).toBeHidden()
  await expect(fieldFor(page, 'Line 14')).toBeHidden()
  await page.getByText('Reviewed').first().click()
  await expect(fieldFor(page, 'Line 14')).toHaveText('Half of')

  // The file gets another name, which is taken back and given again. Then the line itself says something else, and all is committed.
  for (const [from, to] of [
    ['one.txt', 'first.txt'],
    ['first.txt', 'one.txt'],
    ['one.txt', 'first.txt'],
  ] as const) {
    // The renaming isn't committed, so the file stays listed under its new name. Waiting for the
    // comment after each step makes sure that the window has followed it before the next one.
    await git(project, 'mv', from, to)
    await expect(fileOf(page, to).getByText('Ready', { exact: true })).toBeVisible()
  }
  await writeFile(join(project, 'first.txt'), numbered({ 10: 'zehn' }))
  await expect(fileOf(page, 'first.txt').getByText('These lines have changed since:').first()).toBeVisible()
  // The field needs the focus before the commit takes the file out of the list. Only then does the
  // check afterwards say that the focus outlasts the move to the comments without a listed file.
  await fieldFor(page, 'Line 12').focus()
  await git(project, 'commit', '--all', '--message=Done')
  await expect(page.getByText('2 comments on files that aren’t listed here')).toBeVisible()
  await expect(fieldFor(page, 'Line 12')).toBeFocused()
  await page.keyboard.type(' it')
  await handOver(fieldFor(page, 'Line 12'), 'paste', { images: ['shot.png'] })
  await expect(fieldFor(page, 'Line 12')).toHaveText('Half of it shot.png ')
  await page.reload()
  await expect(fieldFor(page, 'Line 12')).toHaveText('Half of it shot.png ')

  // The next message takes it along, with its picture, and shows that also when nobody sees the field any more.
  const chat = chatOf(page)
  await chat.ready()
  await page.getByRole('button', { name: 'Close panel' }).click()
  await expect(fieldFor(page, 'Line 12')).toBeHidden()
  await chat.paste({ text: 'See to this' })
  await expect(chat.card.getByRole('button', { name: 'Review comments 2' })).toBeVisible()
  await chat.field.press('Enter')
  // The list must match in length as well: one prompt with one file. A picture attached twice, or
  // a second message, would fail here.
  await expect.poll(() => readPrompts(agent, session)).toMatchObject([{ files: [{ name: 'shot.png' }] }])
})

test('the picture in a comment goes with it, unless the message names it, too', async ({ page, workspace: { project, agent } }) => {
  await changeFiles(project, ['one.txt'])
  await openChanges(page, await agent.createSession())
  const { card, field, attachments } = chatOf(page)
  await numberOf(page, 'one.txt', 12).click()
  await page.keyboard.type('Like')
  await handOver(fieldFor(page, 'Line 12'), 'paste', { images: ['shot.png'] })
  await page.keyboard.press('Enter')
  // The picture was pasted into the comment, and yet it is counted among the attachments of the
  // composer. From here on it comes and goes with the comment, also by way of Undo.
  await expect(attachments).toHaveCount(1)
  const undo = page.getByRole('button', { name: 'Undo' })
  await fileOf(page, 'one.txt').getByRole('button', { name: 'Remove comment' }).click()
  await expect(attachments).toHaveCount(0)
  await undo.click()
  await expect(attachments).toHaveCount(1)
  await expect(undo).toHaveCount(0)

  // Now the message itself speaks of the picture. When the comment is removed below, the
  // attachment has to stay, while without these words it went away with the comment.
  await field.fill('See [shot.png]')
  // As long as the shortest way to the next button takes a hand.
  await page.waitForTimeout(500)
  await card.getByRole('button', { name: 'Review comments 1' }).click()
  await page.getByRole('group', { name: 'Review comments' }).getByRole('button', { name: 'Remove', exact: true }).click()
  await expect(undo).toBeVisible()
  await expect(attachments).toHaveCount(1)
})

test('a comment takes every key while its file changes or is scrolled, and none goes to the agent while it is out of sight', async ({
  page,
  workspace: { project, agent },
}) => {
  const file = join(project, 'boats.ts')
  const boats = Array.from({ length: 400 }, (_, boat) => `export const boat${boat} = ${boat}\n`)
  await writeFile(file, boats.join(''))
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Add boats')
  await writeFile(file, boats.with(50, 'ferry\n').join(''))
  await writeFile(join(project, 'harbors.ts'), boats.join(''))
  await openChanges(page, await agent.createSession())
  await numberOf(page, 'boats.ts', 51).click()
  await expect(fieldFor(page, 'Line 51')).toBeFocused()
  const focusedBorder = await cardFor(page, 'Line 51').evaluate((card) => getComputedStyle(card).borderColor)
  await writeFile(file, `// first\n${boats.with(50, 'ferry\n').join('')}`)
  const moved = fieldFor(page, 'Line 52')
  let text = ''
  // Types until the new line on top has pushed the comment from 51 to 52, and counts along. If six
  // keys were needed, the field must hold six signs: one that got lost while the lines were
  // redrawn would make it shorter.
  for (; !(await moved.isVisible()); text += 'x') await page.keyboard.type('x', { delay: 20 })
  await expect(moved).toHaveText(text)
  await expect(cardFor(page, 'Line 52')).toHaveCSS('border-color', focusedBorder)

  await page.keyboard.press('ControlOrMeta+End')
  await panelOf(page).hover()
  await page.mouse.wheel(0, 7_000)
  await expect(moved).toBeHidden()
  // The field is scrolled out of sight, so no text field may have the focus. The word typed next
  // must go nowhere: neither to the composer nor, unseen, to the comment, whose text is compared
  // again further down.
  await expect(page.locator('body')).toBeFocused()
  await page.keyboard.type('more')
  await chatOf(page).expectEmpty()

  // Whoever has looked at something else goes on where they were.
  await page.waitForTimeout(1_000)
  await page.mouse.wheel(0, -7_000)
  await expect(moved).toBeFocused()
  const thumb = panelOf(page).locator('[data-overlay-scrollbar-thumb="vertical"]')
  // A press on the scrollbar draws the pointer away from the field without scrolling. The click on
  // the label afterwards has to lead back to the end of the words.
  await thumb.hover()
  await page.mouse.down()
  await page.mouse.up()
  await cardFor(page, 'Line 52').getByText('Line 52').click()
  await page.keyboard.type(' and more')
  await expect(moved).toHaveText(`${text} and more`)

  // So they do in a file, also where a field isn't told that it has lost the focus, as in Firefox and Safari.
  await togglePanel(page, 'Files')
  await page.getByRole('treeitem', { name: 'harbors.ts' }).click()
  await page.locator('.cm-lineNumbers').getByText('12', { exact: true }).click()
  const inFile = fieldFor(page, 'Line 12')
  await expect(inFile).toBeFocused()
  await page.keyboard.type('Why')
  await page.evaluate(() => {
    // Caught at the window in the capture phase, trusted events are stopped before they reach a
    // listener further in. Events that a script sends itself are not trusted and go through.
    const hush = (event: Event) => event.isTrusted && event.stopImmediatePropagation()
    for (const type of ['blur', 'focusout']) window.addEventListener(type, hush, { capture: true })
  })
  await page.locator('.cm-line', { hasText: 'boat5 ' }).hover()
  await page.mouse.wheel(0, 5_000)
  await expect(inFile).toBeHidden()
  await page.waitForTimeout(600)
  await page.mouse.wheel(0, -5_000)
  await expect(inFile).toBeFocused()
  await page.keyboard.type(' twelve?')
  await expect(inFile).toHaveText('Why twelve?')
})

test('a comment keeps its place and its buttons while the agent writes above it, and shows in the composer once it is scrolled away', async ({
  page,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['a.txt', 'b.txt', 'c.txt', 'd.txt', 'e.txt', 'f.txt'])
  await openChanges(page, await agent.createSession())
  await numberOf(page, 'c.txt', 10).click()
  await page.keyboard.type('Why')
  await page.keyboard.press('Enter')
  // After the reload the comment is opened from what was stored, and not from what the page still
  // had in memory.
  await page.reload()
  await cardFor(page, 'Line 10').getByRole('button', { name: 'Edit comment' }).click()
  const field = fieldFor(page, 'Line 10')
  await expect(field).toBeFocused()
  const readTop = async () => Math.round((await field.boundingBox())!.y)
  const top = await readTop()
  const added = Array.from({ length: 60 }, (_, index) => `added ${index}`).join('\n')
  await writeFile(join(project, 'a.txt'), numbered({ 9: added, 10: 'ten' }))
  // Its new lines are drawn a while after they are counted.
  await expect.poll(async () => (await fileOf(page, 'a.txt').boundingBox())!.height).toBeGreaterThan(1_000)
  // The same rounded height as before the new lines: the list has to scroll by as much as was
  // added above. The field must keep the focus, too, since the typing goes on without a click.
  await expect.poll(readTop).toBe(top)
  await page.keyboard.type(' ten?')
  // Its lower edge: the buttons of the changed lines once lay there.
  await page.getByRole('button', { name: 'Save', exact: true }).click({ position: { x: 20, y: 21 } })
  await expect(cardFor(page, 'Line 10')).toContainText('Why ten?')

  await numberOf(page, 'c.txt', 12).click()
  await page.keyboard.type('Half-written')
  await fileOf(page, 'c.txt').hover()
  // Scrolls by just as much as the field is away from the upper edge of the window, so that it
  // leaves at the top.
  await page.mouse.wheel(0, (await fieldFor(page, 'Line 12').boundingBox())!.y)
  await expect(fieldFor(page, 'Line 12')).not.toBeInViewport()
  await chatOf(page).field.fill('Something else')
  // One saved comment and one half-written. The open one is counted now because its field is no
  // longer in sight, and the composer is the only place that still tells of it.
  await expect(chatOf(page).card.getByRole('button', { name: 'Review comments 2' })).toBeVisible()
})

test('the words that a comment is about lead back to it from the message, however far down it stands', async ({
  page,
  workspace: { project, agent },
}) => {
  const tale = Array.from({ length: 200 }, (_, index) => `${'So it goes on. '.repeat(index % 30)}\n`).join('')
  await writeFile(join(project, 'tale.txt'), `${tale}The end\n`)
  await openChanges(page, await agent.createSession())
  const file = fileOf(page, 'tale.txt')
  await file.locator('[data-line="1"]').focus()
  await page.keyboard.press('End')
  await expect(file.locator('[data-line="201"]')).toBeFocused()
  await page.keyboard.type('Why?')
  await page.keyboard.press('Enter')
  const comment = cardFor(page, 'Line 201')
  await expect(comment).toBeInViewport()
  await file.hover()
  // Far more than the list is high, which brings it to its very top. The commented line may no
  // longer be drawn at all when the way back is taken.
  await page.mouse.wheel(0, -50_000)
  await expect(file.locator('[data-line="1"]')).toBeInViewport()
  await chatOf(page).card.getByRole('button', { name: 'Review comments 1' }).click()
  // The button bears the words of the line and not those of the comment, which are "Why?".
  await page.getByRole('group', { name: 'Review comments' }).getByRole('button', { name: 'The end' }).click()
  await expect(comment).toBeFocused()
  await expect(comment).toBeInViewport()
})

test('a line that is commented on stays, also where the list was too short before to keep its place', async ({
  page,
  workspace: { project, agent },
}) => {
  const names = ['a.txt', 'b.txt', 'c.txt', 'd.txt', 'e.txt', 'f.txt']
  await changeFiles(project, names)
  for (const name of names) await writeFile(join(project, name), numbered({ 10: 'ten', 25: 'more' }))
  await openChanges(page, await agent.createSession())
  const last = fileOf(page, 'f.txt')
  await fileOf(page, 'a.txt').hover()
  await page.mouse.wheel(0, 5_000)
  await expect(last).toBeInViewport()
  // Staging takes the change out of the last file, and the list gets shorter while it is scrolled
  // to its end. That is the state in which a field opening below could move the line.
  await last.getByRole('button', { name: 'Stage change 1' }).click()
  await expect(last.getByText('ten', { exact: true })).toBeHidden()
  const line = numberOf(page, 'f.txt', 25)
  const readTop = async () => Math.round((await line.boundingBox())!.y)
  // The list has settled.
  await page.waitForTimeout(800)
  const top = await readTop()
  await line.click()
  await expect(fieldFor(page, 'Line 25')).toBeFocused()
  await page.waitForTimeout(300)
  // Compared once and without polling, after a pause. A poll would be content with a line that
  // jumps away and comes back.
  expect(await readTop()).toBe(top)
})

test('words of a changed line are marked from its sign on, and take no keys once the panel is closed', async ({
  page,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['one.txt'])
  await openChanges(page, await agent.createSession())
  const line = fileOf(page, 'one.txt').locator('[data-line="10"]', { hasText: 'ten' })
  const { x, y } = (await line.boundingBox())!
  // Beside the button that the pointer brings along.
  await page.mouse.move(x + 12, y + 8)
  await page.mouse.down()
  // The steps send moves in between, as a hand does, so that the words are marked along the way
  // and not by a single jump.
  await page.mouse.move(x + 60, y + 8, { steps: 4 })
  await page.mouse.up()
  const comment = page.getByRole('button', { name: 'Comment', exact: true })
  await expect(comment).toBeVisible()
  // The words are still marked when the panel closes. If the mark went on taking keys, "Go on"
  // would begin a comment that nobody sees, instead of the message.
  await togglePanel(page, 'Changes')
  await expect(comment).toBeHidden()
  await page.keyboard.type('Go on')
  await expect(chatOf(page).field).toHaveText('Go on')
})

test('words of a long change are let go by Escape, and take no keys once they are scrolled away', async ({
  page,
  workspace: { project, agent },
}) => {
  await writeFile(join(project, 'README.md'), 'A lamp\n'.repeat(400))
  await openChanges(page, await agent.createSession())
  const line = fileOf(page, 'README.md').locator('[data-line="3"]')
  const comment = page.getByRole('button', { name: 'Comment', exact: true })
  const mark = () => line.dblclick({ position: { x: 40, y: 8 } })
  // The lines are drawn once more when their colours are known.
  await expect(async () => {
    // Marking is part of what is tried again: when the lines are redrawn the mark is lost with
    // them, and waiting longer for the button wouldn't bring it back. The short timeout lets the
    // next try begin soon.
    await mark()
    await expect(comment).toBeVisible({ timeout: 1_000 })
  }).toPass()
  await page.keyboard.press('Escape')
  await expect(comment).toBeHidden()
  await mark()
  await expect(comment).toBeVisible()
  // Unlike Escape, scrolling doesn't say that the words are done with. They must stop taking keys
  // all the same, so the typing has to arrive in the composer.
  await page.mouse.wheel(0, 2_500)
  await expect(comment).toBeHidden()
  await page.keyboard.type('Go on')
  await expect(chatOf(page).field).toHaveText('Go on')
})

test('changed prose reads as its language does, and its words can be commented on; code runs as ever', async ({
  page,
  workspace: { project, agent },
}) => {
  // Hebrew with a piece of code and brackets in it, so that both directions meet in one line. The
  // same words stand in a document and in a code comment, which have to be laid out differently.
  const line = 'להריץ `/run()` (פעם אחת).'
  await writeFile(join(project, 'README.md'), `${line}\n`)
  await writeFile(join(project, 'run.ts'), `// ${line}\n`)
  await openChanges(page, await agent.createSession())
  const lineOf = (file: string) => fileOf(page, file).locator('[data-line-type="change-addition"][data-line]')
  /** Where the first and the last sign of a text stand. */
  const endsOf = (text: Locator) =>
    text.evaluate((element) => {
      // A line is made up of several text nodes, because its parts have their own colours. The
      // walker finds the first and the last of them, whatever elements lie between.
      const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
      const boxOf = (node: Node | null, at: number) => {
        const sign = document.createRange()
        sign.setStart(node!, at)
        sign.setEnd(node!, at + 1)
        return sign.getBoundingClientRect()
      }
      const first = boxOf(texts.nextNode(), 0)
      // The empty loop runs to the end. When nextNode finds nothing more, currentNode stays on the
      // last text, which is then measured without the white space at its end.
      while (texts.nextNode());
      return { first, last: boxOf(texts.currentNode, texts.currentNode.textContent!.trimEnd().length - 1) }
    })
  // In the code line, and in the piece of code within the prose, the last sign must stand to the
  // right of the first. Lines that were replaced have boxes without a place, for which the
  // difference is 0, so the poll goes on.
  for (const code of [lineOf('run.ts'), lineOf('README.md').getByText('/run()', { exact: true })]) {
    // The lines are drawn once more when their colours are known: those before have no place any more.
    await expect.poll(() => endsOf(code).then(({ first, last }) => last.x - first.x)).toBeGreaterThan(0)
  }
  const { first, last } = await endsOf(lineOf('README.md'))
  // The prose runs from right to left: its first sign stands further right than its last one.
  expect(first.x).toBeGreaterThan(last.x)

  // Starts just inside the right edge of the first sign and goes 39 pixels to the left, which is
  // forwards in this line.
  await page.mouse.move(first.right - 1, first.y + 8)
  await page.mouse.down()
  await page.mouse.move(first.right - 40, first.y + 8, { steps: 4 })
  await page.mouse.up()
  await page.getByRole('button', { name: 'Comment', exact: true }).click()
  await expect(fieldFor(page, 'Line 1')).toBeFocused()
})

test('from right to left a comment runs like the window, and not like the code around it', async ({
  page,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['one.txt'])
  await openChanges(page, await agent.createSession())
  await numberOf(page, 'one.txt', 10).click()
  await page.keyboard.type('Why?')
  await page.keyboard.press('Enter')
  await expect(cardFor(page, 'Line 10')).toContainText('Why?')
  // Takes effect with the reload. cardFor looks for an English label, so the card is found by its
  // words from there on.
  await page.evaluate(() => localStorage.setItem('morvalen.i18n.v1', '{"locale":"ar"}'))
  await page.reload()
  const file = page.getByRole('region', { name: 'one.txt' })
  await expect(file.getByRole('group').filter({ hasText: 'Why?' })).toHaveCSS('direction', 'rtl')
  // The line of code keeps its own direction. The comment within the same region must not take it
  // over, nor pass its own on to the line.
  await expect(file.locator('[data-line="10"]').last()).toHaveCSS('direction', 'ltr')
})

test('a comment on an older commit stays at its line, although the file has another name by now', async ({
  page,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['one.txt'])
  await git(project, 'mv', 'one.txt', 'first.txt')
  await openChanges(page, await agent.createSession())
  await expect(fileOf(page, 'first.txt')).toBeVisible()
  await panelOf(page).getByRole('button', { name: 'Shown changes' }).click()
  await page.getByRole('menuitemradio', { name: 'Commit' }).click()
  await numberOf(page, 'one.txt', 2).click()
  await page.keyboard.type('Why?')
  await page.reload()
  // Looked for within the region of the old name. A comment that followed the renaming, as those
  // on uncommitted changes do, would not be found there.
  await expect(fileOf(page, 'one.txt').getByRole('textbox', { name: 'Comment on Line 2' })).toHaveText('Why?')
})

test('comments go out in the order of their lines, and name the right ones although nobody saw the file change and move', async ({
  page,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['one.txt'])
  const session = await agent.createSession()
  await openChanges(page, session)
  // Written out of order on purpose of the check at the end: 12, 10, 13. The list in the composer
  // must put them as 10, 12, 13, so that its last entry is "Not this".
  for (const [line, text] of [
    [12, 'And this?'],
    [10, 'Why?'],
    [13, 'Not this'],
  ] as const) {
    await numberOf(page, 'one.txt', line).click()
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  // Some click twice everywhere, and by then the next one stands there.
  await chatOf(page).card.getByRole('button', { name: 'Review comments 3' }).click()
  // The second click must not remove the comment that moves up into the place of the removed one.
  // Two have to be left, as the sign on the collapsed file says.
  await page.getByRole('group', { name: 'Review comments' }).getByRole('button', { name: 'Remove', exact: true }).last().dblclick()
  await page.getByRole('button', { name: 'Collapse all' }).click()
  await expect(fileOf(page, 'one.txt').getByRole('img', { name: '2 comments' })).toBeVisible()

  await page.getByRole('button', { name: 'Close panel' }).click()
  await mkdir(join(project, 'lists'))
  await rename(join(project, 'one.txt'), join(project, 'lists/one.txt'))
  await writeFile(join(project, 'lists/one.txt'), `first\nsecond\n${numbered({ 10: 'ten', 12: 'twelve' })}`)
  await chatOf(page).field.press('Enter')
  const readComments = async () => {
    const { data } = await agent.client.message.list({ sessionID: session, order: 'asc' })
    // The comments reach the agent as synthetic messages beside the one that was typed. Their
    // first line names the file and the lines, and is all that is compared.
    return data.flatMap((message) => (message.type === 'synthetic' ? message.text.split('\n')[0] : []))
  }
  await expect
    .poll(readComments)
    .toEqual(['Comment on `lists/one.txt` lines 12-12:', 'Comment on `lists/one.txt` lines 12-12 in an earlier version of the file:'])
})

test('where a panel covers the chat, it says where a comment went, and what is typed next is the message', async ({
  page,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['one.txt'])
  await openChanges(page, await agent.createSession())
  // Narrow enough for the panel to lie over the chat. Sending the focus to the composer, as in a
  // wide window, would put it where nobody can see it.
  await page.setViewportSize({ width: 700, height: 900 })
  const { card, field } = chatOf(page)
  const writeIt = panelOf(page).getByRole('button', { name: 'Write it' })
  await numberOf(page, 'one.txt', 10).click()
  await page.keyboard.type('Why ten?')
  await page.keyboard.press('Enter')
  // The button has the focus, but typing on it must write into the message. The first letter
  // counts, too: the composer is compared with the whole of "so it is".
  await expect(writeIt).toBeFocused()
  await page.keyboard.type('so it is')
  await expect(field).toHaveText('so it is')
  await expect(card.getByRole('button', { name: /^Review comments/ })).toBeVisible()

  // Also in a file, behind which the changes are still drawn.
  await togglePanel(page, 'Files')
  await page.getByRole('treeitem', { name: 'one.txt' }).click()
  await page.locator('.cm-lineNumbers').getByText('3', { exact: true }).click()
  await page.keyboard.type('And three?')
  await page.keyboard.press('Enter')
  await expect(writeIt).toBeFocused()
  // Tells of both comments, the one from the changes and the one from the file, since they go out
  // with the same message.
  await expect(panelOf(page).getByRole('status').filter({ hasText: 'Write it' })).toContainText('2 comments')
  // As Windows reports a character that is written by AltGr.
  await writeIt.dispatchEvent('keydown', { key: '!', ctrlKey: true, altKey: true, modifierAltGraph: true })
  // Control and Alt are both reported as held, which looks like a shortcut. The sign has to be
  // written nevertheless, behind what was already there.
  await expect(field).toHaveText('so it is!')
})

test('files and rendered documents take comments, too', async ({ page, workspace: { project, agent } }) => {
  await writeFile(join(project, 'list.txt'), numbered())
  await writeFile(join(project, 'plan.md'), '# Plan\n\nFirst the **harbor** is counted.\n')
  // These stay behind the file, and draw its comments, too.
  await openChanges(page, await agent.createSession())
  await numberOf(page, 'list.txt', 3).waitFor()
  await togglePanel(page, 'Files')
  await page.getByRole('treeitem', { name: 'list.txt' }).click()
  // Exact, because "3" would otherwise be found in 13, 23 and 30 as well.
  const number = (line: number) => page.locator('.cm-lineNumbers').getByText(String(line), { exact: true })
  await number(3).click()
  await number(5).click({ modifiers: ['Shift'] })
  await fieldFor(page, 'Lines 3–5').fill('All of them')
  // Shift stretches the open comment from 3–5 to 2–5 instead of beginning another one. Its words
  // and the focus move along to the new range.
  await number(2).click({ modifiers: ['Shift'] })
  await expect(fieldFor(page, 'Lines 2–5')).toHaveText('All of them')
  await expect(fieldFor(page, 'Lines 2–5')).toBeFocused()
  await page.keyboard.press('Escape')
  await number(3).click()
  await expect(fieldFor(page, 'Line 3')).toBeFocused()
  // A second press on the same number closes a field that is still empty. With the double click
  // further down, the two presses come as one gesture and must leave the field open.
  await number(3).click()
  await expect(fieldFor(page, 'Line 3')).toBeHidden()
  // Whoever was writing in the file goes on there.
  const text = page.getByRole('textbox', { name: 'list.txt' })
  await text.click()
  await number(3).click()
  await fieldFor(page, 'Line 3').press('Escape')
  await expect(text).toBeFocused()
  await number(3).dblclick()
  await fieldFor(page, 'Line 3').fill('Not this one')
  await writeFile(join(project, 'list.txt'), `first\n${numbered()}`)
  await expect(fieldFor(page, 'Line 4')).toBeFocused()
  // Not even for a moment does it lose the focus: the next key may come just then.
  const losses = await page.evaluateHandle(() => {
    // The list is filled within the page, once for each frame in which nothing has the focus. The
    // handle keeps hold of it, so that jsonValue reads it as it is later and not as it was at the
    // start.
    const seen: number[] = []
    const look = (time: number) => {
      if (document.activeElement === document.body) seen.push(time)
      requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
    return seen
  })
  await writeFile(join(project, 'list.txt'), `first\n${numbered({ 2: 'two', 3: 'three', 4: 'four' })}`)
  await expect(page.locator('.cm-line', { hasText: 'three' })).toBeVisible()
  // Read only after the new text is drawn, as the list would be empty before that, too.
  expect(await losses.jsonValue()).toEqual([])
  await page.keyboard.type(' either')
  await page.keyboard.press('Enter')
  await expect(cardFor(page, 'Line 4')).toContainText('Not this one either')

  await page.getByRole('treeitem', { name: 'plan.md' }).click()
  await page.getByRole('paragraph').getByText('First the').click({ clickCount: 3 })
  await expect(page.getByRole('toolbar', { name: 'Selected text' })).toBeVisible()
  await page.keyboard.type('And then?')
  await expect(fieldFor(page, 'Line 3')).toHaveText('And then?')
  // The passage goes and comes back while somebody writes about it.
  const words = 'And so on. '.repeat(20).trim()
  // Runs on while the file is written twice: 219 signs at 12 ms each take more than two and a half
  // seconds. It is awaited only after the passage is back, and no sign may be missing then.
  const typing = page.keyboard.type(words, { delay: 12 })
  await writeFile(join(project, 'plan.md'), '# Plan\n')
  const note = page.getByText('These lines have changed since:')
  await expect(note).toBeVisible()
  await writeFile(join(project, 'plan.md'), '# Plan\n\nFirst the **harbor** is counted.\n')
  await expect(note).toBeHidden()
  await typing
  await expect(fieldFor(page, 'Line 3')).toHaveText(`And then?${words}`)
  await page.keyboard.press('Enter')
  // The line in list.txt and the passage in plan.md. "All of them" isn't among them any more,
  // since Escape closed it before it was saved.
  await expect(chatOf(page).card.getByRole('button', { name: 'Review comments 2' })).toBeVisible()
  await page.getByRole('paragraph').getByText('First the').click()
  await expect(cardFor(page, 'Line 3')).toContainText('And then?')

  await page.getByRole('treeitem', { name: 'list.txt' }).click()
  // The whole text stays selected while the comment is written. The focus has to go to the
  // composer after Enter, and not back to the file as it does after Escape.
  await text.press('ControlOrMeta+a')
  await page.getByRole('button', { name: 'Comment on the selected lines' }).click()
  await page.keyboard.type('Shorter')
  await page.keyboard.press('Enter')
  // In the file the next key would take the place of all that is selected.
  await expect(chatOf(page).field).toBeFocused()
})

test('side by side, the panel in which a comment was begun takes the keys, and the other one once the lines are gone there', async ({
  page,
  workspace: { project, agent },
}) => {
  await changeFiles(project, ['list.txt'])
  await page.setViewportSize({ width: 1440, height: 1100 })
  await openWindow(page, await agent.createSession())
  const files = page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: /^Files/ })
  await files.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  await files.click()
  await page.getByRole('treeitem', { name: 'list.txt' }).click()
  await togglePanel(page, 'Changes')
  await numberOf(page, 'list.txt', 9).waitFor()
  const below = page.getByLabel('Bottom panel', { exact: true })
  const fieldIn = (panel: Locator) => panel.getByRole('textbox', { name: 'Comment on Line 9' })

  await below.locator('.cm-lineNumbers').getByText('9', { exact: true }).click()
  // One comment, drawn in both panels at once. Only the field in the panel where the number was
  // clicked may take the focus.
  await expect(fieldIn(panelOf(page))).toBeVisible()
  await expect(fieldIn(below)).toBeFocused()
  await page.keyboard.type('Why')
  // Pressing a key on this field moves the focus to the upper panel, with the caret behind "Why".
  // The bottom panel has to take over from here.
  await fieldIn(panelOf(page)).press('ControlOrMeta+End')
  // This is the committed text again, so the file has no change left and its field goes from the
  // upper panel. The other field must take the focus and the caret, for " nine?" is typed without
  // a click.
  await writeFile(join(project, 'list.txt'), numbered())
  await expect(fieldIn(below)).toBeFocused()
  await page.keyboard.type(' nine?')
  await expect(fieldIn(below)).toHaveText('Why nine?')

  // The files are listed between this text and the next one that can be selected.
  await below.getByRole('button', { name: 'Show the file tree' }).click()
  await page.getByRole('treeitem', { name: 'README.md' }).click()
  await below.getByRole('heading', { name: 'Harbor' }).click({ clickCount: 3 })
  await page.getByRole('toolbar', { name: 'Selected text' }).getByRole('button', { name: 'Comment' }).click()
  await page.keyboard.type('Which?')
  await expect(fieldFor(page, 'Selected text')).toHaveText('Which?')
})

test.describe('with a finger', () => {
  // Set for the whole group, because the page is made with these options before a test begins.
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

  test('a tap on a line shows the button that begins a comment', async ({ page, workspace: { project, agent } }) => {
    skipFirefox(page, 'it takes no taps from tests')
    await changeFiles(project, ['one.txt'])
    await openChanges(page, await agent.createSession())
    // The line itself is tapped, not its number. A finger can't hover, so the tap has to bring up
    // the button that a pointer would show by passing over.
    await fileOf(page, 'one.txt').locator('[data-line="9"]').tap()
    await fileOf(page, 'one.txt').getByRole('button', { name: 'Comment on this line' }).tap()
    await expect(fieldFor(page, 'Line 9')).toBeFocused()
  })
})
