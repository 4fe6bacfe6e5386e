import { isPathWithin } from '../../lib/paths'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useGlobalSessions } from '../lists/global-sessions'
import { findProjectForDirectory } from '../projects/find-project'
import { type ProjectRecord, useProjectsStore } from '../projects/projects-store'
import { useSessionUiStore } from '../session-ui-store'

/**
 * Once the last session of a worktree has gone its work is done: what comes next begins in the project's own folder. Undefined while
 * one is left, and for folders outside of worktrees. An isolated space goes on: nobody is led out of it by what they put away.
 */
export function findProjectAfterWorktree(directory: string | null): ProjectRecord | undefined {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const owner = findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, directory)
  if (owner?.kind !== 'worktree') return undefined
  const { activeSessions } = useGlobalSessions.getState()
  const isInUse = activeSessions.some(
    (session) => !session.parentID && isPathWithin(resolveSessionDirectory(session), owner.scopeDirectory),
  )
  return isInUse ? undefined : owner.project
}
