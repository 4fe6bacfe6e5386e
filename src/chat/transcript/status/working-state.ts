/*
 * Tells whether a session is at work, by joining its status, its open requests and its messages
 * into one of three fixed states.
 */
import { hasPendingReply } from '../../../runtime/opencode/message-roles'
import type { SessionStatus } from '../../../runtime/opencode/records'
import {
  useSessionForms,
  useSessionMessagesSelector,
  useSessionPermissions,
  useSessionStatus,
  useSessionStatusReady,
} from '../../../sync/sync-hooks'

export type SessionWorkingState = { phase: SessionStatus['type']; isWorking: boolean; isBusy: boolean }

/**
 * Shared objects, so the same phase gives the same object on every render. A retry counts as
 * working but not as busy.
 */
const states: Record<SessionStatus['type'], SessionWorkingState> = {
  idle: { phase: 'idle', isWorking: false, isBusy: false },
  busy: { phase: 'busy', isWorking: true, isBusy: true },
  retry: { phase: 'retry', isWorking: true, isBusy: false },
}

/** A session that waits for the user does not work. Until its status is known, an unfinished answer tells that it does. */
export function useSessionWorkingState(sessionId: string | null | undefined, directory?: string | null): SessionWorkingState {
  const status = useSessionStatus(sessionId, directory)
  const isKnown = useSessionStatusReady(directory, sessionId)
  const isReplying = useSessionMessagesSelector(sessionId, directory, hasPendingReply)
  const requestCount = useSessionPermissions(sessionId, directory).length + useSessionForms(sessionId, directory).length
  if (!sessionId || requestCount > 0) return states.idle
  // A status decides by itself. With none, an unfinished answer means busy only until the status
  // is known; after that the session is idle.
  return states[status?.type ?? (isReplying && !isKnown ? 'busy' : 'idle')]
}
