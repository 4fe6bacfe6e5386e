import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { startHostService } from '../server/source-control/test-host-service'
import type { CreatedWorktree } from '../src/contract/git'
import { openChat } from './composer'
import { panelOf, togglePanel } from './panels-and-settings'
import { expect, git, startWorkspace, test as base } from './workspace'

const test = base.extend<{ host: Awaited<ReturnType<typeof startHostService>> }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  host: async ({}, provide, info) => {
    const host = await startHostService(info.outputPath('served'))
    await provide(host)
    await host.close()
  },
  workspace: async ({ host }, provide) => {
    const workspace = await startWorkspace({ MORVALEN_HOST_SERVICE: host.address })
    await provide(workspace)
    await workspace.stop()
  },
})

test('what somebody else’s pull request would start is shown, and comes when the user allows it', async ({ page, workspace, host }, info) => {
  const { address, project, agent } = workspace
  const call = async <Answer>(path: string, body: object) => {
    const headers = { 'content-type': 'application/json', origin: address }
    const answer = await fetch(`${address}${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    expect(answer.status).toBe(200)
    return (await answer.json()) as Answer
  }
  const served = info.outputPath('served', 'quay.git')
  await mkdir(served, { recursive: true })
  await git(served, 'init', '--bare', '--quiet')
  await git(project, 'remote', 'add', 'origin', `${host.address}/git/quay.git`)
  await git(project, 'checkout', '--quiet', '--detach')
  await mkdir(join(project, '.opencode/plugin'), { recursive: true })
  await writeFile(join(project, '.opencode/plugin/greeting.ts'), 'export default {}\n')
  await git(project, 'add', '.')
  await git(project, 'commit', '--quiet', '--message=Greet')
  await git(project, 'push', '--quiet', served, 'HEAD:refs/merge-requests/12/head')
  const headSha = await git(project, 'rev-parse', 'HEAD')
  await git(project, 'checkout', '--quiet', 'main')

  const instance = { provider: 'gitlab', instance: host.address }
  await call('/api/source-control/auth/token', { ...instance, token: 'token-ada' })
  const pull = { context: { ...instance, accountId: '1', owner: 'git', repo: 'quay' }, number: 12, headSha, head: 'main', headRepo: { owner: 'ben', repo: 'quay' } }
  const { path } = await call<CreatedWorktree>(`/api/git/worktrees?directory=${encodeURIComponent(project)}`, { mode: 'existing', pull })

  await openChat(page, await agent.createSession({ title: 'Look at it', directory: path }))
  await togglePanel(page, 'Git')
  const notice = panelOf(page).getByRole('status').filter({ hasText: 'Somebody else has written this' })
  await notice.getByRole('button', { name: 'Show it' }).click()
  const question = page.getByRole('dialog', { name: 'Let this checkout start programs?' })
  await expect(question).toContainText('.opencode/plugin/greeting.ts')
  const plugin = join(path, '.opencode/plugin/greeting.ts')
  expect(existsSync(plugin)).toBe(false)
  await question.getByRole('button', { name: 'Allow' }).click()
  await expect(notice).toBeHidden()
  expect(existsSync(plugin)).toBe(true)
})
