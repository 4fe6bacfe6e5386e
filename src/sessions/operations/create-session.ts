import { withCode } from '../../lib/error-code'
import { opencodeClient } from '../../runtime/opencode/client'
import { isTransientNetworkError, OpenCodeApiError } from '../../runtime/opencode/errors'
import type { ModelReference } from '../../runtime/opencode/model-reference'
import type { SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { getMessageLoader } from '../../sync/messages/message-loader'
import { findSessionRecord, openChildStore, writeSessionRecord } from '../lists/child-store-sessions'
import { type SessionOpenReason, setCurrentSession } from '../current-session'
import { useGlobalSessions } from '../lists/global-sessions'
import { rememberSessionDirectory } from '../session-memory'

export type NewSessionRequest = {
  id?: string
  title?: string
  /** Left out: the current folder. */
  directory?: string | null
  metadata?: Record<string, unknown>
  model?: ModelReference
  agent?: string
  reason?: SessionOpenReason
  /** "open" shows the new session in this window. */
  mode?: 'open' | 'background'
}

/** Makes a session and lists it at once. Null when the window has moved to another server. */
export async function createSession(request: NewSessionRequest = {}): Promise<SessionRecord | null> {
  const { reason, mode = 'open', directory: wanted, ...input } = request
  const runtime = captureRuntime()
  const client = opencodeClient.getSdkClient()
  const requested = wanted || opencodeClient.getDirectory()
  try {
    const make = () => opencodeClient.createSession(input, requested)
    const session = await make().catch((error: unknown) => {
      // Under an id of its own it is made once, however often it is asked for.
      if (!input.id || !isTransientNetworkError(error) || !runtime.isCurrent()) throw error
      return make()
    })
    if (!runtime.isCurrent() || client !== opencodeClient.getSdkClient()) return null

    const directory = session.directory || requested
    if (directory) {
      rememberSessionDirectory(session.id, directory)
      const store = openChildStore(directory)
      if (store && !findSessionRecord(store.getState(), session.id)) writeSessionRecord(store, session)
      getMessageLoader()?.initializeCreatedSession({ directory, sessionID: session.id })
    }
    // Listed before it is shown: what looks the session up must find it.
    useGlobalSessions.getState().upsertSession(session)
    if (mode === 'open') setCurrentSession(session.id, directory, reason)
    return session
  } catch (error) {
    const reason = error instanceof OpenCodeApiError ? error.detail : String(error)
    throw withCode(new Error(`Failed to create session: ${reason}`, { cause: error }), 'session-not-created')
  }
}
