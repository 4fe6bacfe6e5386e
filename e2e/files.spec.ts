/*
 * Drives the app in a browser against a project directory on the disk and compares two things:
 * what the page shows and what text the file ends up with. The usual path is that files are
 * written into the project, a session opens with the Files panel beside its chat, a row of the
 * tree opens a file, and then keys, presses or writes from outside follow. The helpers at the top
 * take that path, and unsaved text is observed through the drafts that the browser keeps. Where
 * the outcome depends on an order of events, a test holds back, refuses or awaits requests, so
 * that the order is fixed and not left to chance. Patterns go into expectedErrors before the
 * failing requests that they allow for.
 */
import type { Locator, Page } from '@playwright/test'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expectNoBarriers } from './barriers'
import { chatOf } from './composer'
import { compose } from './input-method'
import { readKeptDrafts } from './kept-drafts'
import { panelOf, togglePanel } from './panels-and-settings'
import { servePages } from './served-pages'
import { addOtherWork, addProject, expect, git, openWindow, test, type Workspace } from './workspace'

// Files beside the chat, from the answer that names one to the text on the disk.

const editorOf = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * Without `exact`, Playwright matches a part of the name and ignores case, so a row is still found
 * when its accessible name holds more than the file name. The editor above is looked up by its
 * whole name.
 */
const row = (page: Page, name: string) => page.getByRole('treeitem', { name })

/** At a chat of the project, with its files beside it. */
async function openFiles(page: Page, { agent }: Workspace): Promise<string> {
  // The session has to exist before the window can open at it. Its id goes back to the caller,
  // because a test with several windows opens the same chat in each of them.
  const session = await agent.createSession()
  await openWindow(page, session)
  await togglePanel(page, 'Files')
  return session
}

/**
 * The file must already be open for editing. The click brings the focus and may land anywhere in
 * the text; the key then moves the cursor to the very start, so the result doesn't depend on where
 * the middle of the editor is. The cursor stays behind the typed text.
 */
async function typeAtStart(page: Page, name: string, text: string): Promise<void> {
  await editorOf(page, name).click()
  await page.keyboard.press('ControlOrMeta+Home')
  await page.keyboard.type(text)
}

/** Nobody opens another window as soon after the last key as a test does. */
async function untilKept(page: Page, text: string): Promise<void> {
  // Compares whole drafts: toContain looks for an equal element in the list, not for a part of a
  // string. The line end of the file is cut off first, so a draft of "one base\n" answers to "one
  // base". Polling is needed because a draft is stored some time after the key.
  await expect.poll(async () => (await readKeptDrafts(page)).map((draft) => draft.text?.trimEnd())).toContain(text)
}

/** In "boats.ts" stands "one base", where the disk has "base". Answers the session beside it. */
async function leaveUnsaved(page: Page, workspace: Workspace): Promise<string> {
  // Comes before anything is typed. With automatic saving the words would reach the disk as soon
  // as the focus leaves the editor, and no unsaved text would be left for the other windows to
  // find.
  await workspace.saveSettings({ autoSaveEnabled: false })
  await writeFile(join(workspace.project, 'boats.ts'), 'base\n')
  const session = await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  await typeAtStart(page, 'boats.ts', 'one ')
  // A second window can find the text only once it is stored, so the helper doesn't return before
  // that.
  await untilKept(page, 'one base')
  return session
}

/** The next notice gets a press on each of its buttons at once: somebody has aimed at the text that stood there. */
async function pressWhatComes(page: Page): Promise<void> {
  // The evaluation ends as soon as the observer is in place, so this has to be called before the
  // event that brings the notice. The observer lives in the document and would be gone after a
  // reload.
  await page.evaluate(() => {
    const observer = new MutationObserver(() => {
      const buttons = document.querySelectorAll<HTMLElement>('[role="alert"] button')
      // Disconnected before the presses, since these change the document too and would otherwise
      // set off another round of presses on whatever comes next.
      if (buttons.length > 0) observer.disconnect()
      for (const button of buttons) button.click()
    })
    observer.observe(document.body, { childList: true, subtree: true })
  })
}

test('an answer leads to the line it names, and a change there is saved in the form of the file', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  await agent.show(session, 'markdown')
  await agent.idle(session)
  const file = join(project, 'morvalen-demo/recipes/scale.mjs')
  await agent.show(session, 'edit')
  await agent.idle(session)
  // The first line begins with a byte order mark, and the lines are joined with CRLF below. Both
  // have to be in the file again after the save, although the change is made in the third line.
  const [first, second, third] = ['\uFEFFconst one = 1', 'const two = 2', 'const three = 3']
  await writeFile(file, [first, second, third, ''].join('\r\n'))

  await openWindow(page, session)
  // The number after the colon is the line. The cursor lands at its beginning, so "export " typed
  // without another click turns "const three = 3" into "export const three = 3".
  await page.getByText('morvalen-demo/recipes/scale.mjs:3').click()
  await expect(editorOf(page, 'scale.mjs')).toBeFocused()
  await page.keyboard.type('export ')
  await page.keyboard.press('ControlOrMeta+s')
  await expect.poll(() => readFile(file, 'utf8')).toBe([first, second, `export ${third}`, ''].join('\r\n'))
  await expectNoBarriers(panelOf(page))

  // Whoever looks the line up in the middle of a message writes on in that, however long they read.
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('Export')
  // The pauses before and after the press give a late move of the focus time to happen. Without
  // them the keys might be typed before the file could take them, and the test would pass by being
  // quick.
  await page.waitForTimeout(700)
  await page.getByText('morvalen-demo/recipes/scale.mjs:3').click()
  await page.waitForTimeout(700)
  // Typed without a click into the field: the text can only continue "Export" if the field has
  // kept both the focus and its cursor at the end.
  await page.keyboard.type(' two as well')
  await expect(field).toHaveText('Export two as well')
  await page.getByText('morvalen-demo/recipes/scale.mjs:3').click()
  await page.keyboard.press('Enter')
  await expect(field).toBeFocused()
})

test('marked rows of a table are copied whole, also those that are not in the page', async ({ page, context, workspace }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  // Longer than what is drawn of a table.
  const lines = Array.from({ length: 2_400 }, (_, row) => `pier ${row};${row},5`)
  // Every line has two cells, such as "pier 3" and "3,5". The semicolon separates them, so the
  // comma belongs to the number and must not split it.
  await writeFile(join(workspace.project, 'tides.csv'), lines.join('\n'))
  await openFiles(page, workspace)
  await row(page, 'tides.csv').click()
  const cell = (name: string) => page.getByRole('cell', { name, exact: true })
  const expectCopied = async (copied: string[]) => {
    await page.keyboard.press('ControlOrMeta+c')
    // The clipboard is expected to hold tabs between cells and line feeds between rows, whatever
    // separates the cells in the file. It is polled because the copy may arrive after the key
    // press has returned.
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(copied.join('\n').replaceAll(';', '\t'))
  }

  await cell('pier 3').click()
  await page.mouse.wheel(0, 6_000)
  // Row 4 lies inside the range that is about to be marked and is no longer in the document. This
  // proves that the copy can't be collected from the drawn rows.
  await expect(cell('pier 4')).toHaveCount(0)
  await cell('pier 220').click({ modifiers: ['Shift'] })
  // The end of slice is exclusive: 3 to 221 gives the rows 3 to 220, which are 218 lines, both
  // clicked rows included.
  await expectCopied(lines.slice(3, 221))
  await page.keyboard.press('ControlOrMeta+a')
  await expectCopied(lines)
})

test('in a file that mixes its line ends, keys and clicks at the end of a line mean that line', async ({ page, workspace }) => {
  const file = join(workspace.project, 'mixed.ts')
  await writeFile(file, 'one\r\n\r\ntwo\nthree\r\n')
  await openFiles(page, workspace)
  await row(page, 'mixed.ts').dblclick()
  const lines = editorOf(page, 'mixed.ts').locator('.cm-line')
  // The click goes to the middle of the line's box, far to the right of the three letters, and so
  // means the end of the line. The "!" has to land before the line end, not behind it or inside
  // it.
  await lines.first().click()
  await lines.first().click()
  await page.keyboard.type('!')
  // Without a selection, copying means the whole line.
  const keys = ['End', 'End', '?', 'ControlOrMeta+c', 'ControlOrMeta+v', 'ArrowRight', 'Home', '>', 'End', 'Delete', 'ControlOrMeta+s']
  // After the "?" the first line reads "one!?". Copying it without a selection and pasting puts a
  // copy above it, and the cursor stays at the end of the lower one. ArrowRight must cross its
  // CRLF in one step to the empty line, where ">" is typed. Delete then removes the whole CRLF of
  // that line and pulls "two" up to it.
  for (const key of keys) await page.keyboard.press(key)
  // The pasted line gets a plain line feed, while the lines that were there keep the ends they
  // had: CRLF after the lower "one!?" and after "three", a line feed after "two".
  await expect.poll(() => readFile(file, 'utf8')).toBe('one!?\none!?\r\n>two\nthree\r\n')
})

test('a press left of the text means the text beside it, and only one on a mark folds', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'letter.md'), `# Dear Ada\n${'word '.repeat(200)}\nYours\n`)
  await openFiles(page, workspace)
  await row(page, 'letter.md').dblclick()
  await page.getByRole('button', { name: 'Switch to edit mode' }).click()
  const editor = editorOf(page, 'letter.md')
  // Each of the three texts picks its line of the editor. The middle one is a single line of a
  // thousand characters, which wraps into several rows.
  const [title, paragraph, end] = ['Dear Ada', 'word', 'Yours'].map((text) => editor.locator('.cm-line', { hasText: text }))
  await end!.click()
  // The left edge of the line is where the text begins, so x minus a few pixels lies in the
  // columns beside it. The box covers all wrapped rows, so five pixels above its lower edge is the
  // last of them.
  const { x, y, height } = (await paragraph!.boundingBox())!
  // Its last row, in each of the two columns between number and text.
  for (const [left, letter] of [
    [8, 'B'],
    [18, 'A'],
  ] as const) {
    await page.mouse.click(x - left, y + height - 5)
    await page.keyboard.type(letter)
  }
  // Both presses mean the start of the same wrapped row. "B" is typed there first, then "A" at the
  // same place, hence "AB". At least twenty words before it prove that the press meant the last
  // row and not the start of the whole line.
  await expect(paragraph!).toHaveText(/^(word ){20,}AB(word )+$/)

  const [from, to] = [(await end!.boundingBox())!, (await title!.boundingBox())!]
  // Drags from beside the last line up to beside the title. The way ends on the title's mark, and
  // still nothing may fold, because the press did not begin there.
  await page.mouse.move(x - 8, from.y + 5)
  await page.mouse.down()
  await page.mouse.move(x - 8, to.y + 5, { steps: 3 })
  await page.mouse.up()
  await expect(paragraph!).toBeVisible()
  await page.keyboard.type('To ')
  // The drag has marked everything from the start of the title to the start of "Yours", so the
  // typed "To " replaces the title and the paragraph and leaves the last line.
  await expect(editor).toHaveText('To Yours')
  await page.keyboard.press('ControlOrMeta+z')
  // The same spot as the end of the drag, now as a plain press on the title's mark: this one
  // folds, and the paragraph below the heading disappears.
  await page.mouse.click(x - 8, to.y + 5)
  await expect(paragraph!).toBeHidden()
  await expect(editor).toBeFocused()
})

test('a letter wraps its lines whatever its name ends with, and code without an ending does not', async ({ page, workspace }) => {
  // The value says whether lines are expected to wrap. "Letter to Mr. Smith" has a dot, so what
  // follows it could be taken for a file ending, and "Jenkinsfile" is code that has none.
  const wraps = { 'Letter to Mr. Smith': true, 'Letter home': true, Jenkinsfile: false }
  for (const name of Object.keys(wraps)) await writeFile(join(workspace.project, name), 'far '.repeat(200))
  await openFiles(page, workspace)
  for (const [name, isWrapped] of Object.entries(wraps)) {
    await row(page, name).dblclick()
    const scroller = page.locator('.cm-scroller', { has: editorOf(page, name) })
    // When lines wrap, nothing sticks out to the right and both widths are equal. The 800
    // characters in one line make the two differ otherwise. The name is passed as the message, to
    // show which of the three files failed.
    await expect.poll(() => scroller.evaluate((element) => element.scrollWidth === element.clientWidth), name).toBe(isWrapped)
  }
})

test('neither the first letter nor selected words nor a save move the text, however narrow its panel is', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'harbor-master.md'), '')
  await openFiles(page, workspace)
  await row(page, 'harbor-master.md').dblclick()
  const editor = editorOf(page, 'harbor-master.md')
  const save = page.getByRole('button', { name: 'Save', exact: true })
  // The upper edge of the editor is the measure: a bar that appears above the text, or one that
  // breaks into a second row, would push it down.
  const top = async () => (await editor.boundingBox())!.y
  for (const width of [1440, 960, 900, 700, 360]) {
    await page.setViewportSize({ width, height: 900 })
    await editor.click()
    // Measured anew for each width, since the layout may differ from one to the next. Within one
    // width the value has to stay the same to the pixel through typing, selecting and saving.
    const before = await top()
    await page.keyboard.type('Sail')
    await expect(save).toBeVisible()
    expect(await top(), `with a letter, ${width} wide`).toBe(before)
    // Selects from the cursor back to the start of the line, which makes the button for adding the
    // selection appear beside the Save button. That is the fullest state of the bar.
    await page.keyboard.press('Shift+Home')
    await expect(page.getByRole('button', { name: 'Add selection to message' })).toBeVisible()
    expect(await top(), `with selected words, ${width} wide`).toBe(before)
    await page.keyboard.press('ControlOrMeta+s')
    await expect(save).toBeHidden()
    expect(await top(), `saved, ${width} wide`).toBe(before)
  }
  // Whoever saves by the mouse writes on there.
  await page.setViewportSize({ width: 1440, height: 900 })
  await editor.click()
  await page.keyboard.type('Row')
  await save.click()
  await expect(save).toBeHidden()
  // No click into the editor after the press on Save: the words arrive there only if the press has
  // left the cursor where it was or brought it back.
  await page.keyboard.type(' on')
  await expect(editor).toContainText('Row on')
})

test('after the end of a long line the next one is in sight from its first letter', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'wide.ts'), `const far = '${'far '.repeat(80)}'\n  short\n`)
  await openFiles(page, workspace)
  await row(page, 'wide.ts').dblclick()
  const editor = editorOf(page, 'wide.ts')
  // The editor's text doesn't scroll itself; the element around it does, so its offset is read
  // there.
  const fromLeft = () => editor.evaluate((content) => content.closest('.cm-scroller')!.scrollLeft)
  await editor.click()
  await page.keyboard.press('ControlOrMeta+Home')
  await page.keyboard.press('End')
  await expect.poll(fromLeft).toBeGreaterThan(500)
  await page.keyboard.press('ArrowDown')
  // The cursor would already be visible at the end of "short" with some offset left. Zero demands
  // more: the view goes all the way back, so that the line can be read from its first letter.
  await expect.poll(fromLeft).toBe(0)
})

test('unsaved text survives a change by somebody else, a reload and a deletion, and the user decides', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // The 409 comes from saving over a text that has changed on the disk meanwhile, the 404 from
  // asking for the file after it was deleted.
  expectedErrors.push(/404 \(Not Found\)/, /409 \(Conflict\)/)
  const file = join(workspace.project, 'README.md')
  await openFiles(page, workspace)
  await row(page, 'README.md').dblclick()
  await page.getByRole('button', { name: 'Switch to edit mode' }).click()
  // The text has yet to come.
  await page.keyboard.type('Mine. ')
  // The words were typed before the file had been read. They must have waited for it and now stand
  // before its text, in an editor that has the focus.
  await expect(editorOf(page, 'README.md')).toBeFocused()
  await expect(editorOf(page, 'README.md')).toContainText('Mine. # Harbor')
  // Set up before the file is changed, so that the buttons are pressed in the moment the notice
  // appears. None of these presses may decide anything: the notice is still there afterwards, with
  // the user's text.
  await pressWhatComes(page)
  await writeFile(file, 'Theirs.\n')
  const changed = page.getByText('was changed on the disk')
  await expect(changed).toBeVisible()
  // The reload throws away everything the page has in memory. The text and the open question have
  // to come back from what the browser has stored.
  await page.reload()
  await expect(changed).toBeVisible()
  await expect(editorOf(page, 'README.md')).toContainText('Mine. # Harbor')

  await page.getByRole('button', { name: 'Load from disk' }).click()
  await expect(editorOf(page, 'README.md')).toContainText('Theirs.')
  // Loading from the disk is a step like any other for undo. Taking it back restores the user's
  // words and with them the question, while the file itself stays as the others wrote it.
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(changed).toBeVisible()
  expect(await readFile(file, 'utf8')).toBe('Theirs.\n')
  await page.getByRole('button', { name: 'Keep mine' }).click()
  await expect.poll(() => readFile(file, 'utf8')).toBe('Mine. # Harbor\n')

  await typeAtStart(page, 'README.md', 'Again. ')
  // The place is taken before the file is deleted and compared after the notice has come, which
  // therefore must not push the text down.
  const place = await editorOf(page, 'README.md').boundingBox()
  await rm(file)
  await expect(page.getByRole('button', { name: 'Save it again' })).toBeVisible()
  expect((await editorOf(page, 'README.md').boundingBox())?.y).toBe(place?.y)
  await page.getByRole('button', { name: 'Save it again' }).click()
  // The file doesn't exist until it has been saved again. Turning the failed read into null gives
  // the poll an ordinary value to wait past, where an exception would end the test.
  await expect.poll(() => readFile(file, 'utf8').catch(() => null)).toBe('Again. Mine. # Harbor\n')
  await expect(editorOf(page, 'README.md')).toBeFocused()
})

test('half a word is not saved because a page beside it takes the focus, and all of it is when its writer leaves', async ({
  page,
  workspace,
}) => {
  // The served page does nothing until it gets a message and then pulls the focus into its own
  // input. This lets the test choose the moment, in the middle of a word.
  const site = await servePages({
    '/': `<input><script>addEventListener('message', () => document.querySelector('input').focus())</script>`,
  })
  const file = join(workspace.project, 'shop.css')
  await writeFile(file, '')
  await openFiles(page, workspace)
  await row(page, 'shop.css').dblclick()
  // The browser is moved to the bottom panel first. In the same panel it would cover the editor,
  // and the two have to be visible at the same time.
  await page
    .getByRole('navigation', { name: 'Panels' })
    .getByRole('button', { name: /^Browser/ })
    .click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  await togglePanel(page, 'Browser')
  await page.getByRole('combobox', { name: 'Address' }).fill(site.address)
  await page.keyboard.press('Enter')
  const frame = page.locator('iframe[title="Page"]')
  await expect(frame.contentFrame().getByRole('textbox')).toBeVisible()

  const written: string[] = []
  // Collects the text of each write request. The file on the disk shows only the last state, so a
  // save of half the word that was soon replaced would go unnoticed without this list.
  page.on('request', (request) => request.url().includes('/api/fs/write') && written.push(request.postDataJSON().content))
  const editor = editorOf(page, 'shop.css')
  await editor.click()
  await page.keyboard.type('--basket-')
  // Runs in the app's page with the frame's element. The listener is in place before the message
  // is sent, so the next focusin can't be missed, and the test goes on typing only after it.
  const comesBack = (element: HTMLIFrameElement) =>
    new Promise<void>((resolve) => {
      addEventListener('focusin', () => resolve(), { once: true })
      element.contentWindow?.postMessage({}, '*')
    })
  await frame.evaluate(comesBack)
  // There is no click before the second half. It continues the word only if the editor has the
  // focus again after the page beside it took it.
  await page.keyboard.type('radius')
  await chatOf(page).field.click()
  await expect.poll(() => readFile(file, 'utf8')).toBe('--basket-radius')
  // Exactly one write with the whole word: the loss of focus to the frame caused none, and the
  // press on the message field caused the one.
  expect(written).toEqual(['--basket-radius'])
  site.stop()
})

test('a page that the agent changes loads again, and takes no words from whoever writes a message', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // The preview opens without running scripts, and the browser reports the one in the page as
  // blocked until "Run scripts" is pressed.
  expectedErrors.push(/Blocked script execution/)
  const file = join(workspace.project, 'shop.html')
  // The script first takes the focus and then adds its words to the heading. Once these words are
  // visible, the attempt has already been made, and a check of the focus after that is meaningful.
  const writePage = (name: string) => {
    // It may lose the focus again before it hears of it.
    const script = `document.querySelector('input').focus(); document.querySelector('h1').append(' wants the focus')`
    return writeFile(file, `<h1>${name}</h1><input><script>${script}</script>`)
  }
  await writePage('Bread')
  await openFiles(page, workspace)
  await row(page, 'shop.html').dblclick()
  await panelOf(page).getByRole('button', { name: 'Run scripts' }).click()
  const heading = page.frameLocator('iframe[title="Preview of the page"]').getByRole('heading')
  await expect(heading).toHaveText('Bread wants the focus')
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('Add')
  await writePage('Rolls')
  await expect(heading).toHaveText('Rolls wants the focus')
  await expect(field).toBeFocused()
  // Completes "Add" to "Add prices" without another click, so the cursor has to be at its old
  // place in the message and not just the focus in the field.
  await page.keyboard.type(' prices')
  await expect(field).toHaveText('Add prices')
})

test('a page takes on the styles that are written after it', async ({ page, workspace, expectedErrors }) => {
  // At first neither stylesheet exists, which gives the 404s. The other patterns are for the
  // connections that break when the server is started again.
  expectedErrors.push(/404 \(Not Found\)/, /ERR_|WebSocket/)
  const { agent, project } = workspace
  // One address is relative to the page, the other begins with a slash and has to be resolved
  // against the project, not against the server of the app.
  await writeFile(
    join(project, 'shop.html'),
    '<link rel="stylesheet" href="shop.css"><link rel="stylesheet" href="/site.css"><h1>Bread</h1>',
  )
  const session = await openFiles(page, workspace)
  await row(page, 'shop.html').dblclick()
  const heading = page.frameLocator('iframe[title="Preview of the page"]').getByRole('heading')
  await expect(heading).toHaveCSS('color', 'rgb(0, 0, 0)')
  // The first step creates a file that the page asked for in vain, the second changes it, and the
  // third creates the other one. The rules are equally specific, so site.css wins over shop.css by
  // being linked later.
  for (const [name, color] of [
    ['shop.css', 'rgb(0, 0, 128)'],
    ['shop.css', 'rgb(220, 20, 60)'],
    ['site.css', 'rgb(0, 100, 0)'],
  ] as const) {
    await writeFile(join(project, name), `h1 { color: ${color} }`)
    // The window looks again when the agent has changed anything.
    await agent.show(session, 'edit')
    await expect(heading).toHaveCSS('color', color)
  }
  // After the restart the preview still has to follow a change of the styles. This time nothing
  // comes from the agent: the file is written by hand, and the window's focus event is the reason
  // to look again.
  await workspace.restart()
  await writeFile(join(project, 'site.css'), 'h1 { color: rgb(128, 0, 128) }')
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(heading).toHaveCSS('color', 'rgb(128, 0, 128)')
})

test('a page of another project opens from the chat at the side, with what lies beside it', async ({ page, workspace }) => {
  const { agent } = workspace
  const directory = await addProject(workspace, 'bakery')
  await mkdir(join(directory, 'pages'))
  // The style lies one level above the page, so "../shop.css" leads from pages/ to the root of the
  // bakery. Serving the page alone, without its place in the project, would leave the heading
  // black.
  await writeFile(join(directory, 'pages/shop.html'), '<link rel="stylesheet" href="../shop.css"><h1>Bread</h1>')
  await writeFile(join(directory, 'shop.css'), 'h1 { color: rgb(0, 0, 128) }')
  const other = await agent.createSession({ title: 'Bakery', directory })
  await agent.prompt(other, 'Look at `pages/shop.html`')
  await agent.idle(other)
  // The window belongs to a new session of the first project. The path in the chat at the side
  // must be looked up in the directory of that chat's session, where alone the file exists.
  await openWindow(page, await agent.createSession())
  await page.locator('[data-session-row-main]').filter({ hasText: 'Bakery' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in side panel' }).click()
  await panelOf(page).getByRole('button', { name: 'pages/shop.html' }).last().click()
  const heading = page.frameLocator('iframe[title="Preview of the page"]').getByRole('heading')
  await expect(heading).toHaveCSS('color', 'rgb(0, 0, 128)')
})

test('a preview stays at the page that a link led to, whatever is changed of the site', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const writePage = (name: string, rest: string) =>
    writeFile(join(project, name), `<link rel="stylesheet" href="shop.css"><h1>${name}</h1>${rest}`)
  const writeStyle = (color: string) => writeFile(join(project, 'shop.css'), `h1 { color: ${color} }`)
  await writePage('shop.html', '<a href="prices.html">Prices</a>')
  // The page holds a frame with a page of its own and a link to an archive. Loading the first and
  // following the second both look like a navigation, yet neither leads the preview away from
  // prices.html.
  await writePage('prices.html', '<iframe src="bread.html"></iframe><a href="prices.zip">All</a>')
  await writeFile(join(project, 'prices.zip'), 'PK')
  await writePage('bread.html', '')
  await writeStyle('rgb(0, 0, 0)')
  const session = await openFiles(page, workspace)
  await row(page, 'shop.html').dblclick()
  const frame = page.frameLocator('iframe[title="Preview of the page"]')
  await frame.getByRole('link', { name: 'Prices' }).click()
  const heading = frame.getByRole('heading')
  await expect(heading).toHaveText('prices.html')
  await frame.getByRole('link', { name: 'All' }).click()
  // Each page writes its own file name into its heading, so the text tells which page is shown
  // while the color tells whether the new style has arrived. A reload that went back to shop.html
  // would fail on the text.
  for (const color of ['rgb(0, 0, 128)', 'rgb(220, 20, 60)']) {
    await writeStyle(color)
    await agent.show(session, 'edit')
    await expect(heading).toHaveCSS('color', color)
    await expect(heading).toHaveText('prices.html')
  }
  // The page that the preview began with changes as well. Its change must not bring it back; the
  // new content of prices.html has to appear, though the page has lost its heading and its
  // stylesheet.
  await writePage('shop.html', '')
  await writePage('prices.html', '<p>Rolls')
  await agent.show(session, 'edit')
  await expect(frame.getByText('Rolls')).toBeVisible()
})

test('a page that keeps its score plays in the preview, and its errors name their lines', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/Blocked script execution/, /finish is not defined/)
  // The button counts up to 2 and then clears. It clears only when the storage holds this one key,
  // which shows that nothing else lies in the storage the page sees. The last statement calls a
  // function that doesn't exist, to raise an error at a known line.
  const script = `
    const button = document.querySelector('button')
    const show = () => button.textContent = 'Best: ' + localStorage.getItem('best')
    button.onclick = () => {
      if (localStorage.length === 1 && localStorage.best === '2') localStorage.clear()
      else localStorage.best = Number(localStorage.best ?? 0) + 1
      show()
    }
    onerror = (message, file, line) => document.querySelector('p').append(document.compatMode + ', line ' + line)
    show()
    finish()`
  await writeFile(join(workspace.project, 'game.html'), `<!doctype html><button></button><p></p><script>${script}</script>`)
  await openFiles(page, workspace)
  await row(page, 'game.html').dblclick()
  await panelOf(page).getByRole('button', { name: 'Run scripts' }).click()
  const game = page.frameLocator('iframe[title="Preview of the page"]')
  await expect(game.getByRole('paragraph')).toHaveText('CSS1Compat, line 11')
  // Traced through the handler: nothing stored shows "null", the first press stores 1, the second
  // 2, and the third finds a single key with the value 2 and clears it, which shows "null" again.
  for (const best of ['null', '1', '2', 'null']) {
    await expect(game.getByRole('button')).toHaveText(`Best: ${best}`)
    await game.getByRole('button').click()
  }
})

test('what others write joins the unsaved text, even in the middle of a word, and the user chooses where both wrote', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/409 \(Conflict\)/)
  await workspace.saveSettings({ autoSaveEnabled: false })
  const file = join(workspace.project, 'boats.ts')
  const first = '// the first line'
  await writeFile(file, `${first}\nconst boats = 1\n// the last line\n`)
  await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  await editorOf(page, 'boats.ts').click()
  await page.keyboard.press('ControlOrMeta+Home')
  // Starts an input method's composition that stays open. The change of the file arrives while the
  // word is unfinished, and writing to the editor's document at that moment could break it off.
  await compose(page, 'に')
  // The wait begins before the file is written, otherwise the response could have passed already.
  // Once it has come, the composition goes on and is committed, and then the other's line has to
  // show up as well.
  const read = page.waitForResponse((response) => response.url().includes('/api/fs/read') && response.ok())
  await writeFile(file, `${first}\nconst boats = 2\n// the last line\n`)
  await read
  await compose(page, 'にほ')
  await page.keyboard.insertText('日本')
  await expect(editorOf(page, 'boats.ts')).toContainText('boats = 2')

  // Now the others rewrite the first line, where the user's two characters stand. Both sides have
  // changed the same line, so it can't be joined without a choice, unlike the second line before.
  await writeFile(file, `// theirs\nconst boats = 2\n// the last line\n`)
  await page.getByRole('button', { name: 'Show', exact: true }).click()
  const choice = editorOf(page, 'boats.ts').getByRole('button', { name: 'Keep both' })
  const notice = page.getByText('was changed on the disk')
  await choice.click()
  await expect(notice).toBeHidden()
  // Undo takes the choice back and asks again. The same press then has to work a second time.
  await page.keyboard.press('ControlOrMeta+z')
  await choice.click()
  await expect(notice).toBeHidden()
  await page.keyboard.press('ControlOrMeta+s')
  // "Keep both" puts the user's line first and the other's line after it. The second line has the
  // 2 that was joined earlier.
  await expect.poll(() => readFile(file, 'utf8')).toBe(`日本${first}\n// theirs\nconst boats = 2\n// the last line\n`)
  // What was saved is no question any more.
  await page.keyboard.press('ControlOrMeta+z')
  await page.keyboard.press('ControlOrMeta+s')
  // Undoing after the save takes away the other's line again, but brings no question back: the
  // text is the user's own and can be saved as it stands.
  await expect.poll(() => readFile(file, 'utf8')).toBe(`日本${first}\nconst boats = 2\n// the last line\n`)
})

test('a paragraph that somebody else wrote anew wraps beside the one that is being written', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/409 \(Conflict\)/)
  await workspace.saveSettings({ autoSaveEnabled: false })
  const file = join(workspace.project, 'tale.txt')
  // A single line of 800 characters. It has to be this long, because the test is about the other
  // version of the paragraph wrapping within the panel.
  await writeFile(file, `${'The harbour sleeps. '.repeat(40)}\n`)
  await openFiles(page, workspace)
  await row(page, 'tale.txt').dblclick()
  await typeAtStart(page, 'tale.txt', 'At night ')
  await writeFile(file, `${'The gulls are gone. '.repeat(40)}\n`)
  await page.getByRole('button', { name: 'Show', exact: true }).click()
  const theirs = editorOf(page, 'tale.txt').getByText('The gulls are gone.')
  await expect(theirs).toBeVisible()
  // Measures how far the text sticks out of its box. Up to one pixel is allowed for, since the
  // browser rounds both widths to whole numbers.
  expect(await theirs.evaluate(({ clientWidth, scrollWidth }) => scrollWidth - clientWidth)).toBeLessThan(2)
})

test('the mark of a changed line stays with it while the text above is not saved', async ({ page, workspace }) => {
  const { project } = workspace
  await workspace.saveSettings({ autoSaveEnabled: false })
  await writeFile(join(project, 'boats.ts'), 'one\ntwo\nthree\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Add boats')
  // Written after the commit, so that git sees the second line as changed and the editor has
  // exactly one mark to show.
  await writeFile(join(project, 'boats.ts'), 'one\nTWO\nthree\n')
  await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  const mark = page.locator('.mv-git-mark[data-mark]:visible')
  // The measure is the gap between the mark and the changed word, not the position of either. Both
  // move down when lines are typed above them, and they have to move together.
  const distance = async () => (await mark.boundingBox())!.y - (await page.getByText('TWO').boundingBox())!.y
  await expect(mark).toHaveCount(1)
  const before = await distance()
  await typeAtStart(page, 'boats.ts', 'new\n\n')
  const read = page.waitForResponse((response) => response.url().includes('/diff') && response.ok())
  // As when the window comes back to the front.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await read
  // The response has arrived but may not be drawn yet. Since the mark is expected not to move,
  // there is no change to wait for, hence a fixed pause.
  await page.waitForTimeout(300)
  expect(await distance()).toBe(before)
})

test('lines that are added above what somebody reads leave it where it is', async ({ page, workspace }) => {
  const file = join(workspace.project, 'boats.ts')
  const boats = Array.from({ length: 200 }, (_, number) => `const boat${number} = "at sea"\n`).join('')
  await writeFile(file, boats)
  await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  const scroller = page.locator('.mv-code-editor .cm-scroller')
  const scrollTo = (top: number) => scroller.evaluate((element, place) => (element.scrollTop = place), top)
  const read = editorOf(page, 'boats.ts').getByText('const boat95 =')
  await expect(editorOf(page, 'boats.ts')).toContainText('boat9')
  await scrollTo(2_000)
  await expect(read).toBeInViewport()
  const place = await read.boundingBox()
  await writeFile(file, `${'// More of them\n'.repeat(30)}${boats}`)
  await expect(page.getByText('126', { exact: true })).toBeInViewport()
  expect((await read.boundingBox())?.y).toBe(place?.y)

  // Nor do they move the line that somebody writes in, also at the very beginning.
  await scrollTo(0)
  const written = editorOf(page, 'boats.ts').getByText('const boat2 =')
  await written.click()
  const writtenPlace = await written.boundingBox()
  await writeFile(file, `${'// More of them\n'.repeat(60)}${boats}`)
  await expect(page.getByText('63', { exact: true })).toBeInViewport()
  expect((await written.boundingBox())?.y).toBe(writtenPlace?.y)
})

test('whoever glances at another project comes back to the same place in a file, a document and the changes', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  await addOtherWork(workspace)
  const days = Array.from({ length: 200 }, (_, day) => `Day ${day} was calm.\n\n`).join('')
  for (const name of ['boats.ts', 'LOG.md']) await writeFile(join(project, name), days)
  await writeFile(join(project, 'anchors.txt'), 'Iron\n'.repeat(50))
  await openWindow(page, await agent.createSession({ title: 'Boats' }))
  // Goes to the other project's session and back. The panel has to be gone in between, which
  // proves that the view was really left, and the given place has to be in sight both before and
  // after.
  const expectKept = async (place: Locator) => {
    await expect(place).toBeInViewport()
    for (const title of ['Lamp', 'Boats']) {
      await page.locator('[data-left-sidebar]').getByRole('button', { name: title }).click()
      await expect(panelOf(page)).toBeVisible({ visible: title === 'Boats' })
    }
    await expect(place).toBeInViewport()
  }
  await togglePanel(page, 'Files')
  await row(page, 'boats.ts').dblclick()
  await expect(editorOf(page, 'boats.ts')).toContainText('Day 9')
  await page.locator('.mv-code-editor .cm-scroller').evaluate((element) => element.scrollTo(0, 4_000))
  await expectKept(editorOf(page, 'boats.ts').getByText('Day 100 '))

  await row(page, 'LOG.md').dblclick()
  const read = page.getByRole('region', { name: 'LOG.md' }).last().getByText('Day 100 ')
  // Scrolled from within the page to the middle of the view, so that the place is neither the top
  // nor the end, where a lost position could look like a kept one.
  await read.evaluate((day) => day.scrollIntoView({ block: 'center' }))
  await expectKept(read)

  await togglePanel(page, 'Changes')
  const changed = panelOf(page).getByRole('region', { name: 'boats.ts' })
  await expect(changed).toContainText('Day 1 ')
  await changed.evaluate((file) => file.scrollIntoView())
  await expectKept(changed)

  // A document that was opened at a change is still open for writing.
  await panelOf(page).getByRole('region', { name: 'LOG.md' }).getByRole('button', { name: 'Open the file at its first change' }).click()
  // Typed straight into the editor, without a press on the button for editing. After the detour
  // the document has to come back as an editor and not as the text for reading.
  await editorOf(page, 'LOG.md').pressSequentially('Calm. ')
  await expectKept(editorOf(page, 'LOG.md'))
})

test('what one window saves shows in the other, which keeps its cursor', async ({ page, context, workspace }) => {
  await writeFile(join(workspace.project, 'boats.ts'), 'const last = 1\n')
  const session = await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  await editorOf(page, 'boats.ts').click()
  // The cursor stands behind the last line break, at the end of the text. It has to keep that
  // place relative to the text when a line is added at the top, not its distance from the start.
  await page.keyboard.press('ControlOrMeta+End')

  const other = await context.newPage()
  await openWindow(other, session)
  // The file needs no opening in the second window, which has it beside the same chat. The typed
  // line break makes "// first" a line of its own.
  await typeAtStart(other, 'boats.ts', '// first\n')
  await other.keyboard.press('ControlOrMeta+s')
  await expect(editorOf(page, 'boats.ts')).toContainText('first')
  await page.bringToFront()
  await page.keyboard.type('// end')
  await page.keyboard.press('ControlOrMeta+s')
  // "// end" comes after the last line. Had the cursor stayed at its old offset, it would have
  // landed in the middle of the text, and a save of the older text would have lost "// first".
  await expect.poll(() => readFile(join(workspace.project, 'boats.ts'), 'utf8')).toBe('// first\nconst last = 1\n// end')
})

test('two windows keep their different unsaved texts of one file, over a reload and beside a save', async ({
  page,
  context,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/409 \(Conflict\)/)
  await workspace.saveSettings({ autoSaveEnabled: false })
  const file = join(workspace.project, 'boats.ts')
  await writeFile(file, 'base\n')
  await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  await expect(editorOf(page, 'boats.ts')).toHaveText('base')
  // As when somebody duplicates a tab: the new one begins with a copy of what the old one has stored.
  const [other] = await Promise.all([context.waitForEvent('page'), page.evaluate(() => void window.open(location.href))])
  await expect(editorOf(other, 'boats.ts')).toHaveText('base')
  await typeAtStart(page, 'boats.ts', 'one ')
  await typeAtStart(other, 'boats.ts', 'two ')
  // Each window must find its own draft again, not the one that was stored last. Drafts kept by
  // the file alone would show the same text in both.
  for (const window of [page, other]) await window.reload()
  await expect(editorOf(page, 'boats.ts')).toHaveText('one base')
  await expect(editorOf(other, 'boats.ts')).toHaveText('two base')

  await editorOf(page, 'boats.ts').press('ControlOrMeta+s')
  await expect.poll(() => readFile(file, 'utf8')).toBe('one base\n')
  await other.reload()
  // The first window's save has become the text on the disk, and the second window's draft was
  // written from "base". Both versions are shown with a choice; the flag lets the dot match across
  // lines.
  await expect(editorOf(other, 'boats.ts')).toContainText(/one base.*two base/s)
  await expect(other.getByRole('button', { name: 'Keep mine' })).toBeVisible()
  expect(await readFile(file, 'utf8')).toBe('one base\n')
})

for (const found of ['has found and left alone', 'finds while it is saved'])
  test(`unsaved text that a second window ${found} ends there with the save in the first`, async ({ page, context, workspace }) => {
    const session = await leaveUnsaved(page, workspace)
    const other = await context.newPage()
    const isOpening = found === 'finds while it is saved'
    // Has to be added before the window is opened, since an init script runs only in documents
    // that load after it.
    if (isOpening) await other.addInitScript(holdBackDrafts)
    await openWindow(other, session)
    if (!isOpening) await expect(editorOf(other, 'boats.ts')).toHaveText('one base')
    await typeAtStart(page, 'boats.ts', 'two ')
    await page.keyboard.press('ControlOrMeta+s')
    if (isOpening) {
      // No drafts left means that the save is complete and the first window has cleared up. Only
      // now may the second window receive what it had read before, which is a draft that no longer
      // exists.
      await expect.poll(() => readKeptDrafts(page)).toEqual([])
      await other.evaluate(() => window.dispatchEvent(new Event('drafts-arrive')))
    }
    // The second window has to show what was saved and must not offer the outdated draft as words
    // of its own that differ from the disk.
    await expect(editorOf(other, 'boats.ts')).toHaveText('two one base')
    await expect(other.getByRole('button', { name: 'Keep mine' })).toBeHidden()
  })

test('what a closed window left unsaved ends in all that have found it with the save in one', async ({ page, context, workspace }) => {
  const session = await leaveUnsaved(page, workspace)
  const [first, second] = [await context.newPage(), await context.newPage()]
  for (const window of [first, second]) {
    await openWindow(window, session)
    await expect(editorOf(window, 'boats.ts')).toHaveText('one base')
  }
  // The window that wrote the text is gone and can tell nobody about it. The save in the first of
  // the others has to end it in the second as well.
  await page.close()
  await typeAtStart(first, 'boats.ts', 'two ')
  await first.keyboard.press('ControlOrMeta+s')
  await expect(editorOf(second, 'boats.ts')).toHaveText('two one base')
  await expect(second.getByRole('button', { name: 'Keep mine' })).toBeHidden()
})

for (const finder of ['a third window', 'the saving window when it is loaded again'])
  test(`what a window had typed before it closed is still in ${finder} after the save of its earlier text`, async ({
    page,
    context,
    workspace,
  }) => {
    const file = join(workspace.project, 'boats.ts')
    const session = await leaveUnsaved(page, workspace)
    const saving = await context.newPage()
    await openWindow(saving, session)
    await expect(editorOf(saving, 'boats.ts')).toHaveText('one base')
    // The saving window has taken over "one base" by now. What is typed here comes after that, so
    // the stored draft is newer than the text that is about to be saved.
    await typeAtStart(page, 'boats.ts', 'two ')
    await untilKept(page, 'two one base')
    await page.close()
    // In one case a third window finds the newer draft before the save, in the other the saving
    // window itself meets it by loading again after the save.
    const third = finder === 'a third window' ? await context.newPage() : null
    if (third) {
      await openWindow(third, session)
      await expect(editorOf(third, 'boats.ts')).toHaveText('two one base')
    }
    await editorOf(saving, 'boats.ts').press('ControlOrMeta+s')
    // The save writes the earlier text. It may end the draft that it contains, but not the newer
    // one, whose "two " is on no disk yet.
    await expect.poll(() => readFile(file, 'utf8')).toBe('one base\n')
    if (!third) await saving.reload()
    await expect((third ?? saving).getByRole('button', { name: 'Keep mine' })).toBeVisible()
    await expect(editorOf(third ?? saving, 'boats.ts')).toContainText('two one base')
  })

/** What a window reads from the browser's storage reaches it late, as on a busy machine. */
function holdBackDrafts(): void {
  // Runs inside the page as an init script, where nothing of the surrounding module exists, so it
  // uses only what the browser offers. The original method is kept to pass all other listeners on.
  const listen = IDBTransaction.prototype.addEventListener
  IDBTransaction.prototype.addEventListener = function (this: IDBTransaction, type: string, listener: EventListener) {
    const isRead = type === 'complete' && this.mode === 'readonly'
    // The end of a reading transaction is announced only when the test dispatches "drafts-arrive";
    // the listener then gets that event in place of the real one. Writing transactions and other
    // event types are untouched, so the window can still store its own drafts.
    listen.call(this, type, isRead ? () => window.addEventListener('drafts-arrive', listener, { once: true }) : listener)
  }
}

test('unsaved text goes from one closed window to the next, and ends with its save', async ({ page, context, workspace }) => {
  await workspace.saveSettings({ autoSaveEnabled: false })
  await writeFile(join(workspace.project, 'boats.ts'), 'base\n')
  const session = await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  let window = page
  for (const [typed, kept] of [
    ['one ', 'one base'],
    ['two ', 'two one base'],
    ['three ', 'three two one base'],
  ] as const) {
    await typeAtStart(window, 'boats.ts', typed)
    // The first two rounds leave a draft behind, the third one saves. From then on the next window
    // has to take the same words from the disk.
    if (typed === 'three ') await window.keyboard.press('ControlOrMeta+s')
    else await untilKept(window, kept)
    const next = await context.newPage()
    await openWindow(next, session)
    await expect(editorOf(next, 'boats.ts')).toHaveText(kept)
    // The old window closes only after the next one has shown the text, so each round hands the
    // words over while both are open, and the next round types in a window that never wrote the
    // earlier ones.
    await window.close()
    window = next
  }
  await expect(window.getByRole('button', { name: 'Keep mine' })).toBeHidden()
})

test('unsaved text shows beside its file also where another window has closed that', async ({ page, context, workspace }) => {
  const session = await leaveUnsaved(page, workspace)
  const other = await context.newPage()
  await openWindow(other, session)
  await typeAtStart(other, 'boats.ts', 'two ')
  await untilKept(other, 'two one base')
  await page.getByRole('tab', { name: 'boats.ts' }).getByRole('button', { name: /Close/ }).click()
  // Discarding gives up what this window holds of the file. The other window's longer text is a
  // draft of its own and must outlive that.
  await page.getByRole('dialog').getByRole('button', { name: 'Discard changes' }).click()
  await expect(editorOf(page, 'boats.ts')).toBeHidden()
  await other.reload()
  // After the reload the file is no longer open in the other window, so its row in the tree is the
  // one place that tells of the unsaved text. Opening the row brings the text back.
  await expect(row(other, 'boats.ts').getByRole('img', { name: 'Not saved' })).toBeVisible()
  await row(other, 'boats.ts').dblclick()
  await expect(editorOf(other, 'boats.ts')).toHaveText('two one base')
})

test('text is saved when the user turns away, and a file that refuses it keeps its tab open', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/507/)
  const file = join(workspace.project, 'boats.ts')
  await writeFile(file, 'one\n')
  await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  await typeAtStart(page, 'boats.ts', 'zero ')
  // A press into the message takes the focus out of the editor, and that alone has to save the
  // file; no key for saving is pressed.
  await page.getByRole('textbox', { name: 'Message', exact: true }).click()
  await expect.poll(() => readFile(file, 'utf8')).toBe('zero one\n')

  // There is room only from the press on "Try again" on: the file also tries by itself, and its notice would go before.
  await page.route('**/api/fs/write*', async (route) => {
    // Asks the page itself for a flag with each write. As long as the flag is missing, the answer
    // is 507 with a text that the notice and the question on closing both have to show.
    if (await page.evaluate(() => Reflect.has(window, 'hasRoom'))) await route.continue()
    else await route.fulfill({ status: 507, json: { error: 'The disk is full.' } })
  })
  await typeAtStart(page, 'boats.ts', 'more ')
  await page.keyboard.press('ControlOrMeta+s')
  await expect(page.getByRole('alert')).toContainText('The disk is full.')
  await page.getByRole('tab', { name: 'boats.ts' }).getByRole('button', { name: /Close/ }).click()
  const question = page.getByRole('dialog')
  await expect(question).toContainText('The disk is full.')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect(question).toBeHidden()
  // Listens in the capture phase at the window, which comes before the button's own handler. The
  // flag is therefore set when the press on "Try again" sends its request.
  await page.evaluate(() => window.addEventListener('click', () => Reflect.set(window, 'hasRoom', true), { capture: true }))
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => readFile(file, 'utf8')).toBe('more zero one\n')
})

test('what was written in a tunnel is saved after it, though its writer has turned away, and never over the words of others', async ({
  page,
  context,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/ERR_|WebSocket|Failed to|409/)
  const file = join(workspace.project, 'boats.ts')
  await writeFile(file, 'one\n')
  await openFiles(page, workspace)
  // Opening both panels leaves a tab for the changes beside the files. The test needs it later as
  // the place to turn to.
  await togglePanel(page, 'Changes')
  await togglePanel(page, 'Files')
  await row(page, 'boats.ts').dblclick()
  // The click comes while there is still a connection, the typing after it has gone, and then the
  // other tab covers the editor. So the attempt to save falls into the time without a network and
  // the file is no longer shown.
  const writeInTunnel = async (text: string) => {
    await editorOf(page, 'boats.ts').click()
    await context.setOffline(true)
    await typeAtStart(page, 'boats.ts', text)
    await togglePanel(page, 'Changes')
    await expect(editorOf(page, 'boats.ts')).toBeHidden()
  }
  const notice = page.getByText('“boats.ts” could not be saved')
  await writeInTunnel('zero ')
  // Waits longer than usual, because the notice may come only some time after the failed attempt.
  await expect(notice).toBeVisible({ timeout: 15_000 })
  await context.setOffline(false)
  await expect.poll(() => readFile(file, 'utf8')).toBe('zero one\n')
  await expect(notice).toBeHidden()

  await page.getByRole('tab', { name: 'boats.ts' }).click()
  await writeInTunnel('mine ')
  // The disk changes while the connection is down, in the very line that the user has changed.
  // When it returns, the unsaved "mine " must not replace the other's words, and the notice has to
  // stay.
  await writeFile(file, 'theirs\n')
  await context.setOffline(false)
  await expect(notice).toBeVisible()
  expect(await readFile(file, 'utf8')).toBe('theirs\n')
})

test('a left file that could not be saved is tried once more, and its notice goes when another window saves it', async ({
  page,
  context,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/50[27]/)
  const file = join(workspace.project, 'boats.ts')
  await writeFile(file, 'one\n')
  const session = await openFiles(page, workspace)
  await togglePanel(page, 'Changes')
  await togglePanel(page, 'Files')
  await row(page, 'boats.ts').dblclick()
  const notice = page.getByText('“boats.ts” could not be saved')
  // Fails one request and then steps aside. The next attempt, which the app makes by itself, gets
  // through, and the file is written without any notice remaining.
  await page.route('**/api/fs/write*', (route) => route.fulfill({ status: 502 }), { times: 1 })
  await typeAtStart(page, 'boats.ts', 'zero ')
  await togglePanel(page, 'Changes')
  await expect.poll(() => readFile(file, 'utf8')).toBe('zero one\n')
  await expect(notice).toBeHidden()

  await page.getByRole('tab', { name: 'boats.ts' }).click()
  // From here on each write of this window is refused. The route belongs to this page alone, so
  // the second window can still save the same file.
  await page.route('**/api/fs/write*', (route) => route.fulfill({ status: 507, json: { error: 'The disk is full.' } }))
  await typeAtStart(page, 'boats.ts', 'more ')
  // The other window takes the text from the stored draft, which therefore has to be complete
  // before the editor is left.
  await untilKept(page, 'more zero one')
  await togglePanel(page, 'Changes')
  await expect(notice).toBeVisible()
  const other = await context.newPage()
  await openWindow(other, session)
  await other.getByRole('tab', { name: 'boats.ts' }).click()
  await editorOf(other, 'boats.ts').press('ControlOrMeta+s')
  await expect.poll(() => readFile(file, 'utf8')).toBe('more zero one\n')
  // Sooner than notices go by themselves.
  await expect(notice).toBeHidden({ timeout: 3000 })
})

/** Into a file beside the tab of the changes, while nothing can be saved. */
async function writeUnsaved(page: Page, workspace: Workspace, before: string) {
  const file = join(workspace.project, 'boats.ts')
  await writeFile(file, before)
  const session = await openFiles(page, workspace)
  await togglePanel(page, 'Changes')
  await togglePanel(page, 'Files')
  await row(page, 'boats.ts').dblclick()
  // In place before the first key, so that no part of the text can reach the disk. Saving stays
  // refused until the caller removes the route.
  await page.route('**/api/fs/write*', (route) => route.abort())
  await typeAtStart(page, 'boats.ts', 'zero ')
  return { file, session }
}

test('a left file that could not be saved is saved by the next page, also beside the words of others', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/ERR_/)
  const { file } = await writeUnsaved(page, workspace, 'one\n\n\ntwo\n')
  // Leaving the editor starts the save that fails, and with it the file becomes one that was left
  // unsaved.
  await togglePanel(page, 'Changes')
  const notice = page.getByText('“boats.ts” could not be saved')
  await expect(notice).toBeVisible()
  // The first reload happens while writes are still refused: the next page has to know of the
  // file, try again and show the notice anew.
  await page.reload()
  await expect(notice).toBeVisible()
  // The others change the last line, the user the first. The empty lines between them keep the two
  // changes apart, so they can be joined into "zero one" and "two of them" without a question.
  await writeFile(file, 'one\n\n\ntwo of them\n')
  await page.unroute('**/api/fs/write*')
  await page.reload()
  await expect.poll(() => readFile(file, 'utf8')).toBe('zero one\n\n\ntwo of them\n')
  await expect(notice).toBeHidden()
})

test('text that could not be saved beside the chat is saved by the next page, where its file is open again', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/ERR_/)
  const file = join(workspace.project, 'boats.ts')
  await writeFile(file, 'one\n')
  await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  // Decides for each write whether it is refused, so that the test can let writes through from an
  // exact moment on without touching the route.
  let isAway = true
  await page.route('**/api/fs/write*', (route) => (isAway ? route.abort() : route.continue()))
  await typeAtStart(page, 'boats.ts', 'zero ')
  await untilKept(page, 'zero one')
  // The wait is set up before the press that causes the request. Once the request has failed, it
  // is certain that the old page tried and did not save.
  const refused = page.waitForEvent('requestfailed')
  await chatOf(page).field.click()
  await refused
  // Writes are let through only when the next document has been parsed. A last attempt by the page
  // that is going away is still refused, so the save that follows is the new page's own.
  page.once('domcontentloaded', () => (isAway = false))
  await page.reload()
  await expect(editorOf(page, 'boats.ts')).toContainText('zero one')
  await expect.poll(() => readFile(file, 'utf8')).toBe('zero one\n')
})

test('a window that once left a file unsaved doesn’t save what another one is typing there', async ({
  page,
  context,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/ERR_/)
  const { file, session } = await writeUnsaved(page, workspace, 'one\n')
  await untilKept(page, 'zero one')
  await togglePanel(page, 'Changes')
  await expect(page.getByText('“boats.ts” could not be saved')).toBeVisible()
  const { href } = new URL(page.url())
  // Takes the app out of this window but keeps the window, and with it the session storage, in
  // which it remembers the files that it left unsaved.
  await page.goto('about:blank')
  await page.unroute('**/api/fs/write*')

  const other = await context.newPage()
  await openWindow(other, session)
  await other.getByRole('tab', { name: 'boats.ts' }).click()
  await editorOf(other, 'boats.ts').press('ControlOrMeta+s')
  await expect.poll(() => readFile(file, 'utf8')).toBe('zero one\n')
  // Where no panel is beside the chat.
  await page.setViewportSize({ width: 390, height: 800 })
  // Opened again at the width of a phone, the window shows no editor for the file. Anything it did
  // to the file now would come from its memory of left files.
  await page.goto(href)
  // The entry has to disappear once the window sees that its text was saved elsewhere. Otherwise
  // the next load would take the other window's new draft for the one that it still owed.
  await expect.poll(() => page.evaluate(() => sessionStorage.getItem('morvalen.leftFiles'))).toBeNull()
  await typeAtStart(other, 'boats.ts', 'ha')
  await untilKept(other, 'hazero one')
  await page.reload()
  await chatOf(page).ready()
  // The test expects that nothing is written, and for that there is no event to wait for. The
  // pause gives a wrong save the time to happen.
  await page.waitForTimeout(1000)
  expect(await readFile(file, 'utf8')).toBe('zero one\n')
})

test('a link leads to its heading, in another document and in the same', async ({ page, workspace }) => {
  // Two chapters of sixty paragraphs each, long enough that the heading of one is out of sight
  // while the other is read.
  const chapters = ['At sea', 'Oars & sails'].map((name) => `## ${name}\n\n${'Row on.\n\n'.repeat(60)}`).join('')
  // The name of a heading in a link is made of lowercase letters with hyphens for blanks. In "Oars
  // & sails" the sign is dropped and both blanks around it stay, which gives the two hyphens.
  await writeFile(join(workspace.project, 'guide.md'), '# Guide\n\n[How to row](trip.md#oars--sails)\n')
  // The link at the end names its own file. It has to scroll within the open document to the first
  // chapter.
  await writeFile(join(workspace.project, 'trip.md'), `${chapters}[Back to sea](./trip.md#at-sea)\n`)
  await openFiles(page, workspace)
  await row(page, 'guide.md').dblclick()
  await page.getByRole('link', { name: 'How to row' }).click()
  await expect(page.getByRole('heading', { name: 'Oars & sails' })).toBeInViewport()
  await page.getByRole('link', { name: 'Back to sea' }).click()
  await expect(page.getByRole('heading', { name: 'At sea' })).toBeInViewport()
})

test('whoever gives up their words to close a file goes on in the next one', async ({ page, workspace }) => {
  await workspace.saveSettings({ autoSaveEnabled: false })
  for (const name of ['boats.ts', 'docks.ts']) await writeFile(join(workspace.project, name), 'base\n')
  await openFiles(page, workspace)
  for (const name of ['boats.ts', 'docks.ts']) await row(page, name).dblclick()
  await typeAtStart(page, 'docks.ts', 'mine ')
  await page.getByRole('tab', { name: 'docks.ts' }).getByRole('button').click()
  await page.getByRole('button', { name: 'Discard changes' }).click()
  // Closing takes away the element that had the focus. It has to go to the editor of the remaining
  // file, not be lost to the page.
  await expect(editorOf(page, 'boats.ts')).toBeFocused()
})

test('commands of the vim keys close a file: its text is saved, asked about or given up', async ({ page, workspace }) => {
  await workspace.saveSettings({ autoSaveEnabled: false, fileEditorKeymap: 'vim' })
  const names = ['boats.ts', 'docks.ts', 'ferries.ts']
  for (const name of names) await writeFile(join(workspace.project, name), 'base\n')
  await openFiles(page, workspace)
  for (const name of names) await row(page, name).dblclick()
  const textOf = (name: string) => readFile(join(workspace.project, name), 'utf8')
  const changeAndEnter = async (name: string, command: string) => {
    await expect(editorOf(page, name)).toBeFocused()
    // "gg" goes to the first line, "i" begins to insert, and the rest is text. Escape then leaves
    // the insert mode, without which the command would be typed into the file.
    await page.keyboard.type('ggimine ')
    await page.keyboard.press('Escape')
    await page.keyboard.type(command)
    await page.keyboard.press('Enter')
  }
  await page.getByText('--NORMAL--').waitFor()
  // The file opened last is in front, so the commands work from ferries.ts backwards. Each time a
  // file closes, the next call expects the focus in the one before it.
  await changeAndEnter('ferries.ts', ':wq')
  await changeAndEnter('docks.ts', ':q')
  // Read once, without polling: the focus has already moved on to docks.ts, so the save has to be
  // finished when the file closes.
  expect(await textOf('ferries.ts')).toBe('mine base\n')
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  // "Cancel" has left the file open with its change. The second round adds to it and gives up
  // everything, so the disk still has "base".
  await changeAndEnter('docks.ts', ':q!')
  await expect(editorOf(page, 'boats.ts')).toBeFocused()
  expect(await textOf('docks.ts')).toBe('base\n')
})

test('a document loads nothing from elsewhere, finds its words and leads to the files beside it', async ({ page, workspace }) => {
  const { project } = workspace
  // One picture from another host is written in Markdown, one in HTML, since both ways have to be
  // stopped. The third lies beside the document and has to load.
  const pictures = '![far](https://example.com/a.png) <img src="https://example.com/b.png"> <img src="near.svg" alt="near">'
  const more = '<details><summary>More</summary>\n\nOars, too.\n\n</details>'
  const text = `# Guide\n\nSee [the boats](boats.ts). Boats again. ${pictures}\n\n${more}\n`
  await writeFile(join(project, 'near.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"/>')
  await writeFile(join(project, 'guide.md'), text)
  const functions = [...Array.from({ length: 40 }, (_, index) => `row${index}`), 'sail']
  await writeFile(join(project, 'boats.ts'), functions.map((name) => `export function ${name}() {}\n`).join(''))
  const requests: string[] = []
  // Listens from before the window opens, so that no request can escape the check at the end. An
  // address such as a data URL has an empty host name.
  page.on('request', (request) => requests.push(new URL(request.url()).hostname))
  await openFiles(page, workspace)
  await row(page, 'guide.md').dblclick()
  // The width of the loaded picture tells which version of the file is shown: 40, then 50 and 60
  // after the rewrites below.
  await expect(page.getByRole('img', { name: 'near' })).toHaveJSProperty('naturalWidth', 40)
  // Somebody has drawn it anew in another program, and comes back.
  await writeFile(join(project, 'near.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="50" height="30"/>')
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(page.getByRole('img', { name: 'near' })).toHaveJSProperty('naturalWidth', 50)
  // A script that still runs draws over it, and tells nobody.
  await writeFile(join(project, 'near.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="30"/>')
  // No focus event this time. The page has to notice the change of the picture on its own.
  await expect(page.getByRole('img', { name: 'near' })).toHaveJSProperty('naturalWidth', 60)
  await page.getByRole('heading', { name: 'Guide' }).click()
  await page.keyboard.press('ControlOrMeta+f')
  await page.keyboard.type('boats')
  // The two matches are the text of the link and the "Boats" of the next sentence, so case doesn't
  // matter. The address of the link contains the word as well but is not part of what is read.
  await expect(page.getByRole('search').getByRole('status')).toHaveText('1/2')
  await page.getByRole('search').getByRole('textbox').fill('oars')
  // The word stands in a closed section. Finding it has to open the section, otherwise the match
  // would be counted but invisible.
  await expect(page.getByText('Oars, too.')).toBeVisible()
  await page.keyboard.press('Escape')
  await page.getByRole('link', { name: 'the boats' }).click()
  await expect(editorOf(page, 'boats.ts')).toBeFocused()
  await page.keyboard.press('ControlOrMeta+Shift+o')
  await page.keyboard.type('sail')
  await expect(page.getByRole('option')).toHaveText([/sail/])
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.press('Backspace')
  // What Enter leads to is in sight.
  await expect(page.getByRole('option')).toHaveCount(functions.length)
  await expect(page.getByRole('option', { selected: true })).toBeInViewport()
  await page.keyboard.press('Enter')
  await expect(editorOf(page, 'boats.ts')).toBeFocused()
  await page.getByRole('tab', { name: 'guide.md' }).click()
  await page.keyboard.press('ControlOrMeta+Shift+o')
  await expect(page.getByRole('option', { name: 'Guide' })).toBeVisible()
  // What was loaded already has an address without a host.
  expect(requests.filter((host) => host && host !== 'localhost')).toEqual([])
})

/** Stands in for the page on the web. It draws one thing as soon as it is asked to offer templates. */
const diagramPage = `<script>
  const tell = (message) => parent.postMessage(JSON.stringify(message), '*')
  addEventListener('message', ({ data }) => {
    const { action } = JSON.parse(data)
    if (action === 'load') tell({ event: 'load' })
    if (action !== 'template') return
    tell({ event: 'autosave', xml: '<mxfile>pier</mxfile>' })
    document.body.append('A pier')
  })
  tell({ event: 'init' })
</script>`

test('a diagram opens where it is drawn, from the first time on', async ({ page, workspace }) => {
  // Answers all requests to that site with the small page above, so no network is needed. The page
  // reports "init", confirms "load", and answers "template" with a drawing of its own, so the text
  // arrives only if the app asks for each step in turn.
  await page.route('https://embed.diagrams.net/**', (route) => route.fulfill({ contentType: 'text/html', body: diagramPage }))
  await openFiles(page, workspace)
  await page.getByRole('button', { name: 'New file' }).click()
  await page.keyboard.type('flow.drawio')
  await page.keyboard.press('Enter')
  const draw = page.getByRole('button', { name: 'Open with embed.diagrams.net' })
  await draw.click()
  await expect(page.frameLocator('iframe').getByText('A pier')).toBeVisible()
  // Going to another file must not lose the drawing, which so far was only reported by the frame
  // and has to be on the disk now.
  await row(page, 'README.md').click()
  await expect.poll(() => readFile(join(workspace.project, 'flow.drawio'), 'utf8')).toBe('<mxfile>pier</mxfile>')
  await page.reload()
  await row(page, 'flow.drawio').click()
  // After a reload the file waits for the press again and doesn't contact the site by being looked
  // at.
  await expect(draw).toBeVisible()
})

test('whoever marks all of a document while reading it marks nothing beside it', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'LOG.md'), 'Land in sight.\n\nAhoy!\n')
  await openFiles(page, workspace)
  await chatOf(page).field.fill('What does it say?')
  const text = page.getByRole('region', { name: 'LOG.md' }).getByText('Ahoy!')
  // The key is pressed once with the focus in the tree and once in the document. In both cases it
  // has to mean the document that is shown.
  for (const place of [row(page, 'LOG.md'), text]) {
    await place.click()
    await expect(text).toBeVisible()
    await page.keyboard.press('ControlOrMeta+a')
    // The selection is split at its line breaks, with the blanks around them. Exactly the two
    // paragraphs may remain: a name from the tree or a word of the chat would add an entry.
    expect(await page.evaluate(() => String(getSelection()).split(/\s*\n\s*/))).toEqual(['Land in sight.', 'Ahoy!'])
  }
})

test('whoever edits a document goes on where they were reading', async ({ page, workspace }) => {
  // A comment of 8,500 characters that takes up many rows in the editor and none in the text for
  // reading. Taking over the scroll offset, or its share of the height, would therefore lead to a
  // wrong place.
  const hidden = `<!-- ${'Not for readers. '.repeat(500)} -->\n`
  const chapters = Array.from({ length: 60 }, (_, chapter) => `## Notes\n\nThe *${chapter}th* day at sea was calm, and we mended sails.\n`)
  await writeFile(join(workspace.project, 'LOG.md'), [hidden, ...chapters].join('\n'))
  await openFiles(page, workspace)
  await row(page, 'LOG.md').dblclick()
  const text = page.getByRole('region', { name: 'LOG.md' }).last()
  await text.click()
  await page.keyboard.press('ControlOrMeta+f')
  // In one go: each word that is sought leads to its first match, also after a pause between two keys.
  await page.keyboard.insertText('Notes')
  await expect(page.getByRole('search').getByRole('status')).toHaveText('1/60')
  await text.getByText('41th day').evaluate((day) => day.scrollIntoView({ block: 'center' }))
  // The match that was chosen stays so.
  await writeFile(join(workspace.project, 'LOG.md'), [hidden, '## Notes\n\nLand!\n', ...chapters].join('\n'))
  // The new chapter stands before all others, so the match that was the first of 60 is now the
  // second of 61. The selection follows the place in the text and not the number.
  await expect(page.getByRole('search').getByRole('status')).toHaveText('2/61')
  await page.getByRole('button', { name: 'Switch to edit mode' }).click()
  await expect(editorOf(page, 'LOG.md')).toBeFocused()
  // The chosen match is far up in the document, while day 41 was scrolled into view. The editor
  // has to open at what was read, here with the asterisks of its source.
  await expect(editorOf(page, 'LOG.md').getByText('*41th* day')).toBeInViewport()
  await page.keyboard.type('Here: ')
  // Being in sight is not enough: the cursor has to be in that line too, or the words would be
  // typed somewhere else.
  await expect(editorOf(page, 'LOG.md').getByText(/Here: .*41th\* day/)).toBeVisible()

  await page.getByRole('button', { name: 'Switch to preview mode' }).click()
  await expect(text).toBeFocused()
  await expect(text.getByText('41th day')).toBeInViewport()
})

test('whoever edits a table goes on at the rows they were looking at', async ({ page, workspace }) => {
  const lines = Array.from({ length: 400 }, (_, row) => `pier ${row},"deep\nand wide"`)
  await writeFile(join(workspace.project, 'piers.csv'), lines.join('\n'))
  await openFiles(page, workspace)
  await row(page, 'piers.csv').dblclick()
  const cell = page.getByRole('cell', { name: 'pier 228', exact: true })
  // The wheel scrolls what is under the pointer, so the pointer has to be over the table first.
  await page.getByRole('cell', { name: 'pier 3', exact: true }).hover()
  await page.mouse.wheel(0, 6_000)
  await expect(cell).toBeInViewport()
  await page.getByRole('button', { name: 'Switch to edit mode' }).click()
  await expect(editorOf(page, 'piers.csv').getByText('pier 228,')).toBeInViewport()
  await page.getByRole('button', { name: 'Switch to preview mode' }).click()
  await expect(cell).toBeInViewport()
})

test('whoever looks at a long document while writing it goes on writing there', async ({ page, workspace }) => {
  // Many lines of the editor are one that is read.
  const days = Array.from({ length: 200 }, (_, day) => `- [Day ${day}](https://example.com/${'log/'.repeat(50)}${day})`)
  // The addresses are more than 200 characters long and wrap in the editor, while reading shows a
  // short link. Positions in the two views are therefore far apart.
  await writeFile(join(workspace.project, 'LOG.md'), days.join('\n'))
  await openFiles(page, workspace)
  await row(page, 'LOG.md').dblclick()
  await page.getByRole('button', { name: 'Switch to edit mode' }).click()
  await expect(editorOf(page, 'LOG.md')).toBeFocused()
  await page.keyboard.press('ControlOrMeta+End')
  await page.keyboard.type('\nLand')
  await page.getByRole('button', { name: 'Switch to preview mode' }).click()
  await expect(page.getByRole('region', { name: 'LOG.md' }).getByText('Land')).toBeVisible()
  await page.getByRole('button', { name: 'Switch to edit mode' }).click()
  await expect(editorOf(page, 'LOG.md')).toBeFocused()
  // Typed right after switching back, without a click. It continues "Land" only if the editor has
  // kept its cursor over the time in the preview.
  await page.keyboard.type(' ahead!')
  await expect(editorOf(page, 'LOG.md').getByText('Land ahead!')).toBeInViewport()
})

test('each line of a document runs by its own letters while it is edited, and its tab takes it to another panel', async ({
  page,
  workspace,
}) => {
  await writeFile(join(workspace.project, 'LOG.md'), 'هذا `boats.ts` جديد.\n\nThis is new.\n')
  await openFiles(page, workspace)
  await row(page, 'LOG.md').dblclick()
  await page.getByRole('button', { name: 'Switch to edit mode' }).click()
  const directions = () => {
    return editorOf(page, 'LOG.md')
      .locator('.cm-line')
      .evaluateAll((lines) => lines.map((line) => getComputedStyle(line).direction))
  }
  // Four lines, because the line break at the end opens an empty one. The first runs from right to
  // left by its Arabic letters, despite the Latin file name in it; the empty lines and the English
  // one run from left to right.
  await expect.poll(directions).toEqual(['rtl', 'ltr', 'ltr', 'ltr'])
  await row(page, 'README.md').dblclick()
  const tab = page.getByRole('tab', { name: 'LOG.md' })
  const { x, y, width, height } = (await tab.boundingBox())!
  await page.mouse.move(x + width / 2, y + height / 2)
  await page.mouse.down()
  // Moves in several steps, so that the page sees a drag on its way and not a pointer that jumps
  // from the tab to the bottom of the window.
  await page.mouse.move(600, 800, { steps: 8 })
  await page.mouse.up()
  await expect(page.getByLabel('Bottom panel', { exact: true }).getByRole('tab', { name: 'LOG.md', selected: true })).toBeVisible()
})

test('what is read in a document stays where it is while others write above it, and in the same list', async ({ page, workspace }) => {
  const file = join(workspace.project, 'LOG.md')
  // About 28,000 characters that aren't shown. They bring the document near the length from which
  // it is drawn differently, and the foreword added later takes it past that.
  const hidden = `<!-- ${'Not for readers. '.repeat(1_650)} -->\n`
  const days = Array.from({ length: 60 }, (_, day) => `## Notes\n\nOn day ${day} the sea was calm.\n`).join('\n')
  // The count is a parameter so that the same list can grow while one of its items is read. The
  // sentence after the list closes it.
  const listSails = (count: number) => `\n${Array.from({ length: count }, (_, sail) => `- Mend sail ${sail}\n`).join('')}\nThat is all.\n`
  await writeFile(file, hidden + days + listSails(40))
  await openFiles(page, workspace)
  await row(page, 'LOG.md').click()
  const text = page.getByRole('region', { name: 'LOG.md' }).last()
  // The given write also has to wait until its change is drawn, otherwise the second measurement
  // would be taken of the old text and prove nothing. Less than three pixels of difference count
  // as steady.
  const expectSteady = async (words: string, write: () => Promise<void>) => {
    const read = text.getByText(words)
    await read.evaluate((element) => element.scrollIntoView({ block: 'center' }))
    const place = (await read.boundingBox())!
    await write()
    expect(Math.abs((await read.boundingBox())!.y - place.y)).toBeLessThan(3)
  }
  const foreword = 'Foreword.\n\n'.repeat(20)
  await expectSteady('On day 41', async () => {
    await writeFile(file, hidden + foreword + days + listSails(40))
    await expect(text.getByText('Foreword.')).toHaveCount(20)
  })
  // By now the document is so long that it is drawn in steps.
  await expectSteady('Mend sail 35', async () => {
    // The list grows from 40 to 99 items and item 35 is being read. The list must be extended
    // where it stands, without moving the item.
    await writeFile(file, hidden + foreword + days + listSails(99))
    await expect(text.getByText('Mend sail 98')).toBeAttached()
  })

  // A look at another file, which takes its tab, ends where it began.
  await row(page, 'README.md').click()
  await expect(page.getByRole('heading', { name: 'Harbor' })).toBeVisible()
  await row(page, 'LOG.md').dblclick()
  await expect(text.getByText('Mend sail 35')).toBeInViewport()

  // So does one during which its own tab goes, and so does a new name.
  await row(page, 'README.md').dblclick()
  await expect(page.getByRole('heading', { name: 'Harbor' })).toBeVisible()
  // A middle press closes the tab. The place in the text has to be remembered for the file, beyond
  // the life of its tab.
  await page.getByRole('tab', { name: 'LOG.md' }).click({ button: 'middle' })
  await row(page, 'LOG.md').click()
  await expect(text.getByText('Mend sail 35')).toBeInViewport()
  await page.getByRole('tree').press('F2')
  // Only the name is typed, and the file is then called "DAYS.md", so the ending is kept when a
  // name is replaced. The place in the text goes along to the new name.
  await page.keyboard.type('DAYS')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('region', { name: 'DAYS.md' }).last().getByText('Mend sail 35')).toBeInViewport()
})

test('a file opened by its name takes what is typed from then on, however late it comes, and a preview sends none of it', async ({
  page,
  workspace,
}) => {
  await writeFile(join(workspace.project, 'boats.ts'), 'const one = 1\n')
  const holds = ['**/api/fs/find?*', '**/api/fs/read?*'].map((address) => {
    let letGo = () => {}
    // The function given to a promise runs at once, so letGo is already the one that resolves it
    // when the object is returned. The first hold is the search for the name, the second the
    // reading of the file.
    const isHeld = new Promise<void>((resolve) => (letGo = resolve))
    return { address, isHeld, letGo }
  })
  for (const { address, isHeld } of holds) await page.route(address, (route) => isHeld.then(() => route.continue()))
  // Installed before the window opens, so that the timers of the app run on this clock and can be
  // moved forward.
  await page.clock.install()
  await openWindow(page, await workspace.agent.createSession())
  await page.keyboard.press('Control+p')
  await page.keyboard.type('boats')
  await page.keyboard.press('Enter')
  await page.keyboard.type('// mine')
  holds[0]!.letGo()
  await expect(page.getByRole('region', { name: 'boats.ts' })).toBeVisible()
  // Twenty seconds pass for the page while the file is still being read. Keys that are waiting
  // must not expire, and the Enter that follows joins them.
  await page.clock.fastForward(20_000)
  await page.keyboard.press('Enter')
  holds[1]!.letGo()
  // The text of the editor's lines is joined without breaks here, so the Enter between "// mine"
  // and the old first line can't be seen in it.
  await expect(editorOf(page, 'boats.ts')).toContainText('// mineconst one = 1')

  await page.keyboard.press('Control+p')
  await page.keyboard.type('readme')
  await page.keyboard.press('Enter')
  await page.keyboard.type('some text')
  await expect(page.getByRole('region', { name: 'README.md' }).last()).toBeFocused()
  await page.keyboard.type(' and more')
  // README.md opens for reading, where typed words have no place. They have to be dropped and must
  // not land in the message, from where they could be sent.
  await chatOf(page).expectEmpty()
})

test('whoever goes on in an open file writes at once, while it is still compared with the disk', async ({ page, workspace }) => {
  const place = join(workspace.project, 'plan.txt')
  await writeFile(place, 'Harbor\n\nQuay\n')
  await writeFile(join(workspace.project, 'boats.txt'), '')
  await openFiles(page, workspace)
  for (const name of ['plan.txt', 'boats.txt']) await row(page, name).dblclick()
  await typeAtStart(page, 'boats.txt', 'Sail')
  // Changed while another tab is in front. What the page still holds of plan.txt is now older than
  // the disk.
  await writeFile(place, 'Harbor\n\nPier\n')
  let letGo!: () => void
  const isTyped = new Promise<void>((resolve) => (letGo = resolve))
  // Holds the question whether the file has changed, so that typing certainly happens before the
  // answer.
  await page.route('**/api/fs/stat?*', (route) => isTyped.then(() => route.continue()))
  await page.getByRole('tab', { name: 'plan.txt' }).click()
  await page.keyboard.type('Old ')
  await expect(editorOf(page, 'plan.txt')).toHaveText('Old HarborQuay')
  letGo()
  // Once the answer is in, "Pier" replaces "Quay" in the last line and "Old " stays in the first.
  // The user's words are joined with the disk's and not replaced by them.
  await expect(editorOf(page, 'plan.txt')).toHaveText('Old HarborPier')
})

test('what is typed for a file waits for the vim keys', async ({ page, workspace }) => {
  await workspace.saveSettings({ fileEditorKeymap: 'vim' })
  await writeFile(join(workspace.project, 'boats.ts'), 'base\n')
  let letGo!: () => void
  const isTyped = new Promise<void>((resolve) => (letGo = resolve))
  // Holds the script with the vim keys, while the file itself loads as usual. The text is
  // therefore visible before the editor knows what its keys mean.
  await page.route('**/vim-keys*.js', (route) => isTyped.then(() => route.continue()))
  await openFiles(page, workspace)
  await row(page, 'boats.ts').dblclick()
  await expect(editorOf(page, 'boats.ts')).toHaveText('base')
  await page.keyboard.type('imine ')
  letGo()
  // The "i" has to be taken as the command for inserting. Keys played too early would give "imine
  // base".
  await expect(editorOf(page, 'boats.ts')).toHaveText('mine base')
})

test('what is typed for the next file before the first one is there goes into neither the first nor the message', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  for (const name of ['boats.ts', 'cranes.ts']) await writeFile(join(project, name), `// ${name}\n`)
  let letGo!: () => void
  const isTyped = new Promise<void>((resolve) => (letGo = resolve))
  // Holds the reading of both files, so both are chosen and both sets of words typed before either
  // file is there.
  await page.route('**/api/fs/read?*', (route) => isTyped.then(() => route.continue()))
  await openWindow(page, await agent.createSession())
  for (const name of ['boats', 'cranes']) {
    await page.keyboard.press('Control+p')
    await page.keyboard.type(name)
    await page.keyboard.press('Enter')
    await page.keyboard.type(`${name} `)
  }
  // Somebody presses on the page while the keys are still played.
  await page.evaluate(() => {
    const press = ({ target }: Event) => {
      // Waits for the focus to enter the editor of the first file and ignores every other element.
      // It then removes itself, so that the press happens once.
      if (!(target as Element).matches('.cm-content[aria-label="boats.ts"]')) return
      window.removeEventListener('focusin', press)
      // A microtask runs right after the current event has been handled, so the press comes as
      // early as possible, between the focus and the keys that are still waiting.
      queueMicrotask(() => document.body.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, detail: 1 })))
    }
    window.addEventListener('focusin', press)
  })
  letGo()
  await expect(editorOf(page, 'cranes.ts')).toContainText('cranes // cranes.ts')
  // Each file gets its own words: "boats " has to be in the first one and on the disk, although
  // the second is the one in front.
  await expect.poll(() => readFile(join(project, 'boats.ts'), 'utf8')).toBe('boats // boats.ts\n')
  await chatOf(page).expectEmpty()
})

test('a key searches all files, and another one replaces in the file that was found', async ({ page, workspace }) => {
  const file = join(workspace.project, 'boats.ts')
  await writeFile(file, 'const one = 1\nconst anchor = 2\n')
  await openWindow(page, await workspace.agent.createSession())
  // The search doesn't open behind the palette.
  await page.keyboard.press('Control+p')
  await expect(page.getByRole('dialog', { name: 'Command palette' })).toBeVisible()
  // Pressed while the palette is open. The search has to take the keys that follow, which "anchor"
  // shows by leading to the file.
  await page.keyboard.press('Control+Shift+F')
  await page.keyboard.type('anchor')
  await page.keyboard.press('Enter')
  await expect(editorOf(page, 'boats.ts')).toBeFocused()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('anchor')
  // Goes from the field for finding to the one for replacing, so "rope" is not added to "anchor".
  // Enter there replaces the match.
  await page.keyboard.press('Control+h')
  await page.keyboard.type('rope')
  await page.keyboard.press('Enter')
  await page.keyboard.press('ControlOrMeta+s')
  await expect.poll(() => readFile(file, 'utf8')).toBe('const one = 1\nconst rope = 2\n')
})

test('where there is no room for both, whoever goes from the tree to a file and back takes the keys along', async ({ page, workspace }) => {
  for (const name of ['boats.ts', 'cranes.ts']) await writeFile(join(workspace.project, name), `// ${name}\n`)
  // At this width the tree and the file can't stand side by side, so opening a file hides the
  // tree, and the tree has to be shown again each time.
  await page.setViewportSize({ width: 1100, height: 800 })
  await openFiles(page, workspace)
  await page.getByRole('button', { name: 'Sessions sidebar' }).click()
  const turn = (verb: string) => page.getByRole('button', { name: `${verb} the file tree` }).click()
  await row(page, 'boats.ts').click()
  await expect(editorOf(page, 'boats.ts')).toBeVisible()
  // Whoever only looks at it writes to the agent, and searches in the file.
  const { field } = chatOf(page)
  // A single press opens the file for a look, and the tree that had the focus is gone. What is
  // typed then goes to the message.
  await page.keyboard.type('What is this?')
  await expect(field).toHaveText('What is this?')
  await field.clear()
  await turn('Show')
  await row(page, 'boats.ts').click()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('boats')
  await expect(page.getByRole('textbox', { name: 'Find' })).toHaveValue('boats')
  await page.keyboard.press('Escape')
  await turn('Show')
  // After the tree is shown by its button, typing goes into its search without a press on the
  // field. The file is then chosen from the list of matching names.
  await page.keyboard.type('cranes')
  await page.getByRole('region', { name: 'Names' }).getByRole('button', { name: 'cranes.ts' }).click()
  await page.keyboard.type('two ')
  await expect(editorOf(page, 'cranes.ts')).toHaveText('two // cranes.ts')
  await turn('Show')
  await turn('Hide')
  // Showing and hiding the tree without choosing anything gives the keys back to the file, at the
  // old cursor: "and three " follows directly after "two ".
  await page.keyboard.type('and three ')
  await expect(editorOf(page, 'cranes.ts')).toHaveText('two and three // cranes.ts')

  // Whoever has gone to the message before the file is there writes that.
  let letGo!: () => void
  const isLeft = new Promise<void>((resolve) => (letGo = resolve))
  // Holds the next file, so that the user can turn to the message before it has arrived.
  await page.route('**/api/fs/read?*', (route) => isLeft.then(() => route.continue()))
  await turn('Show')
  await page.getByRole('searchbox', { name: 'Search files' }).fill('')
  await row(page, 'README.md').click()
  await field.click()
  // They think first.
  await page.waitForTimeout(700)
  letGo()
  await expect(page.getByRole('heading', { name: 'Harbor' })).toBeVisible()
  // The file came after the user had gone to the message. Its arrival must not pull the focus away
  // from there.
  await page.keyboard.type('What is it?')
  await expect(field).toHaveText('What is it?')
})

for (const [name, key, words] of [
  ['a search', 'Control+Shift+F', 'anchor'],
  ['the palette', 'Control+p', 'boats'],
] as const) {
  test(`${name} that is opened before anybody knows where the session works finds the files there`, async ({ page, workspace }) => {
    const { agent, project } = workspace
    const worktree = join(project, '..', 'harbor-side')
    // A second working directory of the same repository, outside the project's own. The file is
    // written there and not into the project, so a search in the wrong directory finds nothing.
    await git(project, 'worktree', 'add', worktree, '-b', 'side')
    await writeFile(join(worktree, 'boats.ts'), 'const anchor = 2\n')
    let answer!: () => void
    const isTyped = new Promise<void>((resolve) => (answer = resolve))
    // Holds the requests for sessions and their folders, with or without an id behind them. Longer
    // paths don't match, because after the id only a query or the end may follow: /api/session/x
    // is held, /api/session/x/y is not.
    await page.route(/\/api\/session(-folders)?(\/[^/?]+)?(\?|$)/, (route) => isTyped.then(() => route.continue()))
    await openWindow(page, await agent.createSession({ directory: worktree }))
    await page.keyboard.press(key)
    await page.keyboard.type(words)
    await page.keyboard.press('Enter')
    // The answer comes after Enter, so the words and the choice have to wait until the directory
    // is known and then be carried out there.
    answer()
    await expect(editorOf(page, 'boats.ts')).toBeFocused()
  })
}

test('a file opened for good has the focus, and what is selected in it goes into the next message', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'boats.ts'), 'const one = 1\nconst two = 2\nconst three = 3\n')
  await writeFile(join(workspace.project, 'cranes.ts'), 'const hook = 1\n')
  await writeFile(join(workspace.project, 'docks.ts'), '')
  await writeFile(join(workspace.project, 'engines.ts'), '')
  await openFiles(page, workspace)
  await expect(row(page, 'boats.ts')).toBeVisible()
  const close = async (name: string) => {
    const tab = page.getByRole('tab', { name })
    await tab.hover()
    // A press that comes with the pointer is for the tab.
    await page.waitForTimeout(350)
    // The button inside the tab closes it. A tab that is still there afterwards would mean that
    // the press was taken for choosing the tab.
    await tab.getByRole('button').click()
    await expect(tab).toBeHidden()
  }
  // The order matters for the closing below: engines.ts is opened last and boats.ts before it, so
  // closing them one by one leads back to boats.ts and then to cranes.ts.
  for (const name of ['docks', 'cranes', 'boats', 'engines']) {
    await page.getByRole('tree').focus()
    await page.keyboard.type(name)
    await page.keyboard.press('Enter')
    await expect(editorOf(page, `${name}.ts`)).toBeFocused()
  }
  // Whoever goes from one to the other writes on there, also by closing the first.
  await page.keyboard.type('left')
  // The typed word is not asked about on closing, since saving automatically is left on here.
  await close('engines.ts')
  await expect(editorOf(page, 'boats.ts')).toBeFocused()
  await page.getByRole('tab', { name: 'boats.ts' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Close', exact: true }).click()
  await expect(editorOf(page, 'cranes.ts')).toBeFocused()
  await row(page, 'boats.ts').dblclick()
  await page.getByRole('tab', { name: 'cranes.ts' }).click()
  await page.keyboard.type('// mi')
  // Closes a tab that is not in front. The half-written word in cranes.ts must keep its cursor
  // through that, through the menu and through the hiding of the tree and the sidebar.
  await close('docks.ts')
  const menu = page.getByRole('button', { name: 'More actions' })
  await menu.last().click()
  await expect(page.getByRole('menu')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(page.getByRole('menu')).toBeHidden()
  for (const name of ['Hide the file tree', 'Sessions sidebar']) await page.getByRole('button', { name }).click()
  // Completes "// mi" to "// mine" without a click into the editor. Any of the presses before that
  // kept the focus would send these letters elsewhere.
  await page.keyboard.type('ne')
  await expect(editorOf(page, 'cranes.ts')).toContainText('// mine')
  await page.getByRole('tab', { name: 'boats.ts' }).click()
  await expect(editorOf(page, 'boats.ts')).toBeFocused()
  // Also after a look at something else.
  await togglePanel(page, 'Git')
  await page.getByRole('tab', { name: 'boats.ts' }).click()
  await expect(editorOf(page, 'boats.ts')).toBeFocused()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Shift+End')
  await page.keyboard.press('ControlOrMeta+l')
  await expect(page.getByRole('textbox', { name: 'Message', exact: true })).toBeFocused()
  await page.keyboard.type('What is it?')
  await page.keyboard.press('Enter')
  await expect(page.getByText('boats.ts, line 2')).toBeVisible()
})
