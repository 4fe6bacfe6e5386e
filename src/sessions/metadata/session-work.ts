import type { SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata, withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from './session-metadata'

// People mark the sessions whose work is not finished yet; the sidebar keeps those in sight.

type Metadata = Record<string, unknown>
export type SessionWorkState = 'open' | 'done'

export function isSessionInWork(session: Pick<SessionRecord, 'metadata'>): boolean {
  return readMorvalenMetadata(session).work?.state === 'open'
}

/** What the server noted after a turn counts until the next one has ended. */
export function isOfLastTurn(note: { generatedAt: number } | undefined, { time }: Pick<SessionRecord, 'time'>): boolean {
  return note !== undefined && note.generatedAt >= (time.idle ?? 0)
}

export function isSessionSuggestedDone(session: Pick<SessionRecord, 'metadata' | 'time'>): boolean {
  const { verdict } = readMorvalenMetadata(session)
  return isSessionInWork(session) && verdict?.done === true && isOfLastTurn(verdict, session)
}

/** The last turn has finished something that can be looked through. */
export function isSessionReviewOfferable(session: Pick<SessionRecord, 'metadata' | 'time'>): boolean {
  const { verdict } = readMorvalenMetadata(session)
  return verdict?.review === true && isOfLastTurn(verdict, session)
}

function applyWorkState(metadata: Metadata, state: SessionWorkState, time: number): Metadata {
  const { work } = readMorvalenMetadata({ metadata })
  if (work?.state === state) return metadata
  return withMorvalenMetadata(metadata, {
    work: state === 'open' ? { state, openedAt: time, openedBy: 'user' } : { ...work, state, doneAt: time },
  })
}

/** Rejects when the server refuses. */
export async function setSessionWorkState(sessionId: string, directory: string | null, state: SessionWorkState): Promise<void> {
  await updateSessionMetadata(sessionId, directory, (metadata) => applyWorkState(metadata, state, Date.now()))
}
