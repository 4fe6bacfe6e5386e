/*
 * Drives the command palette through a real browser page, mostly by keyboard, and reads the
 * outcome from its rows, from where the focus lies and from the session id in the address. Tests
 * that need real files and sessions take them from the workspace fixture, while the group at the
 * end runs on a gallery page with made-up answers to the file search. Both share openPalette to
 * get in and the row locator to look at what was found. Where timing matters, a test puts a route
 * in front of the page's requests to delay, hold, fake or fail them, and this route has to stand
 * before the request it is meant for.
 */
import type { Page } from '@playwright/test'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { projectIdForPath } from '../src/contract/projects'
import { needChromium } from './engine'
import { expect, test as gallery } from './gallery'
import { panelOf, pressAgain, togglePanel } from './panels-and-settings'
import { createRepository, openWindow, test } from './workspace'

/**
 * A locator is looked up anew at each use, so the same expression serves before the palette opens,
 * while it is open and after it has closed.
 */
const palette = (page: Page) => page.getByRole('dialog', { name: 'Command palette' })
/**
 * Looked up inside the dialog, so options of another list on the page are not counted when a test
 * compares the complete set of rows.
 */
const options = (page: Page) => palette(page).getByRole('option')

/**
 * Waits for the dialog before it types, because keys sent earlier would test typing ahead, which
 * has tests of its own that press the shortcut themselves. The query is typed key by key into
 * whatever has the focus, so the palette must have taken it by then. An empty query leaves the
 * field as it opened.
 */
async function openPalette(page: Page, query = ''): Promise<void> {
  await page.keyboard.press('Control+p')
  await expect(palette(page)).toBeVisible()
  await page.keyboard.type(query)
}

test('sessions, projects and commands are found by the beginnings of their words, and Enter goes there', async ({ page, workspace }) => {
  const { agent, home, project: harbor } = workspace
  const sundial = await createRepository(join(home, 'sundial'))
  // Keeps the id under the title, so that a test can name a session by its title and compare the
  // id in the address.
  const sessions: Record<string, string> = {}
  for (const [directory, title] of [
    [harbor, 'Retry failed uploads'],
    [harbor, 'Rename the region'],
    [sundial, 'Dark mode'],
  ] as const) {
    sessions[title] = await agent.createSession({ title, directory })
  }
  await workspace.saveSettings({ projects: [harbor, sundial].map((path) => ({ id: projectIdForPath(path), path })) })
  // Polls, since the address changes some time after Enter. It returns a promise, and without an
  // await the check would be lost.
  const expectSession = (title: string) => expect.poll(() => new URL(page.url()).searchParams.get('session')).toBe(sessions[title])

  await openWindow(page)
  // The words may come in another order than in the title: "fail" begins "failed" and "re" begins
  // "Retry". "Rename the region" has words for "re" but none for "fail", so it must not appear. A
  // list given to toHaveText fixes the number and order of the rows, too.
  await openPalette(page, 'fail re')
  await expect(options(page)).toHaveText([/Retry failed uploads.*harbor/, /^Search all messages/])
  await page.keyboard.press('Enter')
  await expect(palette(page)).toBeHidden()
  await expectSession('Retry failed uploads')

  await openPalette(page, 'sund')
  // First the project, then the session that lies in it, though "Dark mode" itself has no word
  // with "sund". Enter on the project must end at this session, the one that was created there.
  await expect(options(page)).toHaveText([/sundial.*sundial$/, /Dark mode.*sundial/, /^Search all messages/])
  await page.keyboard.press('Enter')
  await expect(palette(page)).toBeHidden()
  await expectSession('Dark mode')
  await expect(page).toHaveTitle(/sundial/)

  // Without a word the sessions used last come first, but never the one on screen.
  await openPalette(page)
  await expect(options(page).filter({ hasText: 'Dark mode' })).toHaveCount(0)
  // Both sessions that are left belong to harbor, so its name suffices, whichever of them was used
  // last.
  await expect(options(page).first()).toHaveText(/harbor/)

  await page.keyboard.type('nothing like it')
  await expect(options(page)).toHaveText(['Search all messages for “nothing like it”'])
  // Selects what was typed, so that the first turn of the loop writes over it. The second turn
  // finds the palette opened anew by the end of the first.
  await page.keyboard.press('Control+a')
  const before = await page.evaluate(() => document.documentElement.style.colorScheme)
  // Runs the command twice and compares with the start after that. A command whose second run led
  // back to the starting value would fail here.
  for (let turn = 0; turn < 2; turn += 1) {
    await page.keyboard.type('light and dark')
    await expect(options(page).first()).toHaveText(/^Change between/)
    await page.keyboard.press('Enter')
    await expect(palette(page)).toBeHidden()
    await openPalette(page)
  }
  expect(await page.evaluate(() => document.documentElement.style.colorScheme)).not.toBe(before)
})

test('the name of a file is written in the palette as in the tree, its ending on the left in Hebrew', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'הוראות.md'), '')
  await openWindow(page)
  await togglePanel(page, 'Files')
  await expect(page.getByRole('treeitem').getByText('הוראות.md')).toHaveCSS('direction', 'rtl')
  await openPalette(page)
  await palette(page).getByRole('combobox').fill('הוראות')
  await expect(options(page).getByText('הוראות.md')).toHaveCSS('direction', 'rtl')
})

test('a file that has the name comes before a setting with such a keyword, and the settings lead back to where one was', async ({
  page,
  workspace: { agent, project },
}) => {
  // The second file is for the later part, where its name competes with a setting called Index.
  for (const name of ['scale.mjs', 'index.mjs']) await writeFile(join(project, name), 'export {}\n')
  await openWindow(page)
  await openPalette(page, 'scale')
  // Waits for the setting first, so that the file is compared with a rival that is really there.
  await expect(options(page).filter({ hasText: 'Appearance' })).toBeVisible()
  // It stands above the setting only when it was found quickly.
  await expect(options(page).filter({ hasText: 'scale.mjs' })).toHaveAttribute('aria-selected', 'true')
  await page.keyboard.press('Enter')
  const editor = page.getByRole('textbox', { name: 'scale.mjs' })
  await expect(editor).toBeFocused()

  // Pressed at once, Enter waits for the file, too, though a session that mentions it is found before.
  await agent.createSession({ title: 'Let scale.mjs round' })
  // The full name, its beginning, and a piece from its middle: "ale.mjs" begins no word of
  // "scale.mjs", yet must find it.
  for (const name of ['scale.mjs', 'scale', 'ale.mjs']) {
    await page.keyboard.press('Alt+w')
    // The editor has to be gone first. Otherwise the last check of the round could pass on the one
    // still open from before.
    await expect(editor).toBeHidden()
    await openPalette(page, 'let scale')
    await expect(options(page).first()).toHaveText(/^Let scale/)
    // The session is on show as the first row at this moment. The new words and Enter follow
    // without a wait, so an Enter that took the row on show would open the session and the editor
    // would not come back.
    await page.keyboard.press('Control+a')
    await page.keyboard.type(name)
    await page.keyboard.press('Enter')
    await expect(editor).toBeFocused()
  }

  // Also before a setting that has no other name.
  await expect(palette(page)).toBeHidden()
  await openPalette(page, 'index')
  await expect(options(page).filter({ hasText: /^Index/ })).toBeVisible()
  await expect(options(page).filter({ hasText: 'index.mjs' })).toHaveAttribute('aria-selected', 'true')
  await page.keyboard.press('Escape')
  await expect(editor).toBeFocused()

  await openPalette(page, 'interface font')
  await expect(options(page).first()).toHaveText(/^Interface font/)
  await page.keyboard.press('Enter')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  // Looks for the focused element inside the dialog, so it fails when the focus stayed in the
  // editor behind it.
  await expect(settings.locator(':focus')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(settings).toBeHidden()
  await expect(editor).toBeFocused()

  // Whoever wants something done must not come to the prompt for it, where the next words would be written into that.
  await openPalette(page, 'built-in prompts')
  // Shows that the setting is found by its own name, so the missing row below is not due to an
  // empty search.
  await expect(options(page).first()).toHaveText(/^Built-in prompts/)
  await page.keyboard.press('Control+a')
  await page.keyboard.type('plan a feature')
  await expect(options(page)).toHaveText([/^Search all messages/])
})

test('a palette that can not be fetched says so, and opens at the next try', async ({ page, expectedErrors }) => {
  expectedErrors.push(/ERR_FAILED|could not be loaded/)
  // Set before the window opens, so that a load ahead of the first key press fails as well.
  await page.route('**/assets/command-palette*', (route) => route.abort())
  await openWindow(page)
  await page.keyboard.press('Control+p')
  await expect(page.getByRole('region', { name: /Notices/ })).toContainText('could not be loaded')
  // With the route gone the next request for the asset gets through, and the second try can
  // succeed without a change to the page by the test.
  await page.unrouteAll()
  needChromium(page, 'Firefox loads the page anew before it asks for the file again')
  await openPalette(page)
})

test('a file opens at the place that a program has named, and the key for closing a tab closes the one with the focus', async ({
  page,
  workspace,
}) => {
  const { agent, project } = workspace
  await mkdir(join(project, 'src/scales'), { recursive: true })
  await writeFile(join(project, 'src/scales/read-scale.mjs'), 'one\ntwo\nthree\n')
  await writeFile(join(project, 'notes.txt'), 'notes\n')
  // The session is named in the address from the beginning, and the last check of the test makes
  // sure that closing a tab did not lead away from it.
  const session = await agent.createSession()
  await openWindow(page, session)
  await openPalette(page, 'notes.txt')
  // Pressed right behind one another: the second key is not for the palette that closes.
  await expect(options(page).first()).toHaveText(/notes/)
  await page.keyboard.press('Escape')
  await openPalette(page, 'notes.txt')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('textbox', { name: 'notes.txt' })).toBeFocused()

  // The words are spread over the path src/scales/read-scale.mjs: "src" is a directory, "read" and
  // "scale" stand in the name of the file.
  await openPalette(page, 'src read scale')
  await expect(options(page).filter({ hasText: 'read-scale' })).toHaveAttribute('aria-selected', 'true')
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText(join(project, 'src/scales/read-scale.mjs:3:2'))
  await expect(options(page).first()).toHaveText(/read-scale/)
  await page.keyboard.press('Enter')
  const file = page.getByRole('textbox', { name: 'read-scale.mjs' })
  await expect(file).toBeFocused()
  await page.keyboard.type('X')
  await expect(file).toContainText('tXhree')
  // Takes the X out again, so the tab is closed with the text that the file has on disk.
  await page.keyboard.press('Backspace')

  await page.keyboard.press('Alt+w')
  await expect(page.getByRole('tab', { name: 'read-scale.mjs' })).toBeHidden()
  await expect(page.getByRole('textbox', { name: 'notes.txt' })).toBeFocused()
  expect(new URL(page.url()).searchParams.get('session')).toBe(session)
})

test('a search of messages looks again while the server still reads the history, and says when no more can be read', async ({
  page,
  expectedErrors,
}) => {
  expectedErrors.push(/500/)
  const hit = {
    id: 'msg_1',
    sessionId: 'ses_1',
    directory: '/',
    sessionTitle: 'Harbour',
    role: 'user',
    createdAt: 1,
    snippet: 'An old upload',
  }
  // The answers are taken in order: nothing yet, then one message, both with the history still
  // being read, then two messages and a next page. The last is kept and repeated, so a further
  // request can not run out of answers.
  const answers = [
    { hits: [], isReading: true },
    { hits: [hit], isReading: true },
    { hits: [hit, { ...hit, id: 'msg_2' }], next: 'msg_2' },
  ]
  await openWindow(page)
  await openPalette(page, 'upload')
  await options(page).filter({ hasText: 'Search all messages' }).click()
  // Set after the click, so that the search for "upload" does not use up the first answers. The
  // "s" typed next makes the word "uploads" and starts a new search, which begins at the head of
  // the list.
  await page.route('**/api/morvalen/message-search?*', async (route) => {
    await route.fulfill({
      json: { status: 'ok', index: { sessions: 1, messages: 1 }, ...(answers.length > 1 ? answers.shift() : answers[0]) },
    })
  })
  await page.keyboard.type('s')
  const notice = palette(page).getByText('Still reading older messages')
  await expect(notice).toBeVisible()
  // Two messages and the row "Show more", so the third answer has come without another key being
  // pressed.
  await expect(options(page)).toHaveCount(3)
  await expect(notice).toBeHidden()
  // Of several routes that match, Playwright asks the one set last first. This one catches the
  // requests for a further page by their "before" parameter, and the rest still go to the answers
  // above.
  await page.route('**/api/morvalen/message-search?*before=*', (route) => route.fulfill({ status: 500, json: {} }))
  await options(page).filter({ hasText: 'Show more' }).click()
  await expect(page.locator('[data-sonner-toast]')).toContainText('Show more')
})

test('Enter in a search of messages opens what was found for the words that stand there by now', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  const { agent, project } = workspace
  // The sessions have no such message.
  expectedErrors.push(/404.*msg_1/)
  // The key is the word to search for. Words without an entry, such as "la" on the way to "lamp",
  // get an empty answer.
  const sessions: Record<string, string> = { pier: await agent.createSession(), lamp: await agent.createSession() }
  await page.route('**/api/morvalen/message-search?*', async (route) => {
    const word = new URL(route.request().url()).searchParams.get('q')!
    const hit = { id: 'msg_1', sessionId: sessions[word], directory: '/', sessionTitle: word, role: 'user', createdAt: 1, snippet: word }
    // The delay keeps the answer for the earlier word on show while the next is typed, so an Enter
    // that did not wait would open the wrong session.
    await new Promise((resolve) => setTimeout(resolve, 300))
    await route.fulfill({ json: { status: 'ok', index: { sessions: 2, messages: 2 }, hits: sessions[word] ? [hit] : [] } })
  })
  await openWindow(page)
  await openPalette(page, 'pier')
  await options(page).filter({ hasText: 'Search all messages' }).click()
  await expect(options(page)).toHaveText([/pier/])
  await expect(options(page)).toHaveAttribute('aria-selected', 'true')
  // A filter hears its own Enter, and leaves the keys to the field when it is clicked.
  const filter = (name: string) => palette(page).getByRole('button', { name, exact: true })
  await filter('You').press('Enter')
  await expect(filter('You')).toHaveAttribute('aria-pressed', 'true')
  await palette(page).getByRole('combobox').focus()
  await filter('Anyone').click()
  await expect(filter('Anyone')).toHaveAttribute('aria-pressed', 'true')
  // Nothing puts the focus back after the click on the filter. If the filter had kept it, these
  // keys would not reach the field.
  await page.keyboard.press('Control+a')
  await page.keyboard.type('lamp')
  await page.keyboard.press('Enter')
  await expect.poll(() => new URL(page.url()).searchParams.get('session')).toBe(sessions.lamp)

  // Words that stand in no title of a session lead to the messages, too. The rows of a panel are none of the search.
  await writeFile(join(project, 'crane.txt'), 'new')
  await togglePanel(page, 'Changes')
  // A row of the panel must be there before ArrowDown is pressed, or the test would not notice if
  // the key went to the panel.
  await expect(panelOf(page).locator('[data-row-main]').first()).toBeVisible()
  await page.getByRole('button', { name: 'Search sessions' }).click()
  await page.keyboard.type('pier')
  await page.keyboard.press('ArrowDown')
  await expect(page.getByRole('button', { name: 'Search messages' })).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(page.getByRole('button', { name: 'Search sessions' })).toBeFocused()
  await page.keyboard.press('Enter')
  await page.keyboard.type('pier')
  await page.getByRole('button', { name: 'Search messages' }).click()
  await expect(options(page)).toHaveText([/pier/])
  // Somebody who clicks twice writes there all the same.
  await pressAgain(page)
  await expect(palette(page).getByRole('combobox')).toBeFocused()
  await page.keyboard.press('Escape')
  // The focus returns to the button that opened the palette, so Enter on it can open the same
  // search again.
  await expect(page.getByRole('button', { name: 'Search messages' })).toBeFocused()
  await page.keyboard.press('Enter')
  await expect(options(page)).toHaveText([/pier/])
  await page.keyboard.press('Enter')
  await expect.poll(() => new URL(page.url()).searchParams.get('session')).toBe(sessions.pier)
  await expect(page.getByRole('button', { name: 'Search sessions' })).toBeVisible()
  // So do words that stand in the title of one, but were said elsewhere.
  await agent.createSession({ title: 'A lamp for the pier' })
  await page.getByRole('button', { name: 'Search sessions' }).click()
  await page.keyboard.type('lamp')
  // The title of the new session has the word, and the way to the messages must stay on offer
  // beside this match.
  await expect(page.getByText('1 match')).toBeVisible()
  await page.getByRole('button', { name: 'Search messages' }).click()
  await expect(options(page)).toHaveText([/lamp/])
})

test('what is typed while something opens is meant for it, and Escape calls it off', async ({ page, workspace }) => {
  const session = await workspace.agent.createSession({ title: 'Retry failed uploads' })
  let letGo = () => {}
  // The function given to a Promise runs at once, so letGo is the real resolver before the route
  // below is set. Until it is called, requests for the palette's asset wait.
  const isHeld = new Promise<void>((resolve) => (letGo = resolve))
  await page.route('**/assets/command-palette*', (route) => isHeld.then(() => route.continue()))
  const sent: string[] = []
  // Collects where the page posts to, for the check at the end that no key meant for the palette
  // reached the message field and sent the note.
  page.on('request', (request) => request.method() === 'POST' && sent.push(request.url()))
  await openWindow(page)
  const field = page.getByRole('textbox', { name: 'Message', exact: true })
  await field.focus()
  await page.keyboard.press('Control+p')
  await page.keyboard.type('never mind')
  await page.keyboard.press('Escape')
  await page.keyboard.type('A note')
  // The field holds the note alone: "never mind" went to the palette that was still loading and
  // was dropped with it by Escape.
  await expect(field).toHaveText('A note')

  await page.keyboard.press('Control+p')
  await page.keyboard.type('something else')
  // Keys that edit have to count while the palette is loading, too. "retry faix" replaces the
  // earlier words, Backspace leaves "retry fai", and this finds "Retry failed uploads".
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('retry faix')
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('status').filter({ hasText: 'Opening' })).toBeVisible()
  letGo()
  await expect.poll(() => new URL(page.url()).searchParams.get('session')).toBe(session)
  await expect(palette(page)).toBeHidden()
  // Comes last, after the session has opened, so that requests made on the way are in the list.
  expect(sent.filter((address) => /\/(session|prompt|queue)/.test(address))).toEqual([])
})

test('what is typed ahead goes on in the dialog that its Enter opens', async ({ page, workspace }) => {
  let letGo = () => {}
  const isHeld = new Promise<void>((resolve) => (letGo = resolve))
  await page.route('**/assets/command-palette*', (route) => isHeld.then(() => route.continue()))
  await openWindow(page, await workspace.agent.createSession())
  // Opens the dialog once by hand and closes it again, while the palette is still held back.
  await page.keyboard.press('Control+n')
  // Once it was open, it takes the focus at once.
  await page.getByRole('combobox', { name: 'Branch' }).click()
  await page.getByRole('option', { name: 'New worktree from a branch' }).click()
  const field = page.getByRole('textbox', { name: 'Branch name' })
  await expect(field).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(field).toBeHidden()

  // The whole sequence is typed before the palette may load. What stands before Enter belongs to
  // the palette, and "lantern" behind it to the field of the dialog that Enter opens.
  await page.keyboard.press('Control+p')
  await page.keyboard.type('new worktree')
  await page.keyboard.press('Enter')
  await page.keyboard.type('lantern')
  letGo()
  await expect(field).toHaveValue('lantern')
})

gallery.describe('files and messages', () => {
  gallery.beforeEach(async ({ page, openGallery }) => {
    await page.route('**/api/fs/find*', async (route) => {
      const { searchParams } = new URL(route.request().url())
      // Filters by plain containment: "upload" gives both paths, "nowhere" none, and a missing
      // query both. The deeper path comes first in the answer, while the tests expect upload.md on
      // top, so the order has to come from the palette.
      const paths = ['src/storage/upload.ts', 'upload.md'].filter((path) => path.includes(searchParams.get('query') ?? ''))
      await route.fulfill({ json: { location: {}, data: paths.map((path) => ({ path, type: 'file' })) } })
    })
    await openGallery({ page: 'keys' })
  })

  gallery('the best row is highlighted, however late its answer comes', async ({ page }) => {
    await openPalette(page, 'upload')
    await expect(page.getByRole('option', { name: 'upload.md' })).toHaveAttribute('aria-selected', 'true')
    await page.keyboard.press('ArrowDown')
    await expect(page.getByRole('option', { name: 'src/storage/upload.ts' })).toHaveAttribute('aria-selected', 'true')
  })

  gallery('files that take long push nothing aside, and Enter still means the best of them', async ({ page }) => {
    await page.route('**/api/fs/find*', async (route) => {
      await pause(1_500)
      // Hands the request on to the route set in beforeEach, which answers it. With continue() it
      // would go out to the network instead.
      await route.fallback()
    })
    await openPalette(page, 'upload')
    const search = options(page).filter({ hasText: 'Search all messages' })
    // The row is there while the files are still awaited, but is not highlighted, so Enter would
    // not fall to it in the meantime.
    await expect(search).toHaveAttribute('aria-selected', 'false')
    // Measured during the delay and compared once files and messages are in. Rows that pushed this
    // one down would change the box.
    const place = await search.boundingBox()
    await expect(page.getByRole('option', { name: 'upload.md' })).toHaveAttribute('aria-selected', 'true')
    await expect(options(page).filter({ hasText: 'the service upload and' })).toHaveCount(3)
    expect(await search.boundingBox()).toEqual(place)
  })

  gallery('a search of messages alone waits for no files', async ({ page }) => {
    // Neither answers nor passes on, so the search for files stays pending for the rest of the
    // test.
    await page.route('**/api/fs/find*', () => {})
    await openPalette(page, 'nowhere')
    await expect(options(page)).toHaveText([/^Search all messages/])
    await page.keyboard.press('ArrowDown')
    // Held a little long, it opens none of the messages.
    await page.keyboard.down('Enter')
    await expect(page.getByRole('group', { name: 'Who' })).toBeVisible()
    // Thirty messages and the row "Show more".
    await expect(options(page)).toHaveCount(31)
    // Enter was not released, so Playwright sends this one as a repeat of a held key. The dialog
    // must stay open and the rows as they are.
    await page.keyboard.down('Enter')
    await page.keyboard.up('Enter')
    await page.keyboard.press('Control+a')
    await page.keyboard.type('upload')
    await expect(page.getByRole('combobox')).toHaveValue('upload')
    await expect(options(page)).toHaveCount(31)
    await page.keyboard.press('Enter')
    await expect(palette(page)).toBeHidden()
  })

  gallery('messages have a search of their own', async ({ page }) => {
    await openPalette(page, 'upload')
    await expect(options(page).filter({ hasText: 'the service upload and' })).toHaveCount(3)
    await options(page).filter({ hasText: 'Search all messages' }).click()
    await expect(options(page)).toHaveCount(31)
    await options(page).filter({ hasText: 'Show more' }).click()
    await expect(options(page)).toHaveCount(40)
    // One goes on where the new ones begin, and a filter begins from above.
    await expect(page.getByRole('combobox')).toBeFocused()
    // Both conditions are looked up again at each check, so this follows the highlight as it
    // moves.
    const highlighted = options(page).and(page.locator('[aria-selected="true"]'))
    await expect(highlighted).toHaveText(/^Message 31:/)
    // The step up to message 30 shows that the earlier rows still stand above the new ones.
    await page.keyboard.press('ArrowUp')
    await expect(highlighted).toHaveText(/^Message 30:/)

    const who = page.getByRole('group', { name: 'Who' })
    await who.getByRole('button', { name: 'You' }).click()
    await expect(who.getByRole('button', { name: 'You' })).toHaveAttribute('aria-pressed', 'true')
    await expect(options(page)).toHaveCount(14)
    await expect(highlighted).toHaveText(/^Message 1:/)
    await page.getByRole('button', { name: 'Back' }).click()
    // The word typed before is still in force after going back, since upload.md is found without
    // typing it again.
    await expect(page.getByRole('option', { name: 'upload.md' })).toBeVisible()
    await expect(page.getByRole('combobox')).toBeFocused()
  })
})
