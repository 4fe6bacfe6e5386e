import { useEffect, useState } from 'react'
import { normalizePath } from '../../lib/paths'
import { explainFailure } from '../../sessions/describe-failure'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { discoverProjectWorktrees } from '../../sessions/worktrees/worktree-discovery'
import type { WorktreeRecord } from '../../sessions/worktrees/worktree-records'

type Found = {
  /** Null until git has told. */
  worktrees: readonly WorktreeRecord[] | null
  /** In git's own words. */
  failure: string | null
}

/** Also for a project that the sidebar shows no worktrees of: those belong to the main checkout there. */
export function useProjectWorktrees(path: string): Found & { retry(): void } {
  const [found, setFound] = useState((): Found => {
    return { worktrees: useSessionUiStore.getState().availableWorktreesByProject.get(normalizePath(path)) ?? null, failure: null }
  })
  // The published list changes whenever worktrees come, go or are ready.
  const published = useSessionUiStore((state) => state.availableWorktrees)
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    let isCurrent = true
    discoverProjectWorktrees({ path }, { force: attempt > 0 }).then(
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
