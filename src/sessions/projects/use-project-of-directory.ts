/*
 * Looks up a folder's project in the project list and the known worktrees, and does so again when
 * either changes.
 */
import { useSessionUiStore } from '../session-ui-store'
import { findProjectForDirectory } from './find-project'
import type { ProjectRecord } from './project-records'
import { useProjectsStore } from './projects-store'

/** The project that a folder belongs to. */
export function useProjectOfDirectory(directory: string): ProjectRecord | null {
  // Picking single fields spares renders when other parts of the stores change.
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  return findProjectForDirectory(projects, worktrees, directory)?.project ?? null
}
