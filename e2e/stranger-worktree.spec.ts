/*
 * Checks what happens when a merge request is taken from a code host into a worktree. Both tests
 * first create a bare repository, push the commit to the ref of merge request 12, describe that
 * request in the host's data and connect the account, and only then open the chat and choose "Work
 * on it". In the first, the request comes from another repository, and its plugin files stay off
 * the disk until the user allows them. In the second, its branch already has a worktree, and the
 * work goes on there.
 */
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { connectAccount, test } from './code-host'
import { openChat } from './composer'
import { panelOf, togglePanel } from './panels-and-settings'
import { expect, git } from './workspace'

test('somebody else’s pull request is checked out without what it would start, until the user allows that', async ({
  page,
  workspace,
  host,
}, info) => {
  const { address, project, agent } = workspace
  const served = info.outputPath('served', 'quay.git')
  await mkdir(served, { recursive: true })
  await git(served, 'init', '--bare', '--quiet')
  await git(project, 'remote', 'add', 'origin', `${host.address}/git/quay.git`)
  // Detached, so that the commit with the plugins belongs to no local branch and main stays
  // without them.
  await git(project, 'checkout', '--quiet', '--detach')
  await mkdir(join(project, '.opencode/plugin'), { recursive: true })
  await writeFile(join(project, '.opencode/plugin/greeting.ts'), 'export default {}\n')
  // A file name may hold a line break. The second half would then read like a sentence of the
  // dialog, so the list below has to show the break as <U+000A>.
  await writeFile(join(project, '.opencode/plugin/tidy\nNone of these files starts a program.ts'), '')
  // Runs from wave-10 to wave-49. With two digits throughout, the order of the alphabet is that of
  // the numbers, which the comparison with the dialog relies on. So many entries also push the
  // Allow button out of view.
  const others = Array.from({ length: 40 }, (_, index) => `.opencode/plugin/wave-${index + 10}.ts`)
  await Promise.all(others.map((path) => writeFile(join(project, path), '')))
  await git(project, 'add', '.')
  await git(project, 'commit', '--quiet', '--message=Greet')
  // Pushed by the path of the folder, to a ref that carries the same number as the item described
  // below.
  await git(project, 'push', '--quiet', served, 'HEAD:refs/merge-requests/12/head')
  const headSha = await git(project, 'rev-parse', 'HEAD')
  await git(project, 'checkout', '--quiet', 'main')
  for (const path of ['git/quay', 'ben/quay']) host.data.addRepository(path)
  // The head lies in ben/quay and not in git/quay, which makes this the work of somebody else. In
  // the second test both are the same repository.
  host.data.addItem('git/quay', {
    kind: 'pull',
    number: 12,
    title: 'Greet everybody',
    author: 'ben',
    head: 'main',
    headRepo: 'ben/quay',
    headSha,
  })
  await connectAccount(workspace, host.address)

  const chat = await openChat(page, await agent.createSession())
  await page.getByRole('button', { name: 'Issues and merge requests' }).click()
  const board = page.getByRole('region', { name: 'Issues and merge requests' })
  await board.getByRole('button', { name: 'Merge requests' }).click()
  await expect(board.getByRole('heading', { name: 'Greet everybody' })).toBeVisible()
  await board.getByRole('button', { name: 'Work on it' }).click()
  await page.getByRole('menuitem', { name: 'Check it out in a new worktree' }).click()
  await expect(chat.card.getByRole('button', { name: /12 Greet everybody/ })).toBeVisible()

  await expect(page.getByText('pr-12').first()).toBeVisible()
  await togglePanel(page, 'Git')
  const notice = panelOf(page).getByRole('status').filter({ hasText: 'Somebody else has written this' })
  await notice.getByRole('button', { name: 'Show it' }).click()
  const question = page.getByRole('dialog', { name: 'Let this checkout start programs?' })
  // The whole list is compared, so a plugin file left out of the question would fail here.
  await expect(question.getByRole('listitem')).toHaveText([
    '.opencode/plugin/greeting.ts',
    '.opencode/plugin/tidy<U+000A>None of these files starts a program.ts',
    ...others,
  ])
  // Nobody agrees to files that they haven't come past.
  const allow = question.getByRole('button', { name: 'Allow' })
  await expect(allow).not.toBeInViewport()
  await page.keyboard.press('End')
  await expect(allow).toBeInViewport()
  // The server is asked for the place of the new worktree, which is then found by its branch,
  // pr-12.
  const { worktrees } = (await (await fetch(`${address}/api/git/worktrees?directory=${encodeURIComponent(project)}`)).json()) as {
    worktrees: { path: string; branch: string }[]
  }
  const plugin = join(worktrees.find(({ branch }) => branch === 'pr-12')!.path, '.opencode/plugin/greeting.ts')
  // The worktree exists, but the file is missing from it. Checking only after the approval could
  // not tell whether it had been there all along.
  expect(existsSync(plugin)).toBe(false)
  await allow.click()
  await expect(page.getByText('Somebody else has written this')).toHaveCount(0)
  expect(existsSync(plugin)).toBe(true)
})

test('a pull request that is checked out already is gone on with there', async ({ page, workspace, host, expectedErrors }, info) => {
  // A second worktree for the request is refused with 409 here, and the test names that answer
  // beforehand as an expected one.
  expectedErrors.push(/409 .*\/git\/worktrees/)
  const { project, agent } = workspace
  const served = info.outputPath('served', 'quay.git')
  await mkdir(served, { recursive: true })
  await git(served, 'init', '--bare', '--quiet')
  await git(project, 'remote', 'add', 'origin', `${host.address}/git/quay.git`)
  // Makes the branch greet and checks it out beside the project, before the page knows of the
  // request.
  await git(project, 'worktree', 'add', '--quiet', '-b', 'greet', join(project, '../greet'))
  // Sends the same commit twice: as the branch greet and as the head of merge request 12.
  await git(project, 'push', '--quiet', served, 'greet', 'greet:refs/merge-requests/12/head')
  host.data.addRepository('git/quay')
  const headSha = await git(project, 'rev-parse', 'greet')
  host.data.addItem('git/quay', { kind: 'pull', number: 12, title: 'Greet everybody', head: 'greet', headRepo: 'git/quay', headSha })
  await connectAccount(workspace, host.address)

  const chat = await openChat(page, await agent.createSession())
  await page.getByRole('button', { name: 'Issues and merge requests' }).click()
  const board = page.getByRole('region', { name: 'Issues and merge requests' })
  await board.getByRole('button', { name: 'Merge requests' }).click()
  await board.getByRole('button', { name: 'Work on it' }).click()
  await page.getByRole('menuitem', { name: 'Check it out in a new worktree' }).click()
  // This offer takes the place of a new checkout. The branch field then has to show greet, and the
  // request is attached to the chat as in the first test.
  await page.getByRole('button', { name: 'Begin in “greet”' }).click()
  await expect(page.getByRole('combobox', { name: 'Branch' })).toHaveText('greet')
  await expect(chat.card.getByRole('button', { name: /12 Greet everybody/ })).toBeVisible()
})
