/*
 * Keeps one set of session ids that components and move operations share; each change puts a new
 * set in place of the old, and adding an id twice leaves a single entry.
 */
import { create } from 'zustand'

/** The sessions that are on their way to another folder. */
export const useSessionMoveStore = create<{ pendingSessionIds: ReadonlySet<string> }>()(() => ({ pendingSessionIds: new Set() }))

export function useSessionMoving(sessionId: string): boolean {
  return useSessionMoveStore(({ pendingSessionIds }) => pendingSessionIds.has(sessionId))
}

export function setSessionMovePending(sessionIds: readonly string[], isPending: boolean): void {
  useSessionMoveStore.setState(({ pendingSessionIds: held }) => ({
    pendingSessionIds: new Set(isPending ? [...held, ...sessionIds] : [...held].filter((id) => !sessionIds.includes(id))),
  }))
}
