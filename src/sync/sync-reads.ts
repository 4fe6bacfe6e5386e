/*
 * Lookups for code that knows a session or message id but not its folder: the folder stores are
 * searched in turn and the first that fits answers. Statuses come from the activity store before
 * the folder stores are asked. The lookups read one moment's state; only the ready subscription
 * tells of later changes.
 */
import type { MessageRecord, PartRecord, SessionStatus } from '../runtime/opencode/records'
import type { ChildStoreState } from './directories/child-store'
import { getChildStoreRegistry } from './directories/child-store-registry'
import { followStream } from './events/event-followers'
import { useSessionStatusStore } from './activity/session-status-store'

// How code outside views reads the live copy.

function findState(isMeant: (state: ChildStoreState) => boolean): ChildStoreState | undefined {
  // Without a registry the loop runs over nothing, so callers get the same undefined as for an
  // unknown id.
  for (const store of getChildStoreRegistry()?.children.values() ?? []) {
    const state = store.getState()
    if (isMeant(state)) return state
  }
  return undefined
}

const noMessages: readonly MessageRecord[] = []

/** As far as they are loaded, oldest first. */
export function readSessionMessages(sessionId: string): readonly MessageRecord[] {
  return findState(({ message }) => message[sessionId] !== undefined)?.message[sessionId] ?? noMessages
}

export function readMessageParts(messageId: string): readonly PartRecord[] | undefined {
  return findState(({ part }) => part[messageId] !== undefined)?.part[messageId]
}

/** Undefined while nobody knows. */
export function getSessionStatusType(sessionId: string): SessionStatus['type'] | undefined {
  const { statusById, observedById } = useSessionStatusStore.getState()
  const active = statusById.get(sessionId)?.status.type
  if (active) return active
  const state = findState(({ session }) => session.some(({ id }) => id === sessionId))
  const isInvalid = state?.sessionStatusInvalidated?.[sessionId]
  const held = isInvalid ? undefined : state?.session_status[sessionId]?.type
  // An invalidated status does not count: unless the session was observed, the answer is
  // undefined, whereas a valid folder without an entry for it means idle.
  return held ?? ((state?.sessionStatusReady && !isInvalid) || observedById.has(sessionId) ? 'idle' : undefined)
}

/** Told of the server whose event stream stands. */
export function subscribeRuntimeReady(listener: (runtimeKey: string) => void): () => void {
  return followStream((change) => {
    if (change.type === 'connected') listener(change.runtimeKey)
  })
}
