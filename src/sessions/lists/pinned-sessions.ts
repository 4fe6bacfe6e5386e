/*
 * Reads the pins out of the listed sessions' metadata and hands their keys to the pin store, once
 * at load and again whenever one of the two session lists is replaced. A change by the user goes
 * the other way, into the metadata on the server, without touching the store here.
 */
import { getRuntimeKey } from '../../runtime/endpoint'
import { useGlobalSessions } from './global-sessions'
import { readMorvalenMetadata, withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { sessionPinKey, usePinnedSessionsStore } from './pinned-sessions-store'
import type { SessionLists } from './session-lists'
import { updateSessionMetadata } from '../metadata/session-metadata'

// The server keeps pins in the metadata of the sessions: every window has the same.

function readPins({ activeSessions, archivedSessions }: SessionLists): Set<string> {
  const runtimeKey = getRuntimeKey()
  const pinned = [activeSessions, archivedSessions].flatMap((list) => list.filter((session) => readMorvalenMetadata(session).pinned))
  // A session without a usable folder yields a null key, which `?? []` makes flatMap drop.
  return new Set(pinned.flatMap(({ directory, id }) => sessionPinKey(runtimeKey, directory, id) ?? []))
}

function followPins(lists: SessionLists): void {
  const pins = readPins(lists)
  const { serverIds, setServerPins } = usePinnedSessionsStore.getState()
  // Equal sizes and no strange key mean equal sets; the store then keeps its `ids` object.
  const isSame = pins.size === serverIds.size && [...pins].every((key) => serverIds.has(key))
  if (!isSame) setServerPins(pins)
}

followPins(useGlobalSessions.getState())
useGlobalSessions.subscribe((state, previous) => {
  if (state.activeSessions !== previous.activeSessions || state.archivedSessions !== previous.archivedSessions) followPins(state)
})

/** Answers whether the server took the change. Rejects when it can't be reached or refuses. */
export async function setSessionPinOnServer(sessionId: string, directory: string | null, isPinned: boolean): Promise<boolean> {
  const session = await updateSessionMetadata(sessionId, directory, (metadata) => {
    return withMorvalenMetadata(metadata, { pinned: isPinned ? true : undefined })
  })
  // A missing flag counts as false, so a successful unpinning also answers true.
  return Boolean(readMorvalenMetadata(session).pinned) === isPinned
}
