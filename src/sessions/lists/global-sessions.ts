import { create } from 'zustand'
import { bumpSyncCounter } from '../../lib/sync-counters'
import type { SessionRecord } from '../../runtime/opencode/records'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { SessionMutation } from '../../sync/neighbours'
import { readGlobalSessionsSnapshot, readManagedChatSessions } from '../../sync/session-list-storage'
import {
  applySessionLists,
  applySessionMutations,
  createSessionIndex,
  isArchived,
  protectMutatedSessions,
  type SessionIndex,
  type SessionLists,
} from './session-lists'
import { compareByActivity, markAsStored } from '../../sync/session-records'

export type GlobalSessionsStatus = 'idle' | 'loading' | 'ready' | 'error'

export type GlobalSessionsState = SessionIndex & {
  /** All sessions were listed at least once. Until then the lists may lack some. */
  hasLoaded: boolean
  /** Nothing is known yet: no visit has left a list behind, and the server has neither answered nor failed, nor taken too long. */
  isFirstListing: boolean
  /** The stored chats are in the lists. */
  managedChatsHydrated: boolean
  status: GlobalSessionsStatus
}

export type GlobalSessions = GlobalSessionsState & {
  applySessionMutations(mutations: readonly SessionMutation[]): void
  upsertSession(session: SessionRecord): void
  upsertSessions(sessions: readonly SessionRecord[]): void
  removeSessions(sessionIds: Iterable<string>): void
  archiveSessions(sessionIds: Iterable<string>, archivedAt?: number): void
  /** Replaces both lists. "ready" says that they are complete; without a status it stays as it is. */
  setSessionLists(lists: SessionLists, status?: GlobalSessionsStatus): void
  /** The folders of chats became known: only now can the stored chats be told apart. */
  rehydrateManagedChatSessions(): void
  resetForRuntimeSwitch(): void
}

/** Every session of the server, active or archived, in every folder. Loaded by load-sessions.ts. */
export const useGlobalSessions = create<GlobalSessions>()((set, get) => ({
  ...createInitialState(),

  applySessionMutations(mutations) {
    bumpSyncCounter('globalSessionPublications')
    set((state) => applySessionMutations(state, mutations))
  },

  upsertSession(session) {
    get().applySessionMutations([{ type: 'upsert', session }])
  },

  upsertSessions(sessions) {
    get().applySessionMutations(sessions.map((session) => ({ type: 'upsert', session })))
  },

  removeSessions(sessionIds) {
    get().applySessionMutations([...sessionIds].map((sessionId) => ({ type: 'remove', sessionId })))
  },

  archiveSessions(sessionIds, archivedAt = Date.now()) {
    const { entityById } = get()
    get().applySessionMutations(
      [...sessionIds].map((sessionId) => {
        const held = entityById.get(sessionId)
        // Of an unknown session a listing that is under way must not say that it is active.
        if (!held) return { type: 'remove', sessionId }
        const session = isArchived(held) ? held : { ...held, time: { ...held.time, archived: archivedAt } }
        return { type: 'upsert', session }
      }),
    )
  },

  setSessionLists(lists, status) {
    set((state) => {
      const applied = applySessionLists(state, lists)
      const hasLoaded = state.hasLoaded || status === 'ready'
      const isSame = hasLoaded === state.hasLoaded && !state.isFirstListing && (status ?? state.status) === state.status
      return isSame ? applied : { ...applied, hasLoaded, isFirstListing: false, status: status ?? state.status }
    })
  },

  rehydrateManagedChatSessions() {
    const state = get()
    if (state.managedChatsHydrated || state.hasLoaded) return
    const chats = readManagedChatSessions()
      .filter(({ id }) => !state.entityById.has(id))
      .map(markAsStored)
    const activeSessions = [...chats, ...state.activeSessions].sort(compareByActivity)
    const lists = protectMutatedSessions(state, { ...state, activeSessions }, 0)
    set({ ...applySessionLists(state, lists), managedChatsHydrated: true })
  },

  resetForRuntimeSwitch() {
    set(createInitialState())
  },
}))

function createInitialState(): GlobalSessionsState {
  // What the last visit left behind.
  const snapshot = readGlobalSessionsSnapshot()
  const chats = readManagedChatSessions()
  const chatIds = new Set(chats.map(({ id }) => id))
  const others = snapshot?.filter(({ id }) => !chatIds.has(id)) ?? []
  const stored = [...chats, ...others].map(markAsStored).sort(compareByActivity)
  return { ...createSessionIndex(stored), hasLoaded: false, isFirstListing: !snapshot, managedChatsHydrated: false, status: 'idle' }
}

registerRuntimeReset('caches', () => useGlobalSessions.getState().resetForRuntimeSwitch())
