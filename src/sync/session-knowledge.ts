import { z } from 'zod'
import { knowledgePinsSchema } from '../contract/session-knowledge'
import { callServer } from '../runtime/call-server'

// The notes, plans and memories that the server hands to the agent of a session.

const path = '/api/session-knowledge'

/** Brings what the agent is told up to date, before a prompt. Never rejects: the prompt goes out without that, too. */
export async function syncSessionKnowledge(directory: string, sessionId: string): Promise<void> {
  if (!directory || !sessionId) return
  const body = { directory, sessionId }
  await callServer(`${path}/sync`, z.unknown(), { method: 'POST', isRepeatable: true, directory, body }).catch(() => {})
}

export async function pinSessionKnowledgeItem(
  directory: string,
  sessionId: string,
  kind: 'note' | 'plan',
  id: string,
  pinned: boolean,
): Promise<void> {
  const body = { directory, sessionId, kind, id, pinned }
  await callServer(`${path}/pin`, knowledgePinsSchema, { method: 'POST', isRepeatable: true, directory, body })
}
