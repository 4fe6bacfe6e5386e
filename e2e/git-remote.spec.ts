/*
 * Drives the Git panel in a browser against real repositories: the project, a bare remote beside
 * it and, in several tests, a second clone in which somebody else works. Setup publishes or
 * prepares the project's branch; after that the tests alternate between git commands run directly
 * in those folders and presses on the sync button or its menu. What the remote notice says is then
 * compared with commit ids, logs and files read back from disk. Marker files stop git halfway
 * where a test needs a push or merge that is still running when a window closes, the user moves on
 * or the server dies.
 */
import type { Page } from '@playwright/test'
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { findBarriers } from './barriers'
import { chatOf } from './composer'
import { togglePanel } from './panels-and-settings'
import { createRepository, expect, git, openWindow, test, type Workspace } from './workspace'

/**
 * The name changes with the state of the branch, as in “Sync↑1”, “Publish…” or “Publish→ fork”, so
 * only its beginning is matched. Buttons inside the notice can begin with the same words, such as
 * “Sync” or “Publish to…”, and first() keeps Playwright from refusing the locator as ambiguous
 * then.
 */
const sync = (page: Page) => page.getByRole('button', { name: /^(Sync|Publish)/ }).first()
/**
 * Reports how the last remote operation went and carries the buttons that go on from there. It has
 * to stay in the page while it is empty, because one test expects its text to become ''.
 */
const notice = (page: Page) => page.getByRole('region', { name: 'Remote' })

/**
 * The file name serves as the commit message too, so a log can later be compared with file names.
 * Adding “.” takes up whatever else has changed in the folder, which the test with the slow filter
 * uses to get three files into one commit.
 */
async function commit(folder: string, file: string, text: string): Promise<void> {
  await writeFile(join(folder, file), text)
  await git(folder, 'add', '.')
  await git(folder, 'commit', `--message=${file}`)
}

/** The git panel of a project whose remote is a repository in the folder above. Answers that repository. */
async function openGit(page: Page, { agent, home, project }: Workspace): Promise<string> {
  // Kept in the project's own configuration, so that commits made through the panel, merges
  // included, have an author without a question in between.
  await git(project, 'config', 'user.name', 'Mira')
  await git(project, 'config', 'user.email', 'mira@example.org')
  // Bare, because git by default refuses a push into a branch that is checked out. The initial
  // branch makes HEAD point to main, so a later clone checks out main at once.
  await git(home, 'init', '--bare', '--initial-branch=main', 'remote.git')
  const remote = join(home, 'remote.git')
  await git(project, 'remote', 'add', 'origin', remote)
  await openWindow(page, await agent.createSession({ title: 'Work' }))
  await togglePanel(page, 'Git')
  // Nothing has been pushed and main follows no branch yet. Waiting for this word also makes sure
  // that the panel has read the new remote before a test goes on.
  await expect(sync(page)).toHaveText('Publish')
  return remote
}

/**
 * Git runs pre-receive on the receiving side before it moves any branch. The hook creates `begun`,
 * by which a test learns that the push is under way, and then looks every 0.05 seconds for `go`.
 * Until that file exists the remote stays as it was; afterwards later pushes pass without a wait.
 * Both paths stand unquoted in the script, so they must hold no blanks.
 */
async function holdPush(remote: string, begun: string, go: string): Promise<void> {
  const wait = `#!/bin/sh\ntouch ${begun}\nwhile [ ! -e ${go} ]; do sleep 0.05; done\n`
  // Without the executable bit git would skip the hook and the push would not stop. The mode takes
  // effect because the file is created here.
  await writeFile(join(remote, 'hooks/pre-receive'), wait, { mode: 0o755 })
}

test('one button publishes a branch, and then brings it down and up', async ({ page, workspace }) => {
  const { home, project } = workspace
  const remote = await openGit(page, workspace)
  await expect(sync(page)).toHaveAccessibleDescription('Sends “main” to origin/main and follows it from then on.')
  await sync(page).click()
  await expect(notice(page)).toHaveText('Published “main” as origin/main')
  await expect(sync(page)).toHaveText('Sync')

  // What is only sent changes no file below an agent at work.
  const working = await workspace.agent.createSession({ model: 'steady' })
  // Long enough to outlast the commit and the push that follow; the session is interrupted
  // afterwards instead of being waited for.
  await workspace.agent.show(working, 'stream seconds=120 rate=1')
  await commit(project, 'ours.txt', 'ours\n')
  // One commit that origin/main lacks. Waiting for the number before the press makes sure that the
  // window knows of the commit it is about to send.
  await expect(sync(page)).toHaveText('Sync↑1')
  await sync(page).click()
  await expect(notice(page)).toHaveText('Pushed “main” to origin/main')
  // The next sync brings a file into the project, so the agent has to be at rest before it.
  await workspace.agent.client.session.interrupt({ sessionID: working })
  await workspace.agent.idle(working)

  // From here each side gets one commit on top of the same base: theirs.txt at the remote,
  // mine.txt in the project. Nothing has been fetched since, which is why the button below still
  // shows ↑1 alone.
  await git(home, 'clone', remote, 'theirs')
  await commit(join(home, 'theirs'), 'theirs.txt', 'theirs\n')
  await git(join(home, 'theirs'), 'push')
  await commit(project, 'mine.txt', 'mine\n')
  await expect(sync(page)).toHaveText('Sync↑1')
  await page.getByRole('button', { name: 'More for remotes' }).click()
  // A push by itself does not fetch first. The remote already has theirs.txt, so git refuses, and
  // the notice has to offer the sync that would solve it.
  await page.getByRole('menuitem', { name: 'Push 1 commit to origin/main' }).click()
  await expect(notice(page)).toContainText('“main” was not pushed to origin/main')
  expect(await findBarriers(page)).toEqual([])
  await notice(page).getByRole('button', { name: 'Sync' }).click()
  await expect(notice(page)).toHaveText('“main” and origin/main are in sync')
  // Equal ids show that the merge was made and also sent; the file shows that the working folder
  // has followed.
  expect(await git(remote, 'rev-parse', 'main')).toBe(await git(project, 'rev-parse', 'main'))
  expect(existsSync(join(project, 'theirs.txt'))).toBe(true)

  // Rewrites a commit that is already published. The remote now holds the former tip and the
  // project the new one, so a push is refused again, but this time nothing of anybody else is
  // missing and the notice has to say that.
  await git(project, 'commit', '--amend', '--message=Better')
  await expect(sync(page)).toHaveText(/↑/)
  await page.getByRole('button', { name: 'More for remotes' }).click()
  await page.getByRole('menuitem', { name: /^Push .* to origin\/main$/ }).click()
  await expect(notice(page).getByText(/^origin\/main has only what “main” was before/)).toBeVisible()
})

/** `theirs`: the folder in which somebody else works on the same project. */
async function publishAndClone(page: Page, workspace: Workspace): Promise<{ remote: string; theirs: string }> {
  const remote = await openGit(page, workspace)
  await sync(page).click()
  // A clone made before the push has ended would find no main to check out.
  await expect(sync(page)).toHaveText('Sync')
  const theirs = join(workspace.home, 'theirs')
  await git(workspace.home, 'clone', remote, 'theirs')
  return { remote, theirs }
}

test('the commits of others come in beside what is being edited, here or in a terminal', async ({ page, workspace }) => {
  const { project } = workspace
  const { remote, theirs } = await publishAndClone(page, workspace)
  // Stays uncommitted while the commits of others come in. Those touch other files, so git is able
  // to merge beside it, but a sync first stops and asks.
  await writeFile(join(project, 'README.md'), 'half a thought\n')
  // Each call needs a file name of its own: the text is the same each time, so a repeated name
  // would leave nothing to commit and git would fail.
  const syncWithNews = async (file: string) => {
    await commit(theirs, file, 'theirs\n')
    await git(theirs, 'push')
    await sync(page).click()
    await expect(notice(page)).toContainText('nothing was merged')
  }

  await syncWithNews('first.txt')
  // The project has no commit of its own, so main only moves forward to origin/main. Nothing is
  // left to send, hence “already up to date”.
  await notice(page).getByRole('button', { name: 'Merge and go on' }).click()
  await expect(notice(page)).toHaveText('“main” is already up to date')
  await syncWithNews('second.txt')
  // Does in a terminal what the button in the notice offers. The notice then has to go away
  // without a press.
  await git(project, 'pull')
  await expect(notice(page)).toHaveText('')
  await expect(sync(page)).toHaveText('Sync')

  await commit(theirs, 'third.txt', 'theirs\n')
  await git(theirs, 'push')
  // Moves only origin/main, not the branch or the files, so the button counts one commit to bring
  // down.
  await git(project, 'fetch')
  await expect(sync(page)).toHaveText('Sync↓1')
  await page.getByRole('button', { name: 'More for remotes' }).click()
  await page.getByRole('menuitem', { name: 'Merge origin/main' }).click()
  await expect(sync(page)).toHaveText('Sync')
  // Git prints “ M README.md” for a change that is not staged, and a staged one would have two
  // blanks after the M. The expected text thus means: still edited, still unstaged, with the outer
  // blank trimmed.
  expect([await git(project, 'rev-parse', 'main'), await git(project, 'status', '--porcelain')]).toEqual([
    await git(theirs, 'rev-parse', 'main'),
    'M README.md',
  ])

  // What they take off again comes back only if that is meant.
  await git(theirs, 'reset', '--hard', 'HEAD^')
  // The branch at the remote moves back by one commit, which git accepts only by force. The
  // project still has third.txt in its history.
  await git(theirs, 'push', '--force')
  await git(project, 'commit', '--all', '--message=Whole')
  // One and not two: the project has not fetched since, so its origin/main still includes
  // third.txt and only “Whole” counts as new.
  await expect(sync(page)).toHaveText('Sync↑1')
  // Opens the push from the menu and answers the question with the given button. It waits until
  // the dialog is gone, since the next call could not reach the menu behind it.
  const push = async (answer: string) => {
    await page.getByRole('button', { name: 'More for remotes' }).click()
    await page.getByRole('menuitem', { name: /^Push .* to origin\/main$/ }).click()
    const question = page.getByRole('dialog', { name: 'Publish removed commits again?' })
    await question.getByRole('button', { name: answer, exact: true }).click()
    await expect(question).toBeHidden()
  }
  await push('Cancel')
  // After the refusal the remote must still be where the others have reset it to.
  expect(await git(remote, 'rev-parse', 'main')).toBe(await git(theirs, 'rev-parse', 'main'))
  await push('Push')
  // The dialog closes before the push has ended, so the remote is asked repeatedly.
  await expect.poll(() => git(remote, 'rev-parse', 'main')).toBe(await git(project, 'rev-parse', 'main'))
})

test('a sync that stopped at changes goes on as git is told to once they are committed, and never past an amended commit', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  expectedErrors.push(/409 \(Conflict\).*\/api\/git\/merge/)
  const { project } = workspace
  const { remote, theirs } = await publishAndClone(page, workspace)
  await commit(theirs, 'theirs.txt', 'theirs\n')
  await git(theirs, 'push')
  // Makes git put local commits on top of the fetched ones. That the sync follows it shows further
  // down, where the log of the remote holds no merge.
  await git(project, 'config', 'pull.rebase', 'true')
  await writeFile(join(project, 'README.md'), 'half a thought\n')
  await sync(page).click()
  await expect(notice(page).getByRole('button', { name: 'Merge and go on' })).toBeVisible()
  // With the edit committed nothing stands in the way any more, so the stopped sync can be
  // repeated as it was.
  await git(project, 'commit', '--all', '--message=Whole')
  await notice(page).getByRole('button', { name: 'Try again' }).click()
  await expect(notice(page)).toHaveText('“main” and origin/main are in sync')
  expect(await git(remote, 'log', '--merges', '--format=%s', 'main')).toBe('')

  // What was amended since is not to be published twice.
  await git(project, 'commit', '--amend', '--message=Better')
  await writeFile(join(project, 'README.md'), 'a new thought\n')
  // One in each direction: “Whole” is at origin/main but no longer here, “Better” is here but not
  // there. A merge would keep both versions of the same change.
  await expect(sync(page)).toHaveText('Sync↓1 ↑1')
  await sync(page).click()
  await expect(notice(page).getByRole('button', { name: 'Replace…' })).toBeVisible()
  // The merge from the menu is tried next, without the notice of the sync. It has to come to the
  // same answer and leave no merge commit.
  await notice(page).getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'More for remotes' }).click()
  await page.getByRole('menuitem', { name: 'Merge origin/main' }).click()
  await expect(notice(page).getByText(/^origin\/main has only what “main” was before/)).toBeVisible()
  await expect(notice(page).getByRole('button', { name: 'Replace…' })).toBeVisible()
  expect(await git(project, 'log', '--merges', '--format=%s')).toBe('')
})

test('a branch that was begun from another one gets a place of its own', async ({ page, workspace }) => {
  const { project } = workspace
  const remote = await openGit(page, workspace)
  await sync(page).click()
  await expect(sync(page)).toHaveText('Sync')
  const main = await git(remote, 'rev-parse', 'main')
  // Git now takes origin/main for the upstream of idea. A sync that simply followed it would send
  // the commits of idea into main, so the button has to offer a publish although an upstream is
  // set.
  await git(project, 'switch', '--create=idea', '--track', 'origin/main')
  await commit(project, 'idea.txt', 'idea\n')
  await expect(sync(page)).toHaveText('Publish')
  await sync(page).click()
  await expect(notice(page)).toHaveText('Published “idea” as origin/idea')
  await expect(sync(page)).toHaveText('Sync')
  expect([await git(remote, 'rev-parse', 'main'), await git(remote, 'rev-parse', 'idea')]).toEqual([
    main,
    await git(project, 'rev-parse', 'idea'),
  ])

  await writeFile(join(project, 'idea.txt'), 'a better idea\n')
  await page.getByRole('checkbox', { name: 'Stage idea.txt' }).click()
  await page.getByRole('textbox', { name: 'Commit message' }).fill('Better')
  await page.getByRole('button', { name: 'Commit and push to origin/idea' }).click()
  // The commit is made first and the push follows, so the remote may get it a little later.
  await expect.poll(() => git(remote, 'log', '-1', '--format=%s', 'idea')).toBe('Better')
})

test('among several remotes the user chooses once where new branches go, and again after a refusal', async ({ page, workspace }) => {
  const { home, project } = workspace
  const remote = await openGit(page, workspace)
  // Refuses each push to origin. Git passes on what a hook prints, and this sentence has to reach
  // the notice.
  await writeFile(join(remote, 'hooks/pre-receive'), '#!/bin/sh\necho Only members may push here.\nexit 1\n', { mode: 0o755 })
  const fork = join(home, 'fork.git')
  await git(home, 'init', '--bare', 'fork.git')
  await git(project, 'remote', 'add', 'fork', fork)
  // Stands for coming back to the window. The second remote was added from outside, and the page
  // looks again when it gets the focus.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(sync(page)).toHaveText('Publish…')
  await sync(page).click()
  const dialog = page.getByRole('dialog', { name: 'Push “main”' })
  const choice = dialog.getByRole('combobox', { name: 'Send commits to: Remote' })
  await choice.click()
  await page.getByRole('option', { name: 'origin' }).click()
  expect(await findBarriers(page)).toEqual([])
  await dialog.getByRole('button', { name: 'Publish' }).click()
  await expect(notice(page)).toContainText('Only members may push here.')
  await notice(page).getByRole('button', { name: 'Publish to…' }).click()
  // The dialog now proposes the remote that has not just refused. fork.git has no such hook, so
  // the same press succeeds there.
  await expect(choice).toHaveText('fork')
  await dialog.getByRole('button', { name: 'Publish' }).click()
  await expect(notice(page)).toHaveText('Published “main” as fork/main')

  // In this order: only what the window has seen is sent.
  await commit(project, 'idea.txt', 'idea\n')
  await git(project, 'switch', '--create=idea')
  // The choice made for main holds for new branches: the button names the remote and no dialog
  // opens.
  await expect(sync(page)).toHaveText('Publish→ fork')
  await sync(page).click()
  await expect(notice(page)).toHaveText('Published “idea” as fork/idea')
  expect(await git(fork, 'rev-parse', 'idea')).toBe(await git(project, 'rev-parse', 'idea'))
})

test('a fork gets the news of its original, and its branches go where git was told', async ({ page, workspace }) => {
  const { home, project } = workspace
  const remote = await openGit(page, workspace)
  const [original, theirs] = [join(home, 'original.git'), join(home, 'theirs')]
  await git(home, 'clone', '--bare', project, original)
  await git(home, 'clone', original, theirs)
  await commit(theirs, 'theirs.txt', 'theirs\n')
  await git(theirs, 'push')
  await git(project, 'remote', 'add', 'upstream', original)
  // Of two remotes git is told by this setting which one receives pushes, so the button can name
  // origin and need not ask.
  await git(project, 'config', 'remote.pushDefault', 'origin')
  // Back from the terminal.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(sync(page)).toHaveText('Publish→ origin')
  await page.getByRole('button', { name: 'More for remotes' }).click()
  await page.getByRole('menuitem', { name: 'Fetch from upstream' }).click()
  await page.getByRole('button', { name: 'upstream/main ↓1' }).click()
  await page.getByRole('dialog', { name: 'Update this branch' }).getByRole('button', { name: 'Merge', exact: true }).last().click()
  const merged = await git(theirs, 'rev-parse', 'main')
  // The project has no commit of its own, so the merge only moves main forward and the id is the
  // same as theirs, with no merge commit on top.
  await expect.poll(() => git(project, 'rev-parse', 'main')).toBe(merged)
  // Nothing behind an open dialog can be found by its role.
  await expect(page.getByRole('dialog')).toHaveCount(0)
  await sync(page).click()
  await expect(sync(page)).toHaveText('Sync')
  expect(await git(remote, 'rev-parse', 'main')).toBe(merged)

  // Nobody has looked there since.
  const openByMenu = async () => {
    await page.getByRole('button', { name: 'More', exact: true }).click()
    await page.getByRole('menuitem', { name: 'Update this branch' }).click()
  }
  for (const [file, open] of [
    ['later.txt', () => page.getByRole('button', { name: 'upstream/main up to date' }).click()],
    ['latest.txt', openByMenu],
  ] as const) {
    await commit(theirs, file, 'later\n')
    await git(theirs, 'push')
    await open()
    await page.getByRole('dialog', { name: 'Update this branch' }).getByRole('button', { name: 'Merge', exact: true }).last().click()
    const latest = await git(theirs, 'rev-parse', 'main')
    await expect.poll(() => git(project, 'rev-parse', 'main')).toBe(latest)
    await expect(page.getByRole('dialog')).toHaveCount(0)
  }

  await git(project, 'config', '--unset', 'remote.pushDefault')
  await page.getByRole('button', { name: 'Branch: main' }).click()
  await page.getByRole('option', { name: 'upstream/main' }).click()
  // With remote.pushDefault gone, the branch picked in the list decides where main is synced.
  await expect(sync(page)).toHaveText('Sync→ upstream/main')
})

test('a push is found again by another window, and after a restart its end is told', async ({
  page,
  context,
  workspace,
  expectedErrors,
}) => {
  // The page notices that the server is gone.
  expectedErrors.push(/./)
  const { home, project } = workspace
  const remote = await openGit(page, workspace)
  const [begun, go] = [join(home, 'begun'), join(home, 'go')]
  await holdPush(remote, begun, go)
  await sync(page).click()
  await expect.poll(() => existsSync(begun)).toBe(true)
  // Above the files it would push them away from under the finger.
  const [cancel, history] = [notice(page).getByRole('button', { name: 'Cancel' }), page.getByRole('heading', { name: 'All branches' })]
  await expect(cancel).toBeInViewport()
  expect((await cancel.boundingBox())!.y).toBeGreaterThan((await history.boundingBox())!.y)
  const other = await context.newPage()
  await other.goto(page.url())
  // With the first window closed, the second one can know of the running push only from the
  // server.
  await page.close()
  await expect(notice(other)).toContainText('Pushing “main” to origin/main')
  await expect(sync(other)).toHaveAttribute('aria-disabled', 'true')

  await workspace.restart()
  await expect(notice(other)).toContainText('The server was stopped before this had finished')
  // The hook was still waiting, so git has moved no branch and the remote is as empty as before.
  expect(await git(remote, 'branch')).toBe('')
  // Written before “Try again” is pressed, so that the hook lets the repeated push through.
  await writeFile(go, '')
  await notice(other).getByRole('button', { name: 'Try again' }).click()
  await expect(notice(other)).toHaveText('Published “main” as origin/main')
  expect(await git(remote, 'rev-parse', 'main')).toBe(await git(project, 'rev-parse', 'main'))
})

test('what ends in a project that the user has left is told with its name', async ({ page, workspace }) => {
  const { agent, home, project, saveSettings } = workspace
  const lantern = await createRepository(join(home, 'lantern'))
  await saveSettings({ projects: [project, lantern].map((path) => ({ id: projectIdForPath(path), path })) })
  await agent.createSession({ title: 'Elsewhere', directory: lantern })
  const remote = await openGit(page, workspace)
  const [begun, go] = [join(home, 'begun'), join(home, 'go')]
  await holdPush(remote, begun, go)
  await sync(page).click()
  await expect.poll(() => existsSync(begun)).toBe(true)
  await page.getByRole('navigation', { name: 'Projects and their sessions' }).getByText('Elsewhere', { exact: true }).click()
  // The push may end only after the move to the other project; otherwise the message would still
  // appear in the notice of the first one.
  await expect(page.getByRole('heading', { name: 'Elsewhere', level: 1 })).toBeAttached()
  await writeFile(go, '')
  await expect(page.getByText('harbor: Published “main” as origin/main')).toBeVisible()
})

test('a server that is killed in the middle of a sync leaves nothing half done', async ({ page, workspace, expectedErrors }) => {
  expectedErrors.push(/./)
  const { home, project } = workspace
  const { remote, theirs } = await publishAndClone(page, workspace)
  // Taken along by the commit of b.slow. No filter called slow is configured in this clone, so git
  // stores the files unchanged here; in the project, where one is configured below, writing them
  // out takes the detour through it.
  await writeFile(join(theirs, '.gitattributes'), '*.slow filter=slow\n')
  await writeFile(join(theirs, 'a.slow'), 'a\n')
  await commit(theirs, 'b.slow', 'b\n')
  await git(theirs, 'push')
  // With a commit on each side the sync needs a real merge.
  await commit(project, 'mine.txt', 'mine\n')
  const [begun, go] = [join(home, 'begun'), join(home, 'go')]
  // This filter speaks, and nobody is there to hear it.
  await git(
    project,
    'config',
    'filter.slow.smudge',
    `echo >&2 hear; touch ${begun}; while [ ! -e ${go} ]; do sleep 0.05; done; echo >&2 hear; cat`,
  )

  await sync(page).click()
  await expect.poll(() => existsSync(begun)).toBe(true)
  // SIGKILL leaves the server no chance to tidy up, while the filter still holds git in the middle
  // of writing files.
  await workspace.restart('SIGKILL')
  await writeFile(go, '')
  await expect(notice(page)).toContainText('The server was stopped before this had finished')
  // No half-written file and no lock that would block the next git command.
  expect([await git(project, 'status', '--porcelain'), existsSync(join(project, '.git/index.lock'))]).toEqual(['', false])
  await notice(page).getByRole('button', { name: 'Try again' }).click()
  await expect(notice(page)).toHaveText('Pushed “main” to origin/main')
  // First parents follow main's own line: the merge and, before it, mine.txt. The commit of the
  // others is the second parent and does not appear.
  expect(await git(remote, 'log', '--format=%s', '--first-parent', '-2', 'main')).toBe(
    "Merge remote-tracking branch 'origin/main'\nmine.txt",
  )
})

test('what was taken back in a chat holds up no sync, and its restore asks before it writes over what that has brought', async ({
  page,
  workspace,
}) => {
  const { agent, home, project } = workspace
  const remote = await openGit(page, workspace)
  await sync(page).click()
  await expect(sync(page)).toHaveText('Sync')
  const session = await agent.createSession({ title: 'Edits' })
  await agent.show(session, 'edit')
  await agent.idle(session)
  await openWindow(page, session)
  const { card, send } = chatOf(page)
  await send('/undo ')
  await expect(card).toContainText('its changes to')

  await git(home, 'clone', remote, 'theirs')
  const theirs = join(home, 'theirs')
  // The agent's edit has touched this path and /undo has taken that back, so the incoming commit
  // and the restore both want to write the same file.
  const file = 'morvalen-demo/recipes/scale.mjs'
  await mkdir(dirname(join(theirs, file)), { recursive: true })
  await commit(theirs, file, 'theirs\n')
  await git(theirs, 'push')
  // Answers '' while the file is missing, so that polling goes on until the sync has brought it.
  const read = () => readFile(join(project, file), 'utf8').catch(() => '')
  await sync(page).click()
  await expect.poll(read).toBe('theirs\n')
  await card.getByRole('button', { name: 'Restore' }).click()
  await expect(page.getByRole('dialog', { name: 'Files have changed since' })).toContainText('is lost')
  // The question alone writes nothing; the file from the sync is still whole.
  expect(await read()).toBe('theirs\n')
})
