import { findSession, listAncestors } from '../../sync/session-family'
import { parentOfSide } from '../btw-panel-store'
import { useSessionUiStore } from '../session-ui-store'
import { getChatDirectory } from './chat-directory'

/** Subagents work for the session that started them, and a side conversation for the one that it is about. */
export function isOfShownChat(sessionId: string): boolean {
  const { currentSessionId } = useSessionUiStore.getState()
  const isShown = (id: string) => id === currentSessionId || parentOfSide(findSession(id)) === currentSessionId
  return [sessionId, ...listAncestors(sessionId)].some(isShown)
}

/** Beside which chat an agent wants to show something. Null: no folder is open. */
export function findPlaceForAgent({ directory: named, sessionId }: { directory?: string; sessionId?: string }) {
  const shown = getChatDirectory()
  const directory = named || shown
  const isOfOther = sessionId !== undefined && !isOfShownChat(sessionId)
  return directory ? { directory, shown, isOfOther } : null
}
