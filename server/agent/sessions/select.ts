import type { ModelRef } from '@opencode/client'
import type { StoredSession } from './stored-session'

// A choice that changes nothing leaves no trace in the transcript. No choice at all keeps the present one.

export function selectAgent(session: StoredSession, agent: string | undefined): void {
  const previous = session.info.agent
  if (agent !== undefined && agent !== previous) session.emit('session.agent.selected', { agent, ...(previous && { previous }) })
}

export function selectModel(session: StoredSession, model: ModelRef | undefined): void {
  const previous = session.info.model
  if (!model || (previous && isSameModel(model, previous))) return
  session.emit('session.model.selected', { model, ...(previous && { previous }) })
}

function isSameModel(a: ModelRef, b: ModelRef): boolean {
  return a.id === b.id && a.providerID === b.providerID && a.variant === b.variant
}
