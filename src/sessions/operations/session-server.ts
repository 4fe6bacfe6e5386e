import { archiveAnswer, type ArchiveAnswer, metadataAnswer, unarchiveAnswer, type UnarchiveAnswer } from '../../contract/sessions'
import { isRecord } from '../../lib/is-record'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { runtimeChangedError } from '../../runtime/runtime-guard'

// The server's own calls for sessions.

const sessions = '/api/morvalen/sessions'

/** Answers all that the server keeps with the session then. `goalId`: refused when the session has another goal by now, or none. */
export async function patchSessionMetadata(
  sessionId: string,
  patch: Record<string, unknown>,
  directory: string | null,
  goalId?: string,
): Promise<Record<string, unknown>> {
  const path = `${sessions}/${encodeURIComponent(sessionId)}/metadata`
  // Sent once more after a phone has slept, a goal would begin anew that has ended meanwhile or was removed elsewhere.
  const isRepeatable = !(isRecord(patch.morvalen) && 'goal' in patch.morvalen)
  return (await callServer(path, metadataAnswer, { method: 'POST', isRepeatable, body: { patch, goalId }, directory })).metadata
}

export function postArchiveRequest(directory: string, ids: string[], archivedAt: number, keptId?: string): Promise<ArchiveAnswer> {
  const body = { directory, ids, archivedAt, keptId }
  return callServer(`${sessions}/archive`, archiveAnswer, { method: 'POST', isRepeatable: true, body, directory })
}

export function postUnarchiveRequest(ids: string[], directory: string | null): Promise<UnarchiveAnswer> {
  return callServer(`${sessions}/unarchive`, unarchiveAnswer, { method: 'POST', isRepeatable: true, body: { ids }, directory })
}

// ---- operations that belong to one server

/** Without an expected server any will do. */
export function isRuntimeChanged(expectedRuntimeKey: string | null | undefined): boolean {
  return expectedRuntimeKey != null && expectedRuntimeKey !== getRuntimeKey()
}

export function assertExpectedRuntime(expectedRuntimeKey: string | null | undefined): void {
  if (isRuntimeChanged(expectedRuntimeKey)) throw runtimeChangedError()
}
