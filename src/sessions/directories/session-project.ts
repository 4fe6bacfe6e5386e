import type { SessionRecord } from '../../runtime/opencode/records'
import { GlobalSyncState } from '../../sync/global-sync-state'
import { useProjectsStore } from '../projects/projects-store'
import { useSessionUiStore } from '../session-ui-store'
import { buildSessionOwnership } from './session-scope'

/** The folder of the project that the session belongs to, also when its worktree is gone. */
export function findSessionProjectRoot(session: SessionRecord): string | null {
  const { projects } = useProjectsStore.getState()
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const known = GlobalSyncState.getState().projects
  const { bySessionId } = buildSessionOwnership([session], projects, availableWorktreesByProject, false, [], known)
  return bySessionId.get(session.id)?.projectRoot ?? null
}
