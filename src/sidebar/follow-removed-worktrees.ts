import { gatherFromWorktree } from '../chat/composer/content/gather-from-worktree'
import { returnWithoutWorktree } from '../git/worktrees/draft-worktree'
import { isWorktreeRemoving } from '../git/worktrees/worktree-removals'
import { getDirectoryAvailability } from '../runtime/opencode/directory-availability'
import { captureRuntime } from '../runtime/runtime-guard'
import type { WorktreesByProject } from '../sessions/worktrees/worktree-records'

const pathsOf = (worktrees: WorktreesByProject) => new Set([...worktrees.values()].flat().map(({ path }) => path))

/**
 * Worktrees are also removed in terminals and on other devices. What was half written for one waits in its project then, and begins there
 * only when the user says so.
 */
export async function followRemovedWorktrees(before: WorktreesByProject, now: WorktreesByProject): Promise<void> {
  const runtime = captureRuntime()
  const listed = pathsOf(now)
  const left = [...pathsOf(before)].filter((path) => !listed.has(path) && !isWorktreeRemoving(path))
  // All at once: they share one question to the server.
  await Promise.all(
    left.map(async (path) => {
      // Somebody may have opened it as a project, or closed its own.
      if ((await getDirectoryAvailability(path)) !== 'missing' || !runtime.isCurrent()) return
      for (const folder of await gatherFromWorktree(path, before)) returnWithoutWorktree(folder)
    }),
  )
}
