import { useMemo } from 'react'
import { normalizePath } from '../../lib/paths'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import type { SetupProject } from '../../sessions/projects/project-setup'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'

/** Where actions run: a folder of the project, or one of its worktrees. */
export type ActionPlace = { project: SetupProject; directory: string }

/** Some actions belong to the project's own folder, from whichever worktree they are started. */
export function folderOfRuns({ project, directory }: ActionPlace, { runIn }: { runIn?: string }): string {
  return runIn === 'parent' ? normalizePath(project.path) : directory
}

/** The folder of the chat. Null outside of all projects. */
export function useActionPlace(): ActionPlace | null {
  return useActionPlaceOf(useChatDirectory())
}

export function useActionPlaceOf(folder: string | undefined): ActionPlace | null {
  const directory = normalizePath(folder)
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  const { id, path } = findProjectForDirectory(projects, worktrees, directory)?.project ?? {}
  return useMemo(() => (id && path ? { project: { id, path }, directory } : null), [id, path, directory])
}
