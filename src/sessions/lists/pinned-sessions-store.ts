import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'

type PinnedSessionsState = {
  /** The keys of the pinned sessions; see `sessionPinKey`. */
  ids: ReadonlySet<string>
  /** As the server has them. */
  serverIds: ReadonlySet<string>
  /** Changes that are on their way to the server lie over its own. */
  pending: ReadonlyMap<string, boolean>
  setServerPins(keys: ReadonlySet<string>): void
  /** Null: the change has arrived or failed. */
  markSessionPinPending(key: string, isPinned: boolean | null): void
}

export const usePinnedSessionsStore = create<PinnedSessionsState>()((set) => ({
  ids: new Set(),
  serverIds: new Set(),
  pending: new Map(),

  setServerPins(serverIds) {
    set(({ pending }) => ({ serverIds, ids: overlay(serverIds, pending) }))
  },

  markSessionPinPending(key, isPinned) {
    set(({ pending: marks, serverIds }) => {
      const pending = new Map(marks)
      if (isPinned === null) pending.delete(key)
      else pending.set(key, isPinned)
      return { pending, ids: overlay(serverIds, pending) }
    })
  },
}))

function overlay(serverIds: ReadonlySet<string>, pending: ReadonlyMap<string, boolean>): ReadonlySet<string> {
  const ids = new Set(serverIds)
  for (const [key, isPinned] of pending) {
    if (isPinned) ids.add(key)
    else ids.delete(key)
  }
  return ids
}

/** Null when a part is missing. */
export function sessionPinKey(runtimeKey: string, directory: string | null | undefined, sessionId: string): string | null {
  const folder = normalizePath(directory)
  return runtimeKey && folder && sessionId ? JSON.stringify([runtimeKey, folder, sessionId]) : null
}

export function isSessionPinned(ids: ReadonlySet<string>, directory: string | null | undefined, sessionId: string): boolean {
  const key = sessionPinKey(getRuntimeKey(), directory, sessionId)
  return key !== null && ids.has(key)
}

/** Sessions that show only with another one have no place of their own to be pinned to. */
export function isUnpinnableSession(session: SessionRecord): boolean {
  return Boolean(session.parentID) || readMorvalenMetadata(session).kind === 'btw'
}
