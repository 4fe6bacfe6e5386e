import type { SessionStructuredError } from '@opencode/client'
import { create } from 'zustand'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { readJson, writeText } from '../../runtime/browser-storage'
import type { TurnError } from './turn-notices'

// What OpenCode reported of runs that failed, for the card below the transcript.

export type RecordedSessionError = { time: number; error: TurnError }

export type SessionErrorReport = { at: number; runtimeKey: string; sessionId: string; directory: string; error: TurnError }

const kept = 100
let reports: readonly SessionErrorReport[] = []
/** Some runs fail before there is a message that could carry the reason: the browser keeps it, for after a reload. */
const longestStored = 1000
const storageKey = (runtimeKey: string) => `morvalen.sessionErrors.${runtimeKey}`

type RecordedErrors = ReadonlyMap<string, RecordedSessionError>

const useRecordedErrors = create<{ bySession: RecordedErrors }>()(() => ({ bySession: readStoredErrors(getRuntimeKey()) }))

registerRuntimeReset('caches', ({ runtimeKey }) => useRecordedErrors.setState({ bySession: readStoredErrors(runtimeKey) }))

function readStoredErrors(runtimeKey: string): RecordedErrors {
  const stored = readJson(storageKey(runtimeKey))
  return new Map(Array.isArray(stored) ? (stored as [string, RecordedSessionError][]) : [])
}

function keep(bySession: RecordedErrors): void {
  useRecordedErrors.setState({ bySession })
  const entries = Array.from(bySession, ([id, { time, error }]) => {
    return [id, { time, error: { ...error, message: error.message.slice(0, longestStored), responseBody: null } }]
  })
  writeText(storageKey(getRuntimeKey()), JSON.stringify(entries))
}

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
  reports = [...reports, { at: Date.now(), runtimeKey: getRuntimeKey(), sessionId, directory, error }].slice(-kept)
  const bySession = new Map(useRecordedErrors.getState().bySession)
  bySession.delete(sessionId)
  bySession.set(sessionId, { time: at, error })
  const [oldest] = bySession.keys()
  if (bySession.size > kept && oldest) bySession.delete(oldest)
  keep(bySession)
}

/** Of this page's life, the newest last, also when the next run has begun. For diagnostics. */
export function listRecentSessionErrors(): readonly SessionErrorReport[] {
  return reports.filter(({ runtimeKey }) => runtimeKey === getRuntimeKey())
}

/** Why the run failed that a message of this time belongs to, where that was heard. */
export function findRecordedSessionError(sessionId: string, since: number): SessionStructuredError | undefined {
  const { time, error } = useRecordedErrors.getState().bySession.get(sessionId) ?? {}
  return error && time! >= since ? { type: error.name, message: error.message } : undefined
}

/** A new run begins: what the last one told is over. */
export function clearRecordedSessionError(sessionId: string): void {
  const { bySession } = useRecordedErrors.getState()
  if (!bySession.has(sessionId)) return
  keep(new Map([...bySession].filter(([id]) => id !== sessionId)))
}

/** The newest error of the session. */
export function useRecordedSessionError(sessionId: string): RecordedSessionError | undefined {
  return useRecordedErrors(({ bySession }) => bySession.get(sessionId))
}
