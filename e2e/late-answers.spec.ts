import type { Page } from '@playwright/test'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, git, openWindow, test, type Workspace } from './workspace'

// On a slow line any answer may be the last to come. What was drawn before it has to follow.

/** Until the window has drawn all that the other answers allow. */
async function holdBack(page: Page, call: RegExp): Promise<void> {
  await page.route(call, async (route) => {
    await pause(4_000)
    // The test may be over by then.
    await route.continue().catch(() => {})
  })
}

/** A session that works in a worktree, and has an answer. */
async function beginInWorktree({ agent, home, project }: Workspace): Promise<{ session: string; worktree: string }> {
  const worktree = join(home, 'lamp')
  await git(project, 'worktree', 'add', worktree)
  const session = await agent.createSession({ title: 'Lamp', directory: worktree })
  await agent.prompt(session, 'Hello')
  await agent.idle(session)
  return { session, worktree }
}

test('a session whose worktree is gone can move to its project, also when the sessions are listed late', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  // Nothing can be read in that folder.
  expectedErrors.push(/status of (404|502)/)
  const { session, worktree } = await beginInWorktree(workspace)
  await rm(worktree, { recursive: true })
  await holdBack(page, /\/api\/session\?/)
  await openWindow(page, session)
  await page.getByRole('button', { name: 'Move to its project' }).click()
  await expect(page.getByRole('banner')).toContainText('main')
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })

  test('the button of the list tells that the agent waits in a worktree, also when that becomes known late', async ({
    page,
    workspace,
  }) => {
    const { agent } = workspace
    const { session } = await beginInWorktree(workspace)
    await agent.show(session, 'permission')
    await holdBack(page, /\/git\/project-repositories/)
    await openWindow(page, await agent.createSession({ title: 'Quay' }))
    await expect(page.getByRole('button', { name: /The agent waits for you in another session/ })).toBeVisible()
  })
})
