import { useEffect, useRef } from 'react'
import { useGlobalSessions } from '../../../sessions/lists/global-sessions'
import { readSessionGoal } from '../../../sessions/metadata/session-goal'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useFireworksActions } from './fireworks'

/** Celebrates when the session on screen reaches its goal. A goal that was reached before it came on screen is no news. */
export function ReachedGoal() {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const status = useGlobalSessions(({ entityById }) => readSessionGoal(sessionId ? entityById.get(sessionId) : null)?.status)
  const { triggerFireworks } = useFireworksActions()
  const seenRef = useRef({ sessionId, status })
  useEffect(() => {
    const seen = seenRef.current
    seenRef.current = { sessionId, status }
    if (seen.sessionId === sessionId && seen.status === 'active' && status === 'complete') triggerFireworks()
  }, [sessionId, status, triggerFireworks])
  return null
}
