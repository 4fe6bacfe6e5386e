import { listAncestors } from '../../sync/session-family'
import { useSessionUiStore } from '../session-ui-store'
import { getChatDirectory } from './chat-directory'

/**
 * Beside which chat an agent wants to show something. Subagents work for the session that started them. Null: no folder is open.
 */
export function findPlaceForAgent({ directory: named, sessionId }: { directory?: string; sessionId?: string }) {
  const shown = getChatDirectory()
  const directory = named || shown
  const { currentSessionId } = useSessionUiStore.getState()
  const isOfOther = sessionId !== undefined && ![sessionId, ...listAncestors(sessionId)].some((id) => id === currentSessionId)
  return directory ? { directory, shown, isOfOther } : null
}
