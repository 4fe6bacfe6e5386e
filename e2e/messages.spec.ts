/*
 * Covers the messages in the transcript: how they are drawn, folded, selected, quoted, copied and
 * saved, also while an answer is still being written. The agent plays scripted answers, and the
 * tests wait until it is idle unless the running turn is what they are about. Since quotes are
 * marked with CSS highlights and words are chosen by dragging, the helpers at the top read ranges
 * and measure text nodes instead of looking for elements. Several tests hold back a request, a
 * permission or the clock to reach a moment that would otherwise pass too quickly.
 */
import type { Locator, Page } from '@playwright/test'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { openChat, pressOnMessage, readPrompts } from './composer'
import { allowClipboard } from './engine'
import { expect, openWindow, test } from './workspace'

// The helpers below read the clipboard from within the page, which the browser refuses without
// this permission.
test.beforeEach(({ context }) => allowClipboard(context))

const answers = (page: Page) => page.getByRole('article', { name: 'Build' })
const prompts = (page: Page) => page.getByRole('article', { name: 'You' })
const clipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText())
/**
 * Reads the formatted form of what was copied, which lies beside the plain text. It rejects when
 * the clipboard holds an item without HTML, so it suits only places where some is expected.
 */
const copiedHtml = (page: Page) =>
  page.evaluate(async () => {
    const [copied] = await navigator.clipboard.read()
    return (await copied?.getType('text/html'))?.text()
  })
/**
 * A CSS highlight adds no elements to the page, so locators cannot see it. It is a set of ranges,
 * each of which turns into its text as a string. Without a registered highlight the list is empty.
 */
const marked = (page: Page) => page.evaluate(() => [...(CSS.highlights.get('mv-comment-mark') ?? [])].map(String))

/** Where these words of an element stand in the window. */
function findWords(element: Locator, words: string) {
  return element.evaluate((root, wanted) => {
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    while (walker.nextNode() && !walker.currentNode.nodeValue?.includes(wanted));
    const start = walker.currentNode.nodeValue!.indexOf(wanted)
    // A free range is measured here and the page's selection left alone, so looking for words
    // neither opens the toolbar nor disturbs what is already selected.
    const range = new Range()
    range.setStart(walker.currentNode, start)
    range.setEnd(walker.currentNode, start + wanted.length)
    const { left, right, top, height } = range.getBoundingClientRect()
    return { left, right, y: top + height / 2 }
  }, words)
}

async function dragOver(element: Locator, words: string): Promise<void> {
  const { mouse } = element.page()
  // Hovering scrolls the element into view first. The coordinates are taken after that, as they
  // would be out of date otherwise.
  await element.hover()
  const { left, right, y } = await findWords(element, words)
  // One pixel inside the words at both ends, so that the neighbouring letters stay out. Words from
  // 100 to 160 are pressed at 101 and released at 159.
  await mouse.move(left + 1, y)
  await mouse.down()
  await mouse.move(right - 1, y, { steps: 3 })
  await mouse.up()
}

/** Turns the wheel until a turn's work has folded: after the first step the chat may still grow. */
async function foldByGoingOn(activity: Locator): Promise<void> {
  // Each attempt scrolls down by up to 3000 pixels and gives the work half a second to fold,
  // before the next one begins. This goes on for ten seconds at most.
  await expect(async () => {
    await activity.page().mouse.wheel(0, 3000)
    await expect(activity).toHaveAttribute('aria-expanded', 'false', { timeout: 500 })
  }).toPass({ timeout: 10_000 })
}

test('a finished turn folds its work away; its answer is copied, linked, pinned and saved', async ({
  page,
  workspace: { agent, saveSettings },
}) => {
  await saveSettings({ uiFont: 'inter' })
  const session = await agent.createSession({ title: 'Round amounts' })
  // Each script must be over before the next is begun, so that three separate turns stand in the
  // chat. The later ones push the first further up.
  for (const script of ['edit', 'subagents', 'markdown']) {
    await agent.show(session, script)
    await agent.idle(session)
  }
  await openWindow(page, session)
  const activity = page.getByRole('button', { name: /^Activity Changed 2 files/ }).first()
  const earlierText = page.getByText('That left out a comma.')
  await expect(activity).toHaveAttribute('aria-expanded', 'false')
  // Counted and not merely hidden: folded work is not in the document at all, so a search of the
  // page would not find it either.
  await expect(earlierText).toHaveCount(0)
  await activity.press('Enter')
  await expect(earlierText).toBeVisible()
  await page.getByRole('button', { name: 'Show thinking' }).first().press('Space')
  await expect(page.getByRole('paragraph').filter({ hasText: 'so two files change' })).toBeVisible()
  await activity.click()
  await expect(earlierText).toHaveCount(0)

  const answer = answers(page).filter({ hasText: 'Amounts are now rounded' })
  await expect(answer.getByRole('group', { name: 'Changed files' })).toContainText(/scale\.mjs\+\d+.*settings\.json\+\d+/)
  await answer.getByRole('button', { name: 'Copy answer' }).press('Enter')
  // This button copies the final answer alone, as its Markdown source with the backticks. The menu
  // entry below copies the whole turn, including the remark about the comma that is folded away on
  // screen.
  await expect.poll(() => clipboard(page)).toBe('Amounts are now rounded to two decimals, in `morvalen-demo/recipes/scale.mjs`.')
  await answer.hover()
  await answer.getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Copy everything said in this turn' }).click()
  await expect.poll(() => clipboard(page)).toMatch(/^Scaled amounts.*comma.*now rounded/s)

  await answer.getByRole('button', { name: 'More actions' }).press('Enter')
  // The wait is set up before the click and awaited after it. A download that began in between
  // would be missed otherwise.
  const picture = page.waitForEvent('download')
  // It is drawn in the fonts of the page.
  const font = page.waitForRequest((request) => request.resourceType() === 'fetch' && request.url().endsWith('.woff2'))
  await page.getByRole('menuitem', { name: 'Save as image' }).click()
  await font
  expect((await picture).suggestedFilename()).toMatch(/^message-msg_\w+\.png$/)
  // A picture without the drawn text would be a small file, so the size stands in for a look at
  // its content.
  expect((await readFile(await (await picture).path())).length).toBeGreaterThan(5_000)

  await page.getByRole('tab', { name: 'Round amounts' }).click({ button: 'right' })
  const file = page.waitForEvent('download')
  await page.getByRole('menuitem', { name: 'Export as Markdown' }).click()
  await page.getByRole('button', { name: 'Export', exact: true }).click()
  expect((await file).suggestedFilename()).toBe('round-amounts.md')
  // Closing gives the focus back to the tab, and with it the next key.
  await expect(page.getByRole('dialog')).toHaveCount(0)
  const markdown = await readFile(await (await file).path(), 'utf8')
  // The s flag lets the dots run across lines, so the pattern checks the order of title, prompt
  // and tool call without fixing what lies between.
  expect(markdown).toMatch(/^# Round amounts\n\n## User.*Show edit.*- \*\*Edit File\*\* `morvalen-demo/s)
  expect(markdown).toMatch(/\n## Subagent: .+\n\n### User\n/)

  await answer.getByRole('button', { name: 'Keep in context' }).press('Enter')
  await expect(answer.getByRole('button', { name: 'Stop keeping in context' })).toHaveAttribute('aria-pressed', 'true')
  await answer.getByRole('button', { name: 'Copy link to message' }).press('Enter')
  await expect(page.getByText('Link copied')).toBeVisible()
  // Opens the copied address afresh, so both the jump to the message and the pinned state have to
  // come from what was stored.
  await page.goto(await clipboard(page))
  await answer.waitFor()
  await expect(answer).toBeInViewport()
  await expect(answer.getByRole('button', { name: 'Stop keeping in context' })).toBeAttached()
  // A fork keeps its own copy in mind.
  await answer.getByRole('button', { name: 'Fork from here' }).press('Enter')
  // The address changes when the fork is open. The locator of the answer then refers to the copy
  // in the new session.
  await expect(page).not.toHaveURL(new RegExp(session))
  await expect(answer.getByRole('button', { name: 'Stop keeping in context' })).toBeAttached()

  // A subagent's session has no composer, from which a revert could be taken back.
  const { data: children } = await agent.client.session.list({ parentID: session })
  await openWindow(page, children[0]!.id)
  // Waits until the prompt is there. On a page that is still loading, the count of zero in the
  // next line would pass at once and prove nothing.
  await expect(prompts(page).getByRole('button', { name: 'Copy message' })).toBeAttached()
  await expect(page.getByRole('button', { name: 'Revert to this message' })).toHaveCount(0)
})

test('a prompt that begins with a date shows all of it', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  // In Markdown a number with a full stop at the start of a line begins an ordered list, whose
  // marker hangs in the margin, where it can be cut off.
  await agent.prompt(session, '24. December is the last day')
  await agent.idle(session)
  await openChat(page, session)
  const prompt = prompts(page).first()
  const shown = await prompt.screenshot()
  // Nothing else is changed between the two pictures. If any part had been clipped, it would
  // appear now and the bytes would differ.
  await prompt.locator('[data-searched-text]').evaluate((words) => (words.style.overflow = 'visible'))
  expect((await prompt.screenshot()).equals(shown), 'nothing was cut off').toBe(true)
})

test('words that are marked in the middle of a message get no comment from the rest of it', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await writeFile(join(project, 'guide.md'), 'Boats leave at dawn.\n')
  const session = await agent.createSession()
  await agent.show(session, 'edit')
  await agent.idle(session)
  const { field } = await openChat(page, session)
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files', exact: true }).click()
  await page.getByRole('treeitem', { name: 'guide.md' }).click()
  const bar = page.getByRole('toolbar', { name: 'Selected text' })
  await field.click()
  await page.keyboard.type('Not')
  // Each pair gives the words to mark and what is typed after copying them. One passage is in the
  // chat and one in the open file. Appended to "Not", both rests together must give the text
  // expected in the message.
  for (const [words, rest] of [
    ['Amounts', ' these'],
    ['dawn', ' but those'],
  ] as const) {
    await dragOver(page.getByRole('paragraph').filter({ hasText: words }).first(), words)
    await expect(bar).toBeVisible()
    // Copying settles what the selection was for, so the letters typed next continue the message
    // and do not begin a comment.
    await page.keyboard.press('ControlOrMeta+c')
    await page.keyboard.type(rest)
    await expect(bar).toBeHidden()
  }
  await expect(field).toHaveText('Not these but those')
  // Whoever has written something else since means the marked words, whatever their comment begins with.
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Git' }).click()
  await page.getByRole('textbox', { name: 'Commit message' }).pressSequentially('Round')
  await dragOver(page.getByRole('paragraph').filter({ hasText: 'Amounts' }).first(), 'Amounts')
  await expect(bar).toBeVisible()
  // Here the words were marked after typing in another field and were not copied, so the same kind
  // of typing opens a comment, and the message stays as it was.
  await page.keyboard.type(' why?')
  await expect(page.getByRole('dialog', { name: 'Comment' })).toContainText('why?')
  await expect(field).toHaveText('Not these but those')
})

test('selected words become quotes, stay marked until they are sent, and lead back there', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  await agent.show(session, 'edit')
  await agent.idle(session)
  await openWindow(page, session)
  const sentence = page.getByRole('paragraph').filter({ hasText: 'Amounts are now rounded' }).first()
  const bar = page.getByRole('toolbar', { name: 'Selected text' })
  const comment = page.getByRole('dialog', { name: 'Comment' })

  await dragOver(sentence, 'Amounts')
  await expect(bar).toBeVisible()
  // Escape closes the toolbar without making a quote. The words are then marked again, which shows
  // that the same passage can be chosen once more.
  await page.keyboard.press('Escape')
  await expect(bar).toBeHidden()
  await dragOver(sentence, 'Amounts')
  await expect(bar).toBeVisible()
  await page.keyboard.press('ControlOrMeta+l')
  // Polled because the highlight is registered after the key press, in the page's own time. A
  // plain read could come too early.
  await expect.poll(() => marked(page)).toEqual(['Amounts'])

  await dragOver(sentence, 'two decimals')
  await expect(bar).toBeVisible()
  // No button is pressed: typing while words are marked opens the comment, and the first letter
  // must not get lost on the way into its field.
  await page.keyboard.type('Why two')
  await expect(comment.getByRole('textbox')).toHaveText('Why two')
  await page.keyboard.press('Enter')
  await expect.poll(() => marked(page)).toEqual(['Amounts', 'two decimals'])

  // Marked words have no element to hover over, so the pointer is moved to their measured place,
  // ten pixels from the left edge.
  const pointAt = async (words: string) => {
    const { left, y } = await findWords(sentence, words)
    await page.mouse.move(left + 10, y, { steps: 2 })
  }
  await pointAt('two decimals')
  await expect(comment).toHaveText('Why two')
  await comment.getByRole('button', { name: /Edit/ }).click()
  await page.keyboard.type(', not three?')
  await page.keyboard.press('Enter')
  await expect(comment).toHaveText('Why two, not three?')
  await pointAt('Amounts')
  await expect(comment).toHaveText('')
  await comment.getByRole('button', { name: /Remove/ }).click()
  await expect.poll(() => marked(page)).toEqual(['two decimals'])

  // A comment that is being written waits in the composer when a reload takes its field away.
  await dragOver(sentence, 'rounded')
  await expect(bar).toBeVisible()
  await page.keyboard.type('How?')
  await expect(comment.getByRole('textbox')).toHaveText('How?')
  // The comment was neither confirmed nor given up. The reload must turn it into a waiting quote,
  // with its mark in the text and "How?" as its words.
  await page.reload()
  await expect.poll(() => marked(page)).toEqual(['two decimals', 'rounded'])
  await pointAt('rounded')
  await expect(comment).toHaveText('How?')
  await comment.getByRole('button', { name: /Remove/ }).click()

  // Taken before sending, so that the new answer can be told from those already there.
  const answered = await answers(page).count()
  await page.getByRole('textbox', { name: 'Message' }).fill('Please explain')
  await page.keyboard.press('Enter')
  const prompt = prompts(page).filter({ hasText: 'Please explain' })
  await expect(prompt).toContainText('Quote from this chat: Why two, not three?')
  await expect(answers(page)).toHaveCount(answered + 1)
  // Marks belong to quotes that still wait in the composer. Once these are sent, nothing may stay
  // marked.
  await expect.poll(() => marked(page)).toEqual([])
  await expect(answers(page).last().getByRole('button', { name: 'Copy answer' })).toBeVisible()
  await prompt.getByRole('button', { name: /^Quote from this chat/ }).press('Enter')
  await expect(prompt.getByRole('button', { name: 'Show less' })).toBeFocused()
  await prompt.getByRole('button', { name: 'Show where it was said' }).click()
  // Asked every 50 milliseconds and not at the growing default intervals, so that a mark which
  // shows only for a short while is not missed.
  await expect.poll(() => marked(page), { intervals: [50] }).toEqual(['two decimals'])
  await expect(sentence).toBeInViewport()

  // A prompt that is forked or taken back returns to the composer with its quotes.
  const quotes = page.getByRole('button', { name: /^Quotes/ })
  await prompt.getByRole('button', { name: 'Fork from this message' }).press('Enter')
  await expect(prompt).toHaveCount(0)
  // The fork begins before this prompt, so the prompt is gone from the chat and stands in the
  // composer, with its quote and the mark that goes with it.
  await expect(quotes).toBeVisible()
  await expect.poll(() => marked(page)).toEqual(['two decimals'])
  await page.goBack()
  // The draft belongs to the fork. In the original session the prompt is still sent, so nothing
  // waits in its composer.
  await expect(quotes).toHaveCount(0)
  // In a fork the quoted message is a copy, and is found all the same.
  await answers(page).last().getByRole('button', { name: 'Fork from here' }).click()
  await expect(page).not.toHaveURL(new RegExp(session))
  await prompt.getByRole('button', { name: /^Quote from this chat/ }).click()
  await prompt.getByRole('button', { name: 'Show where it was said' }).click()
  await expect.poll(() => marked(page), { intervals: [50] }).toEqual(['two decimals'])
  // The revert happens in the fork as well, where the quote must return to the composer although
  // it points to a copied message.
  await prompt.getByRole('button', { name: 'Revert to this message' }).press('Enter')
  await expect(quotes).toBeVisible()
})

test('names and sums in a prompt stay as they were typed, also where it is pasted', async ({ page, workspace: { agent } }) => {
  // The raw string keeps the backslash. Asterisks and underscores would turn into emphasis if the
  // prompt were read as ordinary Markdown, and the path would lose its backslash.
  const typed = String.raw`Is 2*3*4 in __init__.py of C:\_old`
  const session = await agent.createSession()
  await agent.prompt(session, typed)
  await openWindow(page, session)
  // Three clicks mark the whole paragraph. The HTML that is copied has to contain the characters
  // as typed, since editors that take formatted text paste from there.
  await prompts(page).getByText(typed).click({ clickCount: 3 })
  await page.keyboard.press('ControlOrMeta+c')
  await expect.poll(() => copiedHtml(page)).toContain(typed)
})

test('pasted code keeps its lines and their indentation in a prompt, and wherever it is copied to from there', async ({
  page,
  workspace: { agent },
}) => {
  const code = 'def total(rows):\n    found = 0\n\n    for row in rows:\n        found += row\n\n    return found'
  // Reads both as YAML and as a Markdown list, whose hyphens become bullets while the lines below
  // them have to keep their indentation.
  const steps = '- name: Test\n  run: |\n    npm ci\n- name: Build'
  const session = await agent.createSession()
  await agent.prompt(session, `${code}\n\n${steps}`)
  await openWindow(page, session)
  // The text is unfolded first, as innerText follows what is laid out on screen.
  await prompts(page).getByRole('button', { name: 'Show full message' }).click()
  const text = prompts(page).locator('[data-markdown-content]')
  // Bullets are drawn and are not part of the text, so the hyphens are missing here. The list
  // takes two columns of indentation for itself: "npm ci" has four spaces in the source and two in
  // what is shown.
  const shown = `${code}\n\nname: Test\nrun: |\n  npm ci\nname: Build`
  await expect.poll(() => text.innerText()).toBe(shown)

  await text.evaluate((content) => getSelection()?.selectAllChildren(content))
  await page.keyboard.press('ControlOrMeta+c')
  // The plain form gives back the source with its hyphens and full indentation, unlike the text
  // read from the screen.
  await expect.poll(() => clipboard(page)).toBe(`${code}\n\n${steps}`)
  // Adds a bare editable element that stands for any other program with formatted text. Pasting
  // there uses the HTML, and the lines must come out as they looked in the prompt.
  await page.evaluate(() => {
    const letter = document.body.appendChild(document.createElement('div'))
    letter.id = 'letter'
    letter.contentEditable = 'true'
    letter.focus()
  })
  await page.keyboard.press('ControlOrMeta+v')
  await expect.poll(() => page.locator('#letter').innerText()).toBe(shown)
})

test('several messages are copied as their texts, without words and colours of the window', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  await agent.prompt(session, 'list files')
  await agent.idle(session)
  await agent.show(session, 'codesearch')
  await agent.idle(session)
  await openWindow(page, session)
  const copyChat = async () => {
    // Marks the rows of the chat with all their buttons, headers and times. What the page puts on
    // the clipboard has to leave those out.
    await page.locator('.mv-transcript-rows').evaluate((chat) => getSelection()?.selectAllChildren(chat))
    await page.keyboard.press('ControlOrMeta+c')
  }
  const activities = page.getByRole('button', { name: /^Activity/ })
  await expect(activities).toHaveCount(2)
  await activities.last().click()
  const call = page.getByRole('button', { name: /round to two decimals/ })
  // The second turn's work is open, but the call in it is still folded. Its header alone must not
  // appear in the copied text.
  await expect(call).toBeVisible()
  await copyChat()
  await expect
    .poll(() => clipboard(page))
    .toBe('list files\n\nThese are the files:\n\n- `README.md`\n\nShow codesearch\n\nThe result is scripted and says so.')
  // The style attribute and the line breaks are taken out before comparing, so that only the
  // structure of the paragraphs and the list counts.
  expect((await copiedHtml(page))?.replaceAll(/ style="white-space: pre-wrap"|\n/g, '')).toBe(
    '<p>list files</p><p>These are the files:</p><ul><li><code>README.md</code></li></ul>' +
      '<p>Show codesearch</p><p>The result is scripted and says so.</p>',
  )

  // What somebody has opened is not left out, and brings no colours along.
  await call.click()
  await copyChat()
  await expect.poll(() => clipboard(page)).toContain('toFixed')
  // With an opened call in the selection there is plain text and no HTML on the clipboard, so no
  // colours of the code can come along.
  expect(await page.evaluate(async () => (await navigator.clipboard.read())[0]?.types)).toEqual(['text/plain'])
})

test('a long prompt opens downwards, and its attachments open large', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  // The content travels inside the address itself, so the prompt needs no files on disk.
  const dataUrl = (type: string, content: Buffer) => `data:${type};base64,${content.toString('base64')}`
  const files = [
    { name: 'notes.txt', uri: dataUrl('text/plain', Buffer.from('Größe: 12')) },
    { name: 'icon.png', uri: dataUrl('image/png', await readFile('public/pwa-192.png')) },
  ]
  // Fourteen lines: one that names the attachment, twelve repeated ones and the end. That is long
  // enough for the prompt to be shown shortened.
  await agent.client.session.prompt({ sessionID: session, text: `See [notes.txt]\n${'and more\n'.repeat(12)}The end`, files })
  await agent.idle(session)
  await openWindow(page, session)
  const prompt = prompts(page)

  await prompt.getByRole('button', { name: 'notes.txt' }).click()
  await expect(page.getByRole('dialog')).toContainText('Größe: 12')
  await page.keyboard.press('Escape')
  await prompt.getByRole('button', { name: 'icon.png' }).click()
  await expect(page.getByRole('dialog').getByRole('img', { name: 'icon.png' })).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(page.getByRole('dialog')).toHaveCount(0)

  // Two clicks mark a word; one opens the whole.
  await prompt
    .getByText('and more')
    .first()
    .dblclick({ position: { x: 10, y: 10 } })
  // Proves that the double click marked a word. Had one of its clicks opened the prompt, the
  // button "Show full message" would be missing below.
  await expect.poll(() => page.evaluate(() => String(getSelection()).trim())).not.toBe('')
  const closed = (await prompt.boundingBox())!
  await prompt.getByRole('button', { name: 'Show full message' }).click()
  await expect.poll(async () => (await prompt.boundingBox())!.height).toBeGreaterThan(closed.height + 200)
  // With zero digits the two values may differ by less than half a pixel. The top edge stays where
  // it was, so the added height goes downwards.
  expect((await prompt.boundingBox())!.y).toBeCloseTo(closed.y, 0)
  await prompt.getByRole('button', { name: 'Copy message' }).click()
  await expect.poll(() => clipboard(page)).toMatch(/^See \[notes\.txt\]\nand more.*The end$/s)
})

test('a photo and a long log are fetched when somebody looks at them, and come back whole with their prompt', async ({
  page,
  workspace: { agent },
  expectedErrors,
}) => {
  // The aborted requests below show up as errors in the browser, and without this entry they would
  // count as unexpected.
  expectedErrors.push(/ERR_FAILED/)
  /** Once, for each file that is asked for next. */
  const breakLine = (files: number) => page.route(/\/sent-file\?/, (route) => route.abort(), { times: files })
  const session = await agent.createSession()
  const lengths: number[] = []
  // Must be registered before the chat opens, as a socket that exists already is not reported. It
  // notes the size of each frame that the page receives.
  page.on('websocket', (socket) => socket.on('framereceived', ({ payload }) => void lengths.push(payload.length)))
  const chat = await openChat(page, session)
  // Behind its end a picture may hold anything.
  const photo = Buffer.concat([await readFile('public/pwa-192.png'), Buffer.alloc(100_000)]).toString('base64')
  // The line is 17 characters long, so 5,000 of them make 85,000 bytes and 113,336 characters in
  // base64. The photo is larger still, with 100,000 bytes added behind its end.
  const log = Buffer.from('The tide turned.\n'.repeat(5_000)).toString('base64')
  const files = [
    { name: 'harbor.png', uri: `data:image/png;base64,${photo}` },
    { name: 'tides.txt', uri: `data:text/plain;base64,${log}` },
  ]
  // The first fetch of a file fails. The picture below must appear all the same, so the page has
  // to ask again. Its natural width of 192 shows that real image data arrived.
  await breakLine(1)
  await agent.client.session.prompt({ sessionID: session, text: 'What is this?', files })
  await expect(chat.prompts.getByRole('img', { name: 'harbor.png' })).toHaveJSProperty('naturalWidth', 192)
  // Either file alone would make a frame of more than 100,000 characters. Staying under 30,000
  // shows that the contents did not come over the socket with the prompt.
  expect(Math.max(...lengths)).toBeLessThan(30_000)
  await chat.prompts.getByRole('button', { name: 'tides.txt' }).click()
  await expect(page.getByRole('dialog')).toContainText('The tide turned.')
  await page.keyboard.press('Escape')
  await agent.idle(session)

  await pressOnMessage(chat.prompts, 'Revert to this message')
  await expect(chat.attachments.getByRole('img', { name: 'harbor.png' })).toBeVisible()
  // Takes the revert back, so the prompt returns to the chat and its files leave the composer. The
  // next revert can then run under different conditions.
  await chat.send('/redo ')
  await expect(chat.prompts).toHaveCount(1)
  await expect(chat.attachments).toHaveCount(0)
  // This time two requests fail, one for each file that the composer takes back. The message sent
  // afterwards must still carry both of them complete.
  await breakLine(2)
  await pressOnMessage(chat.prompts, 'Revert to this message')
  await expect(chat.attachments).toHaveCount(2)
  await chat.send('And now?')
  await expect.poll(() => readPrompts(agent, session)).toMatchObject([{ text: 'And now?', files: [{ data: photo }, { data: log }] }])
})

test('words of an answer stay in their line while it grows', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  // Five repetitions fill several lines, without which no word could change its line. The answer
  // contains a quoted paragraph, and that is measured.
  await agent.prompt(session, 'The boats come home in the evening when the light is low and the water is quiet. '.repeat(5))
  await agent.idle(session)
  await openWindow(page, session)
  const moved = await answers(page)
    .locator('blockquote p')
    .evaluate((paragraph) => {
      // The same words are measured a second time as a heading, since headings may wrap by other
      // rules than paragraphs.
      const heading = document.createElement('h2')
      heading.textContent = paragraph.textContent
      paragraph.after(heading)
      return [paragraph, heading].flatMap((block) => {
        const words = block.textContent.split(' ')
        const range = document.createRange()
        const lineOf = (word: number) => {
          const text = block.firstChild!
          // The offset of a word is the length of all words before it plus one space, or zero for
          // the first. In "The boats come" the third word has "The boats" before it, 9 characters,
          // and so begins at 10.
          range.setStart(text, words.slice(0, word).join(' ').length + Math.min(word, 1))
          range.setEnd(text, range.startOffset + 1)
          // Measured from the top of its block, so that the number does not change when the block
          // itself moves on the page.
          return Math.round(range.getBoundingClientRect().top - block.getBoundingClientRect().top)
        }
        // Taken from the complete text, before the filter below overwrites the block with its
        // shortened forms.
        const lines = words.map((_, word) => lineOf(word))
        return words.filter((_, last) => {
          // Plays the growth of the answer, one word more each time. A word is reported when, at
          // its arrival, any word up to it stands on another line than in the complete text.
          block.textContent = words.slice(0, last + 1).join(' ')
          return lines.slice(0, last + 1).some((line, word) => lineOf(word) !== line)
        })
      })
    })
  // An empty list means that no word jumped. On failure it names the words whose arrival moved
  // something.
  expect(moved).toEqual([])
})

test('while an answer streams no other message is drawn, and that one once an interval', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ model: 'steady' })
  await agent.show(session, 'commit-message')
  // A finished answer stands in the chat before the long one begins, so there is another message
  // that could be drawn by mistake.
  await agent.idle(session)
  await openWindow(page, session)
  await expect(answers(page)).toContainText('Commit message')
  await agent.show(session, 'stream seconds=40 rate=200')
  await expect(page.locator('[data-streaming-reply]')).toContainText('cools')

  const { all, streaming, milliseconds } = await page.evaluate(async () => {
    const counters = Reflect.get(window, '__morvalenStreamPerformance')
    type Entry = { metric: string; count: number }
    // A counter appears in the list with its first entry, so a missing one counts as zero.
    const count = (name: string) => (counters.getSnapshot().entries as Entry[]).find(({ metric }) => metric === name)?.count ?? 0
    const start = performance.now()
    counters.setEnabled(true)
    // Waits from frame to frame for 25 drawings. The time is taken inside the page, so the way
    // between test and browser does not distort it.
    while (count('ui.chat_message.render.streaming') < 25) await new Promise(requestAnimationFrame)
    const milliseconds = performance.now() - start
    return { all: count('ui.chat_message.render'), streaming: count('ui.chat_message.render.streaming'), milliseconds }
  })
  // The first counter covers all messages and the second the growing one. If they are equal, no
  // other message was drawn meanwhile.
  expect(all).toBe(streaming)
  // Allows one drawing per 60 milliseconds and two more for the edges of the measurement. After
  // 1,500 milliseconds that is at most 27, so 25 drawings need at least 1,380.
  expect(streaming).toBeLessThanOrEqual(milliseconds / 60 + 2)

  // The browser skips what a long answer said earlier. That keeps its room, its order, and only the end has the caret.
  const group = page.locator('[data-md-group]').first()
  await expect
    .poll(() =>
      group
        .locator('p')
        .first()
        .evaluate((text) => text.checkVisibility({ contentVisibilityAuto: true })),
    )
    .toBe(false)
  // Measured while the browser skips the content, to be compared with the height after the end. A
  // difference would make the text jump for the reader.
  const skippedHeight = (await group.boundingBox())!.height
  await expect(page.locator('[data-md-end]')).toHaveCount(1)

  await agent.client.session.interrupt({ sessionID: session })
  await expect(answers(page).last()).toContainText('Stopped before it was finished')
  await expect(page.locator('[data-streaming-reply]')).toHaveCount(0)
  expect((await group.boundingBox())!.height).toBeCloseTo(skippedHeight, 0)
  // Takes the first three letters of each block as its sign. The last block is left out because
  // the interruption may have cut it off.
  const beginnings = await answers(page)
    .last()
    .locator('[data-md-block]')
    .evaluateAll((blocks) => {
      return blocks
        .slice(0, -1)
        .map((block) => block.textContent.trim().slice(0, 3))
        .join(' ')
    })
  // The script repeats itself every five blocks, so the signs must come in whole rounds, at least
  // 13 of them, followed by up to four blocks of the next. A block that was lost, doubled or
  // misplaced breaks the pattern.
  expect(`${beginnings} `).toMatch(/^(The Flo Mix jsc The ){13,}(The (Flo (Mix (jsc )?)?)?)?$/)
})

test('a thought follows its end until the reader scrolls back in it', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ model: 'steady' })
  await openWindow(page, session)
  await agent.show(session, 'long-thought 1000')
  // The element that scrolls is recognised by having been scrolled. Before that none is found, and
  // the defaults give zeros, so the poll below simply asks again.
  const place = () =>
    page.locator('[data-reasoning-block-id] div').evaluateAll((elements) => {
      const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = elements.find((element) => element.scrollTop > 0) ?? {}
      return { top: scrollTop, toEnd: scrollHeight - clientHeight - scrollTop }
    })
  await expect.poll(async () => (await place()).top).toBeGreaterThan(200)

  const header = (await page.getByRole('button', { name: 'Hide thinking' }).boundingBox())!
  // The header lies above the thought, so a point below it is over the scrolling text. The wheel
  // then turns the thought and not the chat.
  await page.mouse.move(header.x + 200, header.y + 150)
  await page.mouse.wheel(0, -100)
  // The wheel accounts for about 100 pixels. More than 150 means that the text has already grown
  // without the view following.
  await expect.poll(async () => (await place()).toEnd).toBeGreaterThan(150)
  const { top } = await place()
  // The distance has to grow further while the top stays the same. This order matters: the
  // position is read first, and compared after more text has come.
  await expect.poll(async () => (await place()).toEnd).toBeGreaterThan(250)
  expect((await place()).top).toBe(top)
})

test('what the reader has opened in a running turn stays open when the turn ends', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  // The turn stops at a question and stays open, so there is no waiting for idle here. It ends
  // with the interruption further down.
  await agent.show(session, 'question')
  await openWindow(page, session)
  const thought = page.getByRole('paragraph').filter({ hasText: 'Asking is quicker' })
  const activity = page.getByRole('button', { name: /^Activity/ })
  await page.getByRole('button', { name: 'Show thinking' }).click()
  await expect(thought).toBeVisible()

  await agent.client.session.interrupt({ sessionID: session })
  // A finished turn normally folds its work away. It stays open here because the reader has opened
  // something in it, and a click still folds it.
  await expect(activity).toHaveAttribute('aria-expanded', 'true')
  await expect(thought).toBeVisible()
  await activity.click()
  await expect(thought).toHaveCount(0)
})

test('what the reader has opened in a running turn folds with the others once they have gone on to later answers', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession()
  await agent.show(session, 'question')
  await openWindow(page, session)
  await page.getByRole('button', { name: 'Show thinking' }).click()
  await agent.client.session.interrupt({ sessionID: session })
  const activity = page.getByRole('button', { name: /^Activity/ })
  await expect(activity).toHaveAttribute('aria-expanded', 'true')
  // These turns give later answers to go on to. Without them the end of the chat would be the
  // interrupted turn itself.
  for (const text of ['First', 'Second']) {
    await agent.prompt(session, text)
    await agent.idle(session)
  }
  await foldByGoingOn(activity)
})

test('what somebody has scrolled back to in a running turn stays there, also when the turn ends', async ({ page, workspace }) => {
  const { agent, project } = workspace
  // The run waits before each of its two commands.
  const permissions = [{ action: 'shell', resource: '*', effect: 'ask' }]
  // Written before the session is created, so that the rule to ask before shell commands holds for
  // its whole run.
  await writeFile(join(project, 'opencode.json'), JSON.stringify({ permissions }))
  const session = await agent.createSession()
  // Two short turns fill the chat, so that there is something to scroll back to.
  for (const prompt of ['First', 'Second']) {
    await agent.prompt(session, prompt)
    await agent.idle(session)
  }
  await openWindow(page, session)
  await agent.show(session, 'day')
  await expect(page.getByRole('dialog', { name: 'Permission needed' })).toBeVisible()
  const sentence = page.getByText('Scaled recipes show amounts')
  await sentence.hover()
  // A small turn of the wheel is enough to stop the chat from following its end. The sentence is
  // still in view and can be marked.
  await page.mouse.wheel(0, -60)
  await sentence.click({ clickCount: 3 })
  await expect(page.getByRole('toolbar', { name: 'Selected text' })).toBeVisible()
  const { y } = (await sentence.boundingBox())!
  // The agent writes its plan anew, whose former row stands above this one.
  const command = (await page.locator('[data-live-activity-content]').last().getByText('Shell Command').last().elementHandle())!
  // The handle stays with this one element. The locator would go over to the next command as soon
  // as one appears, and the places compared would belong to different rows.
  const { y: below } = (await command.boundingBox())!

  const listRequests = () => agent.client.permission.list({ sessionID: session })
  const allow = async () => {
    const [request] = await listRequests()
    // Allows this single request, so the second command asks again and the run stops once more,
    // which gives a quiet moment for measuring.
    await agent.client.permission.reply({ sessionID: session, requestID: request!.id, decision: 'once' })
  }
  await allow()
  // This text comes after the first command. Waiting for it keeps the count below from meaning the
  // request that has just been answered.
  await expect(page.getByText('so one change is enough')).toBeAttached()
  await expect.poll(async () => (await listRequests()).length).toBe(1)
  expect((await sentence.boundingBox())!.y).toBeCloseTo(y, 0)
  expect((await command.boundingBox())!.y).toBeCloseTo(below, 0)
  await allow()
  await expect(page.getByText('Scaled amounts are rounded')).toBeAttached()
  await agent.idle(session)
  // Folding and scrolling at the end of the turn would come shortly after it is idle. Measured at
  // once, the place might still be right by chance.
  await page.waitForTimeout(300)
  expect((await sentence.boundingBox())!.y).toBeCloseTo(y, 0)
  // The marked words must have survived as well, which they would not if their paragraph had been
  // drawn anew.
  expect(await page.evaluate(() => getSelection()!.toString())).toContain('Scaled recipes show amounts')
})

test('work that stayed open for somebody who had scrolled back folds in its place when pressed, and by itself once they have left', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession()
  const addTurns = async (...texts: string[]) => {
    for (const text of texts) {
      await agent.prompt(session, text)
      await agent.idle(session)
    }
  }
  await addTurns('First', 'Second')
  await openWindow(page, session)
  const activity = page.getByRole('button', { name: /^Activity/ }).last()
  // Ends a turn while the reader has scrolled back a little, which leaves its work open. It is
  // used twice, as the work then folds in one of two ways: by going on, or by a click.
  const readWhileItEnds = async () => {
    await agent.show(session, 'question')
    // The view must still follow the end at this point, as otherwise the turn of the wheel would
    // not be what stops it.
    await expect(page.getByRole('button', { name: 'Show thinking' }).last()).toBeInViewport()
    await activity.hover()
    await page.mouse.wheel(0, -60)
    await expect(page.getByRole('button', { name: 'Go to the latest message' })).toBeVisible()
    await agent.client.session.interrupt({ sessionID: session })
    await agent.idle(session)
    await expect(activity).toHaveAttribute('aria-expanded', 'true')
  }
  await readWhileItEnds()
  await foldByGoingOn(activity)

  // A new turn is needed, since the work of the first has just folded.
  await readWhileItEnds()
  // What follows fills most of the view.
  await addTurns('Third', 'Fourth')
  await expect(answers(page).last()).toContainText(/Fourth.*To work with/s)
  // Scrolls so that the header stands 50 pixels below the top of the chat. With the header at 400
  // and the chat beginning at 100, it scrolls by 250 and the header ends up at 150.
  await activity.evaluate((header) => {
    const node = header.closest('[data-scrollbar="chat"]')!
    node.scrollTop += header.getBoundingClientRect().top - node.getBoundingClientRect().top - 50
  })
  const { y } = (await activity.boundingBox())!
  await activity.click()
  await expect(activity).toHaveAttribute('aria-expanded', 'false')
  await page.waitForTimeout(300)
  // What folds away lies below the header. The turns that follow keep the chat long enough, so the
  // header has no reason to move.
  expect((await activity.boundingBox())!.y).toBeCloseTo(y, 0)
})

test('words that were selected and scrolled away take no keys from the message, until they are in sight again', async ({
  page,
  workspace: { agent },
}) => {
  const session = await agent.createSession()
  for (const prompt of ['First', 'Second', 'Third', 'Fourth']) {
    await agent.prompt(session, prompt)
    await agent.idle(session)
  }
  await openWindow(page, session)
  const bar = page.getByRole('toolbar', { name: 'Selected text' })
  const message = page.getByRole('textbox', { name: 'Message' })
  await dragOver(prompts(page).last(), 'Fourth')
  await expect(bar).toBeVisible()
  // The selection itself remains while it is out of view. The toolbar must go with the words and
  // return with them, as the turn back shows.
  await page.mouse.wheel(0, -700)
  await expect(bar).toBeHidden()
  await page.mouse.wheel(0, 700)
  await expect(bar).toBeVisible()
  await page.mouse.wheel(0, -700)
  await expect(bar).toBeHidden()
  // Marked words that are in sight would turn these letters into a comment. Here they are scrolled
  // away, so the typing belongs to the message.
  await page.keyboard.type('Go on')
  await expect(message).toHaveText('Go on')
})

test('a path that is selected while the answer is written can be copied after its end', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ model: 'steady' })
  await openWindow(page, session)
  await agent.prompt(session, 'Look:\n\n```text\n./README.md\n```')
  await expect(page.getByText('I cannot answer that')).toBeVisible()
  const line = answers(page).locator('.line').first()
  // The point lies within the name of the file. A double click marks the word there and stops at
  // the punctuation, so "README" is selected and not the whole path.
  await line.dblclick({ position: { x: 30, y: 8 } })
  await expect(page.getByRole('toolbar', { name: 'Selected text' })).toBeVisible()
  // The path turns into a button while the selection exists, which changes the elements around the
  // marked text. The selection must come through this unharmed.
  await expect(line.getByRole('button', { name: './README.md' })).toBeVisible()
  // The bar above the words looks for them in the next frame.
  await page.waitForTimeout(100)
  expect(await page.evaluate(() => getSelection()?.toString())).toBe('README')
})

test('words that are selected before the agent goes on to a tool can still be copied', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession({ model: 'steady' })
  await openWindow(page, session)
  // Within the page: the tool comes soon after the words.
  const selected = page.evaluate(
    () =>
      new Promise<boolean>((resolve) => {
        // Runs with each change of the document until the paragraph is there. It then stops
        // observing, so the words are selected once and the promise is settled once.
        const select = (_changes: unknown, observer: MutationObserver) => {
          const paragraph = [...document.querySelectorAll('p')].find(({ textContent }) => textContent.startsWith('Scaled recipes'))
          if (!paragraph) return
          observer.disconnect()
          // As the mouse does.
          if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
          getSelection()!.setBaseAndExtent(paragraph.firstChild!, 0, paragraph.firstChild!, 'Scaled'.length)
          // Tells whether the turn had no work on screen at the moment of selecting. The test has
          // a meaning only if this is true, so it is checked first below.
          resolve(document.querySelector('[data-live-turn-activity]') === null)
        }
        new MutationObserver(select).observe(document, { childList: true, characterData: true, subtree: true })
      }),
  )
  // The observer is started before the script runs, and its promise awaited afterwards. The
  // paragraph could not be caught otherwise.
  await agent.show(session, 'day')
  expect(await selected).toBe(true)
  // From here on the words stand among the turn's work.
  await expect(page.getByRole('button', { name: /^Activity/ })).toBeVisible()
  // The paragraph has moved into the activity by now. What is copied still has to be the six
  // letters that were marked before.
  await page.keyboard.press('ControlOrMeta+c')
  expect(await clipboard(page)).toBe('Scaled')
})

test('whoever copies from an answer writes on, also where the browser keeps the clipboard to itself', async ({
  page,
  workspace: { agent },
}) => {
  // As at every address without encryption.
  await page.addInitScript(() => Object.defineProperty(navigator, 'clipboard', { value: undefined }))
  const session = await agent.createSession()
  await agent.show(session, 'markdown')
  await agent.idle(session)
  let colour = () => {}
  const isColouring = new Promise<void>((resolve) => (colour = resolve))
  // Holds back the script that colours code until colour is called. The answer is thus copied in
  // its plain form and drawn again right afterwards.
  await page.route('**/highlight-worker*', (route) => isColouring.then(() => route.continue()))
  await openWindow(page, session)
  const button = page.getByRole('button', { name: 'Copy code' }).first()
  // In milliseconds.
  const timeSaid = button.evaluate(
    (element: HTMLElement) =>
      new Promise<number>((resolve) => {
        let start = 0
        // The first change sets the title to "Copied" and starts the time, the next one ends it.
        // The observer sits on this very element, so a button that was replaced by the new drawing
        // would not report its second change.
        const note = () => (element.title === 'Copied' ? (start = performance.now()) : resolve(performance.now() - start))
        new MutationObserver(note).observe(element, { attributeFilter: ['title'] })
      }),
  )
  await button.click()
  await expect(page.getByRole('button', { name: 'Copied' })).toBeVisible()
  // With its colours the answer is drawn anew.
  colour()
  // Typed without a click into the field. Copying must have given the focus to the message, and
  // drawing the answer anew must not take it away.
  await page.keyboard.type('What is it for?')
  await expect(page.getByRole('textbox', { name: 'Message' })).toHaveText('What is it for?')
  // The word must stay readable for nearly two seconds, even though the colours arrive in the
  // meantime.
  expect(await timeSaid).toBeGreaterThan(1_900)
})

test('what is typed for a new session stays while the answer it begins with leaves the page', async ({ page, workspace: { agent } }) => {
  const session = await agent.createSession()
  await agent.show(session, 'edit')
  await agent.idle(session)
  await openWindow(page, session)
  await page.getByRole('button', { name: 'More actions' }).last().click()
  await page.getByRole('menuitem', { name: 'Start a new session from this answer' }).click()
  const instructions = page.getByRole('textbox', { name: 'Instructions' })
  await instructions.fill('Go on from here')
  const answer = page.getByText('Amounts are now rounded to two decimals')
  // These answers make the chat so long that the one the dialog was opened from is no longer kept
  // in the document.
  for (let run = 0; run < 6; run += 1) await agent.show(session, 'markdown')
  // On a busy machine the view may stay at the answer that the dialog belongs to.
  const conversation = page.getByRole('region', { name: 'Conversation', includeHidden: true })
  // Scrolls to the end again in each attempt, because the chat may still grow and leave the view
  // short of it. It ends when the answer has really left the document.
  await expect(async () => {
    await conversation.evaluate((element) => element.scrollTo(0, element.scrollHeight))
    await expect(answer).not.toBeAttached({ timeout: 1_000 })
  }).toPass()
  // The dialog was opened from that answer. If it depended on the answer's element, it would have
  // gone with it, and the text too.
  await expect(instructions).toHaveValue('Go on from here')
})

test('a chat in the side panel opens its files in the panels on screen, also those of another folder', async ({ page, workspace }) => {
  const { agent, project } = workspace
  // A folder next to the project and not inside it, so that a path relative to one cannot be found
  // in the other.
  const elsewhere = join(dirname(project), 'elsewhere')
  await mkdir(elsewhere)
  const [main, beside] = await Promise.all([agent.createSession(), agent.createSession({ directory: elsewhere })])
  await agent.show(beside, 'edit')
  await agent.idle(beside)
  await openWindow(page, main)
  // Added after the first opening, so it takes effect with the reload and runs ahead of the page's
  // own scripts. It changes a stored record, which that first opening has to have written.
  await page.addInitScript(
    ([directory, id, targetDirectory]) => {
      const record = JSON.parse(localStorage.getItem('ui-store') ?? '')
      const tabs = [{ mode: 'chat', dedupeKey: `session:${id}`, targetDirectory }]
      // The entry is filed under the folder of the main session, while the tab itself names the
      // folder that its chat belongs to. The relative path clicked below has to be resolved
      // against the second.
      record.state.contextPanelByDirectory = { [directory]: { isOpen: true, tabs } }
      localStorage.setItem('ui-store', JSON.stringify(record))
    },
    [project, beside, elsewhere] as const,
  )
  await page.reload()
  const panel = page.getByRole('region', { name: 'Right panel' })
  // Clicked within the panel, where the other session is shown. The file must open there too, as
  // the content in the next line confirms.
  await panel.getByRole('button', { name: 'morvalen-demo/recipes/scale.mjs' }).click()
  await expect(panel.getByRole('textbox', { name: 'scale.mjs' })).toContainText('const decimals = 2')
})

test('in a window that stays open overnight, messages of the day before say so', async ({ page, workspace }) => {
  const { agent } = workspace
  const session = await agent.createSession()
  await agent.prompt(session, 'Good evening')
  await agent.idle(session)
  // Installed before the window opens, so that the page reads its idea of today, and any timer for
  // the change of day, from this clock.
  await page.clock.install()
  await openWindow(page, session)
  // The prefix is optional in the pattern, so the same locator finds the times before and after
  // midnight. They are one for the prompt and one for the answer.
  const times = page.getByText(/^(Yesterday, )?\d+:\d+ [AP]M$/)
  await expect(times).toHaveText([/^\d/, /^\d/])
  // There is no reload after the jump: the labels that are already on screen have to change by
  // themselves.
  await page.clock.fastForward('24:00:00')
  await expect(times).toHaveText([/^Yesterday/, /^Yesterday/])
})
