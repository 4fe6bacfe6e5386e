import { setCurrentSession, setWorktreeMetadata } from '../current-session'
import { forgetPersistedSession } from '../session-memory'
import { useSessionUiStore } from '../session-ui-store'
import { findProjectAfterWorktree } from '../worktrees/project-after-worktree'

/** Also for sessions that were deleted elsewhere. */
export function leaveDeletedSession(sessionId: string): void {
  closeIfCurrent(sessionId)
  setWorktreeMetadata(sessionId, null)
}

export function closeIfCurrent(sessionId: string): void {
  if (useSessionUiStore.getState().currentSessionId === sessionId) closeCurrentSession()
}

export function closeCurrentSession(): void {
  const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
  // It may come back from the archive, and the user is elsewhere by then.
  forgetPersistedSession(currentSessionId)
  setCurrentSession(null, findProjectAfterWorktree(currentSessionDirectory)?.path)
}
