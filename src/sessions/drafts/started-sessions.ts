import type { SessionRecord } from '../../runtime/opencode/records'

const listeners = new Set<(session: SessionRecord) => void>()

/** For views that must show a session as soon as the user has started it here. */
export function onSessionStarted(listener: (session: SessionRecord) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function tellSessionStarted(session: SessionRecord): void {
  for (const listener of listeners) listener(session)
}
