/*
 * Follows an issue of a code host from the board into a chat, and checks what the session then
 * shows and what the agent is told. Before each test the project gets a GitHub remote, and the
 * host's data get a repository of that name with one issue. The tests go on to close the issue in
 * another window, to use a bare repository, to lose the network while sending, and to hand out
 * several issues in a row. What the agent was told is read from the synthetic messages of its
 * sessions.
 */
import type { Locator, Page } from '@playwright/test'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { connectAccount, test } from './code-host'
import { openChat } from './composer'
import { togglePanel } from './panels-and-settings'
import { expect, git, openWindow } from './workspace'

// The remote's harbor/quay and the repository added to the host must agree, for that is how the
// project finds its issues. The gulls are the first item and so become #1, which the tests rely
// on.
test.beforeEach(async ({ workspace, host }) => {
  await git(workspace.project, 'remote', 'add', 'origin', 'https://github.com/harbor/quay.git')
  await connectAccount(workspace)
  host.data.addRepository('harbor/quay')
  host.data.addItem('harbor/quay', { kind: 'issue', title: 'The gulls are loud', body: 'Since Monday' })
})

/** Gives the issue to the chat that is open. */
async function workOnIssue(page: Page): Promise<Locator> {
  // Needs an open chat, since the issue is given to the current session. No issue is picked on the
  // board, so the one it shows by itself is taken.
  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  const board = page.getByRole('region', { name: 'Issues and pull requests' })
  await board.getByRole('button', { name: 'Work on it' }).click()
  await page.getByRole('menuitem', { name: 'In the current session' }).click()
  // A locator is looked up anew at each use, so the caller can still use it after leaving the
  // board and coming back.
  return board
}

test('beside the chat stands which issue it is about, and when that is done', async ({ page, context, workspace: { agent } }) => {
  const session = await agent.createSession({ title: 'Noise' })
  const chat = await openChat(page, session)
  const board = await workOnIssue(page)
  // Before it goes out it can be looked at, and another one chosen.
  await chat.card.getByRole('button', { name: /The gulls are loud/ }).click()
  // The same name is first that of a button and then that of a group, so the role tells the
  // preview from the chip that opens it.
  const preview = chat.card.getByRole('group', { name: /The gulls are loud/ })
  await expect(preview.getByRole('link', { name: 'Open its page' })).toHaveAttribute('href', /quay\/issues\/1$/)
  await preview.getByRole('button', { name: 'Attach another one' }).click()
  await expect(page.getByRole('option', { name: /The gulls are loud/ })).toBeVisible()
  await page.keyboard.press('Escape')
  await chat.send('Quieten them')
  const row = page.getByRole('button', { name: 'Open #1 The gulls are loud' })
  await expect(row).toBeVisible()
  await expect(page.locator('[data-session-row]', { hasText: 'Noise' })).toContainText('#1')

  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  await expect(board.getByText('Since Monday')).toBeVisible()
  // A second page of the same context stands for another window of the same user. The issue is
  // closed there, and the first window has to show it as completed without a reload.
  const other = await context.newPage()
  await openWindow(other, session)
  await other.getByRole('button', { name: 'Issues and pull requests' }).click()
  await other.getByRole('main').getByRole('button', { name: 'More', exact: true }).click()
  await other.getByRole('menuitem', { name: 'Close #1' }).click()
  await expect(board.getByRole('article').getByText('Completed')).toBeVisible()
  await other.close()
  await board.getByRole('button', { name: 'Back to the chat' }).click()
  // The row itself carries the number and title. Its state is looked for only after the pointer
  // rests on it.
  await row.hover()
  await expect(page.getByText('#1 The gulls are loud · Completed')).toBeVisible()
})

test('the folder around a bare repository has its issues, wherever the worktrees lie', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/409 \(Conflict\)/)
  const root = join(workspace.home, 'harbour')
  // Cloning with --bare into .git leaves the folder around it without any files of the project.
  // The clone names the local project as its origin, so the address is changed next rather than
  // added.
  await git(workspace.home, 'clone', '--bare', workspace.project, join(root, '.git'))
  await git(root, 'remote', 'set-url', 'origin', 'https://github.com/harbor/quay.git')
  // The worktree lies beside the root and not in it, so it cannot be found by looking through the
  // project's folder.
  await git(root, 'worktree', 'add', '-b', 'far', join(workspace.home, 'far'))
  const id = projectIdForPath(root)
  await workspace.saveSettings({ projects: [{ id, path: root }], activeProjectId: id })
  await openWindow(page, await workspace.agent.createSession({ title: 'Noise', directory: root }))
  // Git says there that it has no files.
  await togglePanel(page, 'Git')
  await expect(page.getByText('This is a bare repository')).toBeVisible()
  await page.getByRole('button', { name: 'Issues and pull requests' }).click()
  await expect(page.getByRole('option', { name: /The gulls are loud/ })).toBeVisible()
})

test('a message about an issue waits for the network as all others do', async ({ page, context, workspace: { agent }, expectedErrors }) => {
  expectedErrors.push(/WebSocket|ERR_|transport failure/)
  const session = await agent.createSession({ title: 'Noise' })
  const chat = await openChat(page, session)
  await workOnIssue(page)
  // The line is cut only after the issue is attached, because the board needs the server to show
  // it.
  await context.setOffline(true)
  await chat.send('Quieten them')
  // The message is kept on screen as waiting. After the line is back nothing is pressed, so it has
  // to go out by itself.
  await expect(page.getByRole('article', { name: 'Waiting' })).toContainText('Quieten them')
  await expect(page.getByText('The server does not answer')).toBeVisible()
  await context.setOffline(false)
  await expect(chat.prompts).toContainText('Quieten them')
  const readWords = async () => {
    const { data } = await agent.client.message.list({ sessionID: session, order: 'asc' })
    return data.flatMap((message) => (message.type === 'synthetic' ? message.text : [])).join()
  }
  await expect.poll(readWords).toContain('Since Monday')

  // The way is lost while the issue is read, and is there again at once.
  await workOnIssue(page)
  // Only the first reading of the issue is aborted, and later ones pass. The browser is online all
  // the while, so no change of the network can prompt the second try.
  await page.route(/source-control\/reference\?/, (route) => route.abort(), { times: 1 })
  await chat.send('Are they quiet?')
  await expect(chat.prompts.last()).toContainText('Are they quiet?')
  await chat.expectEmpty()
  // "Quieten them" and "Are they quiet?" make two. A message sent again after the failed reading
  // would make three.
  await expect(chat.prompts).toHaveCount(2)
})

test('issues that are handed out in a row each go to a session of their own', async ({ page, host, workspace }) => {
  const { agent } = workspace
  // With a default model saved, the sessions begun below need no choice of a model.
  await workspace.saveSettings({ defaultModel: 'demonstration/instant' })
  host.data.addItem('harbor/quay', { kind: 'issue', title: 'The pier is wet', body: 'Since Tuesday' })
  const chat = await openChat(page)
  // Begins a draft for one issue at the given place. It waits for the article to show the title
  // before pressing the button, or the issue shown before could be handed out instead.
  const begin = async (title: string, place: string) => {
    await page.getByRole('button', { name: 'Issues and pull requests' }).click()
    const board = page.getByRole('region', { name: 'Issues and pull requests' })
    await board.getByText(title).first().click()
    await expect(board.getByRole('article')).toContainText(title)
    await board.getByRole('button', { name: 'Work on it' }).click()
    await page.getByRole('menuitem', { name: place }).click()
    await expect(chat.card.getByRole('button', { name: title })).toBeVisible()
  }
  // Nothing comes of this one, and the next day begins with another.
  await begin('The pier is wet', 'In a new session')
  await page.reload()
  let finish!: () => void
  // The promise's resolver is kept outside as finish, so the test decides when worktrees may be
  // made. The exclamation mark is needed because TypeScript cannot see that the callback runs at
  // once.
  const held = new Promise<void>((resolve) => (finish = resolve))
  // Every call for worktrees waits for the same promise. The pattern ends in a question mark or
  // the end of the address, so paths that go on below worktrees are not held.
  await page.route(/\/api\/git\/worktrees(\?|$)/, (route) => held.then(() => route.continue()))
  for (const title of ['The gulls are loud', 'The pier is wet']) {
    await begin(title, 'In a new worktree')
    await chat.send('See to this')
    await chat.expectEmpty()
  }
  // Both messages have been sent while no worktree could be made. Released together, the two must
  // not mix up their issues or sessions.
  finish()
  const readWords = async () => {
    const { data } = await agent.client.session.list({})
    return Promise.all(
      data.map(async ({ id }) => {
        const messages = await agent.client.message.list({ sessionID: id, order: 'asc' })
        // Takes from each session only the words that tell the issues apart. A session told of
        // both would read "Since Monday,Since Tuesday", and one told of none would be an empty
        // string.
        return messages.data.flatMap((message) => (message.type === 'synthetic' ? (message.text.match(/Since \w+/g) ?? []) : [])).join()
      }),
    )
  }
  // Sorting makes the order of the sessions irrelevant. The exact list also rules out a third
  // session, such as one left over from the draft that was dropped.
  await expect.poll(async () => (await readWords()).sort()).toEqual(['Since Monday', 'Since Tuesday'])
})
