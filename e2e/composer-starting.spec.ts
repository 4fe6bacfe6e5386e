/*
 * Drives the composer of a new session in a browser and compares what the window shows with what
 * the agent has recorded. A recurring path is to open a draft with `openChat`, hold back a request
 * with `holdFiles`, write or press while it is missing, then let it go and check that text, focus
 * and choices survived. Once a session exists the address names it, so `shownSession` yields the
 * id with which `readPrompts` and `readPromptTexts` ask the agent. A route has to be installed
 * before the action that causes its request, or that request passes unheld.
 */
import type { Page } from '@playwright/test'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { chatOf, nameNewFile, openChat, readPrompts, readPromptTexts, shownSession } from './composer'
import { compose } from './input-method'
import { panelOf, togglePanel } from './panels-and-settings'
import { addProject, expect, git, openWindow, test } from './workspace'

// Runs before the body of each test, so the settings are in place before a window opens. Tests
// that need other settings save them again before they call `openWindow`.
test.beforeEach(({ workspace }) => workspace.saveSettings({ defaultModel: 'demonstration/instant' }))

test('without any project a chat can be sent, and a text goes along to the first project', async ({ page, workspace }) => {
  await workspace.saveSettings({ projects: [] })
  await openWindow(page)
  const chat = chatOf(page)
  await expect(page.getByRole('button', { name: 'Choose a project' })).toBeHidden()
  await chat.field.fill('What is flour?')
  // Opening the window a second time discards the page's memory, so the text can come back only if
  // the draft was kept elsewhere.
  await openWindow(page)
  await expect(chat.field).toHaveText('What is flour?')
  await chat.ready()
  await chat.field.press('Enter')
  const session = await shownSession(page)
  // Polled, because the address may name the session before the agent holds its message.
  await expect.poll(() => readPromptTexts(workspace.agent, session)).toEqual(['What is flour?'])
  await chat.expectEmpty()

  await page.getByRole('button', { name: 'New session' }).first().click()
  await expect(page.getByRole('heading', { name: 'What shall we work on?' })).toBeVisible()
  await chat.field.fill('Tidy the readme')
  await page.getByRole('main').getByRole('button', { name: 'Add a project' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add a project' })
  await dialog.getByRole('combobox', { name: 'Folder' }).fill(workspace.project)
  // The pattern fits every button whose name begins with Add, so `last()` settles which one is
  // meant.
  await dialog.getByRole('button', { name: /^Add/ }).last().click()
  await expect(page.getByRole('heading', { name: 'What shall we work on in harbor?' })).toBeVisible()
  await expect(chat.field).toHaveText('Tidy the readme')
  await expect(chat.field).toBeFocused()

  // What is written for a project that is closed meanwhile begins there nevertheless, and in the list.
  await chat.card.getByRole('button', { name: 'Agent: Build' }).click()
  await page.getByRole('menuitemradio', { name: 'Plan' }).click()
  // Found by its text at each use, so the same locator serves for the row that vanishes on closing
  // and for the one that appears after sending.
  const row = page.locator('[data-sidebar-sticky-header]', { hasText: 'harbor' })
  await row.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Close project' }).click()
  await expect(row).toBeHidden()
  await chat.field.press('Enter')
  await expect(row).toBeVisible()
  const { agent, location } = await workspace.agent.client.session.get({ sessionID: await shownSession(page) })
  // Two things are proved at once: the agent chosen before the project was closed still counts,
  // and the session lies in that project's folder.
  expect([agent, location.directory]).toEqual(['plan', workspace.project])
})

/** These files of the program arrive when the answered function is called. */
async function holdFiles(page: Page, files: string | RegExp): Promise<() => void> {
  // The executor of a promise runs at once, so `arrive` is assigned before the function returns
  // it; the `!` tells the compiler as much.
  let arrive!: () => void
  const arrival = new Promise<void>((resolve) => (arrive = resolve))
  // Each matching request waits for the same promise. One call of `arrive` therefore frees those
  // that are waiting, and later ones pass without delay because the promise stays resolved. Until
  // that call they hang.
  await page.route(files, (route) => arrival.then(() => route.continue()))
  return arrive
}

test('what a key opens gets all that is typed, although its files come late', async ({ page, workspace: { agent } }) => {
  await agent.createSession({ title: 'Alpha' })
  const chat = chatOf(page)
  // Held before the window opens, since the page may ask for these files as soon as it loads.
  const arrive = await holdFiles(page, '**/assets/late.*')
  await openWindow(page)
  await page.getByText('Alpha').first().click()
  await expect(page).toHaveURL(/session=/)
  // No file has arrived yet when the keys are pressed. What follows the first shortcut belongs to
  // the new draft, what follows the second to the search for models, and the two must not mix:
  // "Paint the boat" in the field, "inst" in the search.
  await page.keyboard.press('ControlOrMeta+Shift+n')
  await page.keyboard.type('Paint the boat')
  await page.keyboard.press('ControlOrMeta+Shift+m')
  await page.keyboard.type('inst')
  arrive()
  await expect(page.getByRole('combobox', { name: 'Search models' })).toHaveValue('inst')
  await page.keyboard.press('Escape')
  await expect(chat.field).toHaveText('Paint the boat')
  // Back in the older session the field has to be empty, or the text typed for the draft has
  // leaked into it.
  await page.getByText('Alpha').first().click()
  await chat.expectEmpty()
})

test('a panel that comes late takes no focus from who has gone on writing', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page, await agent.createSession())
  // Set up after the chat is open and before the shortcut, because the shortcut is what asks for
  // the panel's files.
  const arrive = await holdFiles(page, '**/assets/git-view.*')
  await page.keyboard.press('ControlOrMeta+Alt+2')
  await page.keyboard.type('Paint')
  arrive()
  // The second half of the text is typed after the panel is really there. Typed earlier, it would
  // reach the field even if the panel took the focus on arrival.
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  await page.keyboard.type(' the boat')
  await expect(chat.field).toHaveText('Paint the boat')
})

test('beside an open panel a new session still names its branch', async ({ page, workspace }) => {
  // A long project name next to an open panel leaves the branch little room, which is the case
  // under test.
  await addProject(workspace, 'harbor-lighthouse')
  await openWindow(page)
  await page
    .getByRole('main')
    .getByRole('button', { name: /harbor/ })
    .first()
    .click()
  await page.getByRole('option', { name: 'harbor-lighthouse' }).click()
  await togglePanel(page, 'Files')
  const branch = page.getByRole('combobox', { name: 'Branch' }).getByText('main')
  await expect(panelOf(page)).toBeVisible()
  // `scrollWidth` exceeds `clientWidth` when text is cut off: a name 30 pixels wide in a box of 20
  // would give 10. Zero means that "main" is shown whole.
  expect(await branch.evaluate(({ clientWidth, scrollWidth }) => scrollWidth - clientWidth)).toBe(0)
})

test('a first prompt for a project that was moved comes back with the reason', async ({ page, workspace, expectedErrors }) => {
  // Listed before the folder is moved, so that the failures it provokes are already expected when
  // they happen.
  expectedErrors.push(/404|502|There is no folder|The folder is gone/)
  // With one for all projects nobody would ask the folder for its models.
  await workspace.saveSettings({ defaultModel: '' })
  // The folder moves on disk while the settings still name the old path.
  await rename(workspace.project, `${workspace.project}-elsewhere`)
  // Begun before the window opens and awaited after it, because `waitForResponse` does not see an
  // answer that came before it was called.
  const refusal = page.waitForResponse((answer) => answer.url().endsWith('/api/agent') && answer.status() === 404)
  await openWindow(page)
  await refusal
  const chat = chatOf(page)
  await chat.send('Mend the roof')
  await expect(page.getByText(/session could not be started. Check .*the folder/)).toBeVisible()
  await expect(chat.field).toHaveText('Mend the roof')
})

test('whoever presses twice for a new worktree can go on writing', async ({ page }) => {
  // Two things are held separately: the files under this name until the second press is done, and
  // the requests about worktrees until the end. So the files arrive while the worktree is still
  // pending, and the branch must then be disabled and the keys must go to the field.
  const arrive = await holdFiles(page, '**/assets/library.*')
  const chat = await openChat(page)
  const finish = await holdFiles(page, '**/api/git/worktrees?*')
  await page.getByRole('button', { name: 'New worktree' }).click()
  // By then it stands under the pointer.
  const branch = page.getByRole('combobox', { name: 'Branch' })
  await branch.click()
  arrive()
  await expect(branch).toBeDisabled()
  await page.keyboard.type('Paint the boat')
  await expect(chat.field).toHaveText('Paint the boat')
  // Lets the held requests go once the checks are done; they had to wait until here to keep the
  // worktree unfinished.
  finish()
})

test('a file that was chosen before its message got a new worktree goes along, though it was never committed', async ({
  page,
  workspace: { agent, project },
}) => {
  const chat = await nameNewFile(page, project)
  await page.getByRole('button', { name: 'New worktree' }).hover()
  await expect(page.getByText('What is not committed yet is not there')).toBeVisible()
  await page.getByRole('button', { name: 'New worktree' }).click()
  // A new worktree is named by two words with a hyphen, such as "quiet-harbor". Neither "main" nor
  // a notice with spaces fits the pattern, so this also waits until the worktree is ready.
  await expect(page.getByRole('combobox', { name: 'Branch' })).toHaveText(/^\w+-\w+$/)
  await chat.field.press('Enter')
  // The prompt carries the file as base64, so the comparison covers the very bytes that
  // `nameNewFile` wrote, line break included: "TmV3IHRvZGF5Cg==".
  const data = Buffer.from('New today\n').toString('base64')
  const session = await shownSession(page)
  await expect.poll(() => readPrompts(agent, session)).toMatchObject([{ files: [{ name: 'today.md', data }] }])
})

test('a menu of agents that is open when a new worktree is ready stays open', async ({ page }) => {
  const chat = await openChat(page)
  const finish = await holdFiles(page, '**/api/git/worktrees?*')
  await page.getByRole('button', { name: 'New worktree' }).click()
  await chat.card.getByRole('button', { name: 'Agent: Build' }).click()
  const plan = page.getByRole('menuitemradio', { name: 'Plan' })
  await expect(plan).toBeVisible()
  // Another menu would be another element.
  const shown = await plan.elementHandle()
  finish()
  // Locators by role pass over what is hidden from assistive technology, as the page behind an
  // open menu can be; `includeHidden` finds the branch all the same.
  await expect(page.getByRole('combobox', { name: 'Branch', includeHidden: true })).toHaveText(/^\w+-\w+$/)
  // The handle stays bound to the one element found earlier, whereas `plan` would look again and
  // accept a menu that had been rebuilt. An element taken out of the page counts as not visible.
  expect(await shown!.isVisible()).toBe(true)
  await plan.click()
  await expect(chat.card.getByRole('button', { name: 'Agent: Plan' })).toBeVisible()
})

test('whoever chooses another place while a session is being made chooses it for the next message', async ({ page, workspace }) => {
  const { agent, project, home } = workspace
  const topic = join(home, 'topic')
  // Creates the branch "topic" and checks it out in a folder beside the project, so that there is
  // a second place to choose.
  await git(project, 'worktree', 'add', '-b', 'topic', topic)
  const chat = await openChat(page)
  // Fits the address of the collection, with or without a query, but not that of a single session
  // such as `/api/session/abc`.
  const finish = await holdFiles(page, /\/api\/session(\?|$)/)
  await chat.send('Paint the boat')
  await chat.field.fill('Mend the sail')
  await chat.card.getByRole('button', { name: 'Instant' }).click()
  await page.getByRole('option', { name: 'Steady' }).click()
  await page.getByRole('combobox', { name: 'Branch' }).click()
  await page.getByRole('option', { name: 'topic' }).click()
  // The choices made meanwhile must show in the composer and leave the second message as it was
  // written, although the first session is still held.
  await expect(chat.card.getByRole('button', { name: 'Steady' })).toBeVisible()
  await expect(chat.field).toHaveText('Mend the sail')
  await chat.field.press('Enter')
  // Each round opens a fresh draft while earlier sessions are unfinished; waiting for an empty
  // field keeps one message from being written over another.
  for (const text of ['Clean the deck', 'Count the ropes']) {
    await page.keyboard.press('ControlOrMeta+Shift+n')
    await chat.expectEmpty()
    await chat.send(text)
  }
  finish()
  // Gives one row for each session: its folder, then its prompts, such as `[topic, 'Mend the
  // sail']`. A session that received two messages would have a longer row and fit none of those
  // expected.
  const readPlaces = async () => {
    const { data } = await agent.client.session.list({})
    return Promise.all(data.map(async ({ id, location }) => [location.directory, ...(await readPromptTexts(agent, id))]))
  }
  // The names of these folders are not known beforehand, so a part of the path has to do.
  // `arrayContaining` below leaves the order of the sessions open as well.
  const made = expect.stringContaining('worktrees')
  // Two worktrees are made, one after the other.
  await expect.poll(readPlaces, { timeout: 60_000 }).toEqual(
    expect.arrayContaining([
      [project, 'Paint the boat'],
      [topic, 'Mend the sail'],
      [made, 'Clean the deck'],
      [made, 'Count the ropes'],
    ]),
  )
})

test('a word that an input method is writing goes along to the session that comes meanwhile, with those before it', async ({ page }) => {
  const chat = await openChat(page)
  const finish = await holdFiles(page, /\/api\/session(\?|$)/)
  await chat.send('Paint the boat')
  await page.keyboard.type('and ')
  await compose(page, 'th')
  // The session arrives in the middle of a word: "and " is already typed and "th" is still being
  // composed.
  finish()
  await shownSession(page)
  await expect(page.getByRole('heading', { name: /What shall we work on/ })).toBeHidden()
  await compose(page, 'then')
  // The finished text replaces the composed "then" instead of following it, so "and " and "then
  // the sail" give "and then the sail". A composition lost on the way would leave its letters
  // behind or double them.
  await page.keyboard.insertText('then the sail')
  await expect(chat.field).toHaveText('and then the sail')
})

test('the first prompt shows while its transcript is still being fetched', async ({ page }) => {
  const chat = await openChat(page)
  // Without this nothing can be sent.
  await page.waitForFunction(() => performance.getEntriesByType('resource').some(({ name }) => name.includes('/assets/late.')))
  // From here on every script not yet loaded is held, which is why the wait above has to come
  // first.
  const arrive = await holdFiles(page, '**/assets/*.js')
  await chat.send('What is flour?')
  await expect(page.getByRole('main').getByRole('paragraph').filter({ hasText: 'What is flour?' })).toBeVisible()
  // The paragraph above is there although the transcript has no article yet, so it must be shown
  // by something else.
  await expect(chat.prompts).toHaveCount(0)
  arrive()
  // A list with one entry demands exactly one prompt, so the early paragraph must not leave a
  // second one behind.
  await expect(chat.prompts).toHaveText([/What is flour/])
})

test('a starter begins with the words and pictures that are in the field', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page)
  await chat.field.fill('The total is wrong ')
  await chat.paste({ images: ['total.png'] })
  // The picture is taken in after the paste returns; pressing the starter sooner could send the
  // words without it.
  await expect(chat.field).toContainText('total.png')
  // `exact` is needed because a starter's remove button, "Remove Hunt a bug", contains the same
  // words.
  await page.getByRole('list', { name: 'Starters' }).getByRole('button', { name: 'Hunt a bug', exact: true }).click()
  const session = await shownSession(page)
  // The picture counts twice: as `[total.png]` at its place in the text, and as a file that goes
  // along.
  await expect
    .poll(() => readPrompts(agent, session))
    .toMatchObject([{ text: expect.stringContaining('The total is wrong [total.png]'), files: [{ name: 'total.png' }] }])
  await chat.expectEmpty()
})

test('a starter leaves a message for several models whole', async ({ page, workspace: { agent } }) => {
  const chat = await openChat(page)
  await page.getByRole('button', { name: /^Model/ }).click()
  await page.getByRole('option', { name: 'Several models at once…' }).click()
  await chat.field.fill('The total is wrong ')
  await chat.paste({ images: ['total.png'] })
  await expect(chat.field).toContainText('total.png')
  await page.getByRole('list', { name: 'Starters' }).getByRole('button', { name: 'Hunt a bug', exact: true }).click()
  const session = await shownSession(page)
  // One prompt and no more, with the starter's own words alone: nothing of the waiting message may
  // be in it.
  await expect.poll(() => readPrompts(agent, session)).toEqual([expect.objectContaining({ text: expect.not.stringContaining('total') })])
  // `files.0` is a path to the first file, so this holds whether the list is empty or absent.
  expect((await readPrompts(agent, session))[0]).not.toHaveProperty('files.0')
  await chat.expectEmpty()
  // It waits for them, where it was written.
  await page.getByRole('button', { name: 'New session', exact: true }).first().click()
  // The `s` flag lets the dot match line breaks too, in case the words and the picture stand on
  // different lines.
  await expect(chat.field).toHaveText(/The total is wrong.*total\.png/s)
  await expect(chat.attachments).toHaveCount(1)
  await expect(chat.card.getByRole('button', { name: 'Add a model' })).toBeVisible()
})

test('starters are arranged, and one begins a session in a worktree that is set up first', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await mkdir(join(project, '.morvalen'))
  // The command leaves a file behind in the new worktree, by which the end of the test can tell
  // that it ran.
  await writeFile(join(project, '.morvalen', 'project.json'), JSON.stringify({ setupWorktree: ['echo done > prepared.txt'] }))
  const chat = await openChat(page)
  const starters = page.getByRole('list', { name: 'Starters' })
  const starter = (name: string) => starters.getByRole('button', { name, exact: true })
  await expect(starter('Hunt a bug')).toBeVisible()

  const bugHunt = starters.getByRole('listitem').filter({ hasText: 'Hunt a bug' })
  await bugHunt.hover()
  await bugHunt.getByRole('button', { name: 'Remove Hunt a bug' }).click()
  await starter('Add a starter').click()
  await page.getByRole('option', { name: 'Hunt a bug' }).click()
  // The last item of the list is the button "Add a starter", so what was just added stands second
  // to last.
  await expect(starters.getByRole('listitem').nth(-2)).toContainText('Hunt a bug')

  // Dropping a starter must not send it.
  const first = (await starter('Explain this project').boundingBox())!
  // The target was measured before the drag, since starters may shift during it. The pointer goes
  // to its middle: with x at 100 and a width of 80, that is 140. The move is made in eight steps,
  // so the page sees a drag and not a single jump.
  await starter('Hunt a bug').hover()
  await page.mouse.down()
  await page.mouse.move(first.x + first.width / 2, first.y + first.height / 2, { steps: 8 })
  await page.mouse.up()
  await expect(starters.getByRole('listitem').first()).toContainText('Hunt a bug')

  // The message is sent while the worktree is still being made.
  let finish!: () => void
  const held = new Promise<void>((resolve) => (finish = resolve))
  // Holds back just the POST that makes the worktree; requests that read the list pass, so the
  // page goes on working.
  await page.route(/\/api\/git\/worktrees(\?|$)/, async (route) => {
    if (route.request().method() === 'POST') await held
    await route.continue()
  })
  await expect(async () => {
    // For a moment after a drop no click counts.
    await page.getByRole('button', { name: 'New worktree' }).click()
    // The short limit makes a try whose click did not count fail soon, so that `toPass` can click
    // again.
    await expect(page.getByRole('button', { name: 'New worktree' })).toBeHidden({ timeout: 2000 })
  }).toPass()
  await expect(page.getByText('echo done > prepared.txt')).toBeVisible()
  await page.getByRole('button', { name: 'Trust', exact: true }).click()
  await expect(chat.field).toBeFocused()
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('Creating a worktree')
  await starter('Explain this project').click()
  await expect(page.getByText('Starting the session')).toBeVisible()
  // Three messages are now at different stages: the starter waits for its session, this one waits
  // behind it, and the next stays unsent in the field.
  await chat.send('And one more thing')
  await chat.field.fill('Not yet finished')
  // "finished" has eight letters, so eight presses put the caret right before it. Typing "quite "
  // after the session has come then gives "Not yet quite finished", which proves that the caret
  // survived and not just the text.
  for (const _letter of 'finished') await chat.field.press('ArrowLeft')
  finish()

  const sessionID = await shownSession(page)
  await expect.poll(() => readPromptTexts(agent, sessionID)).toEqual([expect.any(String), 'And one more thing'])
  await page.keyboard.type('quite ')
  await expect(chat.field).toHaveText('Not yet quite finished')
  const { directory } = (await agent.client.session.get({ sessionID })).location
  expect(directory).not.toBe(project)
  expect(await git(project, 'worktree', 'list')).toContain(directory)
  // The setup may still be running. A missing file reads as empty text, so the poll goes on
  // instead of failing.
  await expect.poll(() => readFile(join(directory, 'prepared.txt'), 'utf8').catch(() => '')).toContain('done')
})

test('the starters of a project stay where they are when their commands get new names', async ({ page, workspace }) => {
  const { project, address } = workspace
  // The folder is encoded because a header cannot carry every character that a path may have.
  const headers = { 'content-type': 'application/json', 'x-opencode-directory': encodeURIComponent(project) }
  const call = async (method: string, path: string, body: object) => {
    // A refused call fails here, with its status, and not later as a starter that is missing.
    expect((await fetch(`${address}/api/${path}`, { method, headers, body: JSON.stringify(body) })).status).toBe(200)
  }
  await mkdir(join(project, '.opencode', 'commands'), { recursive: true })
  for (const name of ['bake', 'lint']) await writeFile(join(project, '.opencode', 'commands', `${name}.md`), 'Do it.')
  const setup = `projects/${projectIdForPath(project)}/config`
  // One starter is kept in the shared configuration and one in the project's own, so that the
  // renaming is tested in both places.
  await call('PUT', `${setup}/shared`, { draftStarters: [{ type: 'command', name: 'bake' }] })
  await call('PUT', setup, { projectPath: project, draftStarters: [{ type: 'command', name: 'lint' }] })
  await openChat(page)
  const starters = page.getByRole('list', { name: 'Starters' })
  await expect(starters).toContainText(/Bake\s*Lint/)
  await call('PATCH', 'config/commands/bake', { renameTo: 'roast' })
  await call('PATCH', 'config/commands/lint', { renameTo: 'dust' })
  // Both starters must follow their commands to the new names and keep their order, the shared one
  // first.
  await expect(starters).toContainText(/Roast\s*Dust/)
})
