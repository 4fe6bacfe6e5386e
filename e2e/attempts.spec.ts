/*
 * One prompt is given to several models or in several wordings, and these tests follow the
 * attempts from the composer to their comparison, a combined result and the choice of one. The
 * helpers drive the composer and its bar, while the tests check the outcome beyond the page: in
 * the agent's sessions, and in git's worktrees, branches and settings. Attempts start in the
 * background, so sessions are polled with long timeouts before anything is read from them. Later
 * steps rely on earlier ones, since names of cards, folders and branches follow from the models
 * and the prompt.
 */
import type { Locator, Page } from '@playwright/test'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { type Chat, chatOf, nameNewFile, openChat, pressOnMessage, readPrompts, readPromptTexts } from './composer'
import { expect, git, test } from './workspace'

// Fixes the window's own model, on which the button that `chooseModels` presses and the cards
// named Instant depend.
test.beforeEach(({ workspace }) => workspace.saveSettings({ defaultModel: 'demonstration/instant' }))

/**
 * The name must match exactly, or `Swift` would also find the card `Swift #2`.
 */
const cardOf = (page: Page, name: string) => page.getByRole('main').getByRole('article', { name, exact: true })

/** Turns the composer of a new session to attempts by these models beside the window's own. */
async function chooseModels(page: Page, chat: Chat, names: string[]) {
  // Without names the bar holds the window's own model alone, which is too few to start.
  await chat.card.getByRole('button', { name: /Instant/ }).click()
  await page.getByRole('option', { name: 'Several models at once…' }).click()
  for (const name of names) await addModel(page, name)
  return barOf(page)
}

const barOf = (page: Page) => page.getByRole('group', { name: 'Several attempts at once' })

/**
 * The name is a pattern that may match part of an option, so an entry that says more than the
 * model's name is found as well.
 */
async function addModel(page: Page, name: string): Promise<void> {
  await barOf(page).getByRole('button', { name: 'Add a model' }).click()
  await page.getByRole('option', { name: new RegExp(name) }).click()
}

/** For which branches the work in new worktrees is meant. */
async function readOrigins(project: string): Promise<(string | undefined)[]> {
  // Git exits with an error when no setting matches, which here just means that no branch has a
  // noted origin and gives an empty list.
  const settings = await git(project, 'config', '--get-regexp', 'createdFromBranch').catch(() => '')
  // Each line is a key, a space and the value, so the last word is the branch: a line ending in `
  // main` gives `main`. Empty lines add nothing. A branch appears once for every worktree meant
  // for it, so the length counts, too.
  return settings.split('\n').flatMap((line) => (line ? [line.split(' ').at(-1)] : []))
}

test('whoever has added a model by the mouse writes on to the message', async ({ page }) => {
  const chat = await openChat(page)
  await chooseModels(page, chat, ['Swift'])
  await expect(page.getByRole('option', { name: /Swift/ })).toBeHidden()
  // Goes to whatever has the focus, so the text reaches the field only if choosing a model has
  // given the focus back.
  await page.keyboard.type('Write the changelog')
  await expect(chat.field).toHaveText('Write the changelog')
  // The next Enter is for the message, and not for the button that has the focus again.
  await addModel(page, 'Steady')
  // The list has to be closed before Enter is pressed, or the key might choose an option in it.
  await expect(page.getByRole('option')).toHaveCount(0)
  await page.keyboard.press('Enter')
  await expect(chat.field).toBeFocused()
  await expect(page.getByRole('option')).toHaveCount(0)
})

test('beside two models in a narrower window it still says where they work', async ({ page }) => {
  await page.setViewportSize({ width: 1024, height: 768 })
  const bar = await chooseModels(page, await openChat(page), ['Swift'])
  // The ratio of 1 asks for the whole label, as one that is cut off at the edge would be in view,
  // too.
  await expect(bar.getByText('Own worktrees')).toBeInViewport({ ratio: 1 })
})

test('a file that was never committed goes along to models in worktrees of their own, which say that nothing else does', async ({
  page,
  workspace: { agent, project },
}) => {
  const chat = await nameNewFile(page, project)
  const changes = page.getByRole('img', { name: 'Uncommitted changes' })
  // With one model the hint promises work on top of the changes. The same sign must say the
  // opposite once a second model moves the work into worktrees.
  await changes.hover()
  await expect(page.getByText('The agent will work on top of them')).toBeVisible()
  await chooseModels(page, chat, ['Swift'])
  await changes.hover()
  await expect(page.getByText('What is not committed yet is not there')).toBeVisible()
  await page.getByRole('button', { name: 'Start 2 attempts' }).click()

  const sessions = async () => (await agent.client.session.list({})).data
  // A session appears only after its worktree is made, hence the long wait.
  await expect.poll(async () => (await sessions()).length, { timeout: 40_000 }).toBe(2)
  // The prompt carries the content itself, in base64, since the file isn't in the worktrees. The
  // comparison asks for exactly one prompt with exactly one file in each session.
  const data = Buffer.from('New today\n').toString('base64')
  for (const { id } of await sessions()) {
    await expect.poll(() => readPrompts(agent, id)).toMatchObject([{ files: [{ name: 'today.md', data }] }])
  }
})

test('one prompt goes to several models, each in a worktree of its own, and one of them is kept', async ({
  page,
  workspace: { agent, project },
  expectedErrors,
}) => {
  // Triples the time for the whole test, which makes worktrees for three attempts and a result and
  // later removes most of them.
  test.slow()
  const chat = await openChat(page)
  const bar = await chooseModels(page, chat, [])
  await chat.field.fill('/show edit')
  // One that can't start them says what is missing.
  await page.getByRole('button', { name: 'Start 1 attempt' }).click({ force: true })
  // The press above is forced because Playwright would otherwise wait for the button to become
  // enabled and never get to the message.
  await expect(page.locator('[data-sonner-toast]', { hasText: 'Add another model' })).toBeVisible()
  await addModel(page, 'Swift')
  const more = bar.getByRole('button', { name: 'One more attempt by Instant' })
  // Measured before the press, to show that the new `×2` doesn't push the button away from under
  // the pointer.
  const place = await more.boundingBox()
  await more.click()
  await expect(bar).toContainText('×2')
  // The next press there is for one more, too.
  expect(await more.boundingBox()).toEqual(place)
  await page.getByRole('button', { name: 'Start 3 attempts' }).click()

  // The page goes away while the worktrees are being made.
  await expect(page.getByRole('heading', { name: '/show edit' })).toBeVisible()
  await page.reload()
  // Oldest first, so that the combined result, which is made last, is found at the end of the
  // list.
  const sessions = async () => (await agent.client.session.list({ order: 'asc' })).data
  await expect.poll(async () => (await sessions()).length, { timeout: 40_000 }).toBe(3)
  await Promise.all((await sessions()).map(({ id }) => agent.idle(id)))
  const folders = (await sessions()).map(({ location }) => location.directory)
  // Three folders and the project make four different paths only if no attempt shares a folder
  // with another or with the project.
  expect(new Set([...folders, project]).size).toBe(4)
  expect((await git(project, 'status', '--short')).trim()).toBe('')
  // The folders end in the model and its number, such as `instant-1`, so an attempt is found
  // whichever worktree was ready first.
  const folderOf = (end: string) => folders.find((folder) => folder.endsWith(end))!
  const source = folderOf('instant-1')
  // This attempt now has a commit of its own and, from the next lines, a file that git doesn't
  // know. The combined result has to be given both.
  await git(source, 'add', '--all')
  await git(source, 'commit', '--message=By the agent')
  await writeFile(join(source, 'unknown to git.txt'), 'New\n')
  // One attempt goes on in a branch that was not made for it.
  await git(folderOf('instant-2'), 'switch', '--create', 'precious')

  await page.getByRole('button', { name: 'Show the attempts' }).click()
  await page
    .getByRole('button', { name: /Instant #1 · / })
    .first()
    .click()
  await page.getByRole('button', { name: 'Compare', exact: true }).click()
  await expect(page.getByText('3 attempts · 3 done')).toBeVisible()
  await expect(cardOf(page, 'Instant #2')).toContainText('Amounts are now rounded')
  await expect(cardOf(page, 'Instant #2')).toContainText('2 files')

  await page.getByRole('button', { name: 'Make one result…' }).click()
  // Takes the second Instant out of the choice, so the result is made from Instant #1 and Swift.
  await cardOf(page, 'Instant #2').getByRole('checkbox').click()
  await page.getByRole('button', { name: 'Start', exact: true }).click()
  await expect(page.getByRole('heading', { name: 'One result of all' })).toBeVisible()
  await expect.poll(async () => (await sessions()).length).toBe(4)
  const result = (await sessions()).at(-1)!
  // The prompt of the result is this one sentence. What the attempts have done is passed along in
  // synthetic messages, which are read next.
  await expect.poll(() => readPromptTexts(agent, result.id)).toEqual(['Combine the attempts into one result.'])
  const { data } = await agent.client.message.list({ sessionID: result.id, order: 'asc' })
  const inputs = data.flatMap((message) => (message.type === 'synthetic' ? message.text : [])).join('\n')
  // Picks the commit from the part headed by the first Instant, whose name there carries no
  // number.
  const [, commit = ''] = /: Instant ---\nSnapshot commit: (\w+)/.exec(inputs) ?? []
  // Staging everything and writing the index as a tree gives a hash of the folder's whole content.
  // It equals the tree of the snapshot only if that holds the same files, the untracked one
  // included.
  await git(source, 'add', '--all')
  expect(await git(result.location.directory, 'rev-parse', `${commit}^{tree}`)).toBe(await git(source, 'write-tree'))
  // One answer from each of the two chosen attempts, and none from the one that was unticked.
  expect(inputs.match(/Final answer:/g)).toHaveLength(2)
  // Whichever is kept, its commits are meant for the branch that the first one began from.
  expect(await readOrigins(project)).toEqual(['main', 'main', 'main', 'main'])

  // The combined result stands above, and is by the same model.
  await cardOf(page, 'Swift').last().getByRole('button', { name: 'Keep' }).click()
  await page.getByRole('button', { name: 'Keep this one' }).click()
  // Three sessions and their worktrees go, one after another.
  const notice = page.locator('[data-sonner-toast]', { hasText: 'Kept “Swift”' })
  await expect(notice).toBeVisible({ timeout: 40_000 })
  // It is on screen, as the attempt that was there before is archived.
  await expect(notice.getByRole('button', { name: 'Open' })).toHaveCount(0)
  // What is left is the project itself and the worktree of the kept attempt.
  expect((await git(project, 'worktree', 'list')).trim().split('\n')).toHaveLength(2)
  const branches = (await git(project, 'branch', '--format=%(refname:short)')).split('\n')
  // The branches made for the other attempts go with their worktrees, but `precious` stays, as it
  // wasn't made for an attempt.
  expect(branches).toEqual(['main', 'precious', 'show-edit/demonstration-swift'])
  await expect(page.getByRole('button', { name: 'Compare', exact: true })).toBeHidden()

  // Whoever prefers another one after all gets it back without its files: those of the first choice stay.
  expectedErrors.push(/404/)
  await page.getByRole('button', { name: 'Archived sessions', exact: true }).click()
  // Its worktree was removed when Swift was kept, so the session can only come back in the
  // project's own folder.
  await page.getByRole('button', { name: /^Restore Instant #1/ }).click()
  await expect(page.getByText('The session moved to its project')).toBeVisible()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Compare', exact: true }).click()
  // The card has lost its number, because just one attempt by Instant is left in the comparison.
  await cardOf(page, 'Instant').getByRole('button', { name: 'Keep' }).click()
  await page.getByRole('button', { name: 'Keep this one' }).click()
  // Keeping Instant would do away with Swift's worktree, but its edits were never committed. So it
  // stays, the notice says why, and git still counts two worktrees.
  await expect(page.locator('[data-sonner-toast]', { hasText: 'A worktree stays' })).toContainText('files in it that are nowhere else')
  expect((await git(project, 'worktree', 'list')).trim().split('\n')).toHaveLength(2)
})

test('whoever keeps one of the attempts in the same folder hears that the changes of the others stay', async ({ page }) => {
  const chat = await openChat(page)
  const bar = await chooseModels(page, chat, ['Plain'])
  await bar.getByRole('button', { name: /^Settings of the attempts/ }).click()
  // Without worktrees both attempts write to the same files, so choosing one can't undo what the
  // other has changed.
  await page.getByRole('button', { name: 'In the same folder' }).click()
  await page.getByRole('button', { name: 'Done' }).click()
  await chat.field.fill('What is flour?')
  await page.getByRole('button', { name: 'Start 2 attempts' }).click()
  await expect(page.getByText('2 attempts · All in the same folder')).toBeVisible({ timeout: 40_000 })
  await cardOf(page, 'Instant').getByRole('button', { name: 'Keep' }).click()
  const question = page.getByRole('dialog', { name: 'Keep “Instant”?' })
  await expect(question).toContainText('What it has changed in the files stays')
  // No worktree exists here, so the question mustn't speak of removing one.
  await expect(question).not.toContainText('worktree')
})

test('attempts that fail or are called off leave nothing behind, and everything in the composer is as it was', async ({
  page,
  workspace: { project },
  expectedErrors,
}) => {
  expectedErrors.push(/worktree|Message send failed|507/i)
  const chat = await openChat(page)
  const bar = await chooseModels(page, chat, ['Swift'])
  await chat.field.fill('What is flour?')
  // Used after both ways to fail: prompt, models and a button that can be pressed again must all
  // be back.
  const expectAsBefore = async () => {
    await expect(chat.field).toHaveText('What is flour?')
    await expect(bar).toContainText(/Instant.*Swift/)
    await expect(page.getByRole('button', { name: 'Start 2 attempts' })).toBeEnabled()
  }
  // A function of its own, as `unroute` finds the handler by the same reference. Looking at the
  // path alone lets it match whatever the query is.
  const isCreation = ({ pathname }: URL) => pathname === '/api/git/worktrees'
  // Until this is set, a request for a worktree is left without an answer, so the attempts hang
  // until the page reloads. From then on the same request is refused with 507.
  let isReloaded = false
  await page.route(isCreation, async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    // The page goes away while the first ones are being made.
    if (!isReloaded) return undefined
    return route.fulfill({ status: 507, json: { error: 'The disk of the server is full.' } })
  })
  await page.getByRole('button', { name: 'Start 2 attempts' }).click()
  const callOff = page.getByRole('button', { name: 'Call off the attempt by Instant' })
  // The button shows that the attempts are under way, so the reload falls in the middle of making
  // them.
  await expect(callOff).toBeVisible()
  isReloaded = true
  await page.reload()
  await expectAsBefore()
  // Two attempts are refused, but the reason is told once.
  await expect(page.locator('[data-sonner-toast]', { hasText: 'disk of the server is full' })).toHaveCount(1)

  await page.unroute(isCreation)
  // Git runs this hook at the end of making a worktree, too. The 15 seconds leave time to call off
  // both attempts while git is busy, and the mode matters because git skips a hook that can't be
  // executed.
  await writeFile(join(project, '.git/hooks/post-checkout'), '#!/bin/sh\nsleep 15\n', { mode: 0o755 })
  await page.getByRole('button', { name: 'Start 2 attempts' }).click()
  await callOff.click()
  await page.getByRole('button', { name: 'Call off the attempt by Swift' }).click()
  await expectAsBefore()
  // The branches may exist already when the attempts are called off and can go only after the hook
  // has ended, hence up to a minute.
  await expect.poll(() => git(project, 'branch', '--format=%(refname:short)'), { timeout: 60_000 }).toBe('main')
})

test('attempts that begin in a worktree go on from its branch, and are meant for that', async ({
  page,
  workspace: { agent, project, home },
}) => {
  const directory = join(home, 'idea')
  await git(project, 'worktree', 'add', '-b', 'idea', directory)
  // A commit that `main` lacks, so that the log of an attempt tells which branch it began from. It
  // is empty because only its message is looked for.
  await git(directory, 'commit', '--allow-empty', '--message=Only there')
  // Opening a chat in the worktree first makes the next new session begin there and not in the
  // project.
  await openChat(page, await agent.createSession({ directory }))
  await page.getByRole('button', { name: 'New session', exact: true }).first().click()
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('idea')
  const chat = chatOf(page)
  await chooseModels(page, chat, ['Swift'])
  await chat.field.fill('Go on')
  await page.getByRole('button', { name: 'Start 2 attempts' }).click()
  // Two entries, one for each attempt: `idea` was made by plain git and has no noted origin.
  await expect.poll(() => readOrigins(project), { timeout: 40_000 }).toEqual(['idea', 'idea'])
  // The branch is named after the prompt and the model, here `Go on` and Swift.
  expect(await git(project, 'log', '--format=%s', 'go-on/demonstration-swift')).toContain('Only there')
})

test('attempts that begin in a folded project show there', async ({ page }) => {
  const chat = await openChat(page)
  await chooseModels(page, chat, ['Swift'])
  await chat.field.fill('What is flour?')
  const list = page.getByRole('navigation', { name: 'Projects and their sessions' })
  const project = list.getByRole('button', { name: /^harbor/ })
  await project.click()
  // Makes sure that the project is really folded, since otherwise the last check would pass
  // without it having opened.
  await expect(project).toHaveAttribute('aria-expanded', 'false')
  await page.getByRole('button', { name: 'Start 2 attempts' }).click()
  await expect(list.getByRole('button', { name: /^What is flour/ })).toBeVisible({ timeout: 40_000 })
})

test('what attempts ask stands on their cards alone, and a double click that starts them selects nothing there', async ({ page }) => {
  const chat = await openChat(page)
  await chooseModels(page, chat, ['Swift'])
  await chat.field.fill('/show permission')
  // The second press lands on the view that has replaced the composer, where a double click would
  // normally select a word.
  await page.getByRole('button', { name: 'Start 2 attempts' }).dblclick()
  await expect(page.getByText('2 attempts · 2 ask for permission')).toBeVisible({ timeout: 40_000 })
  // Checked once both cards ask, when a notice for either of them would already have come up.
  await expect(page.locator('[data-sonner-toast]')).toHaveCount(0)
  expect(await page.evaluate(() => getSelection()?.toString())).toBe('')
})

test('two wordings are compared, and one result is made of both without being asked for again', async ({
  page,
  workspace: { agent, project },
  expectedErrors,
}) => {
  const chat = await openChat(page)
  // Takes the other way to the attempts, through the commands. No second model is added, so it is
  // the wordings alone that make two attempts.
  await page.keyboard.press('ControlOrMeta+p')
  await page.getByRole('dialog').getByRole('combobox').fill('several models')
  await page.getByRole('option', { name: 'Several models at once…' }).click()
  const bar = page.getByRole('group', { name: 'Several attempts at once' })
  await expect(bar).toBeVisible()
  await chat.field.fill('What is flour?')
  await bar.getByRole('button', { name: /Settings of the attempts/ }).click()
  // With this on, the result is started as soon as the attempts are done, which is why nothing
  // below presses a button for it.
  await page.getByRole('switch', { name: 'Make one result of all' }).click()
  await page.getByRole('button', { name: 'Add another prompt' }).click()
  // The second prompt begins as a copy of the first and is then changed, and the first must keep
  // its own text.
  await expect(chat.field).toHaveText('What is flour?')
  await chat.field.fill('Explain flour')
  // Both prompts belong to the draft, whatever the user looks at in between.
  await page.reload()
  await expect(chat.field).toHaveText('Explain flour')
  await bar.getByRole('button', { name: /^Prompt A/ }).click()
  await expect(chat.field).toHaveText('What is flour?')
  await page.getByRole('button', { name: 'Start 2 attempts' }).click()

  // Collects the prompts of all sessions, archived ones included, so a result that was asked for a
  // second time would show up as one more text.
  const texts = async () => {
    const { data } = await agent.client.session.list({ order: 'asc' })
    // Of two worktrees either may be ready first.
    return (await Promise.all(data.map(({ id }) => readPromptTexts(agent, id)))).flat().sort()
  }
  await expect.poll(texts, { timeout: 40_000 }).toEqual(['Combine the attempts into one result.', 'Explain flour', 'What is flour?'])
  await expect(page.getByRole('heading', { name: 'One result of all' })).toBeVisible()
  await expect(page.getByRole('heading', { name: 'Prompt B' })).toBeVisible()

  // Whoever puts the result away wants no other one, after a reload neither.
  await page.reload()
  await page
    .getByRole('button', { name: /^What is flour\?/ })
    .first()
    .click()
  await page
    .getByRole('main')
    .getByRole('button', { name: /^More for/ })
    .first()
    .click()
  // Archiving the result must not count as a missing result that has to be made again.
  await page.getByRole('menuitem', { name: 'Archive', exact: true }).click()
  await expect(page.getByRole('heading', { name: 'One result of all' })).toBeHidden()
  await expect(page.getByText('2 attempts · 2 done', { exact: true })).toBeVisible()

  // One whose folder has gone meanwhile would stop the next result for all.
  expectedErrors.push(/404 \(Not Found\)/)
  // The result was started after the attempts, so the first entry of this order is an attempt.
  const { data: attempts } = await agent.client.session.list({ order: 'asc' })
  await git(project, 'worktree', 'remove', '--force', attempts[0]!.location.directory)
  await page.getByRole('button', { name: 'Make one result…' }).click()
  // The attempt without a folder is left out from the start, so the choice begins with the other
  // one.
  await expect(page.getByText('1 of 2 chosen')).toBeVisible()

  // Another result would be asked for before what the user writes next.
  const next = await openChat(page)
  await next.send('Good night')
  await expect.poll(texts).toContain('Good night')
  // Two wordings, one result and the new prompt make four. A second result would have been asked
  // for by now and made it five.
  expect(await texts()).toHaveLength(4)
})

/** For the first prompt of that session. */
async function openOtherModels(page: Page, session: string): Promise<Locator> {
  // Leaves the dialog open and hands it to the caller, who either reads it or goes on with
  // `askSwift`.
  const chat = await openChat(page, session)
  await pressOnMessage(chat.prompts.first(), 'More actions')
  await page.getByRole('menuitem', { name: 'Ask other models, too' }).click()
  return page.getByRole('dialog', { name: 'Ask other models' })
}

/**
 * The options are looked up on the whole page, because the list opens outside the dialog.
 */
async function askSwift(dialog: Locator): Promise<void> {
  await dialog.getByRole('button', { name: 'Add a model' }).click()
  await dialog.page().getByRole('option', { name: /Swift/ }).first().click()
  await dialog.getByRole('button', { name: 'Ask 1 model' }).click()
}

test("a chat's first prompt also goes to other models, which begin where it did", async ({ page, workspace: { agent, project } }) => {
  const session = await agent.createSession({ title: 'Rounding' })
  await agent.show(session, 'edit')
  await agent.idle(session)
  // The work of the first chat is committed after its turn, so the project is now one commit ahead
  // of where that chat began. Another model must start without this commit, which its log shows
  // below.
  await git(project, 'add', '.')
  await git(project, 'commit', '-m', 'Round amounts')
  await askSwift(await openOtherModels(page, session))

  await expect(page.getByRole('heading', { name: 'Rounding' })).toBeVisible()
  await expect(cardOf(page, 'Swift')).toContainText('Amounts are now rounded', { timeout: 30_000 })
  await expect(cardOf(page, 'Swift')).toContainText('2 files')
  // There are two sessions at this point, so whichever isn't the first one is Swift's.
  const other = (await agent.client.session.list({ order: 'asc' })).data.find(({ id }) => id !== session)!
  expect(await git(other.location.directory, 'log', '--format=%s')).not.toContain('Round amounts')
  // One entry, as the first chat works in the project itself and got no branch of its own.
  expect(await readOrigins(project)).toEqual(['main'])

  await page.getByRole('main').getByRole('button', { name: 'Ask one more model' }).click()
  await page.getByRole('option', { name: /Swift/ }).first().click()
  await page.getByRole('main').getByRole('button', { name: 'Ask 1 model' }).click()
  // The second attempt by the same model gets a number, which the exact name in `cardOf` relies
  // on.
  await expect(cardOf(page, 'Swift #2')).toContainText('2 files', { timeout: 30_000 })

  const rename = page.getByRole('main').getByRole('button', { name: 'Rename' })
  await rename.click()
  await page.keyboard.press('Escape')
  // Giving up the new name puts the focus on the view, which still has its old title, and not
  // nowhere.
  await expect(page.getByRole('region', { name: 'Rounding' })).toBeFocused()
  // The press that ends the renaming reaches its button.
  await rename.click()
  await page.getByRole('textbox', { name: 'Rename' }).fill('Decimals')
  // The name is still being edited when this is pressed. If ending that moved the card away under
  // the pointer, the chat would not open.
  await cardOf(page, 'Swift #2').getByRole('button', { name: 'Open chat' }).click()
  await expect(page.getByRole('button', { name: 'Compare', exact: true })).toBeVisible()
})

test('one result of a chat in a worktree and of another model is meant for the branch of that worktree', async ({
  page,
  workspace: { agent, project, home },
}) => {
  const directory = join(home, 'idea')
  // Made by git directly, so `idea` has no noted origin and can't be mistaken for an entry of the
  // attempts.
  await git(project, 'worktree', 'add', '-b', 'idea', directory)
  const session = await agent.createSession({ title: 'Rounding', directory })
  await agent.show(session, 'edit')
  await agent.idle(session)
  await askSwift(await openOtherModels(page, session))
  await expect(cardOf(page, 'Swift')).toContainText('2 files', { timeout: 30_000 })

  await page.getByRole('button', { name: 'Make one result…' }).click()
  await page.getByRole('button', { name: 'Start', exact: true }).click()
  // One entry is for Swift's worktree and the other for that of the result. Both name `idea`,
  // though the project itself is on `main`.
  await expect.poll(() => readOrigins(project), { timeout: 30_000 }).toEqual(['idea', 'idea'])
})

test('where there is no git, it says that other models work in the same folder', async ({ page, workspace }) => {
  const { agent, home, saveSettings } = workspace
  const papers = join(home, 'papers')
  // A bare folder without `git init`, where no worktree can be made for another model.
  await mkdir(papers)
  await saveSettings({ projects: [{ id: projectIdForPath(papers), path: papers }] })
  const session = await agent.createSession({ directory: papers })
  await agent.prompt(session, 'Sort these papers')
  // The warning must belong to the dialog as its description, so that a screen reader reads it out
  // when the dialog opens.
  await expect(await openOtherModels(page, session)).toHaveAccessibleDescription(/no git repository/)
})
