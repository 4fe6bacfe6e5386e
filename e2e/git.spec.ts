/*
 * Drives the panels for git in a browser while the tests change the same repositories with git
 * commands and plain file writes, as a terminal or an agent would. Many checks come in pairs: what
 * the page shows, and what the status, the log or the files on disk say. Several tests hold back,
 * delay or repeat the server's answers, or slow git down with hooks, to reach moments that
 * normally pass too quickly. Others follow the keyboard focus and check where the next typed words
 * land after a press, a commit or a closed dialog.
 */
import type { Locator, Page } from '@playwright/test'
import { chmod, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { findBarriers } from './barriers'
import { chatOf } from './composer'
import { openSettings, panelOf, togglePanel } from './panels-and-settings'
import { connectAgent } from './prompt'
import { createRepository, expect, git, openWindow, test, type Workspace } from './workspace'

const changes = (page: Page) => page.getByRole('list', { name: 'Changed files' })
const message = (page: Page) => page.getByRole('textbox', { name: 'Commit message' })
/**
 * The label carries the state: “Stage a.txt” before, “Unstage a.txt” after, so finding one of them
 * is also a wait for that state. The match has to be exact, because otherwise “Stage a.txt” is
 * also found inside “Unstage a.txt”.
 */
const box = (page: Page, name: string) => changes(page).getByRole('checkbox', { name, exact: true })
/** Without quotes around odd names. */
const gitStatus = (project: string) => git(project, '-c', 'core.quotePath=false', 'status', '--porcelain', '--untracked-files=all')

/**
 * Starts a fresh session and opens the panel beside it. Only the agent is used, so a test can pass
 * another one that works in a different folder.
 */
async function openGit(page: Page, { agent }: Workspace): Promise<void> {
  await openWindow(page, await agent.createSession({ title: 'Work' }))
  await togglePanel(page, 'Git')
}

/**
 * Adds the whole folder and not just the named file. The merge test relies on that: a deleted file
 * and a changed picture go into the same commit as README.md.
 */
async function commitFile(project: string, name: string, text: string, subject: string): Promise<void> {
  await writeFile(join(project, name), text)
  await git(project, 'add', '.')
  await git(project, 'commit', `--message=${subject}`)
}

test('files are looked at, staged, committed and discarded, and git says the same', async ({ page, workspace, expectedErrors }) => {
  // Git was never told who commits here.
  expectedErrors.push(/\/api\/git\/(commit|revert)/)
  const { project } = workspace
  await commitFile(project, 'a.txt', 'one\ntwo\n', 'A')
  // Three changes with different ends: a.txt and the new file are staged and committed, README.md
  // is left over to be discarded.
  await writeFile(join(project, 'a.txt'), 'one\n2\n')
  await writeFile(join(project, 'new file.txt'), 'new\n')
  await writeFile(join(project, 'README.md'), '# Changed\n')
  await openGit(page, workspace)
  expect(await findBarriers(page)).toEqual([])

  await changes(page).getByRole('button', { name: 'a.txt', exact: true }).click()
  const dialog = page.getByRole('dialog')
  await expect(dialog.getByRole('insertion')).toHaveText(/2/)
  await expect(dialog.getByRole('button', { name: 'Stage change 1' })).toBeVisible()
  await dialog.getByRole('checkbox', { name: 'Stage a.txt' }).click()
  await page.keyboard.press('ArrowRight')
  await expect(dialog.getByRole('heading')).toHaveText(/new file.txt/)
  await page.keyboard.press('Escape')

  await changes(page).getByRole('button', { name: 'new file.txt', exact: true }).focus()
  // A held key is one press.
  for (let repetition = 0; repetition < 2; repetition += 1) await page.keyboard.down('Space')
  await page.keyboard.up('Space')
  // Space stages the focused file and moves the focus on. Had the repeated keydown counted,
  // README.md would be staged as well and the button below would speak of 3 files.
  await expect(changes(page).getByRole('button', { name: 'README.md', exact: true })).toBeFocused()
  await message(page).fill('Say it in numbers')
  await page.getByRole('button', { name: 'Write the message' }).click()
  // The written message replaces the typed one, and the Undo button has to bring the typed one
  // back.
  await expect(message(page)).not.toHaveValue('Say it in numbers')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(message(page)).toHaveValue('Say it in numbers')
  await page.getByRole('button', { name: 'Commit 2 files' }).click()
  await page.getByRole('dialog', { name: 'Who commits?' }).getByRole('button', { name: 'Cancel' }).click()
  // Leaving the question about the author cancels the commit but must not cost the message. The
  // key press after it asks the same question again.
  await expect(message(page)).toHaveValue('Say it in numbers')
  await message(page).press('Control+Enter')

  await page.getByRole('textbox', { name: 'Name' }).fill('Mira')
  await page.getByRole('textbox', { name: 'Email' }).fill('mira')
  // Nobody types that fast.
  await expect(page.getByRole('button', { name: 'Save and continue' })).toBeEnabled()
  await page.keyboard.press('Enter')
  await expect(page.getByRole('textbox', { name: 'Email' })).toHaveAccessibleDescription(/Enter an address/)
  // Typed without a click first, so it completes the address only if the refused Enter has left
  // the caret at the end of the email field.
  await page.keyboard.type('@example.org')
  await page.getByRole('button', { name: 'Save and continue' }).click()
  await expect(message(page)).toHaveValue('')
  // The author comes from the dialog, and exactly the two staged files are in the commit.
  expect(await git(project, 'show', '--name-only', '--format=%an: %s')).toBe('Mira: Say it in numbers\n\na.txt\nnew file.txt')
  await expect(page.getByRole('list', { name: /commits/i }).getByText('Say it in numbers')).toBeVisible()

  await changes(page).getByRole('button', { name: 'README.md', exact: true }).hover()
  // The wait is set up before the press, so that a quick answer cannot be missed. It is awaited
  // before the file is written again: the new text has to come after the state that the question
  // was asked about.
  const asked = page.waitForResponse('**/api/git/changes-state**')
  await changes(page).getByRole('button', { name: 'Discard changes to README.md' }).click()
  const question = page.getByRole('dialog', { name: 'Discard' })
  await asked
  // An agent, for example.
  await writeFile(join(project, 'README.md'), '# Written meanwhile\n')
  await question.getByRole('button', { name: 'Discard', exact: true }).click()
  // The first confirmation meant other contents, so it is refused and the file survives. The
  // second one is given in knowledge of the change and goes through.
  await expect(question).toContainText('Something has changed meanwhile')
  expect(await readFile(join(project, 'README.md'), 'utf8')).toBe('# Written meanwhile\n')
  await question.getByRole('button', { name: 'Discard', exact: true }).click()
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  await expect.poll(() => gitStatus(project)).toBe('')

  await writeFile(join(project, 'windows.txt'), 'one\r\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '--message=Windows')
  // The committed file has Windows line ends, and with this attribute git would store plain ones.
  // Git therefore keeps listing it as changed even when it is exactly as committed. Kept below
  // .git, the rule does not itself appear among the changes.
  await writeFile(join(project, '.git/info/attributes'), '*.txt text\n')
  await writeFile(join(project, 'windows.txt'), 'one\r\ntwo\r\n')
  // The list may still move away below the pointer.
  await expect(async () => {
    // Hovering and pressing are repeated together, since the button belongs to the row below the
    // pointer. The short timeout lets a press that missed fail soon enough for another try.
    await changes(page).getByRole('button', { name: 'windows.txt', exact: true }).hover()
    await changes(page).getByRole('button', { name: 'Discard changes to windows.txt' }).click({ timeout: 2_000 })
  }).toPass()
  await question.getByRole('button', { name: 'Discard', exact: true }).click()
  await expect(page.getByText('windows.txt is still listed')).toBeVisible()
  // The added line is gone, so the discard did its work, although the file stays in the list.
  expect(await readFile(join(project, 'windows.txt'), 'utf8')).toBe('one\r\n')
})

test('whoever discards or commits the last file goes on in the panel, and their next words go to the agent', async ({
  page,
  workspace,
}) => {
  await git(workspace.project, 'config', 'user.name', 'Mira')
  await git(workspace.project, 'config', 'user.email', 'mira@example.org')
  for (const name of ['a.txt', 'b.txt']) await writeFile(join(workspace.project, name), 'new\n')
  await openGit(page, workspace)
  // From the heading the Tab key leads to the first file: to its checkbox, and then to its name.
  await changes(page).getByRole('button', { name: 'Stage all' }).focus()
  for (const _step of [1, 2]) await page.keyboard.press('Tab')
  const first = changes(page).getByRole('button', { name: 'a.txt', exact: true })
  await expect(first).toBeFocused()
  // The last button is gone once it was pressed.
  for (const action of ['Stage all', 'Unstage all']) await changes(page).getByRole('button', { name: action }).press('Enter')
  // Each press removes the button that had the focus. It must not fall back to the page but go to
  // a heading of the list, from which the arrow keys work on.
  await expect(changes(page).getByRole('button', { name: /^Staged/ })).toBeFocused()
  for (const _row of ['Changes', 'a.txt']) await page.keyboard.press('ArrowDown')
  await expect(first).toBeFocused()
  // The focusable element around the sync button. Outer elements come first in the document, so
  // last() takes the innermost one that fits.
  const panel = page
    .locator('[tabindex="-1"]')
    .filter({ has: page.locator('[data-sync]') })
    .last()
  // Who gets the focus after each deletion: after a.txt the next file, after b.txt, the last one,
  // the panel itself.
  for (const heir of [changes(page).getByRole('button', { name: 'b.txt', exact: true }), panel]) {
    await page.keyboard.press('Delete')
    const confirm = page.getByRole('dialog').getByRole('button', { name: 'Discard', exact: true })
    // A press on the button while it is still disabled would do nothing, so the test waits for it.
    await expect(confirm).toBeEnabled()
    await confirm.press('Enter')
    await expect(heir).toBeFocused()
  }

  await writeFile(join(workspace.project, 'c.txt'), 'new\n')
  await message(page).fill('The last one')
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  // After a commit by mouse the focus rests on the panel and not on a button that the next key
  // could set off.
  await expect(panel).toBeFocused()

  // Enter leads to what comes next, and words still to the agent.
  await writeFile(join(workspace.project, 'd.txt'), 'new\n')
  await message(page).fill('One more')
  await page.getByRole('button', { name: 'Commit 1 file' }).press('Enter')
  await expect(panel.locator('[data-sync]')).toBeFocused()
  // A button has the focus here, not a field. Letters typed there have to go to the message for
  // the agent.
  await page.keyboard.type('Go on')
  await expect(chatOf(page).field).toHaveText('Go on')
})

test('whoever opens the changes by keys writes the message of the commit there, and none to the agent', async ({ page, workspace }) => {
  const { agent, project } = workspace
  for (const name of ['a.txt', 'b.txt']) await writeFile(join(project, name), 'new\n')
  await openWindow(page, await agent.createSession())
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('Half a')
  await page.keyboard.press('Control+Alt+2')
  await expect(changes(page).getByRole('button', { name: 'a.txt', exact: true })).toBeFocused()
  await page.keyboard.press('Space')
  await expect(box(page, 'Unstage a.txt')).toBeChecked()
  // The list was opened from the keyboard, so letters typed on a file belong to the message of the
  // commit, although the agent's field was in use just before.
  await page.keyboard.type('Add the')
  await expect(message(page)).toHaveValue('Add the')
  // What is pasted belongs there, too.
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+x')
  await changes(page).getByRole('button', { name: 'b.txt', exact: true }).focus()
  // Pressed on a row of the list, not in a field. The text was cut out before, so finding it again
  // proves that the paste has gone into the message.
  await page.keyboard.press('Control+v')
  await expect(message(page)).toHaveValue('Add the')

  // In the middle of a message to the agent a look at the files by mouse changes nothing.
  await field.click()
  await page.keyboard.type(' thought')
  await box(page, 'Stage b.txt').click()
  // The checkbox was pressed by mouse in the middle of a sentence, so typing goes back to the
  // agent's field and the commit message stays as it was.
  await page.keyboard.type('!')
  await expect(field).toHaveText('Half a thought!')
  await expect(message(page)).toHaveValue('Add the')
})

test('a folder gets its first repository, and the panel goes on with it', async ({ page, workspace, expectedErrors }) => {
  // Git was never told who commits here.
  expectedErrors.push(/\/api\/git\/commit/)
  const { project } = workspace
  // The folder stays but is no repository any more, so the panel has to offer to start one.
  await rm(join(project, '.git'), { recursive: true })
  await openGit(page, workspace)
  // No later question leads back to this button.
  await page.getByRole('button', { name: 'Add project' }).first().click()
  await expect(page.getByRole('dialog')).toBeVisible()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Start one here' }).click()
  await expect(changes(page).getByRole('button', { name: 'README.md', exact: true })).toBeVisible()
  await writeFile(join(project, 'later.txt'), 'new\n')
  // Written after the repository was started: the panel has to watch it from then on without being
  // opened again.
  await expect(changes(page).getByRole('button', { name: 'later.txt', exact: true })).toBeVisible()
  // That would delete the whole folder.
  await expect(changes(page).getByRole('button', { name: /^Discard all/ })).toHaveCount(0)
  await message(page).fill('Begin')
  await page.getByRole('button', { name: 'Commit all 2 files' }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Mira')
  await page.getByRole('textbox', { name: 'Email' }).fill('mira@example.org')
  // Waits until no dialog is in the page any more.
  const isAnswered = () => expect(page.locator('[data-slot="dialog-content"]')).toHaveCount(0)
  // Holds the commit back until the dialog for the author has closed. That fixes the order: the
  // focus first returns from the dialog, and only then does the end of the commit decide where it
  // goes.
  await page.route('**/api/git/commit?*', (route) => isAnswered().then(() => route.continue()))
  await page.getByRole('button', { name: 'Save and continue' }).click()
  // Matches only if the panel around the sync button itself has the focus, not something inside
  // it.
  await expect(page.locator('[tabindex="-1"]:focus [data-sync]')).toBeVisible()

  const age = page.getByRole('listitem').filter({ hasText: 'Begin' })
  await expect(age).toContainText('Just now')
  const settings = await openSettings(page, 'Appearance')
  await settings.locator('[data-settings-item="appearance.language"]').getByRole('combobox').click()
  await page.getByRole('option', { name: /Deutsch/ }).click()
  await expect(page.locator('html')).toHaveAttribute('lang', 'de')
  await page.keyboard.press('Escape')
  // The entry was already drawn with “Just now”. It has to change with the language while it stays
  // on screen, without a reload.
  await expect(age).toContainText('Gerade eben', { timeout: 5_000 })
})

test('whoever stages and commits by mouse in the middle of a message to the agent goes on with that', async ({ page, workspace }) => {
  const { project } = workspace
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  for (const name of ['a.txt', 'b.txt']) await writeFile(join(project, name), 'new\n')
  await openGit(page, workspace)
  await message(page).fill('Add a')
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('Now')
  // What was opened by keys and closed again leads back into the sentence.
  await page.keyboard.press('ControlOrMeta+p')
  await expect(page.getByRole('dialog')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(field).toBeFocused()
  await field.click()
  // So does what was only looked at.
  for (const [opener, word] of [
    [changes(page).getByRole('button', { name: 'b.txt', exact: true }), ' let'],
    [page.getByRole('button', { name: 'Settings', exact: true }), ' us'],
  ] as const) {
    await opener.click()
    await expect(page.getByRole('dialog')).toBeVisible()
    await page.keyboard.press('Escape')
    // The focus returns to the button that opened the dialog, and yet the word typed next must
    // continue the sentence to the agent.
    await expect(opener).toBeFocused()
    await page.keyboard.type(word)
  }
  await box(page, 'Stage a.txt').click()
  await expect(box(page, 'Unstage a.txt')).toBeVisible()
  // The next file has the focus, and nobody means to open or delete it.
  await page.keyboard.press('Enter')
  // Had Enter gone to the row, a file would have been opened. It only leads back into the agent's
  // field and does not send the sentence either.
  await expect(field).toBeFocused()
  await box(page, 'Unstage a.txt').click()
  await box(page, 'Stage a.txt').click()
  await expect(box(page, 'Unstage a.txt')).toBeVisible()
  // Works in the sentence and not on a file. “Now let us” loses its last letter and gets “s add”,
  // which makes “Now let us add”; a deletion in the list would have left the words different.
  await page.keyboard.press('Backspace')
  await page.keyboard.type('s add')
  await expect(field).toHaveText('Now let us add')
  // Off and on again has to end staged for a.txt, and b.txt must be untouched by all the keys.
  await expect.poll(() => gitStatus(project)).toBe('A  a.txt\n?? b.txt')

  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  // The commit has taken a.txt, so its checkbox is gone before typing goes on.
  await expect(box(page, 'Unstage a.txt')).toBeHidden()
  await page.keyboard.type(' some')
  await expect(field).toHaveText('Now let us add some')
  await page.getByRole('button', { name: 'Write the message' }).click()
  await expect(message(page)).not.toHaveValue('')
  // Nothing is staged now, so the commit takes the one file that is left, b.txt.
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  await page.keyboard.type(' tests')
  await expect(field).toHaveText('Now let us add some tests')

  await writeFile(join(project, 'c.txt'), 'new\n')
  await message(page).pressSequentially('Add c')
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  await page.keyboard.type(' for c')
  // The last text typed before the commit went into its message, not to the agent. Even so the
  // next words continue the long sentence there.
  await expect(field).toHaveText('Now let us add some tests for c')

  // Nobody waits until git is done.
  await writeFile(join(project, 'd.txt'), 'new\n')
  await message(page).pressSequentially('Add d')
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  // Typed while the commit may still be running, so the focus has to change with the press and not
  // with git's answer.
  await page.keyboard.type(' and d')
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  await expect(field).toHaveText('Now let us add some tests for c and d')
  // The words typed during the commit did not slip into its message.
  expect(await git(project, 'log', '-1', '--format=%s')).toBe('Add d')
})

test('a press into the commit message closes a menu or list that is open elsewhere, and the next words stand there', async ({
  page,
  workspace,
}) => {
  await writeFile(join(workspace.project, 'a.txt'), 'new\n')
  await openGit(page, workspace)
  await page.getByRole('textbox', { name: 'Message', exact: true }).click()
  // Measured beforehand, since the presses below go to plain coordinates: a click on the locator
  // would wait for a field that the open menu covers.
  const field = (await message(page).boundingBox())!
  const words = []
  for (const name of [/^Model: /, /^Agent: /, /thinking/i, /^Permissions/, 'More', 'More'] as const) {
    const opener = page.getByRole('button', { name, exact: true })
    // The last time nobody was writing before.
    if (words.length === 5) await message(page).blur()
    await opener.click()
    await expect(opener).toHaveAttribute('aria-expanded', 'true')
    await page.mouse.click(field.x + 20, field.y + 10)
    // The one press has two effects: it closes what is open, and it puts the caret into the
    // message.
    await expect(page.locator('[role="menu"], [role="listbox"]')).toHaveCount(0)
    // The press may have put the caret in the middle of what is already there; the next name has
    // to come at the end.
    await page.keyboard.press('End')
    words.push(String(name))
    await page.keyboard.type(String(name))
    // The names add up over the rounds, patterns included as they are written, so a single lost
    // letter fails at the round that lost it.
    await expect(message(page)).toHaveValue(words.join(''))
  }
})

test('a press beside the message of the commit goes into it, and what git said can be selected', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/\/api\/git\/commit/)
  const { project } = workspace
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  await writeFile(join(project, 'a.txt'), 'new\n')
  const hook = join(project, '.git/hooks/pre-commit')
  // Refuses each commit after printing one line, which is the text that has to be selectable
  // below.
  await writeFile(hook, '#!/bin/sh\necho "This line is too long"\nexit 1\n')
  await chmod(hook, 0o755)
  await openGit(page, workspace)
  const { field } = chatOf(page)
  // Begins in the agent's field each time, so that the words land in the commit message only if
  // the press beside it moves the focus. The place is measured from the upper left corner of the
  // region.
  const press = async (place: { x: number; y: number }) => {
    await field.click()
    await page.getByRole('region', { name: 'Commit', exact: true }).click({ position: place })
  }
  await press({ x: 80, y: 5 })
  await page.keyboard.type('Add')
  await press({ x: 80, y: 60 })
  await page.keyboard.type(' a')
  // Puts the caret at the beginning. The following press beside the field has to carry it to the
  // end, or “ file” would stand before “Add a”.
  await message(page).press('Home')
  await press({ x: 80, y: 60 })
  await page.keyboard.type(' file')
  await expect(message(page)).toHaveValue('Add a file')

  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  await page.getByRole('alert').getByText('This line is too long').dblclick()
  // A double click selects a word. The selection would be empty if the press were taken for the
  // field here as well.
  expect(await page.evaluate(() => getSelection()!.toString().trim())).toMatch(/^\w+$/)
})

test('while nothing is staged a commit takes everything, says how much that is, and shows in other windows', async ({
  page,
  context,
  workspace,
}) => {
  const { project } = workspace
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  for (const name of ['a.txt', 'b.txt']) await writeFile(join(project, name), 'new\n')
  await openGit(page, workspace)
  const other = await context.newPage()
  // A second window without a part in what follows; its count beside “Git” has to follow what
  // happens in the first one.
  await openWindow(other)
  const panels = other.getByRole('navigation', { name: 'Panels' })
  await expect(panels.getByRole('button', { name: 'Git' })).toContainText('2')
  await message(page).fill('All of')
  // Whoever looks after the files in the middle of a sentence goes on with it.
  for (const action of ['Stage', 'Unstage'])
    await changes(page)
      .getByRole('checkbox', { name: `${action} a.txt` })
      .click()
  await page.getByRole('button', { name: /^Branch: / }).click()
  await expect(page.getByRole('dialog', { name: 'Branch' })).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(page.getByRole('dialog', { name: 'Branch' })).toBeHidden()
  // Neither the checkboxes nor the closed dialog were followed by a click into the field. “All of”
  // can become “All of i” only if the focus went back there by itself.
  await page.keyboard.type(' i')
  // The menu covers the page: the press back into the field only closes it.
  const field = (await message(page).boundingBox())!
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await expect(page.getByRole('menu')).toBeVisible()
  await page.mouse.click(field.x + 20, field.y + 10)
  await expect(page.getByRole('menu')).toBeHidden()
  await page.keyboard.type('t')
  await expect(message(page)).toHaveValue('All of it')
  // a.txt was staged and unstaged again, so nothing is staged and the button counts both files.
  await expect(page.getByRole('button', { name: 'Commit all 2 files' })).toBeEnabled()
  await writeFile(join(project, 'c.txt'), 'new\n')
  // The changed number is the sign that the window has noticed c.txt; the press waits for it.
  await page.getByRole('button', { name: 'Commit all 3 files' }).click()
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  expect(await gitStatus(project)).toBe('')
  const count = panels.getByRole('button', { name: 'Git' })
  // Exactly the word, so no number is left beside it.
  await expect(count).toHaveText('Git')

  // So does what is written in a file, and what the agent takes back.
  await togglePanel(page, 'Files')
  await page.getByRole('treeitem', { name: 'a.txt' }).dblclick()
  await page.getByRole('textbox', { name: 'a.txt', exact: true }).click()
  await page.keyboard.type('More ')
  await page.keyboard.press('ControlOrMeta+s')
  // One file saved in the editor. The agent's edit then adds two and its undo takes those two away
  // again, while the saved file stays changed.
  await expect(count).toHaveText(/^1/)
  await chatOf(page).send('/show edit ')
  await expect(count).toHaveText(/^3/)
  await expect(page.getByText('Amounts are now rounded')).toBeVisible()
  await chatOf(page).send('/undo ')
  await expect(count).toHaveText(/^1/)

  // What a model has written describes the changes of then, and not those that come after a commit from elsewhere.
  await togglePanel(page, 'Git')
  await page.getByRole('button', { name: 'Write the message' }).click()
  await expect(message(page)).not.toHaveValue('')
  await git(project, 'commit', '-a', '--message=All of it')
  await writeFile(join(project, 'a.txt'), 'More and more\n')
  // Both commits have the same subject. Two entries mean that the panel has seen the one from
  // outside, so the check of the message comes late enough.
  await expect(page.getByRole('list', { name: /commits/i }).getByText('All of it')).toHaveCount(2)
  await expect(message(page)).toHaveValue('')
  await expect(page.getByText('Worth mentioning')).toBeHidden()
  await page.getByRole('button', { name: 'Write the message' }).click()
  await expect(message(page)).not.toHaveValue('')
  // The changes disappear without a commit this time. The written message has to go with them and
  // must not return for the next change of the same file.
  await git(project, 'checkout', 'a.txt')
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  await writeFile(join(project, 'a.txt'), 'More and more\n')
  await expect(message(page)).toHaveValue('')

  // What was forgotten is staged first: without it the new commit would be the old one.
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Amend last commit' }).click()
  await expect(message(page)).toHaveValue('All of it')
  await expect(page.getByText('Stage files to commit them')).toBeVisible()
  // The message of the last commit is back but a.txt is not staged, and amending now would alter
  // nothing.
  await expect(page.getByRole('button', { name: 'Amend commit' })).toBeDisabled()
  await changes(page).getByRole('checkbox', { name: 'Stage a.txt' }).click()
  await page.getByRole('button', { name: 'Amend commit' }).click()
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  expect(await git(project, 'show', 'HEAD:a.txt')).toContain('More')
})

test('whoever only corrects the last message goes on at its end, and is not asked to stage anything', async ({ page, workspace }) => {
  await commitFile(workspace.project, 'a.txt', 'one\n', 'Note the change')
  await openGit(page, workspace)
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Amend last commit' }).click()
  await expect(message(page)).toBeFocused()
  await expect(page.getByText('Stage files to commit them')).toBeHidden()
  await page.keyboard.type('s')
  // No click before the typed letter: the focus and the caret at the end must come from the menu
  // entry itself, which makes “change” into “changes”.
  await expect(message(page)).toHaveValue('Note the changes')
  // No file has changed, so a corrected message alone has to be enough.
  await expect(page.getByRole('button', { name: 'Amend commit' })).toBeEnabled()
})

test('Undo takes back at once what was written in one go, and Redo brings it again', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'a.txt'), 'one\n')
  await openGit(page, workspace)
  // Types key by key, because the steps of undo depend on real input. One undo has to empty the
  // field again and one redo has to fill it, without stops between the words.
  const write = async (field: Locator) => {
    await field.click()
    await page.keyboard.type('Mend the lamp')
    await page.keyboard.press('ControlOrMeta+z')
    await expect(field).toHaveValue('')
    await page.keyboard.press('ControlOrMeta+Shift+z')
    await expect(field).toHaveValue('Mend the lamp')
  }
  // Chromium begins another step whenever anything leaves the page, such as the sign that the commits are loading.
  await expect(page.getByRole('list', { name: /commits/i }).getByText('Begin')).toBeVisible()
  await write(message(page))
  await togglePanel(page, 'Notes')
  await write(page.getByRole('textbox', { name: 'Write a note' }))
})

test('Undo brings back the message that the model has replaced, and Redo the one it wrote', async ({ page, workspace }) => {
  await writeFile(join(workspace.project, 'a.txt'), 'one\n')
  await openGit(page, workspace)
  await message(page).click()
  await page.keyboard.type('Mend the lamp')
  await page.getByRole('button', { name: 'Write the message' }).click()
  await expect(message(page)).toHaveValue('Update a.txt')
  // The button was pressed by mouse, but the focus has to return to the field, or the undo keys
  // below would not reach it.
  await expect(message(page)).toBeFocused()
  // Presses the keys and waits for the text that has to stand in the message afterwards.
  const press = async (keys: string, shown: string) => {
    await page.keyboard.press(keys)
    await expect(message(page)).toHaveValue(shown)
  }
  await press('ControlOrMeta+z', 'Mend the lamp')
  await press('ControlOrMeta+Shift+z', 'Update a.txt')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(message(page)).toHaveValue('Mend the lamp')
  // The press on Undo is itself a step in the history of the field, so undoing once more brings
  // the model's message back.
  await press('ControlOrMeta+z', 'Update a.txt')
})

test('from right to left the tooltip of a file keeps the dot where it is in its name', async ({ page, workspace: { project } }) => {
  await writeFile(join(project, '.env'), 'A ship\n')
  // Runs before the scripts of the page, so it starts in Arabic and from right to left.
  await page.addInitScript(() => localStorage.setItem('morvalen.i18n.v1', '{"locale":"ar"}'))
  await openWindow(page)
  await page.getByRole('button', { name: /Git/ }).first().click()
  const file = page.getByRole('button', { name: '.env', exact: true })
  await file.hover()
  // The two characters mark the name as a piece with a direction of its own. Without them the dot,
  // which has no direction, would be drawn on the other side of the name.
  await expect(file).toHaveAttribute('title', '\u2068.env\u2069')
})

test('an answer of an earlier moment never shows, and quick clicks end in the true state', async ({ page, workspace }) => {
  const { project } = workspace
  await writeFile(join(project, 'a.txt'), 'a\n')
  await writeFile(join(project, 'b.txt'), 'b\n')
  await openGit(page, workspace)
  await expect(box(page, 'Stage a.txt')).toBeVisible()

  // Set to the real function inside the promise below; the test calls it when the old answer may
  // arrive.
  let release = () => {}
  const held = new Promise<void>((resolve) => (release = resolve))
  let isHolding = true
  // Takes the first status request from here on, fetches its answer and delivers it only after
  // release(). The flag drops before anything is awaited, so later requests pass at once and
  // overtake the held one.
  await page.route(/\/api\/git\/status/, async (route) => {
    if (!isHolding) return route.continue()
    isHolding = false
    const answer = await route.fetch()
    await held
    await route.fulfill({ response: answer })
  })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  // The focus event leads to that request. The clicks wait until it has been caught.
  await expect.poll(() => isHolding).toBe(false)
  await box(page, 'Stage a.txt').click()
  await box(page, 'Stage b.txt').click()
  // Some click twice everywhere: by then something else stands there.
  await box(page, 'Unstage b.txt').dblclick()
  await expect(box(page, 'Unstage a.txt')).toBeChecked()
  // The held answer stems from before the clicks and knows nothing of a staged a.txt. It must not
  // reset the boxes now.
  release()
  await expect.poll(() => gitStatus(project)).toBe('A  a.txt\n?? b.txt')
  await expect(box(page, 'Unstage a.txt')).toBeChecked()
  await expect(box(page, 'Stage b.txt')).not.toBeChecked()

  await git(project, 'commit', '--message=From a terminal')
  // Back from there. By itself the view rests long after the slow answer above.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(box(page, 'Unstage a.txt')).toBeHidden()
})

test('whoever stages one file after the other in a long list finds the next one where it was', async ({ page, workspace }) => {
  // Seventy files from 10 to 79. Two digits throughout make the order by name the same as the
  // order by number.
  for (let number = 10; number < 80; number++) await writeFile(join(workspace.project, `${number}.txt`), 'new\n')
  await openGit(page, workspace)
  await box(page, 'Stage 45.txt').scrollIntoViewIfNeeded()
  const next = box(page, 'Stage 43.txt')
  // Relative to the window, not to the list, so it changes with each shift or scroll that is not
  // made up for.
  const place = await next.boundingBox()
  for (const name of ['41.txt', '42.txt']) {
    await box(page, `Stage ${name}`).click()
    await expect(box(page, `Unstage ${name}`)).toBeChecked()
    // A staged file moves to another group, which changes the length of the list around it. The
    // next box has to stay at the same pixel, so that the pointer is already over it.
    expect(await next.boundingBox()).toEqual(place)
  }
})

for (const [name, words, others] of [
  ['Git', 'Everything is committed.', 'All branches'],
  ['Changes', 'No changes left', 'Loading changes…'],
] as const) {
  // The loop makes one test for each panel: its name, the words it uses when nothing is left, and
  // words it shows while git has not answered yet.
  test(`the panel "${name}" calls nothing committed when it is opened again before git has said so`, async ({ page, workspace }) => {
    await openWindow(page, await workspace.agent.createSession())
    await togglePanel(page, name)
    const isClean = page.getByText(words)
    // The panel has now seen a clean state. That is the memory it must not show when it opens
    // again.
    await expect(isClean).toBeVisible()
    await togglePanel(page, name)
    await expect(isClean).toBeHidden()
    await writeFile(join(workspace.project, 'a.txt'), 'From an editor\n')

    let answer = () => {}
    // Holds back each status request until answer() is called, so the moment before git's reply
    // lasts as long as the checks need.
    const mayAnswer = new Promise<void>((resolve) => (answer = resolve))
    await page.route(/\/api\/git\/status/, (route) => mayAnswer.then(() => route.continue()))
    // Set up before the panel opens, since the request may leave at once.
    const isAsked = page.waitForRequest(/\/api\/git\/status/)
    await togglePanel(page, name)
    await isAsked
    // Shows that the panel has been drawn. Without it the check below would also pass on an empty
    // panel.
    await expect(panelOf(page).getByText(others)).toBeVisible()
    await expect(isClean).toBeHidden()
    answer()
    await expect(panelOf(page).getByText('a.txt').first()).toBeVisible()
  })
}

test('what git refuses is taken back with its own words, and nothing typed is lost', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/\/api\/git\/(stage|commit)/)
  const { project } = workspace
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  await writeFile(join(project, 'a.txt'), 'a\n')
  await openGit(page, workspace)

  const lock = join(project, '.git/index.lock')
  // Git creates this file while it changes the index and refuses to stage as long as another one
  // holds it. An empty file is enough.
  await writeFile(lock, '')
  await box(page, 'Stage a.txt').click()
  await expect(page.getByText(/Another program is changing this repository/)).toBeVisible()
  // The box may have been ticked at once by the press; after the refusal it has to show the true
  // state again.
  await expect(box(page, 'Stage a.txt')).not.toBeChecked()
  await rm(lock)

  const hook = join(project, '.git/hooks/pre-commit')
  await writeFile(hook, '#!/bin/sh\necho "This line is too long"\nexit 1\n')
  await chmod(hook, 0o755)
  await box(page, 'Stage a.txt').click()
  await message(page).fill('Begin again')
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  const refusal = page.getByRole('alert').getByText('This line is too long')
  await expect(refusal).toBeVisible()
  // It holds while an agent commits something else, and no longer once that has committed the file.
  await writeFile(join(project, 'README.md'), '# Changed\n')
  // Names one file, so only README.md is committed and a.txt stays staged; --no-verify passes by
  // the hook that would refuse it.
  await git(project, 'commit', '--no-verify', '--message=Something else', 'README.md')
  await expect(page.getByText('Something else')).toBeVisible()
  await expect(refusal).toBeVisible()
  // Takes the staged a.txt. With it the refused commit has lost its subject, so the refusal has to
  // go while the typed message stays.
  await git(project, 'commit', '--no-verify', '--message=Mended')
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  await writeFile(join(project, 'a.txt'), 'b\n')
  await box(page, 'Stage a.txt').click()
  await expect(message(page)).toHaveValue('Begin again')
  await expect(refusal).toBeHidden()

  // Runs long enough for the Stop button to be pressed, and would let the commit through at its
  // end.
  await writeFile(hook, '#!/bin/sh\nsleep 60\n')
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  await page.getByRole('button', { name: 'Stop' }).click()
  await expect(page.getByRole('alert').getByText('It was stopped.')).toBeVisible()

  await page.reload()
  await expect(message(page)).toHaveValue('Begin again')
  // Refuses only after a second, which leaves time to close the panel before the answer comes.
  await writeFile(hook, '#!/bin/sh\nsleep 1\nexit 1\n')
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  // Whoever has left the panel by then hears of it, too.
  await togglePanel(page, 'Git')
  await expect(page.getByText('Nothing was committed to main')).toBeVisible()
  await togglePanel(page, 'Git')
  await writeFile(hook, '#!/bin/sh\nsleep 3\n')
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  // Makes sure that the commit has begun before the page is loaded again. It goes on at the
  // server, and the new page has to learn its end and drop the message that was used.
  await expect(page.getByRole('button', { name: 'Committing…' })).toBeVisible()
  await page.reload()
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  expect(await git(project, 'log', '-1', '--format=%s')).toBe('Begin again')
  await writeFile(join(project, 'a.txt'), 'c\n')
  await expect(box(page, 'Stage a.txt')).toBeVisible()
  await expect(message(page)).toHaveValue('')

  // Over a broken line the browser itself sends the request again, and hears that nothing is left to commit.
  await rm(hook)
  // Sends the same commit twice and passes on only the second answer. The first one has done the
  // work, so the page must take “nothing to commit” for a success and show no refusal.
  await page.route('**/api/git/commit?*', async (route) => {
    await route.fetch()
    await route.fulfill({ response: await route.fetch() })
  })
  await message(page).fill('Paint it')
  await page.getByRole('button', { name: 'Commit 1 file' }).click()
  await expect(page.getByRole('heading', { name: 'No changes' })).toBeVisible()
  await expect(page.getByRole('alert')).toBeHidden()
  await writeFile(join(project, 'a.txt'), 'd\n')
  await expect(message(page)).toHaveValue('')
})

test('a merge with a conflict is finished by hand', async ({ page, workspace }) => {
  const { project } = workspace
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  await commitFile(project, 'old.txt', 'old\n', 'Old')
  // Writes a pointer as Git LFS keeps it in place of a large file. Different digits on the two
  // branches make a conflict that cannot be solved by editing text.
  const nameLargeFile = (digit: string) =>
    writeFile(join(project, 'lamp.png'), `version https://git-lfs.github.com/spec/v1\noid sha256:${digit.repeat(64)}\nsize 8\n`)
  await git(project, 'switch', '--create', 'idea')
  await rm(join(project, 'old.txt'))
  await nameLargeFile('1')
  // Adds everything, so the deletion of old.txt and the first pointer are in this commit as well.
  // Main then changes the same three files in another way, which gives three kinds of conflict.
  await commitFile(project, 'README.md', 'Theirs\n', 'Idea')
  await git(project, 'switch', 'main')
  await writeFile(join(project, 'old.txt'), 'newer\n')
  await nameLargeFile('2')
  await commitFile(project, 'README.md', 'Ours\n', 'Ours')
  await writeFile(join(project, 'next.txt'), 'next\n')
  await openGit(page, workspace)
  // Hides the helper of the same name within this test; from here it is the locator itself and not
  // a function.
  const message = page.getByRole('textbox', { name: 'Commit message' })
  await message.fill('What comes next')
  // Git ends with an error when a merge stops at conflicts, and that is what the test wants.
  await git(project, 'merge', 'idea').catch(() => {})

  await expect(changes(page).getByRole('button', { name: /Conflicts/ })).toBeVisible()
  await box(page, 'Mark README.md as resolved').click()
  // README.md still holds the conflict markers, so marking it asks first. After the file has been
  // rewritten without them the same press goes through.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await writeFile(join(project, 'README.md'), 'Both\n')
  await box(page, 'Mark README.md as resolved').click()
  // Nothing in this file could say how it ends.
  await box(page, 'Mark old.txt as resolved').click()
  await page.getByRole('menuitem', { name: 'Delete it, as in idea' }).click()
  await box(page, 'Mark lamp.png as resolved').click()
  await page.getByRole('menuitem', { name: 'Use main where both changed it' }).click()
  await page.getByRole('button', { name: 'Finish merge' }).click()
  // The two short ids after the subject are the parents, which proves a real merge commit.
  await expect.poll(() => git(project, 'log', '-1', '--format=%s %p')).toMatch(/^Merge branch 'idea' \w+ \w+$/)
  // old.txt is gone, as was chosen, and the untracked next.txt was not swept into the merge.
  expect(await git(project, 'ls-files')).toBe('README.md\nlamp.png')
  // It was written for the next commit, not for the merge.
  await expect(message).toHaveValue('What comes next')
  await message.blur()
  // Builds a commit with the same files on top of HEAD without touching the working folder.
  // Merging it cannot conflict, and with --no-commit it stays open until it is finished or
  // aborted.
  await git(project, 'branch', 'later', await git(project, 'commit-tree', 'HEAD^{tree}', '-p', 'HEAD', '-m', 'Later'))
  await git(project, 'merge', '--no-ff', '--no-commit', 'later')
  // Nobody is in the field, so the text for the next commit is put aside while the merge is open.
  // It comes back when the merge is aborted.
  await expect(message).toHaveValue('')
  await git(project, 'merge', '--abort')
  await expect(message).toHaveValue('What comes next')

  // Whoever is at these words when the merge begins keeps them there, and may still write a message for it.
  await message.focus()
  await git(project, 'merge', '--no-ff', '--no-commit', 'later')
  await expect(page.getByRole('button', { name: 'Finish merge' })).toBeVisible()
  await expect(message).toHaveValue('What comes next')
  await message.fill('Let it in')
  await message.press('ControlOrMeta+Enter')
  // The text written during the merge becomes the message of the merge commit.
  await expect.poll(() => git(project, 'log', '-1', '--format=%s')).toBe('Let it in')
})

test('whoever opens a file to solve its conflict or to edit it writes there, also from the middle of a message to the agent', async ({
  page,
  workspace,
}) => {
  const { project } = workspace
  await git(project, 'switch', '--create', 'idea')
  await commitFile(project, 'README.md', 'Theirs\n', 'Idea')
  await git(project, 'switch', 'main')
  await commitFile(project, 'README.md', 'Ours\n', 'Ours')
  await writeFile(join(project, 'next.txt'), 'dawn\n')
  // Stops at the conflict in README.md, which git reports as an error.
  await git(project, 'merge', 'idea').catch(() => {})
  await openGit(page, workspace)
  const { field } = chatOf(page)
  await field.click()
  await page.keyboard.type('Solve')
  // What is typed while a slow server still looks for the place is for the file, too.
  await page.route('**/api/git/diff*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    await route.continue()
  })
  await changes(page).getByText('README.md').click()
  await page.keyboard.type('By hand ')
  // The caret stands before the first conflict marker, and the words typed during the wait are all
  // there in their order.
  await expect(page.getByRole('textbox', { name: 'README.md' })).toContainText('By hand <<<<<<< HEAD')

  await field.click()
  await page.keyboard.type(' it')
  await togglePanel(page, 'Git')
  await changes(page).getByText('next.txt').click()
  await page.getByRole('button', { name: 'Edit this file' }).click()
  await page.keyboard.type('At ')
  await expect(page.getByRole('textbox', { name: 'next.txt' })).toContainText('At dawn')
  // What was typed into the two files has not reached the agent's message.
  await expect(field).toHaveText('Solve it')
})

test('a project that holds several repositories shows one of them, and remembers which', async ({ page, workspace }) => {
  const root = join(workspace.home, 'fleet')
  // Two repositories side by side in a folder that is none itself, each with one new file by which
  // the page shows which of them it has open.
  for (const name of ['api', 'web']) await writeFile(join(await createRepository(join(root, name)), `${name}.txt`), 'new\n')
  const id = projectIdForPath(root)
  await workspace.saveSettings({ projects: [{ id, path: root }], activeProjectId: id })
  // The session has to start in the new folder, so the agent is connected to that one; the rest of
  // the workspace is passed on as it is.
  await openGit(page, { ...workspace, agent: connectAgent(workspace.address, root) })
  await expect(box(page, 'Stage api.txt')).toBeVisible()
  await page.getByRole('button', { name: 'Repository: api' }).click()
  await page.getByRole('menuitemradio', { name: 'web' }).click()
  await box(page, 'Stage web.txt').click()
  await expect.poll(() => gitStatus(join(root, 'web'))).toBe('A  web.txt')
  await page.reload()
  // web is still the chosen repository after the reload, although the panel had opened with api
  // the first time.
  await expect(box(page, 'Unstage web.txt')).toBeVisible()
  // As in Safari, where a page may copy only while it handles a click.
  await page.evaluate(() => {
    // window.event is set only while a handler runs, so a copy that first waits for something is
    // rejected. The line after it closes the older way of copying as well.
    navigator.clipboard.writeText = (text) => (window.event ? Promise.resolve() : Promise.reject(new Error(text)))
    document.execCommand = () => false
  })
  await changes(page).getByRole('button', { name: 'web.txt' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy path' }).click()
  await expect(page.getByText('Path copied')).toBeVisible()
  await changes(page).getByRole('button', { name: 'web.txt' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open file' }).click()
  await expect(page.getByRole('tab', { name: 'web.txt' })).toBeVisible()
})

test('a folder around a bare repository shows the changes of its worktrees', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/409 \(Conflict\)/)
  const root = join(workspace.home, 'harbour')
  await git(workspace.home, 'clone', '--bare', workspace.project, join(root, '.bare'))
  // Makes the outer folder belong to the bare repository, so git works there although it has no
  // files of its own checked out.
  await writeFile(join(root, '.git'), 'gitdir: ./.bare\n')
  for (const name of ['dock', 'pier']) {
    await git(root, 'worktree', 'add', '-b', name, join(root, name))
    await writeFile(join(root, name, `${name}.txt`), 'new\n')
  }
  // The outer folder and one worktree inside it are both projects, and the outer one is the active
  // one.
  const projects = [root, join(root, 'dock')].map((path) => ({ id: projectIdForPath(path), path }))
  await workspace.saveSettings({ projects, activeProjectId: projects[0]!.id })
  await workspace.agent.createSession({ title: 'At the dock', directory: join(root, 'dock') })
  await openGit(page, { ...workspace, agent: connectAgent(workspace.address, root) })
  await expect(box(page, 'Stage dock.txt')).toBeVisible()
  await page.getByRole('button', { name: 'Repository: dock' }).click()
  await page.getByRole('menuitemradio', { name: 'pier' }).click()
  await box(page, 'Stage pier.txt').click()
  await expect.poll(() => gitStatus(join(root, 'pier'))).toBe('A  pier.txt')
  await togglePanel(page, 'Changes')
  // The repository chosen in one panel holds for the other, too.
  await expect(page.getByRole('button', { name: 'Repository: pier' })).toBeVisible()
  await togglePanel(page, 'Files')
  await expect(page.getByRole('treeitem', { name: 'dock' })).toContainText('+1')
  // Where git keeps its data nobody works.
  await page.locator('[data-session-row]').getByRole('button', { name: 'At the dock', exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to worktree' }).click()
  await expect(page.getByRole('menuitem', { name: 'pier' })).toBeVisible()
  // Git counts the bare repository among the worktrees, but no session could work there, so the
  // menu has to leave it out.
  await expect(page.getByRole('menuitem', { name: '.bare' })).toHaveCount(0)
})
