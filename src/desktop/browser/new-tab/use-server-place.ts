/*
 * Compares the project and checkout that hold a server's folder with those of the current
 * directory, and returns a label only where they differ.
 */
import { useDirectoryBranch } from '../../../git/state/use-branches'
import { pathBaseName } from '../../../lib/paths'
import { projectDisplayLabel } from '../../../sessions/lists/list-labels'
import { findProjectForDirectory } from '../../../sessions/projects/find-project'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'

/** Names the checkout or project in whose `folder` a server runs, unless it is that of `directory`: the same site may look otherwise there. */
export function useServerPlace(directory: string, folder: string | undefined): { icon: 'git-branch' | 'folder'; label: string } | null {
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  const own = findProjectForDirectory(projects, worktrees, directory)
  const place = findProjectForDirectory(projects, worktrees, folder)
  // Also true when neither belongs to a project, which ends in null because `place` is missing.
  const isOwnProject = place?.project.id === own?.project.id
  // Null unless it is another checkout of the same project. The hook below is called either way,
  // as hooks must be.
  const checkout = place && isOwnProject && place.scopeDirectory !== own?.scopeDirectory ? place.scopeDirectory : null
  const branch = useDirectoryBranch(checkout)
  // Without a known branch the folder's name stands in, such as 'shop-fix' for '/work/shop-fix'.
  if (checkout) return { icon: 'git-branch', label: branch ?? pathBaseName(checkout) }
  return place && !isOwnProject ? { icon: 'folder', label: projectDisplayLabel(place.project)! } : null
}
