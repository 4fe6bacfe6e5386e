import { useEffect, useState } from 'react'
import { explainFailure } from '../../sessions/describe-failure'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { discoverProjectCheckouts, discoverProjectWorktrees } from '../../sessions/worktrees/worktree-discovery'
import { listWorktreesOf, type WorktreeRecord } from '../../sessions/worktrees/worktree-records'

type Found = {
  /** Null until git has told. */
  worktrees: readonly WorktreeRecord[] | null
  /** In git's own words. */
  failure: string | null
}

/** Without those in which somebody has opened another project, whatever way leads there. */
async function findRemovable(path: string, force: boolean): Promise<readonly WorktreeRecord[]> {
  const worktrees = await discoverProjectWorktrees({ path }, { force })
  const { projects } = useProjectsStore.getState()
  const checkouts = await Promise.all(projects.map((project) => discoverProjectCheckouts(project).catch(() => null)))
  return worktrees.filter((worktree) => !checkouts.some((of) => of?.root === worktree.path))
}

/** Also for a project that the sidebar shows no worktrees of: those belong to the main checkout there. */
export function useProjectWorktrees(path: string): Found & { retry(): void } {
  const [found, setFound] = useState((): Found => {
    const listed = listWorktreesOf(useSessionUiStore.getState().availableWorktreesByProject, path)
    return { worktrees: listed.length > 0 ? listed : null, failure: null }
  })
  // The published list changes whenever worktrees come, go or are ready.
  const published = useSessionUiStore((state) => state.availableWorktrees)
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    let isCurrent = true
    findRemovable(path, attempt > 0).then(
      (worktrees) => isCurrent && setFound({ worktrees, failure: null }),
      (error: unknown) => {
        if (isCurrent) setFound(({ worktrees }) => ({ worktrees, failure: explainFailure(error) }))
      },
    )
    return () => {
      isCurrent = false
    }
  }, [path, published, attempt])
  return { ...found, retry: () => setAttempt((count) => count + 1) }
}
