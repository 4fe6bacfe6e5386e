import type { z } from 'zod'
import { type KnowledgeSummary, knowledgePinsSchema, knowledgeSummarySchema } from '../contract/session-knowledge'
import { getRuntimeKey } from '../runtime/endpoint'
import { runtimeFetch } from '../runtime/request'

// The notes, plans and memories that the server hands to the agent of a session. Nothing here rejects: a prompt goes out
// without them, too.

const emptySummary: KnowledgeSummary = { notes: [], plans: [], memory: { global: 0, project: 0 } }
const freshTime = 5_000

const cache = new Map<string, { readAt: number; summary: Promise<KnowledgeSummary> }>()

function cacheKey(directory: string, sessionId = ''): string {
  return [getRuntimeKey(), directory, sessionId].join('\0')
}

async function requestKnowledgeSummary(directory: string, sessionId?: string): Promise<KnowledgeSummary> {
  try {
    const response = await runtimeFetch('/api/session-knowledge/summary', { query: { directory, sessionId }, cache: 'no-store' })
    return response.ok ? knowledgeSummarySchema.parse(await response.json()) : emptySummary
  } catch {
    return emptySummary
  }
}

/** The same question within a few seconds is asked once. */
export function fetchSessionKnowledge(directory: string, sessionId?: string): Promise<KnowledgeSummary> {
  if (!directory) return Promise.resolve(emptySummary)
  const now = Date.now()
  const key = cacheKey(directory, sessionId)
  const held = cache.get(key)
  if (held && now - held.readAt < freshTime) return held.summary
  for (const [old, { readAt }] of cache) if (now - readAt >= freshTime) cache.delete(old)
  const summary = requestKnowledgeSummary(directory, sessionId)
  cache.set(key, { readAt: now, summary })
  return summary
}

/** Brings what the agent is told up to date, before a prompt. */
export async function syncSessionKnowledge(directory: string, sessionId: string): Promise<void> {
  if (directory && sessionId) await post('sync', directory, { directory, sessionId })
}

/** Answers everything that is pinned to the session then; null when the server did not take the change. */
export async function pinSessionKnowledgeItem(
  directory: string,
  sessionId: string,
  kind: 'note' | 'plan',
  id: string,
  pinned: boolean,
): Promise<z.output<typeof knowledgePinsSchema>['pins'] | null> {
  const answer = await post('pin', directory, { directory, sessionId, kind, id, pinned })
  return knowledgePinsSchema.safeParse(answer).data?.pins ?? null
}

async function post(call: 'sync' | 'pin', directory: string, body: { sessionId: string } & Record<string, unknown>): Promise<unknown> {
  cache.delete(cacheKey(directory, body.sessionId))
  try {
    const response = await runtimeFetch(`/api/session-knowledge/${call}`, {
      method: 'POST', isRepeatable: true, directory, headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body),
    })
    return response.ok && response.status !== 204 ? await response.json() : null
  } catch {
    return null
  }
}
