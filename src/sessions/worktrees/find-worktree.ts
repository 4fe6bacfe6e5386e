import { isPathWithin } from '../../lib/paths'
import { useProjectsStore } from '../projects/projects-store'
import { type SessionUiState, useSessionUiStore } from '../session-ui-store'
import type { WorktreeRecord } from './worktree-records'

/** The worktree that a folder lies in, unless somebody has opened that as a project. */
export function findWorktreeOf(
  directory: string | null | undefined,
  { availableWorktrees }: Pick<SessionUiState, 'availableWorktrees'> = useSessionUiStore.getState(),
): WorktreeRecord | undefined {
  const found = availableWorktrees.find(({ path }) => isPathWithin(directory, path))
  return useProjectsStore.getState().projects.some(({ path }) => path === found?.path) ? undefined : found
}
