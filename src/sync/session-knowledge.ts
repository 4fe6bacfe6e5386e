import type { z } from 'zod'
import { knowledgePinsSchema } from '../contract/session-knowledge'
import { runtimeFetch } from '../runtime/request'

// The notes, plans and memories that the server hands to the agent of a session. Nothing here rejects: a prompt goes out
// without them, too.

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
  try {
    const response = await runtimeFetch(`/api/session-knowledge/${call}`, {
      method: 'POST', isRepeatable: true, directory, headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body),
    })
    return response.ok && response.status !== 204 ? await response.json() : null
  } catch {
    return null
  }
}
