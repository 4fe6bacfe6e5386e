import { useEffect } from 'react'
import { prefetchProjectStatuses } from '../../git/git-api'
import { fetchStatus } from '../../git/git-state'
import { useGitStore } from '../../git/git-store'
import { queueBackgroundRequest } from '../../runtime/opencode/request-limiter'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSyncContext } from '../../sync/sync-context'
import type { SidebarProject } from '../model/sidebar-group'

/** Has the git store know which projects are repositories, and their branches. All are read again when the sidebar comes back. */
export function useProjectRepoStatus(projects: readonly SidebarProject[], enabled: boolean): void {
  const { runtimeKey } = useSyncContext()
  useEffect(() => {
    if (enabled) loadStatuses(projectPathsKnownToGit())
  }, [enabled])
  const paths = projects.map(({ normalizedPath }) => normalizedPath).sort().join('\n')
  useEffect(() => {
    const { directories } = useGitStore.getState()
    const unknown = paths.split('\n').filter((path) => path && directories.get(path)?.isGitRepo === undefined)
    if (enabled) loadStatuses(unknown)
  }, [enabled, paths, runtimeKey])
}

function projectPathsKnownToGit(): string[] {
  const { directories } = useGitStore.getState()
  return useProjectsStore.getState().projects.flatMap(({ path }) => (directories.get(path)?.isGitRepo === undefined ? [] : path))
}

function loadStatuses(paths: string[]): void {
  if (paths.length === 0) return
  void queueBackgroundRequest(async () => {
    // It only saves requests: what it can't tell is asked for one by one.
    await prefetchProjectStatuses(paths).catch(() => {})
    await Promise.all(paths.map((path) => fetchStatus(path)))
  })
}
