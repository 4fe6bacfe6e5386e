/*
 * These browser tests follow a session through the archive: they create sessions through the
 * agent's client, archive them by a direct request to the server, and then watch what the window
 * does. Requests made by `archive` bypass the page, so the window learns of them as it would of a
 * change made elsewhere. Order matters throughout: the sessions, folders and routes are set up
 * before the window opens or the click that needs them. Afterwards the agent's own list of
 * sessions, the disk or the open page shows what was kept, moved or removed.
 */
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { findBarriers } from './barriers'
import { openChat } from './composer'
import { openSettings } from './panels-and-settings'
import { createRepository, expect, git, openWindow, test, type Workspace } from './workspace'

/**
 * Goes from the test process to the server and not through the page, so no route or button of the
 * window takes part. `action` is the last part of the path: `unarchive` sends the same body to
 * take sessions back.
 */
async function archive({ address, project }: Workspace, ids: string[], action = 'archive'): Promise<void> {
  const body = JSON.stringify({ directory: project, ids, archivedAt: Date.now() })
  await fetch(`${address}/api/morvalen/sessions/${action}`, { method: 'POST', headers: { 'content-type': 'application/json' }, body })
}

/**
 * Sorted, so that a test can compare the whole list without relying on the server's order. A
 * session without a title counts as an empty string and still takes a place.
 */
async function listTitles({ agent }: Workspace): Promise<string[]> {
  return (await agent.client.session.list()).data.map(({ title }) => title ?? '').sort()
}

// Requests are answered in the server's place here, which a service worker would prevent.
test.use({ serviceWorkers: 'block' })

test('the archive finds, restores and opens sessions, and deletes only what it names', async ({ page, workspace, expectedErrors }) => {
  const { agent } = workspace
  const lantern = await createRepository(join(workspace.home, 'lantern'))
  await agent.createSession({ title: 'Active' })
  // This folder lies inside `lantern` but gets a session of its own, so restoring that one has to
  // open `deck` and not merely the folder above it.
  const deck = join(lantern, 'deck')
  await mkdir(deck)
  await archive(workspace, [await agent.createSession({ title: 'Elsewhere', directory: lantern })])
  await archive(workspace, [await agent.createSession({ title: 'Far away', directory: deck })])
  const [parent, wanted] = [await agent.createSession({ title: 'Parent' }), await agent.createSession({ title: 'Wanted' })]
  // The run leaves three subagent sessions below Parent, which the question before the deletion
  // has to count. Waiting for idle makes sure that they exist before Parent is archived.
  await agent.show(parent, 'subagents')
  await agent.idle(parent)
  // With these three the archive holds five: Elsewhere, Far away, Parent, Wanted and Plain. Active
  // is never archived and must outlive everything below.
  await archive(workspace, [parent, wanted, await agent.createSession({ title: 'Plain' })])

  await openWindow(page)
  await page.getByRole('button', { name: 'Archived sessions', exact: true }).dblclick()
  const view = page.getByRole('region', { name: 'Archive' })
  await expect(view.getByRole('searchbox')).toBeFocused()
  const rows = view.getByRole('list', { name: 'Archived sessions' }).getByRole('listitem')
  await expect(rows).toHaveCount(5)
  expect(await findBarriers(page, (axe) => axe.include('main').disableRules('color-contrast'))).toEqual([])

  const { keyboard } = page
  await expect(view.getByRole('searchbox')).toBeFocused()
  // Typed on the keyboard and not filled in, because the letters arrive only if the search field
  // really has the focus.
  await keyboard.type('far aw')
  await expect(rows).toHaveText([/Far away/])
  // From the search field the keys lead to the one row that is left and to its button, so the
  // session is restored without the mouse.
  for (const key of ['ArrowDown', 'Tab', 'Enter']) await keyboard.press(key)
  // The project of the session was not open: without that the session would be in no list.
  await expect(page.getByText('deck was closed and is open again')).toBeVisible()
  await expect(page.locator('[data-session-row]').filter({ hasText: 'Far away' })).toBeVisible()
  await expect(view.getByRole('searchbox')).toBeFocused()
  // The notice, which stays under the pointer, leaves the buttons of the other sessions free.
  await page.getByText('deck was closed and is open again').hover()
  // An empty search shows the four that are still archived.
  await view.getByRole('searchbox').fill('')
  await rows
    .getByRole('button', { name: /^Restore/ })
    .first()
    .click({ trial: true, timeout: 5000 })

  await view
    .getByRole('list', { name: 'Folders' })
    .getByRole('button', { name: /^~.*harbor/ })
    .click()
  // Parent, Wanted and Plain belong to harbor, while Elsewhere, from `lantern`, drops out of the
  // list.
  await expect(rows).toHaveCount(3)
  await view.getByRole('button', { name: 'Delete the archived sessions of ~/harbor' }).click()
  const dialog = page.getByRole('dialog', { name: 'Delete these sessions?' })
  await expect(dialog).toContainText('3 subagent sessions go with them')
  await expect(dialog.getByRole('button', { name: 'Cancel' })).toBeFocused()

  expectedErrors.push(/500|deleteSession failed/)
  // Just the deletions fail. Requests of another method fall through to the server, so the window
  // can go on reading sessions.
  await page.route('**/api/session/*', (route) => {
    return route.request().method() === 'DELETE' ? route.fulfill({ status: 500, json: {} }) : route.fallback()
  })
  const confirm = dialog.getByRole('button', { name: 'Delete' })
  await confirm.click()
  await expect(page.getByText('3 sessions could not be deleted')).toBeVisible()
  // Without this the second press on the same button would meet the made-up failure again.
  await page.unrouteAll()
  // The question stays for another try.
  await expect(dialog.getByRole('listitem')).toHaveCount(3)

  // Another window takes one back while the question stands.
  await archive(workspace, [wanted], 'unarchive')
  // The row proves that this window has heard of the change. Pressing Delete earlier could still
  // name the session that was taken back.
  await expect(page.locator(`[data-session-row="${wanted}"]`)).toBeVisible()
  await confirm.click()
  // Parent and Plain are deleted, Wanted and Far away are restored, which leaves one of the five.
  await expect(rows).toHaveText([/Elsewhere/])
  expect(await listTitles(workspace)).toEqual(['Active', 'Elsewhere', 'Far away', 'Wanted'])
  // Deleting the sessions of a folder must not touch the files in it.
  expect(existsSync(join(workspace.project, 'README.md'))).toBe(true)

  // The folder that had the focus has gone, and the one beside it follows.
  await expect(view.getByRole('list', { name: 'Folders' }).locator(':focus')).toContainText('lantern')
  await rows.getByRole('button').first().press('Enter')
  await expect(view).toBeHidden()
  await expect(page.getByRole('tab', { name: 'Elsewhere', selected: true })).toBeVisible()

  // What another device archives stays on screen without being drawn anew.
  await agent.prompt(wanted, 'Still here')
  await page.locator(`[data-session-row="${wanted}"]`).click()
  // A handle stays bound to this very element, whereas a locator would look it up again and also
  // accept a newly drawn one. If the message were drawn anew, `isConnected` would be false below.
  const prompt = await page.getByRole('article', { name: 'You', exact: true }).elementHandle()
  await agent.idle(wanted)
  await archive(workspace, [wanted])
  await expect(page.locator(`[data-session-row="${wanted}"]`)).toBeHidden()
  expect(await prompt!.evaluate(({ isConnected }) => isConnected)).toBe(true)

  // Writing there takes it out of the archive, where nobody would see the agent ask.
  const field = page.getByRole('region', { name: 'Composer' }).getByRole('textbox')
  await field.fill('Go on')
  await field.press('Enter')
  await expect(page.locator(`[data-session-row="${wanted}"]`)).toBeVisible()
})

test('a notice leaves the way back free where a panel and the sidebar leave little room', async ({ page, workspace }) => {
  await archive(workspace, [await workspace.agent.createSession({ title: 'Plain' })])
  // At this width the sidebar gives way once the Files panel opens, which the check for the hidden
  // button confirms before the sidebar is called back.
  await page.setViewportSize({ width: 1280, height: 800 })
  await openWindow(page, await workspace.agent.createSession({ title: 'Open' }))
  await page.getByRole('navigation', { name: 'Panels' }).getByRole('button', { name: 'Files', exact: true }).click()
  const archived = page.getByRole('button', { name: 'Archived sessions', exact: true })
  // It has made room for the panel.
  await expect(archived).toBeHidden()
  await page
    .getByRole('button', { name: /sidebar/i })
    .first()
    .click()
  await archived.click()
  const view = page.getByRole('region', { name: 'Archive' })
  await view.getByRole('button', { name: /^Restore/ }).click()
  // It stays under the pointer.
  await page.getByText('Session restored').hover()
  // A trial click checks that the button can be hit at its middle but doesn't press it. A notice
  // lying over it would let the two seconds run out.
  await view.getByRole('button', { name: 'Close the archive' }).click({ trial: true, timeout: 2000 })
})

test('the wheel moves the archived sessions also from the blank beside the folders', async ({ page, workspace }) => {
  const titles = ['One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight']
  await archive(workspace, await Promise.all(titles.map((title) => workspace.agent.createSession({ title }))))
  // The window is so low that eight rows don't fit. The check that the last one is out of view
  // guards this, since otherwise the wheel would prove nothing.
  await page.setViewportSize({ width: 1440, height: 400 })
  await openWindow(page)
  await page.getByRole('button', { name: 'Archived sessions', exact: true }).click()
  const last = page.getByRole('list', { name: 'Archived sessions' }).getByRole('listitem').last()
  await expect(last).not.toBeInViewport()
  const folders = await page.getByRole('list', { name: 'Folders' }).boundingBox()
  // 40 pixels left of the folders and 150 below their top the pointer is over neither list, and
  // the wheel must move the sessions all the same.
  await page.mouse.move(folders!.x - 40, folders!.y + 150)
  await page.mouse.wheel(0, 1000)
  await expect(last).toBeInViewport()
})

test('a session that another window archives while it loads shows all the same', async ({ page, workspace }) => {
  const { agent } = workspace
  const session = await agent.createSession({ title: 'Harbor lights' })
  await agent.prompt(session, 'Where is the lighthouse?')
  await agent.idle(session)
  // The promise runs its function at once, so `goOn` already is the real `resolve` before a
  // request can wait for it.
  let goOn = () => {}
  const isArchived = new Promise<void>((resolve) => (goOn = resolve))
  const messages = new RegExp(`/session/${session}/message`)
  await page.route(messages, (route) => isArchived.then(() => route.continue()))
  await openWindow(page)
  // Waiting begins before the click, as a request sent in between would otherwise be missed.
  const asked = page.waitForRequest(messages)
  await page.locator(`[data-session-row="${session}"]`).click()
  await asked
  await archive(workspace, [session])
  // Only when the window shows the session as archived are its messages let through, so the order
  // is fixed: archived first, loaded afterwards.
  await expect(page.getByText('Archived', { exact: true })).toBeVisible()
  goOn()
  await expect(page.getByRole('article').first()).toContainText('Where is the lighthouse?')
})

// With `.` the project is the root of the repository. With `apps/web` it is a folder within, so a
// session in `tree/apps/web` must come back to `apps/web` of the project and not to its root.
for (const place of ['.', 'apps/web'])
  test(`a session whose worktree is gone comes back in its project at ${place}, with those that worked for it`, async ({
    page,
    workspace,
  }) => {
    const { agent, home, project, saveSettings } = workspace
    const folder = join(project, place)
    await mkdir(folder, { recursive: true })
    // Git keeps no empty folders: without a committed file the new worktree would have no
    // `apps/web` for the session to begin in.
    await writeFile(join(folder, 'page.ts'), '')
    await git(project, 'add', '.')
    await git(project, 'commit', '--message=Page')
    await saveSettings({ projects: [{ id: projectIdForPath(folder), path: folder }], activeProjectId: projectIdForPath(folder) })
    const tree = join(home, 'tree')
    await git(project, 'worktree', 'add', tree)
    const session = await agent.createSession({ title: 'Stranded', directory: join(tree, place) })
    await agent.show(session, 'subagents')
    await agent.idle(session)
    await archive(workspace, [session])
    await git(project, 'worktree', 'remove', '--force', tree)

    await openWindow(page)
    await page.getByRole('button', { name: 'Archived sessions', exact: true }).click()
    await page.getByRole('button', { name: 'Restore Stranded' }).click()
    await expect(page.getByText('Session restored')).toBeVisible()
    // A set of one folder means that the session and its subagents have all moved, however many
    // there are.
    const directories = async () => new Set((await agent.client.session.list()).data.map(({ location }) => location.directory))
    await expect.poll(directories).toEqual(new Set([folder]))
    await expect(page.getByText('The session moved to its project')).toHaveCount(1)
    await expect(page.getByText('was closed and is open again')).toHaveCount(0)
  })

test('a clean-up leaves the sessions alone for which something is half written', async ({ page, workspace }) => {
  const { agent } = workspace
  // Of the eight sessions made here and below only Old may go. These two are as old as it is, but
  // one will hold an attached file and the other a question.
  const [filed, asked] = [await agent.createSession({ title: 'With a file' }), await agent.createSession({ title: 'With a question' })]
  await agent.createSession({ title: 'Old' })
  for (let index = 0; index < 4; index++) await agent.createSession({ title: `Recent ${index}` })
  const shown = await agent.createSession({ title: 'Shown' })
  const chat = await openChat(page, filed)
  const file = { name: 'map.txt', mimeType: 'text/plain', buffer: Buffer.from('Quay') }
  await page.locator('input[type=file]').first().setInputFiles(file)
  await expect(chat.attachments).toHaveCount(1)
  await openChat(page, asked)
  await chat.send('/btw ')
  await expect(chat.card).toHaveAttribute('data-btw-composer')
  await chat.field.fill('How deep is it?')

  // 60 × 86,400,000 ms puts the clock of the page 60 days ahead, while the server keeps its own.
  // It is set after the drafts are written and before the window loads again, so the clean-up
  // already sees old sessions.
  await page.clock.install({ time: Date.now() + 60 * 86_400_000 })
  await openWindow(page, shown)
  const settings = await openSettings(page, 'Sessions')
  await settings.getByRole('button', { name: 'Clean up', exact: true }).click()
  await page.getByRole('dialog', { name: 'Archive one old session?' }).getByRole('button', { name: 'Archive' }).click()
  await expect(page.getByText('One session archived')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(page.getByRole('button', { name: 'Old', exact: true })).toBeHidden()
  await openWindow(page, filed)
  await expect(chat.attachments).toHaveCount(1)
})
