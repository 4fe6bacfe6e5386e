/*
 * Starts git reads for the sidebar's projects once the start turn has come. One effect rereads the
 * paths whose answer is already known, even if it was no, each time the list becomes enabled. The
 * other asks about paths that have no answer yet.
 */
import { useEffect } from 'react'
import { refreshGitState } from '../../git/state/read-branch'
import { useGitStore } from '../../git/state/git-store'
import { awaitStartTurn } from '../../runtime/start-order'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSyncContext } from '../../sync/sync-context'
import type { SidebarProject } from '../model/sidebar-group'

/** Has the git store know which projects are repositories, and their branches. All are read again when the sidebar comes back. */
export function useProjectRepoStatus(projects: readonly SidebarProject[], enabled: boolean): void {
  const { runtimeKey } = useSyncContext()
  useEffect(() => {
    if (enabled) void loadStates(projectPathsKnownToGit())
  }, [enabled])
  // Sorted and joined into one string that compares by value: a new array with the same paths, or
  // the same in another order, does not run the effect below again.
  const paths = projects
    .map(({ normalizedPath }) => normalizedPath)
    .sort()
    .join('\n')
  useEffect(() => {
    const { directories } = useGitStore.getState()
    const unknown = paths.split('\n').filter((path) => path && directories.get(path)?.isGitRepo === undefined)
    if (enabled) void loadStates(unknown)
  }, [enabled, paths, runtimeKey])
}

/**
 * Includes folders known not to be repositories, since only undefined is left out.
 */
function projectPathsKnownToGit(): string[] {
  const { directories } = useGitStore.getState()
  return useProjectsStore.getState().projects.flatMap(({ path }) => (directories.get(path)?.isGitRepo === undefined ? [] : path))
}

async function loadStates(paths: string[]): Promise<void> {
  await awaitStartTurn()
  for (const path of paths) void refreshGitState(path)
}
