import type { SessionStructuredError } from '@opencode-ai/client'
import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { TurnError } from './turn-notices'

// What OpenCode reported of runs that failed, for the card below the transcript and for diagnostics.

export type RecordedSessionError = { time: number; error: TurnError }
export type SessionErrorReport = { at: number; sessionId: string; directory: string; name: string; message: string }

const kept = 100
let reports: readonly SessionErrorReport[] = []

const useRecordedErrors = create<{ bySession: ReadonlyMap<string, RecordedSessionError> }>()(() => ({ bySession: new Map() }))

registerRuntimeReset('middle-caches', () => useRecordedErrors.setState({ bySession: new Map() }))

export function summarizeSessionError(error: SessionStructuredError | undefined): TurnError {
  const { type = '', message = '' } = error ?? {}
  return { name: type, message, responseBody: readResponseBody(error) }
}

/** The answer of the provider, when OpenCode passes it on. */
function readResponseBody(error: object | undefined): string | null {
  const body = (error as { response?: { body?: unknown } } | undefined)?.response?.body
  return typeof body === 'string' && body ? body : null
}

/** `at` is by OpenCode's clock, as the times of messages are: whoever shows the error compares them. */
export function recordSessionError(sessionId: string, directory: string, error: TurnError, at: number): void {
  reports = [...reports, { at, sessionId, directory, name: error.name, message: error.message }].slice(-kept)
  const bySession = new Map(useRecordedErrors.getState().bySession)
  bySession.delete(sessionId)
  bySession.set(sessionId, { time: at, error })
  const [oldest] = bySession.keys()
  if (bySession.size > kept && oldest) bySession.delete(oldest)
  useRecordedErrors.setState({ bySession })
}

/** A new run begins: what the last one told is over. */
export function clearRecordedSessionError(sessionId: string): void {
  const { bySession } = useRecordedErrors.getState()
  if (!bySession.has(sessionId)) return
  useRecordedErrors.setState({ bySession: new Map([...bySession].filter(([id]) => id !== sessionId)) })
}

/** The newest error of the session. */
export function useRecordedSessionError(sessionId: string): RecordedSessionError | undefined {
  return useRecordedErrors(({ bySession }) => bySession.get(sessionId))
}

/** Of this page's life, the newest last. */
export function listRecentSessionErrors(): readonly SessionErrorReport[] {
  return reports
}
