import { opencodeClient } from '../../runtime/opencode/client'
import { getDirectoryForSession } from '../directories/session-directory'
import { notify } from '../notify'
import { useSessionUiStore, type SessionAbortFlag } from '../session-ui-store'

/** Stops what the agent does for a session. The chat shows it as stopped at once, and as running again if that failed. */
export function abortSessionRun(sessionId: string): void {
  const flag: SessionAbortFlag = { timestamp: Date.now(), acknowledged: false }
  changeFlags((flags) => flags.set(sessionId, flag))
  opencodeClient.abortSession(sessionId, getDirectoryForSession(sessionId)).catch((error: unknown) => {
    console.error('Failed to stop the run of a session:', error)
    changeFlags((flags) => flags.get(sessionId) === flag && flags.delete(sessionId))
    notify('error', 'chat.toast.stopFailed')
  })
}

function changeFlags(change: (flags: Map<string, SessionAbortFlag>) => unknown): void {
  useSessionUiStore.setState((state) => {
    const sessionAbortFlags = new Map(state.sessionAbortFlags)
    change(sessionAbortFlags)
    return { sessionAbortFlags }
  })
}
