import type { SessionRecord } from '../../runtime/opencode/records'
import type { NewSessionDraft } from '../session-ui-store'

type Started = Pick<SessionRecord, 'directory'>

const listeners = new Set<(session: Started) => void>()

/** For views that must show a session as soon as the user has started it here. */
export function onSessionStarted(listener: (session: Started) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function tellSessionStarted(session: Started): void {
  for (const listener of listeners) listener(session)
}

let listStarting = (): readonly NewSessionDraft[] => []

/** Tells which drafts were sent and are no session yet: entered by the outbox. */
export function registerStartingDrafts(list: typeof listStarting): void {
  listStarting = list
}

export function isDraftStarting(isMeant: (draft: NewSessionDraft) => boolean): boolean {
  return listStarting().some(isMeant)
}
