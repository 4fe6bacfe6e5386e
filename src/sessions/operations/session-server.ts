import type { z } from 'zod'
import { archiveAnswer, metadataAnswer, unarchiveAnswer } from '../../contract/sessions'
import { getRuntimeKey } from '../../runtime/endpoint'
import { runtimeFetch } from '../../runtime/request'
import { runtimeChangedError } from '../../runtime/runtime-guard'

// The server's own calls for sessions. None of them rejects: a failure is told by its reason.

/** `status`: the server has answered, and refused. */
type Unavailable = { outcome: 'unavailable'; reason: string; cause?: unknown; status?: number }

export type SessionMetadataResponse = { outcome: 'updated'; metadata: Record<string, unknown> } | Unavailable
export type ArchiveResponse = { outcome: 'archived'; archived: { id: string; archivedAt: number }[]; failedIds: string[] } | Unavailable
export type UnarchiveResponse = { outcome: 'restored'; restored: string[]; failedIds: string[] } | Unavailable

export async function postSessionMetadataPatch(
  sessionId: string,
  patch: Record<string, unknown>,
  directory: string | null,
): Promise<SessionMetadataResponse> {
  const path = `/api/morvalen/sessions/${encodeURIComponent(sessionId)}/metadata`
  const answer = await post(path, { name: 'metadata', body: { patch }, directory, schema: metadataAnswer })
  return 'data' in answer ? { outcome: 'updated', ...answer.data } : answer
}

export async function postArchiveRequest(directory: string, ids: string[], archivedAt: number, keptId?: string): Promise<ArchiveResponse> {
  const body = { directory, ids, archivedAt, keptId }
  const answer = await post('/api/morvalen/sessions/archive', { name: 'archive', body, directory, schema: archiveAnswer })
  return 'data' in answer ? { outcome: 'archived', ...answer.data } : answer
}

export async function postUnarchiveRequest(ids: string[], directory: string | null): Promise<UnarchiveResponse> {
  const answer = await post('/api/morvalen/sessions/unarchive', { name: 'unarchive', body: { ids }, directory, schema: unarchiveAnswer })
  if (!('data' in answer)) return answer
  const { restored, failedIds } = answer.data
  return { outcome: 'restored', restored: restored.map(({ id }) => id), failedIds }
}

type Call<Schema extends z.ZodType> = { name: string; body: object; directory: string | null; schema: Schema }

async function post<Schema extends z.ZodType>(
  path: string,
  { name, body, directory, schema }: Call<Schema>,
): Promise<{ data: z.output<Schema> } | Unavailable> {
  const refuse = (reason: string, cause?: unknown): Unavailable => ({ outcome: 'unavailable', reason, cause })
  const headers = { 'content-type': 'application/json' }
  let response: Response
  try {
    response = await runtimeFetch(path, { method: 'POST', headers, body: JSON.stringify(body), directory })
  } catch (error) {
    return refuse(messageOf(error) || `${name} request failed`, error)
  }
  if (!response.ok) return { ...refuse(`${name} request failed with ${response.status}`), status: response.status }
  let answer: unknown
  try {
    answer = await response.json()
  } catch (error) {
    return refuse(messageOf(error) || `${name} response was not JSON`)
  }
  const parsed = schema.safeParse(answer)
  if (parsed.success) return { data: parsed.data }
  return refuse(`malformed ${name} response: ${parsed.error.issues[0]?.message ?? 'unknown shape'}`)
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : ''
}

// ---- operations that belong to one server

/** Without an expected server any will do. */
export function isRuntimeChanged(expectedRuntimeKey: string | null | undefined): boolean {
  return expectedRuntimeKey != null && expectedRuntimeKey !== getRuntimeKey()
}

export function assertExpectedRuntime(expectedRuntimeKey: string | null | undefined): void {
  if (isRuntimeChanged(expectedRuntimeKey)) throw runtimeChangedError()
}
