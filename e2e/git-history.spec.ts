/*
 * Drives the Git panel in a browser against a real repository and checks both sides, what the page
 * shows and what `git` says in the project folder. Each test goes through `openGit`, which leaves
 * "main" and "river" in conflict over water.txt, so an uncommitted edit to that file is enough to
 * block a merge or a switch. Work by others is played with direct `git` and `writeFile` calls, in
 * places followed by a focus event that makes the page look again. Tests that provoke failing
 * requests push their patterns to `expectedErrors` before anything else.
 */
import type { Page } from '@playwright/test'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { findBarriers } from './barriers'
import { panelOf, togglePanel } from './panels-and-settings'
import { addOtherWork, expect, git, openWindow, test, type Workspace } from './workspace'

const branch = (page: Page) => page.getByRole('button', { name: /^Branch:/ })
const banner = (page: Page) => page.getByRole('region', { name: /^(Merge|Rebase)/ })

/** Two branches that changed the same line. The current one is "main". */
async function openGit(page: Page, { agent, project }: Workspace): Promise<void> {
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  await commit(project, 'Sea', 'sea\n')
  // `HEAD~1` is the commit below "Sea", so both branches add water.txt on their own with different
  // text. Starting from "main" itself would make "river" a plain successor, and nothing would
  // conflict.
  await git(project, 'switch', '--create=river', 'HEAD~1')
  await commit(project, 'River', 'river\n')
  await git(project, 'switch', 'main')
  await openWindow(page, await agent.createSession({ title: 'Work' }))
  await togglePanel(page, 'Git')
  await expect(branch(page)).toHaveText('main')
}

/**
 * Replaces the whole of water.txt and stages everything, so other uncommitted files go into the
 * commit too. The text must differ from what is committed already, or git finds nothing to commit
 * and fails.
 */
async function commit(project: string, subject: string, text: string): Promise<void> {
  await writeFile(join(project, 'water.txt'), text)
  await git(project, 'add', '.')
  await git(project, 'commit', `--message=${subject}`)
}

/** Answers its file. */
async function writeHook(project: string, name: string, command: string): Promise<string> {
  // Git passes over a hook that is not executable, hence the mode. It counts only when the file is
  // created; writing the same hook again changes its command and keeps the mode.
  const hook = join(project, '.git/hooks', name)
  await writeFile(hook, `#!/bin/sh\n${command}\n`, { mode: 0o755 })
  return hook
}

/**
 * Takes the first match for what was typed, which can be an existing branch or the offer to make a
 * new one. It does not wait for the switch, because a question may come up instead; callers wait
 * for whichever they expect.
 */
async function chooseBranch(page: Page, name: string): Promise<void> {
  await branch(page).click()
  await page.getByRole('combobox').fill(name)
  await page.getByRole('option').first().click()
}

async function openFromMenu(page: Page, name: RegExp): Promise<void> {
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name }).click()
}

test('a merge with conflicts is aborted, begun again over other changes, and finished', async ({ page, workspace, expectedErrors }) => {
  // Triples the time limit, since this test goes through the merge dialog five times.
  test.slow()
  expectedErrors.push(/\/api\/git\/merge/)
  const { project } = workspace
  await openGit(page, workspace)
  // `isChosen` runs after "river" is picked and before Merge is pressed, the gap in which the
  // repository can change under the open dialog. By default nothing happens there.
  const merge = async (isChosen = async () => {}) => {
    await openFromMenu(page, /Update this branch/)
    await page.getByRole('button', { name: /Choose a branch/ }).click()
    await page.getByRole('option', { name: 'river' }).click()
    // The list of branches has to be gone before the check for barriers, which would otherwise
    // look at a half-closed popup.
    await expect(page.getByPlaceholder('Search branches')).toHaveCount(0)
    expect(await findBarriers(page)).toEqual([])
    await isChosen()
    await page.getByRole('button', { name: 'Merge', exact: true }).click()
  }
  // It was chosen for "main", and an agent goes on with another branch.
  const switchTo = async (name: string, ...options: string[]) => {
    await git(project, 'switch', ...options, name)
    // The open dialog hides the rest of the page from the accessibility tree, so `branch(page)`
    // would find nothing here. `includeHidden` still reaches the button, and waiting for its text
    // makes sure the page knows of the switch before Merge is pressed.
    await expect(page.getByRole('button', { name: /^Branch:/, includeHidden: true })).toHaveText(name)
  }
  await merge(() => switchTo('delta', '--create'))
  await expect(page.getByRole('dialog', { name: 'Update this branch' })).toContainText('This has changed meanwhile')
  await page.keyboard.press('Escape')
  await switchTo('main')
  await merge()
  await expect(page.getByRole('dialog', { name: 'Merge stopped on conflicts' })).toContainText('water.txt')
  expect(await findBarriers(page)).toEqual([])
  // Somebody resolves it in an editor meanwhile. Only then something can be lost.
  await writeFile(join(project, 'water.txt'), 'sea and river\n')
  await page.getByRole('dialog', { name: 'Merge stopped on conflicts' }).getByRole('button', { name: 'Abort' }).click()
  await page.getByRole('dialog', { name: 'Abort the merge?' }).getByRole('button', { name: 'Abort' }).click()
  await expect(banner(page)).toBeHidden()
  await merge()
  // Nobody has edited the conflicted file this time, so a single click aborts, without the second
  // question.
  await page.getByRole('dialog', { name: 'Merge stopped on conflicts' }).getByRole('button', { name: 'Abort' }).click()
  await expect(banner(page)).toBeHidden()
  expect(await git(project, 'status', '--porcelain')).toBe('')

  await writeFile(join(project, 'water.txt'), 'half a thought\n')
  // The uncommitted edit is in the way of the merge, so it has to be stashed first. "Do it myself"
  // then closes the dialog and leaves the conflict to be handled from the banner.
  const mergeOverChanges = async () => {
    await merge()
    await page.getByRole('button', { name: 'Stash and go on' }).click()
    await page.getByRole('button', { name: 'Do it myself' }).click()
  }
  await mergeOverChanges()
  await banner(page).getByRole('button', { name: 'Abort' }).click()
  await page.getByRole('dialog', { name: 'Abort the merge?' }).getByRole('button', { name: 'Abort' }).click()
  await expect(banner(page)).toBeHidden()
  // The keys go on in the panel.
  await expect(page.getByLabel('Right panel', { exact: true }).locator(':focus')).toHaveCount(1)
  // This asks about stashing once more, which happens only if the abort has put the uncommitted
  // edit back in the way.
  await mergeOverChanges()
  await writeFile(join(project, 'water.txt'), 'sea and river\n')
  // Staging is what marks the conflict as resolved for git. It happens outside the page, so the
  // focus event has to follow before Continue is pressed.
  await git(project, 'add', '.')
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByRole('textbox', { name: 'Commit message' }).fill('Let the river in')
  await banner(page).getByRole('button', { name: 'Continue' }).click()
  await expect(banner(page)).toBeHidden()
  // `%B` is the entire message, so this also shows that nothing of git's own merge text was added
  // to what was typed.
  expect(await git(project, 'log', '-1', '--format=%B')).toBe('Let the river in')
  expect(await git(project, 'stash', 'list')).toContain('Before: Merge river')
  await openFromMenu(page, /Stashes/)
  const drop = page.getByRole('dialog', { name: 'Stashes' }).getByRole('button', { name: 'Drop', exact: true })
  // A locator that matches two buttons fails on click, so this also needs the stash of the aborted
  // merge to be gone from the list.
  await drop.click()
  await page.getByRole('dialog', { name: 'Drop this stash?' }).getByRole('button', { name: 'Cancel' }).click()
  await expect(drop).toBeFocused()
})

test('switching branches loses neither changes nor commits', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/\/api\/git\/checkout/)
  const { project } = workspace
  await openGit(page, workspace)
  // "river" has another water.txt, so git refuses to switch over this edit and the question comes
  // up.
  await writeFile(join(project, 'water.txt'), 'lake\n')
  await chooseBranch(page, 'river')
  const question = page.getByRole('dialog', { name: 'Changes are in the way' })
  await question.getByRole('textbox', { name: 'Commit message' }).fill('Lake')
  await question.getByRole('button', { name: 'Commit and switch' }).click()
  await expect(branch(page)).toHaveText('river')
  // The button shows the branch while git is still at it.
  await expect(branch(page)).toBeEnabled()
  // "river" is current by now, so the log has to name "main", where the edit was to be committed.
  expect(await git(project, 'log', '-1', '--format=%s', 'main')).toBe('Lake')

  // From here "river" stays where it is and the next commit belongs to no branch. Going to "main"
  // would leave that one commit behind, which is what the dialog counts.
  await git(project, 'checkout', '--detach')
  await commit(project, 'On no branch', 'rain\n')
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(branch(page)).toHaveText('No branch')
  await chooseBranch(page, 'main')
  await expect(page.getByRole('dialog')).toContainText('1 commit here is on no branch')
  await page.getByRole('button', { name: 'Cancel' }).click()
  // No branch has this name, so one is made at the current commit, with the space turned into a
  // hyphen. That keeps "On no branch" reachable.
  await chooseBranch(page, 'the rain')
  await expect(branch(page)).toHaveText('the-rain')
  await expect(branch(page)).toBeEnabled()
  expect(await git(project, 'log', '-1', '--format=%s', 'the-rain')).toBe('On no branch')
  // Enter means the new name, and not the branch that is merely called alike.
  await branch(page).click()
  // Shares its first seven characters with "the-rain", so a loose search could well offer that one
  // first.
  await page.getByRole('combobox').fill('the-rails')
  await page.keyboard.press('Enter')
  await expect(branch(page)).toHaveText('the-rails')
})

test('what takes long on the way to another branch can be left, and says why it failed', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/\/api\/git\/(checkout|commit)|ERR_CONNECTION_RESET/)
  const { project } = workspace
  await openGit(page, workspace)
  await writeFile(join(project, 'water.txt'), 'lake\n')
  const question = page.getByRole('dialog', { name: 'Changes are in the way' })
  const message = question.getByRole('textbox', { name: 'Commit message' })

  // The promise runs its function at once, so `answer` is already the real `resolve` when the next
  // line is reached. Until it is called, the request for a commit message stays open.
  let answer = () => {}
  const held = new Promise<void>((resolve) => (answer = resolve))
  await page.route('**/api/small-model/generate?*', async (route) => {
    await held
    await route.fulfill({ json: { text: '{"subject":"Nobody wants this"}' } })
  })
  await chooseBranch(page, 'river')
  // Listening starts before the click, or a quick request could be over before anybody waits for
  // it. The message field was left empty, which is why a message is asked for at all.
  const asked = page.waitForRequest('**/api/small-model/generate?*')
  await question.getByRole('button', { name: 'Commit and switch' }).click()
  await asked
  await page.keyboard.press('Escape')
  await expect(question).toBeHidden()
  // The late answer has to reach the page before the test goes on. If it still led to a commit,
  // the check further down that "Sea" is the newest one would fail.
  const written = page.waitForResponse('**/api/small-model/generate?*')
  answer()
  await written

  // Keeps `git commit` busy for ten minutes, far longer than the test, so only Stop can end it.
  const hook = await writeHook(project, 'pre-commit', 'sleep 600')
  await chooseBranch(page, 'river')
  await message.fill('Lake')
  await page.keyboard.press('Enter')
  await question.getByRole('button', { name: 'Stop' }).click()
  await expect(question.getByRole('alert')).toHaveText('It was stopped.')
  await writeHook(project, 'pre-commit', 'seq --format="Line %g is too long" 40; exit 1')
  await message.press('Enter')
  await expect(question.getByRole('alert')).toContainText('Line 40 is too long')
  expect(await git(project, 'log', '-1', '--format=%s')).toBe('Sea')

  // Only the answer is lost.
  await rm(hook)
  // `fetch` lets the server make the commit, and only then is the connection cut. The page sees a
  // failure although "Lake" exists, and has to go on to "river" all the same.
  await page.route('**/api/git/commit?*', async (route) => {
    await route.fetch()
    await route.abort('connectionreset')
  })
  await expect(message).toBeFocused()
  await page.keyboard.press('Enter')
  await expect(branch(page)).toHaveText('river')
  await expect(branch(page)).toBeEnabled()
  expect(await git(project, 'log', '-1', '--format=%s', 'main')).toBe('Lake')

  // Git runs this hook after the branch has changed. Stopping it therefore undoes nothing, and
  // "main" is current at the end.
  await writeHook(project, 'post-checkout', 'sleep 600')
  await chooseBranch(page, 'main')
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await expect(branch(page)).toBeEnabled()
  expect(await git(project, 'branch', '--show-current')).toBe('main')
})

test('a commit in the graph shows its files, and is taken back', async ({ page, workspace }) => {
  const { project } = workspace
  await openGit(page, workspace)
  await page.getByRole('button', { name: 'Graph of all branches' }).click()
  const dialog = page.getByRole('dialog', { name: 'Graph of all branches' })
  await expect(dialog.getByRole('button', { name: /Sea/ })).toBeVisible()
  // Made while the graph is open and with no focus event, so the graph has to pick it up by
  // itself.
  await git(project, 'commit', '--allow-empty', '--message=By an agent')
  await expect(dialog.getByRole('button', { name: /By an agent/ })).toBeVisible()
  // A double click must not open and close again: the file, and then its changes, have to be there
  // afterwards.
  await dialog.getByRole('button', { name: /Sea/ }).dblclick()
  await dialog.getByRole('button', { name: /water\.txt/ }).dblclick()
  await expect(dialog.getByRole('insertion')).toHaveText(/sea/)
  expect(await findBarriers(page)).toEqual([])
  const newBranch = dialog.getByRole('button', { name: 'New branch here' })
  await newBranch.click()
  // Typed without clicking a field, so the button must have moved the focus into one. Once the
  // branch is made, the focus has to return to the button.
  await page.keyboard.type('shore')
  await page.keyboard.press('Enter')
  await expect(newBranch).toBeFocused()
  expect(await git(project, 'branch', '--list', 'shore')).toContain('shore')
  await dialog.getByRole('button', { name: 'Revert', exact: true }).click()
  await page.getByRole('dialog', { name: 'Revert' }).getByRole('button', { name: 'Revert' }).click()
  await expect(dialog.getByRole('button', { name: /Revert "Sea"/ })).toBeVisible()
  // "Sea" added water.txt, so taking it back removes the file, even though a newer commit lies on
  // top.
  expect(await git(project, 'ls-files')).toBe('README.md')
})

test('a commit that somebody has opened is still open after a glance at another project', async ({ page, workspace }) => {
  await addOtherWork(workspace)
  await openGit(page, workspace)
  // Matches nothing yet: a locator is looked up anew at each use, and this one finds the row only
  // while it is expanded.
  const opened = panelOf(page).getByRole('button', { name: /River/, expanded: true })
  await panelOf(page).getByRole('button', { name: /River/ }).click()
  await expect(opened).toBeVisible()
  for (const title of ['Lamp', 'Work']) {
    await page.locator('[data-left-sidebar]').getByRole('button', { name: title, exact: true }).click()
    // Expects the panel to be hidden for "Lamp" and shown for "Work". Waiting both times makes
    // sure the view really changed in between.
    await expect(panelOf(page)).toBeVisible({ visible: title === 'Work' })
  }
  await expect(opened).toBeVisible()
  await expect(panelOf(page).getByRole('button', { name: 'water.txt' })).toBeVisible()
})

test('whoever checks out an old commit discards only what is in its way', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/\/api\/git\/checkout/)
  const { project } = workspace
  await openGit(page, workspace)
  await writeFile(join(project, 'water.txt'), 'half a thought\n')
  // README.md is the same in both commits, so git can carry this edit along. Only water.txt stands
  // in the way.
  await writeFile(join(project, 'README.md'), '# A better harbor\n')
  await page.getByRole('list', { name: 'Commits' }).getByRole('button', { name: /River/ }).click()
  await page.getByRole('button', { name: 'Check out' }).click()
  await page.getByRole('dialog', { name: 'Check out' }).getByRole('button', { name: 'Check out' }).click()
  await page.getByRole('dialog', { name: 'Changes are in the way' }).getByRole('button', { name: 'Discard and switch' }).click()
  await page
    .getByRole('dialog')
    .filter({ hasText: 'What was changed in water.txt is lost.' })
    .getByRole('button', { name: 'Discard and switch' })
    .click()
  await expect(branch(page)).toHaveText('No branch')
  expect(await git(project, 'log', '-1', '--format=%s')).toBe('River')
  // An unstaged change reads " M README.md", and `git` here answers without the leading space. A
  // staged one would have two spaces after the M, and water.txt would add a line if its edit had
  // survived.
  expect(await git(project, 'status', '--porcelain')).toBe('M README.md')
})

test('the tab key gets past a long history, and goes on where it was read', async ({ page, workspace }) => {
  const { project } = workspace
  // One after the other, as the order of the commits matters. They come before `openGit`, so "Sea"
  // and "River" both sit on top of "Wave 19".
  for (const index of Array.from({ length: 20 }, (_, at) => at)) await git(project, 'commit', '--allow-empty', `--message=Wave ${index}`)
  await openGit(page, workspace)
  const commits = page.getByRole('list', { name: 'Commits' }).getByRole('button', { expanded: false })
  await commits.filter({ hasText: 'Wave 19' }).focus()
  // Newest commits come first, so three steps down from "Wave 19" end at "Wave 16".
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('ArrowDown')
  await expect(commits.filter({ hasText: 'Wave 16' })).toBeFocused()
  // Two presses have to be enough to leave the list, however many rows follow. Two back must land
  // on "Wave 16" again and not on the first row.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await expect(page.getByRole('list', { name: 'Commits' }).locator(':focus')).toHaveCount(0)
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Shift+Tab')
  await expect(commits.filter({ hasText: 'Wave 16' })).toBeFocused()
})

test('a pushed branch leaves room for the message of its newest commit', async ({ page, workspace }) => {
  const { project } = workspace
  await openGit(page, workspace)
  // Writes the refs directly, so the commit looks pushed and tagged without any remote.
  for (const name of [
    'refs/remotes/origin/feature/harbor-lights',
    'refs/heads/feature/harbor-lights',
    'refs/tags/before-the-harbor-lights',
  ])
    await git(project, 'update-ref', name, 'HEAD')
  const newest = page.getByRole('list', { name: 'Commits' }).getByRole('button', { name: 'Sea' })
  // The labels take room in the row, so they have to be there before anything is measured.
  await expect(newest).toContainText('feature')
  const edge = (await page.getByRole('separator', { name: 'Panel size' }).boundingBox())!
  const { width } = (await newest.boundingBox())!
  await page.mouse.move(edge.x + 1, 400)
  await page.mouse.down()
  // Dragging left widens the panel by the distance moved. A row of 300 pixels needs 390 more to
  // reach 690, and the check below allows ten less for rounding.
  await page.mouse.move(edge.x + 1 - (690 - width), 400, { steps: 3 })
  await page.mouse.up()
  await expect.poll(async () => (await newest.boundingBox())!.width).toBeGreaterThan(680)
  const text = newest.getByText('Sea', { exact: true })
  // Text that is cut off has a larger scroll width than client width, so zero means the subject is
  // shown in full.
  expect(await text.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
})
