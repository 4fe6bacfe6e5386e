import { isPathWithin } from '../../lib/paths'
import { useProjectsStore } from '../projects/projects-store'
import { useSessionUiStore } from '../session-ui-store'
import type { WorktreeRecord } from './worktree-records'

/** The worktree that a folder lies in, unless that is a project of its own. */
export function findWorktreeOf(directory: string | null | undefined): WorktreeRecord | undefined {
  const worktrees = [...useSessionUiStore.getState().availableWorktreesByProject.values()].flat()
  const found = worktrees.find(({ path }) => isPathWithin(directory, path))
  return useProjectsStore.getState().projects.some(({ path }) => path === found?.path) ? undefined : found
}
