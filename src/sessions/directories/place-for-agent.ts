import { findSession, listAncestors } from '../../sync/session-family'
import { parentOfSide } from '../btw-panel-store'
import { useSessionUiStore } from '../session-ui-store'
import { getChatDirectory } from './chat-directory'

/**
 * Beside which chat an agent wants to show something. Subagents work for the session that started them, and a
 * side conversation for the one that it is about. Null: no folder is open.
 */
export function findPlaceForAgent({ directory: named, sessionId }: { directory?: string; sessionId?: string }) {
  const shown = getChatDirectory()
  const directory = named || shown
  const { currentSessionId } = useSessionUiStore.getState()
  const isShown = (id: string) => id === currentSessionId || parentOfSide(findSession(id)) === currentSessionId
  const isOfOther = sessionId !== undefined && ![sessionId, ...listAncestors(sessionId)].some(isShown)
  return directory ? { directory, shown, isOfOther } : null
}
