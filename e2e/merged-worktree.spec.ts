/*
 * Checks what becomes of worktrees once the code host reports their pull requests as merged. Six
 * are made through the HTTP API, and all but one get something that could hold them back: an extra
 * commit, a waiting draft, a pinned session, a scheduled task or a pull request that is still
 * open. The host's data is filled in before the window opens, and then the page's clock jumps
 * ahead. What is left is read both from the disk and from the screen.
 */
import { existsSync } from 'node:fs'
import type { CreatedWorktree } from '../src/contract/git'
import { projectIdForPath } from '../src/contract/projects'
import { connectAccount, test } from './code-host'
import { chatOf } from './composer'
import { expect, git, openWindow } from './workspace'

test('a worktree goes once its pull request was merged, with what is nowhere else it stays', async ({ page, workspace, host }) => {
  test.slow()
  const { address, project, agent, saveSettings } = workspace
  const create = async (branchName: string) => {
    const request = {
      method: 'POST',
      headers: { 'content-type': 'application/json', origin: address },
      body: JSON.stringify({ mode: 'new', branchName }),
    }
    const answer = await fetch(`${address}/api/git/worktrees?directory=${encodeURIComponent(project)}`, request)
    expect(answer.status).toBe(200)
    return ((await answer.json()) as CreatedWorktree).path
  }
  await git(project, 'remote', 'add', 'origin', 'https://github.com/harbor/quay.git')
  await connectAccount(workspace)
  await saveSettings({ mergedWorktreeCleanupEnabled: true })
  const [begun, pinned] = [await create('begun'), await create('pinned')]
  const [done, unfinished, open] = [await create('done'), await create('unfinished'), await create('open')]
  // This puts the branch one commit ahead of headSha, which is read from the project's own HEAD
  // further down. The merged pull request therefore does not cover it, which is what sets this
  // worktree apart from done.
  await git(unfinished, 'commit', '--allow-empty', '--message=Later')
  for (const directory of [done, unfinished]) await agent.createSession({ title: `In ${directory.split('/').at(-1)}`, directory })
  const atHand = await agent.createSession({ title: 'At hand', directory: pinned })
  await page.request.post(`/api/morvalen/sessions/${atHand}/metadata`, { data: { patch: { morvalen: { pinned: true } } } })
  const scheduled = await create('scheduled')
  const daily = {
    name: 'Morning look',
    enabled: true,
    targetSessionId: await agent.createSession({ title: 'Every morning', directory: scheduled }),
    schedule: { kind: 'daily', timezone: 'UTC', times: ['09:00'] },
    execution: { prompt: 'Look', providerID: '', modelID: '', useDefaults: true },
  }
  const tasks = `${address}/api/projects/${encodeURIComponent(projectIdForPath(project))}/scheduled-tasks`
  const headers = { 'content-type': 'application/json', origin: address }
  expect((await fetch(tasks, { method: 'PUT', headers, body: JSON.stringify({ task: daily }) })).status).toBe(200)
  const main = await agent.createSession({ title: 'Elsewhere' })
  host.data.addRepository('harbor/quay')
  // A minute ahead of the real time, so that the closing is dated later than the worktrees and
  // sessions made above.
  const closedAt = new Date(Date.now() + 60_000).toISOString()
  const headSha = await git(project, 'rev-parse', 'HEAD')
  for (const head of ['done', 'unfinished', 'begun', 'pinned', 'scheduled'])
    host.data.addItem('harbor/quay', { kind: 'pull', head, headSha, state: 'closed', isMerged: true, closedAt })
  host.data.addItem('harbor/quay', { kind: 'pull', head: 'open', headSha })

  // Has to come before the window opens: timers that the page sets must belong to the replaced
  // clock, or the jump of 65 minutes would not set them off.
  await page.clock.install()
  await openWindow(page, main)
  // On a busy machine all that a window asks before takes its time.
  await expect(page.getByRole('img', { name: /#1 / }).first()).toBeVisible({ timeout: 60_000 })
  // Half a message for a new session still waits in one.
  await page.getByRole('button', { name: 'New session' }).first().click()
  await page.getByRole('combobox', { name: 'Branch' }).click()
  await page.getByRole('option', { name: 'begun' }).click()
  await chatOf(page).field.fill('Go on here')
  await page.getByRole('navigation').getByText('Elsewhere').click()
  // Nobody has been there for a while.
  await page.clock.fastForward('01:05:00')
  await expect(page.getByText('so the worktree done was removed')).toBeVisible()
  await expect(page.getByText('so the sessions in unfinished were archived')).toBeVisible()
  const kept = [unfinished, open, begun, pinned, scheduled]
  // The filter keeps the order of its input, so one comparison proves both halves: done is gone
  // from the disk, and the five others are still there.
  expect([done, ...kept].filter((path) => existsSync(path))).toEqual(kept)
  await expect(page.getByRole('button', { name: 'Every morning' })).toBeVisible()
  await expect(page.getByRole('button', { name: 'At hand' })).toBeVisible()
  // The directory and the branch are separate things in git, so the branch is asked for on its
  // own.
  expect(await git(project, 'branch', '--list', 'done')).toBe('')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(page.getByRole('button', { name: 'In unfinished' })).toBeVisible()
})
