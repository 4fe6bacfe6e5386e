import type { SessionRecord } from '../../runtime/opencode/records'
import { useSessionRecordSelector } from '../../sync/sync-hooks'
import { getDirectoryForSession } from '../directories/session-directory'
import { findSessionRecord, openChildStore } from '../lists/child-store-sessions'
import { useGlobalSessions } from '../lists/global-sessions'

const isKnown = (session: SessionRecord | undefined) => session !== undefined
const selectMarker = (session: SessionRecord | undefined) => session?.revert?.messageID

export function readRevert(sessionId: string): SessionRecord['revert'] {
  const state = openChildStore(getDirectoryForSession(sessionId))?.getState()
  return ((state && findSessionRecord(state, sessionId)) ?? useGlobalSessions.getState().entityById.get(sessionId))?.revert
}

/** The first of the messages that are taken back and can still be restored. The next prompt deletes them for good. */
export function readRevertMarker(sessionId: string): string | undefined {
  return readRevert(sessionId)?.messageID
}

export function useRevertMarker(sessionId: string | null, directory: string | null | undefined): string | undefined {
  const isActive = useSessionRecordSelector(sessionId, directory, isKnown)
  const marker = useSessionRecordSelector(sessionId, directory, selectMarker)
  const listed = useGlobalSessions(({ entityById }) => selectMarker(entityById.get(sessionId ?? '')))
  // An archived session is only in the list of all.
  return isActive ? marker : listed
}
