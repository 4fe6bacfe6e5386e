/*
 * Shows at the console which directory a session is taken to work in and which source decided
 * that. The sources are collected and resolved here step by step, and beside the result stands
 * what `getDirectoryForSession` answers, so that the two can be compared. The record is logged
 * first, then a verdict, and then it is returned.
 */
import { opencodeClient } from '../../../runtime/opencode/client'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import {
  collectSessionDirectorySources,
  getDirectoryForSession,
  listSessionDirectorySources,
  resolveSessionDirectoryFromSources,
} from '../../../sessions/directories/session-directory'
import { findSessionChildStoreDirectory } from '../../../sessions/lists/child-store-sessions'
import { useGlobalSessions } from '../../../sessions/lists/global-sessions'
import { getRememberedSessionDirectory } from '../../../sessions/session-memory'
import { useSessionUiStore } from '../../../sessions/session-ui-store'

/** Where the window believes that a session works, and who says so. */
export function diagnoseSessionDirectory(id?: string) {
  const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
  // An empty id is not replaced by the current session, since `??` lets it through; it ends at the
  // check below with null.
  const sessionId = id ?? currentSessionId
  if (!sessionId) {
    console.log('[ERROR] No session selected and no session id passed')
    return null
  }
  const isCurrentSession = sessionId === currentSessionId
  // The store's directory belongs to the current session. For another id it is held back, or it
  // would count as a source for the wrong session.
  const sources = collectSessionDirectorySources(sessionId, isCurrentSession ? currentSessionDirectory : null)
  const { directory, source: resolvedFrom, conflict } = resolveSessionDirectoryFromSources(sources)
  const routedDirectory = getDirectoryForSession(sessionId)
  const remembered = getRememberedSessionDirectory(sessionId)
  // `sessionRecordDirectory` is null both for an unlisted session and for a listed one without a
  // directory; `sessionIndexed` tells the two apart.
  const listed = useGlobalSessions.getState().entityById.get(sessionId)
  const record = {
    sessionId,
    isCurrentSession,
    routedDirectory,
    resolvedFrom,
    conflict,
    sources: listSessionDirectorySources(sources),
    details: {
      owningChildStore: findSessionChildStoreDirectory(sessionId),
      sessionRecordDirectory: listed?.directory ?? null,
      sessionIndexed: listed !== undefined,
      currentSessionDirectory,
      rememberedForRuntime: remembered.runtime,
      persistedAcrossRestarts: remembered.persisted,
      activeDirectory: useDirectoryStore.getState().currentDirectory,
      opencodeClientDirectory: opencodeClient.getDirectory(),
    },
  }
  console.log('[DEBUG] Session directory resolution:', record)
  // A conflict goes first, even if a directory was found.
  if (conflict) {
    console.warn(
      `[ALERT] Directory sources disagree: using "${directory}" (${resolvedFrom}) while "${conflict.directory}" came from ${conflict.source}.`,
    )
  } else if (routedDirectory) console.log('[OK] All known sources agree on the session directory.')
  else console.warn('[ALERT] No directory resolved for this session — sends fall back to the active directory.')
  return record
}
