import { isPathWithin } from '../lib/paths'
import { followEvent } from '../sync/event-followers'
import { enterNeighbour } from '../sync/neighbours'
import { ensureChatDirectoriesLoaded, isInChatDirectory } from './chat-directories'
import './composer-drafts'
import { adoptAuthoritativeSessionDirectory } from './current-session'
import { useGlobalSessions } from './global-sessions'
import { reloadSessions } from './load-sessions'
import { followMovedSession } from './move-session'
import './pinned-sessions'
import './prompt-history-store'
import { leaveDeletedSession } from './session-removal'
import './session-switch'
import { useSessionUiStore } from './session-ui-store'

// What the live copy of OpenCode's data asks of this room. Every page imports this file once.

enterNeighbour('sessionIndex', {
  find: (sessionID) => useGlobalSessions.getState().entityById.get(sessionID),
  applySessionMutations: (mutations) => useGlobalSessions.getState().applySessionMutations(mutations),
  reload: reloadSessions,
})

enterNeighbour('currentSession', () => {
  const { currentSessionId: sessionId, currentSessionDirectory: directory } = useSessionUiStore.getState()
  return sessionId && directory ? { sessionId, directory } : null
})

enterNeighbour('adoptAuthoritativeSessionDirectory', () => adoptAuthoritativeSessionDirectory())
enterNeighbour('moveSessionBetweenDirectories', followMovedSession)
enterNeighbour('ensureChatDirectoriesLoaded', ensureChatDirectoriesLoaded)
enterNeighbour('isInChatDirectory', isInChatDirectory)
enterNeighbour('isProjectWorktree', (directory) => {
  return useSessionUiStore.getState().availableWorktrees.some(({ path }) => isPathWithin(directory, path))
})

// Another window or the agent itself may delete the session on screen.
followEvent('session.deleted', ({ sessionID }) => leaveDeletedSession(sessionID))
