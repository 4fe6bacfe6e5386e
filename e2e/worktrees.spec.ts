/*
 * Works with git worktrees through the page, then checks the outcome with git itself, the folders
 * on disk and the sessions that the agent's client reports. Many of the tests stretch the time
 * between asking for a worktree and having it: they hold the request or its answer behind a
 * promise, write, leave, reload or send meanwhile, and then resolve it. Such a hold has to be in
 * place before "New worktree" is clicked. Others change the repository behind the application's
 * back and expect the page to follow. Each test has its own server, home folder and repository, so
 * worktrees and git settings don't reach the next one.
 */
import { existsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import type { Request } from '@playwright/test'
import { expectNoBarriers } from './barriers'
import { chatOf, openChat, readPromptTexts, shownSession } from './composer'
import { openDraftIn } from './dictation'
import { panelOf, togglePanel } from './panels-and-settings'
import { createRepository, expect, git, openWindow, test } from './workspace'

test('a worktree from a branch: the draft goes there with its text, and the page of worktrees removes it', async ({ page, workspace }) => {
  const { agent, project } = workspace
  await agent.createSession({ title: 'Elsewhere' })
  await git(project, 'branch', 'release/2')
  await git(project, 'branch', 'fix/login')
  const chat = await openChat(page)
  await chat.field.fill('Mend the')
  // Tab switches the agent to Plan. The draft has to take this choice along with its text, which
  // is checked once the worktree is there.
  await chat.field.press('Tab')

  await page.getByRole('combobox', { name: 'Branch' }).click()
  await page.getByRole('option', { name: 'New worktree from a branch' }).click()
  const dialog = page.getByRole('dialog', { name: 'New worktree' })
  const name = dialog.getByLabel('Branch name')
  await expect(name).toBeFocused()
  // Enter with no name must explain what is missing and leave the dialog open.
  await name.press('Enter')
  await expect(dialog.getByText('A worktree needs a branch.')).toBeVisible()
  await name.fill('fix/login')
  await expect(dialog.getByText('There is a branch “fix/login” already.')).toBeVisible()
  await expectNoBarriers(dialog)
  // A blank can't stand in a branch name, so it becomes a hyphen. In the folder name the slash
  // does, too: "fix/login page" gives the branch fix/login-page and the folder fix-login-page.
  await name.fill('fix/login page')
  await expect(dialog.getByText('The branch will be called fix/login-page')).toBeVisible()
  await expect(dialog.getByLabel('Folder name')).toHaveValue('fix-login-page')
  await dialog.getByRole('button', { name: 'Starts from: main' }).click()
  await page.getByPlaceholder('Search branches').fill('rel')
  // Enter takes the match for "rel", which is release/2, without a click on it.
  await page.getByPlaceholder('Search branches').press('Enter')
  await expect(dialog.getByRole('button', { name: 'Starts from: release/2' })).toBeVisible()
  let answer = () => {}
  // The function given to a promise runs at once, so `answer` already resolves this one when the
  // route below is set up.
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  // Holds the check of the name, so that the dialog is certainly still busy while the next words
  // are typed. Once `answer` is called, later checks pass without delay.
  await page.route('**/api/git/worktrees/validate?*', (route) => isAnswered.then(() => route.continue()))
  await name.press('Enter')
  // Whoever knows that the dialog is done goes on with the message.
  await page.keyboard.type(' login')
  answer()
  await expect(dialog).toBeHidden()
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('fix/login-page')
  // The words typed during the wait belong to the message. Had the name field taken them, the
  // branch would have another name and the text would still end at "the".
  await expect(chat.field).toHaveText('Mend the login')
  await expect(chat.field).toBeFocused()
  await expect(page.getByRole('button', { name: 'Agent: Plan' })).toBeVisible()

  // A new session after one of another branch begins where the last one is half written.
  await page.getByRole('navigation').getByText('Elsewhere').click()
  await chat.expectEmpty()
  await page.getByRole('button', { name: 'New session', exact: true }).first().click()
  await expect(chat.field).toHaveText('Mend the login')
  await expect(page.getByRole('combobox', { name: 'Branch' })).toContainText('fix/login-page')

  const list = page.getByRole('region', { name: 'Worktrees of harbor' })
  await page.getByRole('navigation').getByText('harbor', { exact: true }).hover()
  await page.getByRole('button', { name: 'Project menu' }).click()
  await page.getByRole('menuitem', { name: 'Manage worktrees' }).click()
  await expect(list.getByRole('listitem')).toHaveText(/fix\/login-page/)
  // Made by git directly, with the list already open: the second entry has to appear without
  // opening the page again.
  await git(project, 'worktree', 'add', join(workspace.home, 'by-hand'), 'fix/login')
  await writeFile(join(workspace.home, 'by-hand', 'notes.txt'), 'mine')
  await expect(list.getByRole('listitem')).toHaveCount(2)
  await expectNoBarriers(list)
  await list.getByRole('button', { name: 'Remove the worktree fix/login-page' }).click()
  const question = page.getByRole('dialog', { name: 'Remove worktree' })
  await question.getByRole('button', { name: 'Remove worktree' }).click()
  // Given as an array, the texts must match the whole list, so exactly one worktree is left, and
  // it is the other one.
  await expect(list.getByRole('listitem')).toHaveText([/by-hand/])
  // The list on the page could merely have dropped the entry. Git's own list shows that the
  // worktree is really gone.
  expect(await git(project, 'worktree', 'list')).not.toContain('login-page')
})

test('a worktree that is asked for without a network is made once that is back, and what was written for it begins there', async ({
  page,
  context,
  expectedErrors,
  workspace: { agent },
}) => {
  // The fixture reads this same array when the test has ended, so what is added here covers errors
  // logged at any time during it.
  expectedErrors.push(/ERR_INTERNET_DISCONNECTED/, /WebSocket/, /Failed to/)
  const chat = await openChat(page)
  await context.setOffline(true)
  await page.getByRole('button', { name: 'New worktree' }).click()
  // Sent while neither the worktree nor a session can be made, so the message has to be kept until
  // the network returns.
  await chat.send('Try something')
  await expect(page.getByText('The server does not answer')).toBeVisible()
  await context.setOffline(false)
  const sessionID = await shownSession(page)
  // The whole list is compared, so a message sent twice on reconnecting would fail as well. It is
  // polled because the session may be there before its first prompt.
  await expect.poll(() => readPromptTexts(agent, sessionID)).toEqual(['Try something'])
  expect((await agent.client.session.get({ sessionID })).location.directory).toContain('worktrees')
})

test('a draft goes on waiting for its worktree over a reload, and so does its first message', async ({ page, workspace }) => {
  // The promise lives in the test's process, not in the page, and so outlasts both reloads.
  let answer!: () => void
  const held = new Promise<void>((resolve) => (answer = resolve))
  await page.exposeFunction('waitForAnswer', () => held)
  // In the page, as only Chromium lets a test send a request in its place.
  await page.addInitScript(() => {
    const send = window.fetch
    // The request goes out at once and only its answer is kept back. So the server makes the
    // worktree while the page still believes that it is waiting.
    window.fetch = async (...request) => {
      const response = await send(...request)
      // The end of the pattern lets the check of a name, at `/worktrees/validate`, pass without
      // waiting.
      if (request[1]?.method === 'POST' && /\/api\/git\/worktrees(\?|$)/.test(response.url))
        await (window as unknown as { waitForAnswer(): Promise<void> }).waitForAnswer()
      return response
    }
  })
  const chat = await openChat(page)
  await page.getByRole('button', { name: 'New worktree' }).click()
  const branch = page.getByRole('combobox', { name: 'Branch' })
  await expect(branch).toContainText('Creating a worktree')
  await chat.field.fill('Try something')
  await chat.field.press('Tab')
  // Git prints one line for each worktree, and the repository's own folder is the first. So 2
  // means that one has been added.
  const worktrees = async () => (await git(workspace.project, 'worktree', 'list')).split('\n').length
  await expect.poll(worktrees).toBe(2)

  // By now the worktree exists, but the page that asked for it goes without having heard of it.
  // The new one has to know from what was saved that it is still waiting.
  await openWindow(page)
  await expect(branch).toContainText('Creating a worktree')
  await expect(chat.field).toHaveText('Try something')
  await chat.ready()
  // Sent with the worktree still unanswered, so the message itself has to outlast the next reload.
  await chat.field.press('Enter')
  await expect(page.getByText('Starting the session')).toBeVisible()

  await openWindow(page)
  await expect(page.getByText('Starting the session')).toBeVisible()
  answer()
  const sessionID = await shownSession(page)
  await expect.poll(() => readPromptTexts(workspace.agent, sessionID)).toEqual(['Try something'])
  // This `agent` is the name of the agent that the session uses, not the workspace's helper. It
  // must still be the one chosen with Tab before the first reload.
  const { agent, location } = await workspace.agent.client.session.get({ sessionID })
  const { directory } = location
  expect(agent).toBe('plan')
  expect(await git(workspace.project, 'worktree', 'list')).toContain(directory)
  // Still 2 lines: neither reload may have asked for a second worktree.
  expect([directory, await worktrees()]).toEqual([expect.stringContaining('worktrees'), 2])

  await togglePanel(page, 'Git')
  await page.getByRole('button', { name: 'Rename branch' }).click()
  const name = page.getByRole('textbox', { name: 'Name of the branch' })
  await name.fill('try-it')
  // The checkout changes under the open field, as when an agent switches branches during the
  // typing.
  await git(directory, 'switch', '--create', 'of-the-agent')
  // Enter would rename that one.
  await expect(name).toBeHidden()
})

// The same story runs twice. With `false` the request is let go after the return to the draft,
// with `true` while the other session is shown, so that the draft isn't on screen when its
// worktree arrives.
for (const isMadeMeanwhile of [false, true]) {
  const moment = isMadeMeanwhile ? 'once it is there' : 'while it is being made'
  test(`what is half-written for a new worktree goes there, also for who looks at another session and comes back ${moment}`, async ({
    page,
    workspace: { agent, project, saveSettings },
  }) => {
    await agent.createSession({ title: 'Elsewhere' })
    // The default differs from the "Ask" chosen below. Otherwise a draft that lost its choice
    // would look the same as one that kept it.
    await saveSettings({ permissionDefaultMode: 'auto' })
    let finish!: () => void
    const held = new Promise<void>((resolve) => (finish = resolve))
    // Here the request itself is held before it reaches the server, so no worktree exists until
    // `finish` is called. Reading the list of worktrees goes on as usual.
    await page.route(/\/api\/git\/worktrees(\?|$)/, async (route) => {
      if (route.request().method() === 'POST') await held
      await route.continue()
    })
    const chat = await openChat(page)
    const branch = page.getByRole('combobox', { name: 'Branch' })
    await page.getByRole('button', { name: 'New worktree' }).click()
    await chat.field.fill('Paint the boat')
    await chat.field.press('Tab')
    await chat.card.getByRole('button', { name: 'Permissions: allow everything' }).click()
    await page.getByRole('menuitemradio', { name: /^Ask/ }).click()
    await page.getByRole('navigation').getByText('Elsewhere').click()
    await chat.expectEmpty()
    if (isMadeMeanwhile) {
      // The wait begins before the request is let go, as an answer that came earlier would be
      // missed.
      const answer = page.waitForResponse(
        (response) => response.request().method() === 'POST' && response.url().includes('/api/git/worktrees'),
      )
      finish()
      await answer
    }
    await page.getByRole('button', { name: 'New session', exact: true }).first().click()
    if (!isMadeMeanwhile) {
      await expect(branch).toContainText('Creating a worktree')
      finish()
    }
    // The test doesn't know the name of the new branch, so it checks that the field shows neither
    // the project's branch nor the waiting text.
    await expect(branch).not.toContainText(/main|Creating/)
    await expect(chat.field).toHaveText('Paint the boat')
    await chat.field.press('Enter')
    const sessionID = await shownSession(page)
    const first = await agent.client.session.get({ sessionID })
    // The text alone could have survived in a draft of the project. The folder, the agent and the
    // permissions show that the whole draft moved.
    expect(first.location.directory).not.toBe(project)
    expect(first.agent).toBe('plan')
    await expect(chat.card.getByRole('button', { name: 'Permissions: ask first' })).toBeVisible()

    // The next words have nothing to do with it.
    await openDraftIn(page, 'harbor')
    await chat.send('Clean the deck')
    const next = await agent.client.session.get({ sessionID: await shownSession(page, sessionID) })
    // The worktree was for the first message only, so the next session begins in the project's
    // folder again.
    expect(next.location.directory).toBe(project)
  })
}

for (const isSent of [false, true]) {
  const what = isSent ? 'sent' : 'left half-written'
  test(`what was ${what} for a worktree of which nothing is known after a reload begins in the project only when the user says so`, async ({
    page,
    workspace: { agent },
  }) => {
    const session = await agent.createSession({ title: 'Elsewhere' })
    // A POST that is neither continued nor answered stays open for good, so the page never learns
    // whether the worktree was made.
    await page.route(/\/api\/git\/worktrees(\?|$)/, (route) => (route.request().method() === 'POST' ? undefined : route.continue()))
    const chat = await openChat(page)
    await page.getByRole('button', { name: 'New worktree' }).click()
    await chat.field.fill('Paint the boat')
    if (isSent) await chat.field.press('Enter')
    await page.getByRole('navigation').getByText('Elsewhere').click()
    await chat.expectEmpty()
    // Loading the page anew ends the open request. What remains is a draft, or a sent message,
    // whose worktree can't be found out about.
    await openWindow(page, session)
    await page.keyboard.press('ControlOrMeta+n')
    // Both come back as text in the field, also the one that had already been sent.
    await expect(chat.field).toHaveText('Paint the boat')
    await chat.field.press('Enter')
    // Beginning in the project's own folder would put the work where the user didn't ask for it,
    // so Enter asks first.
    await expect(page.getByRole('dialog', { name: 'Begin without the worktree?' })).toBeVisible()
  })
}

test('what was left half-written for a worktree goes where its user chooses later', async ({ page, workspace: { agent } }) => {
  await agent.createSession({ title: 'Elsewhere' })
  const chat = await openChat(page)
  const branch = page.getByRole('combobox', { name: 'Branch' })
  // Nothing is held here: the worktree is made as usual while its user looks at the other session.
  await page.getByRole('button', { name: 'New worktree' }).click()
  await chat.field.fill('Paint the boat')
  await page.getByRole('navigation').getByText('Elsewhere').click()
  await chat.expectEmpty()
  await page.keyboard.press('ControlOrMeta+Shift+N')
  await expect(chat.field).toHaveText('Paint the boat')
  await expect(branch).not.toContainText(/main|Creating/)
  await branch.click()
  // Choosing main gives up the worktree as the place, but must not touch the words.
  await page.getByRole('option', { name: 'main' }).click()
  await expect(chat.field).toHaveText('Paint the boat')
  await expect(branch).toContainText('main')
})

test('what was written for a worktree that can’t be made, or is gone, begins in the project itself only when the user says so', async ({
  page,
  workspace: { home, project, agent },
  expectedErrors,
}) => {
  // A folder may go while OpenCode or git is asked about it. Once its worktree is off the list, it is a stranger's.
  expectedErrors.push(/status of (40[349]|502)/, /Message send failed/)
  const folder = join(home, 'data/worktrees')
  // A file stands where the folder of worktrees belongs, so no folder can be made below it and
  // each attempt fails on the server.
  await writeFile(folder, 'in the way')
  const chat = await openChat(page)
  const [branch, question] = [
    page.getByRole('combobox', { name: 'Branch' }),
    page.getByRole('dialog', { name: 'Begin without the worktree?' }),
  ]
  // The failure finds the user in three places: still at the waiting draft, at a new empty one, or
  // at one reached after another message was sent.
  for (const next of ['stays', 'begins another', 'sends another']) {
    // Each round ends with "Tidy up" back in the field, which would otherwise run into the next
    // one.
    await chat.field.fill('')
    let fail!: () => void
    const held = new Promise<void>((resolve) => (fail = resolve))
    // Of several routes for one address Playwright asks the newest first, so each round waits for
    // its own promise and not for the settled one before it.
    await page.route(/\/api\/git\/worktrees(\?|$)/, (route) => held.then(() => route.continue()))
    await page.getByRole('button', { name: 'New worktree' }).click()
    await chat.send('Tidy up')
    await chat.expectEmpty()
    if (next !== 'stays') await page.keyboard.press('ControlOrMeta+n')
    await expect(branch).toContainText(next === 'stays' ? 'Creating' : 'main')
    if (next === 'sends another') {
      await chat.send('Count the ropes')
      await expect(chat.prompts).toHaveText([/Count the ropes/])
      // The waiting message must not turn up in the session that was begun in the meantime.
      await expect(page.getByRole('main').getByText('Tidy up')).toBeHidden()
      await page.keyboard.press('ControlOrMeta+n')
    }
    // This only lets the request through. What makes it fail is the file in the way.
    fail()
    await expect(chat.field).toHaveText('Tidy up')
    // Each round may leave its own notice, so the first one found will do.
    await expect(page.getByText('The worktree could not be created').first()).toBeVisible()
    await chat.field.press('Enter')
    // Cancelling begins nothing and keeps the text. The count of sessions at the end confirms it.
    await question.getByRole('button', { name: 'Cancel' }).click()
  }

  // With the file gone the next attempt succeeds, and the text from the last round is still in the
  // field.
  await rm(folder)
  await page.getByRole('button', { name: 'New worktree' }).click()
  await expect(branch).not.toContainText(/main|Creating/)
  // The porcelain form writes a line "worktree" with the path for each one. The pattern picks the
  // one below data/worktrees, and the slice leaves its bare path.
  const made = (await git(project, 'worktree', 'list', '--porcelain'))
    .match(/^worktree .*data\/worktrees.*$/m)![0]
    .slice('worktree '.length)
  // Removed by git without the application. The draft has to notice that its place is gone and
  // show the project's branch again.
  await git(project, 'worktree', 'remove', '--force', made)
  await expect(branch).toContainText('main')
  await chat.field.press('Enter')
  await question.getByRole('button', { name: 'Begin in “harbor”' }).click()
  const { location } = await agent.client.session.get({ sessionID: await shownSession(page) })
  expect(location.directory).toBe(project)
  // Two sessions: "Count the ropes" from the third round and the one just begun. A third would
  // mean that a failed or cancelled attempt had left one behind.
  expect((await agent.client.session.list({})).data).toHaveLength(2)
})

test('a new worktree says that its submodules are missing, and gets them when told to', async ({ page, workspace: { home, project } }) => {
  const library = await createRepository(join(home, 'library'))
  // Git gets no submodule from this machine unless its user allows that.
  await writeFile(join(home, '.gitconfig'), '[protocol "file"]\n\tallow = always\n')
  // The helper runs git with the environment of the tests, where the file written above doesn't
  // count, so the permission is given on the command line as well.
  await git(project, '-c', 'protocol.file.allow=always', 'submodule', 'add', library, 'shared/library')
  await git(project, 'commit', '--message=Library')
  await git(project, 'remote', 'add', 'origin', library)
  // Like a submodule that was just fetched, whose worktrees are offered all the same.
  await git(project, 'checkout', '--detach')
  await openChat(page)
  await expect(page.getByRole('combobox', { name: 'Branch' })).toHaveText('No branch')
  await page.getByRole('button', { name: 'New worktree' }).click()
  const notice = page.getByRole('listitem').filter({ hasText: 'The folders of submodules are still empty' })
  await expect(notice).toContainText('shared/library')
  // Entries are parted by an empty line, and the repository's own folder is the first. So the
  // second one is the new worktree, whose first line holds its path.
  const [, worktree = ''] = (await git(project, 'worktree', 'list', '--porcelain'))
    .split('\n\n')
    .map((entry) => entry.split('\n')[0]!.replace('worktree ', ''))
  // Git leaves the folders of submodules empty in a new worktree. Checked before the click, so
  // that the file found afterwards can only have come through it.
  expect(existsSync(join(worktree, 'shared/library/README.md'))).toBe(false)
  await notice.getByRole('button', { name: 'Get them' }).click()
  await expect.poll(() => existsSync(join(worktree, 'shared/library/README.md'))).toBe(true)
})

test('conflicts of commits for another branch are settled by key, also in submodules that were never fetched', async ({
  page,
  workspace: { home, project, agent },
}) => {
  await writeFile(join(home, '.gitconfig'), '[user]\n\tname = Mira\n\temail = mira@harbor.example\n')
  const topic = join(home, 'topic')
  // Commits two submodule entries, which are nothing but a commit's id in the index: digit 1 gives
  // forty ones. No such commit exists, so the conflict has to be settled without looking into the
  // submodules.
  const point = async (folder: string, digit: string) => {
    for (const name of ['library', 'tools']) await git(folder, 'update-index', '--add', '--cacheinfo', `160000,${digit.repeat(40)},${name}`)
    await git(folder, 'commit', `--message=Modules ${digit}`)
  }
  await point(project, '1')
  // The order makes the conflict. Topic leaves main while both entries point at the ones, then
  // main goes on to the twos and topic to the threes, so both sides have changed the same entries.
  await git(project, 'worktree', 'add', '-b', 'topic', topic)
  await point(project, '2')
  await point(topic, '3')
  // Leaves one file out of the commits, which the dialog has to mention.
  await writeFile(join(topic, 'notes.md'), 'Not committed yet.\n')
  await openWindow(page, await agent.createSession({ directory: topic }))
  await togglePanel(page, 'Git')
  await panelOf(page).getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Add commits to another branch' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add commits to another branch' })
  await expect(dialog.getByRole('button', { name: 'Add 1 commit' })).toBeVisible()
  await expect(dialog).toContainText('One changed file is not committed, and won’t be part of it.')
  // An agent goes on with another branch.
  await git(topic, 'switch', '--create=elsewhere')
  // Waits until the page knows of the switch, or the next check would prove nothing. The button
  // lies behind the dialog and is hidden from the accessibility tree, so it need only be attached.
  await expect(page.getByRole('button', { name: 'Branch: elsewhere', includeHidden: true })).toBeAttached()
  // The dialog keeps to the branch that it was opened for, although the folder has another one
  // checked out by now.
  await expect(dialog).toContainText('topic stays as it is')
  await dialog.getByRole('button', { name: 'Add 1 commit' }).click()

  // Focus is set by hand only this once. From here on the dialog has to move it: from library to
  // tools, and from there to "Continue".
  await dialog.getByRole('checkbox', { name: /library/ }).focus()
  for (const [name, side, next] of [
    ['library', 'topic', dialog.getByRole('checkbox', { name: /tools/ })],
    ['tools', 'main', dialog.getByRole('button', { name: 'Continue' })],
  ] as const) {
    await page.keyboard.press('Space')
    // The menu has to be open before the typing, or the letters would go to the checkbox.
    await expect(page.getByRole('menuitem', { name: `Use the version of ${side}` })).toBeVisible()
    // In an open menu, typing moves to the item that begins with these letters, so no arrow keys
    // are needed.
    await page.keyboard.type('Use the version of ' + side)
    await page.keyboard.press('Enter')
    await expect(dialog.getByRole('checkbox', { name: new RegExp(name) })).toBeHidden()
    await expect(next).toBeFocused()
  }
  // Presses "Continue", which the last round left focused.
  await page.keyboard.press('Enter')
  await expect(page.getByText('1 commit is on main now')).toBeVisible()
  // The choices differ on purpose: library carries topic's threes and tools main's twos. Taking
  // one side for both would fail.
  expect(await git(project, 'ls-tree', 'main', 'library', 'tools')).toMatch(/3{40}\tlibrary\n.*2{40}\ttools/)
})

test('a conflict of commits for another branch is handed to a new session of their project', async ({
  page,
  workspace: { home, project, agent },
}) => {
  await writeFile(join(home, '.gitconfig'), '[user]\n\tname = Mira\n\temail = mira@harbor.example\n')
  const topic = join(home, 'topic')
  await git(project, 'worktree', 'add', '-b', 'topic', topic)
  for (const folder of [project, topic]) {
    // Both branches rewrite the same first line with different words, which git can't merge by
    // itself.
    await writeFile(join(folder, 'README.md'), `# By ${folder}\n`)
    await git(folder, 'commit', '--all', '--message=Title')
  }
  await openWindow(page, await agent.createSession({ directory: topic }))
  await togglePanel(page, 'Git')
  await panelOf(page).getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Add commits to another branch' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add commits to another branch' })
  await dialog.getByRole('button', { name: 'Add 1 commit' }).click()
  await dialog.getByRole('button', { name: 'Resolve in a new session' }).click()
  // The request is only written into the field, for the user to read and send.
  await expect(chatOf(page).field).not.toHaveText('')
  // The session works in the project, not in the topic folder from which the dialog was opened.
  await expect(page.getByRole('heading', { name: 'What shall we work on in harbor?' })).toBeVisible()
})

test('two projects in folders of one repository each work in their own place of a worktree, and panels follow a session that is moved elsewhere', async ({
  page,
  workspace: { project, agent, saveSettings },
  expectedErrors,
}) => {
  const [web, api] = [join(project, 'apps/web'), join(project, 'apps/api')]
  for (const [folder, file] of [
    [web, 'page.ts'],
    [api, 'routes.ts'],
  ] as const) {
    await mkdir(folder, { recursive: true })
    // Git doesn't keep empty folders, so each gets a file. Its name also tells later which folder
    // the panel shows.
    await writeFile(join(folder, file), '')
  }
  await git(project, 'add', '.')
  // A new worktree holds only what is committed. Without this commit it would have no apps
  // folders.
  await git(project, 'commit', '--message=Apps')
  // Api is the active project, so the new draft begins there.
  await saveSettings({ projects: [web, api].map((path) => ({ id: projectIdForPath(path), path })), activeProjectId: projectIdForPath(api) })
  await agent.createSession({ title: 'Of web', directory: web })
  await agent.createSession({ title: 'Of api', directory: api })

  const chat = await openChat(page)
  // The body names the folders that are asked about, so this picks out the request that covers the
  // project not in use.
  const isListing = (request: Request) => request.url().includes('/project-repositories') && request.postData()!.includes(web)
  // Set up before the click, so that the request isn't missed. It settles with the response, not
  // already with the request.
  const listed = page.waitForRequest(isListing).then((request) => request.response())
  await page.getByRole('button', { name: 'New worktree' }).click()
  const branch = page.getByRole('combobox', { name: 'Branch' })
  await expect(branch).not.toContainText(/main|Creating/)
  // From now on the other project shows it in its list.
  await listed
  await chat.send('Try something')
  const sessionID = await shownSession(page)
  const { directory } = (await agent.client.session.get({ sessionID })).location
  // The session has to begin in the same subfolder of the worktree, not at its root, and outside
  // the project's own folder.
  expect([directory.endsWith('/apps/api'), existsSync(join(directory, 'routes.ts')), directory.startsWith(project)]).toEqual([
    true,
    true,
    false,
  ])
  await agent.idle(sessionID)
  await togglePanel(page, 'Files')
  await expect(panelOf(page).getByText('routes.ts')).toBeVisible()

  // Each folder has its own panels.
  await agent.client.session.move({ sessionID, directory: web })
  await expect(panelOf(page)).toBeHidden()
  await togglePanel(page, 'Files')
  await expect(panelOf(page).getByText('page.ts')).toBeVisible()
  await agent.client.session.move({ sessionID, directory })
  await expect(panelOf(page).getByText('routes.ts')).toBeVisible()

  // The folder has the name of the project, which is still there.
  expectedErrors.push(/status of (404|502)/)
  // Two steps up from apps/api lead to the root of the worktree, which is what git can remove.
  const worktree = resolve(directory, '../..')
  await git(project, 'worktree', 'remove', '--force', worktree)
  // Stands for the user's return to the window, which makes the page look again at what has
  // changed outside.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(chat.card.getByText(/folder is gone/)).toHaveText(`Its folder is gone: ${basename(worktree)}/apps/api`)
})
