/*
 * Fills named slots of the sync side with functions from the session stores and operations, then
 * follows deletions so that a deleted session is left. All of this happens while the module loads,
 * and the bare imports run their modules for their side effects alone. The callbacks that need
 * store state read it when they are called, so they answer for that moment and not for the time of
 * registration.
 */
import { isPathWithin } from '../lib/paths'
import { followEvent } from '../sync/events/event-followers'
import { enterNeighbour } from '../sync/neighbours'
import { ensureChatDirectoriesLoaded, isInChatDirectory } from './directories/chat-directories'
import './drafts/composer-drafts'
import { adoptAuthoritativeSessionDirectory } from './current-session'
import { getDirectoryForSession } from './directories/session-directory'
import { useGlobalSessions } from './lists/global-sessions'
import { findListedSessions, reloadSessions } from './lists/load-sessions'
import { leaveDeletedSession } from './operations/leave-session'
import { followMovedSession } from './operations/move-session'
import './lists/pinned-sessions'
import './drafts/prompt-history-store'
import './session-switch'
import { useSessionUiStore } from './session-ui-store'
import { originalOfFolder } from './spaces/session-spaces'

// What the live copy of OpenCode's data asks of this room. Every page imports this file once.

enterNeighbour('sessionIndex', {
  find: (sessionID) => useGlobalSessions.getState().entityById.get(sessionID),
  applySessionMutations: (mutations) => useGlobalSessions.getState().applySessionMutations(mutations),
  subscribe: (listener) => useGlobalSessions.subscribe(listener),
  reload: reloadSessions,
  findInFolder: findListedSessions,
})

enterNeighbour('currentSession', () => {
  // Both fields come from one snapshot, so the id and the folder belong to the same state.
  const { currentSessionId: sessionId, currentSessionDirectory: directory } = useSessionUiStore.getState()
  // A session without a known folder counts as none: callers get the full pair or null, never half
  // of it.
  return sessionId && directory ? { sessionId, directory } : null
})

// The wrapper passes no arguments on, whatever the caller gives.
enterNeighbour('adoptAuthoritativeSessionDirectory', () => adoptAuthoritativeSessionDirectory())
enterNeighbour('moveSessionBetweenDirectories', followMovedSession)
enterNeighbour('getDirectoryForSession', getDirectoryForSession)
enterNeighbour('originalOfFolder', (directory) => originalOfFolder(directory))
enterNeighbour('ensureChatDirectoriesLoaded', ensureChatDirectoriesLoaded)
enterNeighbour('isInChatDirectory', isInChatDirectory)
enterNeighbour('isProjectWorktree', (directory) => {
  // One worktree that matches is enough; while the list is empty the answer is false for every
  // folder.
  return useSessionUiStore.getState().availableWorktrees.some(({ path }) => isPathWithin(directory, path))
})

// Another window or the agent itself may delete the session on screen.
followEvent('session.deleted', ({ sessionID }) => leaveDeletedSession(sessionID))
