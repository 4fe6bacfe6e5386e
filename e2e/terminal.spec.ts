/*
 * Runs the app with real shells in a workspace and uses its terminals as people do: typing ahead,
 * moving panels, losing the connection, running project actions. A typed command writes a file,
 * and contentOf is polled until that file has the expected text, so waiting ends when the shell
 * has done its work. Keys go to whatever has focus, so the place where typed text arrives, a file
 * or the message field, is also the check on focus. Slow answers and lost connections are staged
 * with routes that wait for a promise until the test resolves it.
 */
import type { Page, Request } from '@playwright/test'
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { expectNoBarriers } from './barriers'
import { chatOf, openBusyChat, openChat, readPromptTexts } from './composer'
import { allowClipboard, needChromium, openDevtools } from './engine'
import { compose } from './input-method'
import { pressAgain, settingsOf, togglePanel } from './panels-and-settings'
import { addOtherWork, addProject, expect, git, openWindow, test } from './workspace'

// Real shells beside the chat. What they do shows in the project's files; what is on the screen is read as users copy it.

const panel = (page: Page) => page.getByLabel('Right panel', { exact: true })
/**
 * Canvases that are in the page but not shown are left out, since an action on a locator wants
 * exactly one element.
 */
const screen = (page: Page) => panel(page).locator('canvas').locator('visible=true')
/**
 * A missing file gives null instead of an error, so a poll can go on. Number turns that null into
 * 0, which the checks of column counts rely on.
 */
const contentOf = (path: string) => (existsSync(path) ? readFile(path, 'utf8') : null)

/** Rows count from 0. */
async function readRow(page: Page, row: number): Promise<string> {
  // The first row has its middle near y 14 and each row is 19 pixels high, so row 2 is clicked at
  // 14 + 38 = 52.
  const position = { x: 12, y: 14 + row * 19 }
  // Three clicks select the whole row, and the menu then copies it. This replaces what the
  // clipboard held before.
  await screen(page).click({ position, clickCount: 3 })
  await screen(page).click({ position, button: 'right' })
  const copy = page.getByRole('menuitem', { name: 'Copy' })
  if (await copy.isDisabled()) {
    // What the terminal has printed meanwhile took the selection away.
    await page.keyboard.press('Escape')
    // An empty text makes a poll try again with a new selection.
    return ''
  }
  await copy.click()
  return page.evaluate(() => navigator.clipboard.readText())
}

/** Lets a test take the connection of the terminals away and give it back. To be called before the window opens. */
async function holdConnection(page: Page) {
  // Resolved from the start, so the first connection passes at once. Later sockets wait for
  // whichever promise stands here when they open.
  let opening = Promise.resolve()
  let open = () => {}
  let cut = () => {}
  await page.routeWebSocket(/terminal/, async (socket) => {
    await opening
    socket.connectToServer()
    // Each socket that gets through replaces the function, so a cut hits the latest one.
    cut = () => void socket.close()
  })
  const lost = panel(page).getByText('The connection is lost').locator('visible=true')
  const loseConnection = async () => {
    // The new promise must be in place before the cut, or a quick second attempt would still find
    // the resolved one and connect.
    opening = new Promise((resolve) => (open = resolve))
    cut()
    await expect(lost).toBeVisible()
  }
  // The arrow function looks up open when it is called. Handing out open itself would give away
  // the empty function from the beginning, since each loss assigns a new one.
  return { lost, loseConnection, letOpen: () => open() }
}

// readRow and several tests read the clipboard, which needs the permission.
test.beforeEach(({ context }) => allowClipboard(context))

test('a terminal takes every key from the one that opens it, and keeps program and screen over a reload', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  await openWindow(page, session)
  await page.keyboard.press('ControlOrMeta+j')
  // Typed without waiting for the terminal, so the first keys must not get lost. That the file
  // says 42 shows that a shell has worked out the sum, and vim starts without anybody's settings.
  await page.keyboard.type('echo $((6*7)) > early.txt; vim -u NONE notes.txt\n')
  await expect.poll(() => contentOf(join(project, 'early.txt'))).toBe('42\n')
  // The i switches vim to inserting and is not part of the text.
  await page.keyboard.type('ifirst line')
  await page.keyboard.press('Escape')
  await expect.poll(() => readRow(page, 0)).toBe('first line')
  await expectNoBarriers(panel(page))

  await page.reload()
  await expect.poll(() => readRow(page, 0)).toBe('first line')
  // This saves the text only if the same vim has lived through the reload, as nothing was written
  // to notes.txt before.
  await page.keyboard.type(':wq\n')
  await expect.poll(() => contentOf(join(project, 'notes.txt'))).toBe('first line\n')

  // Moved with the mouse, it keeps the keys, too.
  await page.keyboard.type('cat > moved.txt\n')
  const button = page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Terminal', exact: true })
  await button.hover()
  await page.mouse.down()
  await page.mouse.move(700, 850, { steps: 8 })
  await page.mouse.up()
  await page.keyboard.type(' still here\n')
  await expect.poll(() => contentOf(join(project, 'moved.txt'))).toBe(' still here\n')
  const tab = page.getByRole('tab', { name: 'Terminal', exact: true })
  // The menu opens once from the tab and once from the button in the rail. After either way the
  // next keys must reach the same cat.
  for (const [place, zone] of [
    [tab, 'bottom'],
    [button, 'right'],
  ] as const) {
    await place.click({ button: 'right' })
    await page.getByRole('menuitem', { name: `Move to the ${zone} panel` }).click()
    // Keys typed while the menu is still open would go to the menu.
    await expect(page.getByRole('menu')).toBeHidden()
    await page.keyboard.type(`${zone}\n`)
    await expect.poll(() => contentOf(join(project, 'moved.txt'))).toContain(`${zone}\n`)
  }
})

test('whoever moves a terminal in the middle of a message goes on with that', async ({ page, workspace: { agent } }) => {
  await openWindow(page, await agent.createSession())
  await togglePanel(page, 'Terminal')
  // The terminal must have taken the focus before the message is clicked, or it could still take
  // it away afterwards.
  await expect(panel(page).getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('Look')
  const button = page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Terminal', exact: true })
  await button.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the left panel' }).click()
  await expect(page.getByRole('menu')).toBeHidden()
  await page.keyboard.type(' at')
  // The field keeps focus and caret through the move by menu, so the words join. The move by mouse
  // below must leave them alone in the same way.
  await expect(field).toHaveText('Look at')
  await button.hover()
  await page.mouse.down()
  await page.mouse.move(700, 850, { steps: 8 })
  await page.mouse.up()
  await page.keyboard.type(' this')
  await expect(field).toHaveText('Look at this')
})

test('a terminal that is still coming gets pastes and arrows, too', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await openWindow(page, await agent.createSession())
  await page.evaluate(() => navigator.clipboard.writeText('echo pasted'))
  let arrive!: () => void
  // The executor runs at once, so arrive is assigned before anything can call it.
  const arrival = new Promise<void>((resolve) => (arrive = resolve))
  // Holds back scripts that are fetched from now on, so the terminal opens without its code and
  // has to remember what comes in meanwhile.
  await page.route('**/assets/*.js', (route) => arrival.then(() => route.continue()))
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.press('ControlOrMeta+Shift+v')
  // The paste and these keys must keep their order. If the last word were not taken back, echo
  // would print it too and the file would say "pasted wrong".
  await page.keyboard.type(' >> ahead.txt wrong')
  // Escape belongs to what is typed: with Backspace it takes the last word back.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Enter')
  // Released only now, when the whole command including Enter lies waiting.
  arrive()
  await expect.poll(() => contentOf(join(project, 'ahead.txt'))).toBe('pasted\n')
  await page.reload()
  // The shortcut needs a page that already listens for it, and after a reload the test could be
  // faster.
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
  await page.keyboard.press('ControlOrMeta+j')
  // The arrow fetches the last command from the shell's history. It appends, so a second line
  // proves that it ran once more.
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await expect.poll(() => contentOf(join(project, 'ahead.txt'))).toBe('pasted\npasted\n')

  // It runs also for whoever has gone on to something else before the shell is there.
  const isLeft = new Promise<void>((resolve) => (arrive = resolve))
  // The pattern ends right after the word, so it holds back the request that makes a terminal, but
  // not those that carry an id behind it.
  await page.route(/\/api\/terminal$/, (route) => isLeft.then(() => route.continue()))
  await panel(page).getByRole('button', { name: 'New terminal' }).click()
  await page.keyboard.type('echo alone > alone.txt\n')
  // Turns to another tab while the new shell is still held back. The command was typed for the new
  // one and must run there all the same.
  await panel(page).getByRole('tab', { name: 'Terminal', exact: true }).last().click()
  arrive()
  await expect.poll(() => contentOf(join(project, 'alone.txt'))).toBe('alone\n')
})

test('on a small laptop, too, most output fits into a terminal between chat and rail, and the sessions stay listed', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  await page.setViewportSize({ width: 1366, height: 700 })
  await openWindow(page, await agent.createSession())
  await page.keyboard.press('ControlOrMeta+j')
  await expect(async () => {
    await page.keyboard.type('tput cols > columns.txt\n')
    // As long as the file is missing this compares 0 with 80 and the block is repeated, typing the
    // command again. That also gives the layout time to reach its final width.
    expect(Number(await contentOf(join(project, 'columns.txt')))).toBeGreaterThanOrEqual(80)
  }).toPass()
  // The columns must not be won by pushing the list of sessions out of the window.
  await expect(page.locator('[data-left-sidebar]').getByText('harbor')).toBeInViewport()
})

test('a terminal opens before there is any chat or project', async ({ page, workspace }) => {
  await workspace.saveSettings({ projects: [] })
  await openWindow(page)
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.type('touch here\n')
  // Where the file appears tells in which folder the shell has started when there is no project.
  await expect.poll(() => existsSync(join(workspace.home, 'data', 'chats', 'here'))).toBe(true)
})

test('a terminal that comes late leaves the message to whoever has gone back to it', async ({ page, workspace }) => {
  let open = () => {}
  const opened = new Promise<void>((resolve) => (open = resolve))
  // Holds back the script of the terminal view, so that the click into the message comes before
  // the terminal is there.
  await page.route(/terminal-view.*\.js/, async (route) => {
    await opened
    await route.continue()
  })
  await openWindow(page, await workspace.agent.createSession())
  const message = page.getByRole('textbox', { name: 'Message' })
  await page.keyboard.press('ControlOrMeta+j')
  await message.click()
  await page.keyboard.type('rm ')
  open()
  // A terminal that takes the focus would do so when it appears, so the rest is typed only after
  // that.
  await expect(screen(page)).toBeVisible()
  await page.keyboard.type('is a command')
  await expect(message).toHaveText('rm is a command')
})

test('whoever comes from a terminal and presses a button beside the message writes on there, and is back with one press', async ({
  page,
  workspace,
}) => {
  const { chat } = await openBusyChat(page, workspace.agent)
  // The agent is busy, so this message waits in the queue and brings the button that removes it.
  await chat.send('Queued')
  await expect(chat.queue).toBeVisible()
  await chat.paste({ files: [['notes.txt', [65]]] })
  await page.keyboard.press('ControlOrMeta+j')
  const words = []
  for (const [button, choice] of [
    ['Remove notes.txt'],
    ['Remove from the queue'],
    ['Work on until it is done'],
    ['Repeat my task first'],
    ['Focus mode'],
    ['Permissions', 'Allow all'],
    ['Stop'],
  ] as const) {
    // Each round starts from the terminal again. Otherwise the focus left in the field by the
    // round before would satisfy the check.
    await screen(page).click()
    await expect(chat.field).not.toBeFocused()
    await chat.card.getByRole('button', { name: button }).click()
    if (choice) await page.getByRole('menuitemradio', { name: choice }).click()
    // The field must hold the labels of the rounds so far, such as "Remove notes.txt Remove from
    // the queue" after the second. If one round typed into the terminal, its words would be
    // missing in the following ones too.
    words.push(button)
    await page.keyboard.type(`${button} `)
    await expect(chat.field).toHaveText(words.join(' '))
  }

  // An open menu lies over the terminal.
  await chat.card.getByRole('button', { name: 'Permissions' }).click()
  await expect(page.getByRole('menu')).toBeVisible()
  const { x, y } = (await screen(page).boundingBox())!
  // A click by coordinates, because a locator would wait until the menu no longer covers the
  // canvas. This one press has to close the menu and give the keys to the terminal.
  await page.mouse.click(x + 20, y + 20)
  await expect(page.getByRole('menu')).toBeHidden()
  await page.keyboard.type('echo back > back.txt\n')
  await expect.poll(() => contentOf(join(workspace.project, 'back.txt'))).toBe('back\n')
})

test('the key that closes a terminal leads back to the text from which somebody came', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await writeFile(join(project, 'boats.ts'), 'const one = 1\n')
  const { field } = await openChat(page, await agent.createSession())
  const rail = page.getByRole('navigation', { name: 'Panels' })
  await rail.getByRole('button', { name: 'Terminal' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to the bottom panel' }).click()
  await togglePanel(page, 'Files')
  await page.getByRole('treeitem', { name: 'boats.ts' }).dblclick()
  const file = page.getByRole('textbox', { name: 'boats.ts' })
  await expect(file).toBeFocused()
  // The caret goes to the end of the line, where the text typed after the return is expected.
  await page.keyboard.press('End')
  const runAndGoBack = async (command: string) => {
    await page.keyboard.type(`${command} > ${command}.txt\n`)
    // The file proves that the shell has received the whole line. Only then does the shortcut
    // close the panel.
    await expect.poll(() => contentOf(join(project, `${command}.txt`))).not.toBeNull()
    await page.keyboard.press('ControlOrMeta+j')
  }
  await page.keyboard.press('ControlOrMeta+j')
  await runAndGoBack('date')
  await page.keyboard.type(' + 1')
  // The addition stands at the end of the line, so the caret has come back along with the focus.
  await expect(file).toHaveText('const one = 1 + 1')

  // Also by its name in the palette.
  const choose = async () => {
    await page.keyboard.press('ControlOrMeta+p')
    await page.getByRole('dialog').getByRole('combobox').fill('show or hide terminal')
    await page.getByRole('option', { name: /^Show or hide terminal/ }).click()
  }
  // Here the palette opens the terminal and the key closes it. Below it is the other way round.
  await choose()
  await runAndGoBack('id')
  await expect(file).toBeFocused()
  await page.keyboard.press('ControlOrMeta+j')
  await file.click()
  // The panel is open but the file has the focus. The command hides the panel then and leaves the
  // focus where it was.
  await choose()
  await expect(page.getByLabel('Bottom panel', { exact: true })).toBeHidden()
  await expect(file).toBeFocused()

  await page.keyboard.press('ControlOrMeta+j')
  await field.click()
  await page.keyboard.type('Mend')
  // The terminal was opened from the file, but visited last from the message. The way back must
  // lead to the message.
  await page.getByLabel('Bottom panel', { exact: true }).locator('canvas').locator('visible=true').click()
  await runAndGoBack('pwd')
  await page.keyboard.type(' it')
  await expect(field).toHaveText('Mend it')
})

test('a terminal that is opened before anybody knows where the session works takes all keys there', async ({ page, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  let answer!: () => void
  const isTyped = new Promise<void>((resolve) => (answer = resolve))
  // Matches requests for sessions and session folders, with or without one more path part or a
  // query. Until they are answered the page cannot learn from them which folder belongs to the
  // session.
  await page.route(/\/api\/session(-folders)?(\/[^/?]+)?(\?|$)/, (route) => isTyped.then(() => route.continue()))
  await openWindow(page, session)
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.type('echo here > found.txt\n')
  answer()
  // The file lies in the project, so the shell has started in the right folder and has still
  // received the keys typed before that was known.
  await expect.poll(() => contentOf(join(project, 'found.txt'))).toBe('here\n')
})

test('output that goes into the message shows there, whatever lies over the chat', async ({ page, workspace }) => {
  const chat = await openChat(page, await workspace.agent.createSession())
  await togglePanel(page, 'Terminal')
  await page.keyboard.type('echo harbor > ready.txt; cat ready.txt\n')
  // The file repeats what the command prints, so once it is complete the output is on its way to
  // the screen.
  await expect.poll(() => contentOf(join(workspace.project, 'ready.txt'))).toBe('harbor\n')
  const add = async () => {
    await page.getByRole('button', { name: 'Add last output to message' }).click()
    await expect(chat.field).toBeFocused()
    await expect(chat.field).toBeInViewport()
  }
  // This page lies over the chat, so adding the output must bring the message field into view
  // again, not just focus it.
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  await add()
  // In a narrow window the panel lies over the page, and both over the chat.
  await page.getByRole('button', { name: 'Scheduled tasks' }).click()
  await page.setViewportSize({ width: 390, height: 800 })
  await add()
  await page.keyboard.type('What is this?')
  // Output was added twice, yet the text holds just the question. So the output is kept apart from
  // the words.
  await expect(chat.field).toHaveText('What is this?')
})

test('a terminal whose files could not be fetched shows when the server is back', async ({ page, workspace, expectedErrors }) => {
  // Patterns for the errors that this test causes itself by aborting a request and going offline.
  expectedErrors.push(/ERR_(FAILED|INTERNET)/, /Failed to/, /fetching the script/, /WebSocket/, /terminal renderer/)
  await openWindow(page, await workspace.agent.createSession())
  const files = '**/assets/xterm-headless*'
  await page.route(files, (route) => route.abort())
  await page.keyboard.press('ControlOrMeta+j')
  const failure = panel(page).getByText(/The terminal could not be shown/)
  await expect(failure).toBeVisible()
  // The file could be fetched from here on, but the notice is still there. What follows has to
  // make the page try again, without a press on anything.
  await page.unroute(files)
  await page.context().setOffline(true)
  await expect(page.getByText('The server does not answer')).toBeVisible()
  await page.context().setOffline(false)
  await expect(failure).toBeHidden()
  await panel(page).getByRole('textbox', { name: 'Terminal input' }).focus()
  await page.keyboard.type('echo here > found.txt\n')
  await expect.poll(() => contentOf(join(workspace.project, 'found.txt'))).toBe('here\n')
})

test('after a look from a smaller window a terminal has its width again at the first turn of the wheel', async ({
  page,
  browser,
  workspace,
}) => {
  const { agent, project, address } = workspace
  const session = await agent.createSession()
  await openWindow(page, session)
  await page.keyboard.press('ControlOrMeta+j')
  // The loop measures about ten times a second, so a change of width shows in the file without
  // further keys, which would themselves count as use of this window.
  await page.keyboard.type('while sleep 0.1; do tput cols > cols.txt; done\n')
  const readWidth = async () => Number(await contentOf(join(project, 'cols.txt')))
  await expect.poll(readWidth).toBeGreaterThan(60)
  const width = await readWidth()
  // A page made by the browser gets a context of its own and knows no base address unless it is
  // given one.
  const other = await browser.newPage({ baseURL: address, viewport: { width: 390, height: 800 } })
  await openWindow(other, session)
  await other.keyboard.press('ControlOrMeta+j')
  // One shell has one width, and the window that opened last has narrowed it.
  await expect.poll(readWidth).toBeLessThan(60)
  await other.close()
  await screen(page).hover()
  // Neither click nor key comes before, so the wheel by itself must give the shell its former
  // width.
  await page.mouse.wheel(0, 100)
  await expect.poll(readWidth).toBe(width)
})

test('a new terminal reaches the other window, and closing one asks about what runs in it', async ({ page, context, workspace }) => {
  const { agent, project } = workspace
  const session = await agent.createSession()
  await openWindow(page, session)
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.type('echo one > one.txt\n')
  await expect.poll(() => contentOf(join(project, 'one.txt'))).toBe('one\n')
  await expect(page.getByRole('button', { name: 'Git, 1 changed file' })).toBeVisible()
  const other = await context.newPage()
  await openWindow(other, session)

  // The other window was opened last and lies in front.
  await page.bringToFront()
  await panel(page).getByRole('button', { name: 'New terminal' }).click()
  // The file only tells that the shell is up. The long sleep is what the question about closing
  // has to name.
  await page.keyboard.type('echo $$ > pid.txt; sleep 1000\n')
  await expect.poll(() => contentOf(join(project, 'pid.txt'))).toMatch(/\d+/)
  const second = (window: Page) => panel(window).getByRole('tab', { name: 'Terminal 2' })
  await second(other).click()
  // Leaves the focus of the other window in the terminal that is about to vanish.
  await panel(other).getByRole('textbox', { name: 'Terminal input' }).press('Enter')

  await page.bringToFront()
  await second(page).click({ button: 'middle' })
  const question = page.getByRole('dialog', { name: 'Close “Terminal 2”?' })
  await expect(question).toContainText('sleep')
  await question.getByRole('button', { name: 'Close terminal' }).click()
  await expect(second(page)).toBeHidden()
  await expect(second(other)).toBeHidden()
  // What was still being typed there, such as a password, is no message.
  await other.keyboard.type('moon\nlight\n')
  // An unsent rest would stand in the field, and what was sent would be among the prompts, so both
  // are looked at.
  await chatOf(other).expectEmpty()
  expect(await readPromptTexts(agent, session)).toEqual([])
  // In this window the keys go on to the terminal that is left, whose shell overwrites the file
  // from the beginning.
  await page.keyboard.type('echo two > one.txt\n')
  await expect.poll(() => contentOf(join(project, 'one.txt'))).toBe('two\n')
})

test('a double click takes the word that is seen there, also in Hebrew', async ({ page, workspace }) => {
  await openWindow(page, await workspace.agent.createSession())
  await page.keyboard.press('ControlOrMeta+j')
  await expect(panel(page).getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
  await page.keyboard.type('clear; echo שלום עולם\n')
  // Anchored at the start, this waits until the screen has been cleared and shows the output
  // first.
  await expect(panel(page).getByRole('log', { name: 'Terminal output' })).toHaveText(/^שלום עולם/)
  // The second word of a sentence that begins on the right.
  await screen(page).dblclick({ position: { x: 12, y: 14 } })
  await page.keyboard.press('Control+c')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('עולם')
  // So does a program that follows the mouse.
  await page.keyboard.type('clear; echo שלום > word.txt; vim -u NONE --cmd "set mouse=a" word.txt\n')
  // The tilde is vim's mark for a row past the end of the file, so vim has drawn its screen.
  await expect(panel(page).getByRole('log', { name: 'Terminal output' })).toHaveText(/^שלום~/)
  await screen(page).click({ position: { x: 12, y: 14 } })
  // The leftmost cell shows the last letter of the word. So x deletes the final letter and three
  // remain, while a click that counted letters from the left would have removed the first.
  await page.keyboard.type('x:wq\n')
  await expect.poll(() => contentOf(join(workspace.project, 'word.txt'))).toBe('שלו\n')
})

test('Hebrew and Arabic letters stand in their cells, where the cursor and the mouse look for them', async ({ page, workspace }) => {
  await openWindow(page, await workspace.agent.createSession())
  await page.keyboard.press('ControlOrMeta+j')
  await expect(panel(page).getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
  // Row 0 is a ruler of ten bars. Then follow ten Hebrew letters, an Arabic word of nine, and the
  // same word with another colour from its fifth letter on. The empty last entry ends the file
  // with a line break.
  const lines = ['||||||||||', 'ו'.repeat(10), 'الاستقلال', 'الاس\x1b[38;2;9;9;9mتقلال\x1b[m', '']
  await writeFile(join(workspace.project, 'lines.txt'), lines.join('\n'))
  // Without a prompt the row below the file begins empty, and the sequence asks for a thin upright
  // cursor.
  await page.keyboard.type("clear; PS1=; printf '\\e[6 q'; cat lines.txt\n")
  await expect(panel(page).getByRole('log', { name: 'Terminal output' })).toHaveText(/^\|+ו+(الاستقلال){2}$/)
  await page.keyboard.type('ווו')
  // The beginning of a Hebrew line is at its right end, so the cursor goes there.
  await page.keyboard.press('Home')
  /** Between which columns of the picture something is drawn. */
  const inkOf = (row: number) =>
    screen(page).evaluate(
      (canvas: HTMLCanvasElement, top) => {
        // Takes a strip of 18 pixels out of a row of 19. The data holds four values per pixel, row
        // after row.
        const { data, width } = canvas.getContext('2d')!.getImageData(0, top, canvas.width, 18)
        // The first pixel of the strip serves as background. A pixel counts as drawn when its red
        // value differs by more than 60, so faint edges do not count.
        const inked = Array.from({ length: data.length / 4 }, (_, at) => at).filter((at) => Math.abs(data[at * 4]! - data[0]!) > 60)
        // The remainder by the width turns a position in the strip into its column.
        const columns = inked.map((at) => at % width)
        return { left: Math.min(...columns), right: Math.max(...columns), inked }
      },
      8 + row * 19,
    )
  const { left, right } = await inkOf(0)
  // From the first bar to the last it is nine cells, not ten.
  const cell = (right - left) / 9
  // Index 0 goes with the ten Hebrew letters in row 1, index 1 with the nine Arabic ones in row 2.
  for (const [row, cells] of [10, 9].entries()) {
    const ink = await inkOf(row + 1)
    // The drawn part may fall short of its cells by a little over one, so ten letters must span
    // more than 8.8 cells. Letters set at their natural narrow width would not get there.
    expect((ink.right - ink.left) / cell).toBeGreaterThan(cells - 1.2)
  }
  // Letters join across a change of colour, too.
  const whole = (await inkOf(2)).inked
  // The same word lies at the same columns in both rows, so pixel positions can be compared
  // directly. Ninety percent leaves room for differences where the colours meet.
  const parts = new Set((await inkOf(3)).inked)
  expect(whole.filter((at) => parts.has(at)).length / whole.length).toBeGreaterThan(0.9)
  // A thin cursor stands before the first letter, on its right.
  await expect.poll(async () => ((await inkOf(4)).right - left) / cell).toBeGreaterThan(2.3)
})

test('tabs are made and changed by keyboard, and the panel closes with the last of them', async ({ page, workspace }) => {
  await openWindow(page, await workspace.agent.createSession())
  await page.keyboard.press('ControlOrMeta+j')
  // The typed line itself contains $((1)), so "number 1" can only come from the shell's output.
  await page.keyboard.type('echo number $((1))\n')
  // What screen readers are told.
  const output = panel(page).getByRole('log', { name: 'Terminal output' }).locator('visible=true')
  await expect(output).toContainText('number 1')
  await page.keyboard.press('Alt+Shift+T')
  await page.keyboard.type('echo number $((2))\n')
  await expect(output).toContainText('number 2')
  await page.keyboard.press('Alt+Shift+ArrowLeft')
  await page.keyboard.type('echo number $((3))\n')
  // Both numbers in one output show that the arrow has led back to the first terminal, not to
  // another new one.
  await expect(output).toContainText(/number 1.*number 3/)
  // Whoever has named one goes on in it.
  await panel(page).getByRole('tab', { name: 'Terminal 2' }).dblclick()
  // Enter ends the naming, and the next keys must go to the terminal instead of the name.
  await page.keyboard.type('Build\n')
  await page.keyboard.type('echo number $((4))\n')
  await expect(output).toContainText('number 4')

  // All at once, and within the page: Firefox crashes when the list of these tabs is handed to a test.
  await panel(page).evaluate((node) => {
    for (const tab of node.querySelectorAll('[role=tab]')) tab.dispatchEvent(new MouseEvent('auxclick', { button: 1, bubbles: true }))
  })
  // Closing idle shells brings up no question, and with the last tab the panel goes too.
  await expect(panel(page)).toBeHidden()
})

test('a program that rings out of sight marks its tab, and an emptied scrollback stays empty', async ({ page, workspace }) => {
  await openWindow(page, await workspace.agent.createSession())
  await page.keyboard.press('ControlOrMeta+j')
  // First of all, since the row of tabs comes with the second one: a terminal that loses a row to it keeps that in its scrollback.
  await expect(panel(page).getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
  await page.keyboard.press('Alt+Shift+T')
  // Names its tab, fills the scrollback with 200 lines and then waits for a file, so the bell
  // rings when the test wants it. The cat at the end keeps the program from finishing.
  await page.keyboard.type("printf '\\033]2;long build\\007'; seq 200; until [ -e go ]; do sleep 0.1; done; printf '\\007'; cat\n")
  const scrollbar = panel(page).getByRole('scrollbar').locator('visible=true')
  await expect(scrollbar).toBeVisible()
  await page.keyboard.press('Alt+Shift+ArrowLeft')
  const tab = panel(page).getByRole('tab', { name: 'long build' })
  await expect(tab).toHaveAttribute('title', 'long build')
  // Typed in the first terminal, so the second one rings while its tab is not shown.
  await page.keyboard.type('touch go\n')
  await expect(tab).toHaveAttribute('title', /bell/)
  await page.keyboard.press('ControlOrMeta+j')
  // With the whole panel hidden, the button in the rail has to pass the notice on.
  await expect(page.getByRole('button', { name: 'Terminal, 1 notice' })).toBeVisible()
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.press('Alt+Shift+ArrowRight')
  // Looking at the tab takes the mark away again.
  await expect(tab).toHaveAttribute('title', 'long build')
  await expect(scrollbar).toBeVisible()
  await page.keyboard.press('Alt+Shift+K')
  await expect(scrollbar).toBeHidden()
  await page.reload()
  // The output must be back before the scrollbar is looked for, since a terminal that is not drawn
  // yet has none either.
  await expect(panel(page).getByRole('log', { name: 'Terminal output' }).locator('visible=true')).toContainText('200')
  await expect(scrollbar).toBeHidden()
})

test('a shell that is gone is replaced only when somebody asks', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/ERR_CONNECTION_REFUSED/, /WebSocket/, /Failed to (fetch|load)/, /50\d/)
  const { agent, project } = workspace
  await openWindow(page, await agent.createSession())
  await page.keyboard.press('ControlOrMeta+j')
  // The first shell has to be running before the restart ends it.
  await page.keyboard.type('touch ready\n')
  await expect.poll(() => existsSync(join(project, 'ready'))).toBe(true)
  await workspace.restart()
  const notice = panel(page).getByText('This shell is gone')
  await expect(notice).toBeVisible({ timeout: 15_000 })
  await screen(page).click()
  await page.keyboard.type('touch lost')
  // This Enter only asks for a new shell. The line typed before it must not be run there.
  await page.keyboard.press('Enter')
  await expect(notice).toBeHidden()
  await page.keyboard.type('touch found\n')
  await expect.poll(() => existsSync(join(project, 'found'))).toBe(true)
  // Checked after the later command has worked. A shell runs its lines in order, so the first file
  // would exist by now.
  expect(existsSync(join(project, 'lost'))).toBe(false)
})

test('a command that begins before the connection is back runs whole in a new shell, and where its shell is gone that shows', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/ERR_CONNECTION_REFUSED/, /WebSocket/, /Failed to (fetch|load)/, /50\d/)
  const { agent, project } = workspace
  // The route must be there before the page opens its socket.
  const { lost, loseConnection, letOpen } = await holdConnection(page)
  await openWindow(page, await agent.createSession())
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.type('touch ready\n')
  await expect.poll(() => existsSync(join(project, 'ready'))).toBe(true)

  await loseConnection()
  await page.keyboard.press('Alt+Shift+T')
  await expect(panel(page).getByRole('tab', { name: 'Terminal 2' })).toBeVisible()
  // Half of the command is typed without a connection and the rest after it is back. Only together
  // do they make the file "found".
  await page.keyboard.type('touch fo')
  letOpen()
  await expect(lost).toBeHidden()
  await page.keyboard.type('und\n')
  await expect.poll(() => existsSync(join(project, 'found'))).toBe(true)

  await loseConnection()
  // The server restarts while the page is cut off, so the page learns that its shell is gone only
  // on connecting again.
  await workspace.restart()
  letOpen()
  const notice = panel(page).getByText('This shell is gone').locator('visible=true')
  // Keeps typing until the notice appears, so that it arrives in the middle of a command.
  while (!(await notice.isVisible())) await page.keyboard.type('x')
  // This Enter ends the command that was already begun, and must not be taken as the wish for a
  // new shell. Nor is the letter after it, as the notice stays.
  await page.keyboard.press('Enter')
  await page.keyboard.type('y')
  await expect(notice).toBeVisible()
  // Now the notice has been there for a while, and Enter means a new shell.
  await page.keyboard.press('Enter')
  await expect(notice).toBeHidden()
})

/**
 * Port 0 lets the system choose a free one, so tests beside each other do not collide. Which one
 * it is stands only in the printed line, 300 ms or more after the start.
 */
const server = `
import { createServer } from 'node:http'
const server = createServer((request, response) => response.end('hello'))
setTimeout(() => server.listen(0, '127.0.0.1', () => console.log('ready at http://localhost:' + server.address().port + '/')), 300)
`

test('an action starts with one click, offers the address it serves, and stops', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await writeFile(join(project, 'server.mjs'), server)
  await openWindow(page, await agent.createSession())
  await page.keyboard.press('ControlOrMeta+Alt+r')
  await expect(page.getByRole('option', { name: 'Set up actions…' })).toBeVisible()
  await page.keyboard.type('set up')
  await page.keyboard.press('Enter')
  // What is typed before the actions have been read is the name of a new one.
  await page.keyboard.type('Serve')
  // The word was typed straight after Enter, so the field must have been ready for it or have
  // received it later.
  await expect(page.getByRole('textbox', { name: 'New action' })).toHaveValue('Serve')
  await page.getByRole('textbox', { name: 'Command', exact: true }).fill('node server.mjs')
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  // An emptied field tells that the new action has been taken over, so the settings can be left.
  await expect(page.getByRole('textbox', { name: 'New action' })).toHaveValue('')
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Run Serve' }).first().click()
  const served = panel(page).getByText(/^Runs at http:\/\/localhost:\d+\/$/)
  await expect(served).toBeVisible()
  // A server that runs has no more questions.
  await page.keyboard.type('Next')
  await expect(chatOf(page).field).toHaveText('Next')
  // The port differs from run to run, so the address is read from the page.
  const address = (await served.innerText()).replace('Runs at ', '')
  // The test asks the server itself, so the address shown really leads to it.
  expect(await (await fetch(address)).text()).toBe('hello')
  await page.reload()
  await expect(served).toBeVisible()
  await panel(page).getByRole('button', { name: 'Stop' }).click()
  const again = panel(page).getByRole('button', { name: 'Run again' })
  await expect(again).toBeVisible()
  // The refused request shows that the process has ended, not just its display.
  await expect(fetch(address)).rejects.toThrow()

  // Whoever stops it by keys goes on with the message, too.
  await again.click()
  await expect(served).toBeVisible()
  await screen(page).click()
  await page.keyboard.press('Control+c')
  await expect(again).toBeVisible()
  await page.keyboard.type(' one')
  // The draft from before the reload is still there, and the new word joins it.
  await expect(chatOf(page).field).toHaveText('Next one')
  // A command that is meant for a terminal is no message, although this one has ended.
  await page.keyboard.press('ControlOrMeta+j')
  await expect(page.getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
  await page.keyboard.type('ls')
  // The two letters went to the ended terminal, so the message is unchanged.
  await expect(chatOf(page).field).toHaveText('Next one')
})

test('the page of a project without any action is offered again after a reload', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await writeFile(join(project, 'server.mjs'), server)
  // There is only a script in package.json and no configured action, so the page offers the script
  // instead.
  await writeFile(join(project, 'package.json'), JSON.stringify({ scripts: { dev: 'node server.mjs' } }))
  await openWindow(page, await agent.createSession())
  await togglePanel(page, 'Browser')
  await page.getByRole('button', { name: 'Start npm run dev' }).click()
  const served = panel(page).getByText(/^Runs at http:\/\/localhost:\d+\/$/)
  await expect(served).toBeVisible()
  const address = (await served.innerText()).replace('Runs at ', '')
  await page.reload()
  // A server started anew would have chosen another port. The same address shows that the first
  // one is still running and known.
  await expect(served).toHaveText(`Runs at ${address}`)
  await togglePanel(page, 'Browser')
  // The host includes the port, so this names the very server that was started.
  await expect(panel(page).getByRole('listitem').first()).toContainText(new URL(address).host)
})

test('a double click runs an action once, and neither stops it nor opens what has moved under the pointer', async ({ page, workspace }) => {
  const { address, agent, project } = workspace
  // Each run appends one line, so the file counts the runs. The sleep keeps the action going,
  // which is what Stop and the double click need.
  const body = JSON.stringify({
    projectPath: project,
    projectActions: [{ id: 'wait', name: 'Wait', command: 'echo wait >> runs.txt; sleep 1000' }],
  })
  const headers = { 'content-type': 'application/json' }
  // Saved through the server before the window opens, so the page finds the action when it starts.
  await fetch(`${address}/api/projects/${projectIdForPath(project)}/config`, { method: 'PUT', headers, body })
  await openWindow(page, await agent.createSession())
  await togglePanel(page, 'Files')
  const stop = panel(page).getByRole('button', { name: 'Stop' })
  const run = page.getByRole('button', { name: 'Run Wait' }).first()
  await run.click()
  await expect(stop).toBeVisible()
  // Puts the pointer on what lies there after the panel has changed. The second press of the
  // double click then lands on this tab and must not open it.
  await panel(page).getByRole('tab', { name: 'Files' }).hover()
  await pressAgain(page)
  await expect(panel(page).getByRole('tab', { name: 'Terminal', selected: true }).first()).toBeVisible()

  for (const [index, button] of [run, panel(page).getByRole('button', { name: 'Run again' })].entries()) {
    await stop.click()
    await button.click()
    // One line is there from the first run, so index 0 expects two lines and index 1 expects
    // three. A double run would overshoot.
    await expect.poll(() => contentOf(join(project, 'runs.txt'))).toBe('wait\n'.repeat(index + 2))
    await pressAgain(page)
    // The second press may land where Stop has appeared, and must not have stopped the action.
    await expect(stop).toBeEnabled()
  }
})

test('an action that another window changes or adds is called and run as it is by now', async ({ page, workspace }) => {
  const { address, agent, project } = workspace
  const runOf = (name: string) => page.getByRole('button', { name: `Run ${name}` }).first()
  // Replaces the whole list with one action under the same id, so only its name differs between
  // the calls.
  const change = (name: string) => {
    const body = JSON.stringify({ projectPath: project, projectActions: [{ id: 'one', name, command: 'true' }] })
    const headers = { 'content-type': 'application/json' }
    return fetch(`${address}/api/projects/${projectIdForPath(project)}/config`, { method: 'PUT', headers, body })
  }
  await openWindow(page, await agent.createSession())
  await change('Deploy')
  // The window was already open, so the name must reach it without a reload.
  await expect(runOf('Deploy')).toBeVisible()

  // On a slow line an older answer may come last.
  let letGo = () => {}
  const isOvertaken = new Promise<void>((resolve) => (letGo = resolve))
  const older = new Promise<Request>((resolve) => {
    void page.route('**/api/projects/*/config', async (route) => {
      // Fetched at once but delivered later, so the answer keeps the state of its own time.
      const response = await route.fetch()
      if ((await response.text()).includes('Clean')) {
        // Hands the held request to the test, which thus knows that the old answer exists before
        // it makes the next change.
        resolve(route.request())
        await isOvertaken
      }
      await route.fulfill({ response })
    })
  })
  await change('Clean')
  // The response is not awaited yet, since it arrives only after letGo. Awaiting it here would
  // block the test for good.
  const answer = (await older).response()
  await change('Empty the database')
  // The newer answer has overtaken the held one. Only now is the older released.
  await expect(runOf('Empty the database')).toBeVisible()
  letGo()
  // First the old answer arrives completely, then the page gets an idle moment to act on it. The
  // last check would otherwise come too early to see an overwritten name.
  await (await answer)!.finished()
  await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)))
  await expect(runOf('Empty the database')).toBeVisible()
})

test('an action of the project’s own folder is run, shown and stopped from a worktree', async ({ page, workspace }) => {
  const { address, agent, project } = workspace
  const worktree = join(project, '..', 'harbor-side')
  await git(project, 'worktree', 'add', worktree, '-b', 'side')
  // The command writes its own folder into a file in that folder. So both the place of the file
  // and its content tell where it ran.
  const where = { id: 'where', name: 'Where', command: 'pwd > where.txt; sleep 1000', runIn: 'parent' }
  const body = JSON.stringify({ projectPath: project, projectActions: [where] })
  const headers = { 'content-type': 'application/json' }
  await fetch(`${address}/api/projects/${projectIdForPath(project)}/config`, { method: 'PUT', headers, body })

  await openWindow(page, await agent.createSession({ directory: worktree }))
  await page.getByRole('button', { name: 'Run Where' }).first().click()
  // The session works in the worktree, yet the path must be that of the project.
  await expect.poll(() => contentOf(join(project, 'where.txt'))).toBe(`${project}\n`)
  await expect(panel(page).getByText('In harbor')).toBeVisible()
  // Hidden and shown again, the panel still has what runs.
  const railButton = page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Terminal', exact: true })
  await railButton.click()
  await expect(panel(page).getByText('In harbor')).toBeHidden()
  await railButton.click()
  await expect(panel(page).getByText('In harbor')).toBeVisible()
  // The window of the worktree must also be able to stop what runs in the other folder.
  await page.getByRole('button', { name: 'Stop Where' }).first().click()
  await expect(panel(page).getByRole('button', { name: 'Run again' })).toBeVisible()
})

test('a project whose action runs is marked, also in a window that has never shown it', async ({ page, workspace }) => {
  const { address, agent, project } = workspace
  const other = await addProject(workspace, 'lighthouse')
  await openWindow(page, await agent.createSession({ directory: other }))
  // The open session belongs to lighthouse, so the mark stands at a project whose chat this window
  // has not shown.
  const mark = page.getByRole('button', { name: 'harbor' }).getByLabel('An action runs here')
  await expect(mark).toBeHidden()
  const id = 'startedElsewhere'
  const action = { id: 'wait', name: 'Wait', command: 'sleep 1000' }
  // Starts the terminal by a plain request, as another window could. The id is chosen here, so
  // that the request at the end can name it.
  const body = JSON.stringify({ id, cwd: project, cols: 80, rows: 24, action })
  await fetch(`${address}/api/terminal`, { method: 'POST', headers: { 'content-type': 'application/json' }, body })
  await expect(mark).toBeVisible()
  await page.reload()
  // After a reload the page remembers nothing of its own, so the server must have told it.
  await expect(mark).toBeVisible()
  await fetch(`${address}/api/terminal/${id}`, { method: 'DELETE' })
  await expect(mark).toBeHidden()
})

test('an action gets what it asks for, and says so when it fails out of sight', async ({ page, workspace }) => {
  const { address, agent, project } = workspace
  // Reads one line, waits for a file, prints a lot and ends with code 3. So the test decides when
  // it fails, and the amount of output must not hide the code.
  const check = {
    id: 'check',
    name: 'Check',
    command: 'read answer; echo $answer > answer.txt; while [ ! -e go ]; do sleep 0.1; done; seq 90000; exit 3',
    openUrl: 'https://harbor.example.com/',
  }
  const body = JSON.stringify({ projectPath: project, projectActions: [check] })
  const headers = { 'content-type': 'application/json' }
  await fetch(`${address}/api/projects/${projectIdForPath(project)}/config`, { method: 'PUT', headers, body })
  await openWindow(page, await agent.createSession())
  await page.getByRole('button', { name: 'Run Check' }).first().click()
  // What it asks for, such as a password, is for nobody else.
  await page.keyboard.type('secret\n')
  await expect.poll(() => contentOf(join(project, 'answer.txt'))).toBe('secret\n')
  await expect(panel(page).getByRole('button', { name: 'Stop' })).toBeVisible()
  await panel(page).getByRole('button', { name: 'Close panel' }).click()
  // The panel must be gone before the file lets the action fail, or it would fail in sight.
  await expect(panel(page)).toBeHidden()
  await writeFile(join(project, 'go'), '')
  await page.getByText('“Check” failed with code 3').waitFor()
  // The two files are answer.txt, which the action wrote, and go, which the test did.
  await expect(page.getByRole('button', { name: 'Git, 2 changed files' })).toBeVisible()
  // Behind the settings nobody would see it.
  await page.keyboard.press('ControlOrMeta+,')
  await expect(settingsOf(page)).toBeVisible()
  await settingsOf(page).getByRole('button', { name: 'General' }).click()
  // A variable that is typed but not added is what the question about leaving refers to.
  await settingsOf(page).getByRole('textbox', { name: 'New variable' }).fill('TOKEN')
  await settingsOf(page).getByRole('textbox', { name: 'Value' }).fill('half')
  await page.getByRole('button', { name: 'Show', exact: true }).click()
  // Whoever goes on with what is half typed there looks at it afterwards.
  const question = page.getByRole('dialog', { name: 'Leave without saving?' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  // Cancelling leaves the notice in place, so Show can be pressed again.
  await page.getByRole('button', { name: 'Show', exact: true }).click()
  await question.getByRole('button', { name: 'Leave' }).click()
  await expect(settingsOf(page)).toBeHidden()
  await expect(panel(page).getByRole('button', { name: 'Run again' })).toBeVisible()
  // It asks for nothing more, nor does one that ends in sight.
  await page.keyboard.type('Mend')
  // The program has ended, so its terminal needs no keys and they go to the message.
  await expect(chatOf(page).field).toHaveText('Mend')
  await chatOf(page).field.fill('')
  await panel(page).getByRole('button', { name: 'Run again' }).click()
  // That the page answers, which others serve, says nothing of the run.
  await expect(panel(page).getByText('Runs at https://harbor.example.com/')).toBeVisible()
  // The file go still exists, so this run needs nothing but the answer and then ends by itself
  // while the panel is open.
  await page.keyboard.type('again\n')
  await expect.poll(() => contentOf(join(project, 'answer.txt'))).toBe('again\n')
  await expect(panel(page).getByRole('button', { name: 'Run again' })).toBeVisible()
  await page.keyboard.type('Mend it')
  await expect(chatOf(page).field).toHaveText('Mend it')

  // Nor does it go to the agent when the terminal covers the message of a commit that is half written.
  await chatOf(page).field.fill('')
  await togglePanel(page, 'Git')
  await panel(page).getByRole('textbox', { name: 'Commit message' }).click()
  await page.keyboard.type('Answer')
  await page.getByRole('button', { name: 'Run Check' }).first().click()
  // The terminal has taken the place of the commit message and of its focus. The next word must
  // reach the program.
  await expect(page.getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
  await page.keyboard.type('covered\n')
  await expect.poll(() => contentOf(join(project, 'answer.txt'))).toBe('covered\n')

  // Unless somebody has turned to something else before it began.
  await panel(page).getByRole('button', { name: 'Run again' }).waitFor()
  await togglePanel(page, 'Git')
  await panel(page).getByRole('textbox', { name: 'Commit message' }).click()
  await page.keyboard.type('ed')
  let begin = () => {}
  const isSearching = new Promise<void>((resolve) => (begin = resolve))
  // Holds back the configuration, so the action cannot begin before the search has been opened.
  await page.route('**/api/projects/*/config*', (route) => isSearching.then(() => route.continue()))
  await page.getByRole('button', { name: 'Run Check' }).first().click()
  await page.keyboard.press('ControlOrMeta+p')
  const search = page.getByRole('dialog').getByRole('combobox')
  await search.fill('Some')
  begin()
  // When the terminal appears the search is in use. The rest of the word must still go there and
  // not to the program.
  await expect(screen(page)).toBeVisible()
  await page.keyboard.type('thing')
  await expect(search).toHaveValue('Something')
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })
  // The tests below depend on the touch and mobile settings, so other browsers are left out.
  test.beforeEach(({ page }) => needChromium(page, 'no other browser takes itself for a phone'))

  test('the keys that its keyboard lacks stand below the terminal', async ({ page, workspace }) => {
    const { agent, project } = workspace
    await openWindow(page, await agent.createSession())
    await page.getByRole('button', { name: 'Terminal', exact: true }).tap()
    await expect(page.getByRole('textbox', { name: 'Terminal input' })).toBeFocused()
    // Text is inserted without single key events, as keyboards on a screen do it.
    await page.keyboard.insertText('echo ready > ready.txt; sleep 1000\n')
    await expect.poll(() => contentOf(join(project, 'ready.txt'))).toBe('ready\n')
    const keys = page.getByRole('toolbar', { name: 'More keys' })
    // The tap stands for holding the key: it applies to the next letter and then lets go. Together
    // they interrupt the sleep started above.
    await keys.getByRole('button', { name: 'Ctrl' }).tap()
    // Many of these keyboards make a word of every letter.
    await compose(page, 'c')
    await expect(keys.getByRole('button', { name: 'Ctrl' })).toHaveAttribute('aria-pressed', 'false')
    await page.keyboard.insertText('echo early > early.txt\n')
    // The sleep would run for a thousand seconds, so this file can appear in time only if it was
    // interrupted.
    await expect.poll(() => contentOf(join(project, 'early.txt'))).toBe('early\n')
    await keys.getByRole('button', { name: 'Up' }).tap()
    // Up has brought back the last command, and this is added to its end. Both then run as one
    // line.
    await page.keyboard.insertText('; echo late > late.txt\n')
    await expect.poll(() => contentOf(join(project, 'late.txt'))).toBe('late\n')
  })

  test('what a finger throws rolls on until the next touch', async ({ page, workspace: { agent } }) => {
    await openWindow(page, await agent.createSession())
    await page.getByRole('button', { name: 'Terminal', exact: true }).tap()
    const input = page.getByRole('textbox', { name: 'Terminal input' })
    await expect(input).toBeFocused()
    await page.keyboard.insertText('seq 5000\n')
    const scrollbar = page.getByRole('scrollbar', { name: 'Scroll the terminal' })
    const offset = async () => Number(await scrollbar.getAttribute('aria-valuenow'))
    await expect.poll(offset).toBeGreaterThan(4900)
    const bottom = await offset()
    // Takes the focus away so that the later checks can tell a touch that stops the page from one
    // that means to type.
    await input.blur()
    const browser = await openDevtools(page)
    // In seconds. On a busy machine the finger would be too slow to throw anything.
    let timestamp = Date.now() / 1000
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) => {
      // Each event comes 16 ms after the last by its own stamp. The speed of the throw thus does
      // not depend on how fast the test runs.
      timestamp += 0.016
      return browser.send('Input.dispatchTouchEvent', { type, timestamp, touchPoints: y === undefined ? [] : [{ x: 200, y }] })
    }
    await touch('touchStart', 200)
    // Ten moves of 20 pixels. Moving down brings older output, so the offset falls.
    for (let y = 220; y <= 400; y += 20) await touch('touchMove', y)
    await touch('touchEnd')
    const dragged = 200 / 12
    // At 12 pixels a row the finger itself would cover about 17 rows. Falling by more than twice
    // that shows that the output rolled on after the finger had left.
    await expect.poll(offset).toBeLessThan(bottom - 2 * dragged)
    await touch('touchStart', 300)
    // Read with the finger still down, which must have stopped the roll. The offset may differ by
    // less than three rows after a further 200 ms.
    const caught = await offset()
    await touch('touchEnd')
    await page.waitForTimeout(200)
    expect(Math.abs((await offset()) - caught)).toBeLessThan(3)
    // The touch that caught the output is no tap, so it must not bring up the keyboard. The real
    // tap below does.
    await expect(input).not.toBeFocused()
    await page.touchscreen.tap(200, 300)
    await expect(input).toBeFocused()
  })
})

test('a server that listens everywhere is opened where every system finds it', async ({ page, workspace }) => {
  await openWindow(page, await workspace.agent.createSession())
  // Not awaited here: the promise resolves when the page opens an address. The replacement returns
  // null and no window opens.
  const opened = page.evaluate(() => new Promise((resolve) => (window.open = (address) => (resolve(address), null))))
  await page.keyboard.press('ControlOrMeta+j')
  await page.keyboard.type('clear; echo "http://[::]:8000/"\n')
  await expect.poll(() => readRow(page, 0)).toBe('http://[::]:8000/')
  await screen(page).click({ position: { x: 40, y: 14 }, modifiers: ['ControlOrMeta'] })
  // The address with two colons means listening on all interfaces and is no place to go to, so the
  // link leads to this machine's own address instead.
  expect(await opened).toBe('http://[::1]:8000/')
})

test('whoever reads older output finds it again after another project, another panel and a lost connection, whatever was printed since', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  await addOtherWork(workspace)
  const { loseConnection, letOpen } = await holdConnection(page)
  await openWindow(page, await agent.createSession({ title: 'Boats' }))
  await page.keyboard.press('ControlOrMeta+j')
  const bar = panel(page).getByRole('scrollbar', { includeHidden: true }).locator('visible=true')
  // The highest offset grows with the printed rows. It tells how much of the output has arrived,
  // even while older rows are shown.
  const expectRows = (count: number) => expect.poll(async () => Number(await bar.getAttribute('aria-valuemax'))).toBeGreaterThan(count)
  const go = join(project, 'go')
  // Prints 300 rows, then three times waits for a file, removes it and prints 300 more. Each of
  // the three absences below gets one of these turns.
  await page.keyboard.type('seq 300; for turn in 1 2 3; do while [ ! -e go ]; do sleep 0.1; done; rm go; seq 300; done\n')
  await expectRows(200)
  await screen(page).hover()
  await page.mouse.wheel(0, -2_000)
  const place = async () => bar.getAttribute('aria-valuenow')
  // Must lie clearly above the end, or keeping the place could not be told from following the
  // output.
  await expect.poll(async () => Number(await place())).toBeLessThan(200)
  const read = (await place())!

  const turnTo = (title: string) => page.locator('[data-left-sidebar]').getByRole('button', { name: title }).click()
  await turnTo('Lamp')
  // The terminal is out of sight before the next rows are printed.
  await expect(panel(page)).toBeHidden()
  await writeFile(go, '')
  // The shell removes the file just before it prints, so its absence tells that the turn has
  // begun.
  await expect.poll(() => existsSync(go)).toBe(false)
  await turnTo('Boats')
  // Two lots make 600 rows, of which about a screenful does not count as scrolled, hence 500. The
  // later limits rise by 300 each.
  await expectRows(500)
  // Offsets count from the oldest row, so the same number means the same rows, even though 300
  // were added below.
  await expect(bar).toHaveAttribute('aria-valuenow', read)

  await togglePanel(page, 'Files')
  await writeFile(go, '')
  await expect.poll(() => existsSync(go)).toBe(false)
  await togglePanel(page, 'Terminal')
  await expectRows(800)
  await expect(bar).toHaveAttribute('aria-valuenow', read)

  await loseConnection()
  await writeFile(go, '')
  // The shell goes on without the page, so this lot is printed while the connection is down.
  await expect.poll(() => existsSync(go)).toBe(false)
  letOpen()
  // The missed rows must have arrived before the place is compared, otherwise the number would
  // still be the one from before the loss.
  await expectRows(1_100)
  await expect(bar).toHaveAttribute('aria-valuenow', read)
})
