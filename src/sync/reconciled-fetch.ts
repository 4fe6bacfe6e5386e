/*
 * Corrects what a fetch answers by what happened to the store while it ran. Each function listens
 * to the store's events from before the request starts until it has ended, collects what they say,
 * and lays that over the answer. Statuses and pending requests are also compared with the store as
 * it was before and after, which catches changes that no event announced. The corrected answer is
 * returned; writing it to the store is left to the caller.
 */
import type { OpenCodeEvent, SessionPatch } from '../runtime/opencode/events'
import type { FormRequest, PermissionRequest, SessionRecord, SessionStatus } from '../runtime/opencode/records'
import { type ChildStore, type ChildStoreState, observeStoreActivity } from './directories/child-store'
import { compareIds } from './messages/message-order'
import { applySessionPatch } from './events/record-patches'

// While something is read, events go on changing it. The answer is corrected by what happened meanwhile, so that it never
// takes a newer event back.

async function observeDuring<Answer>(
  store: ChildStore,
  fetch: () => Promise<Answer>,
  see: (event: OpenCodeEvent) => void,
): Promise<Answer> {
  // Must come before the fetch is called: an event between the two would be in neither the answer
  // nor the notes.
  const stop = observeStoreActivity(store, see)
  try {
    return await fetch()
  } finally {
    // Also after a failed fetch, whose error goes on to the caller.
    stop()
  }
}

/** The session that the event takes out of the store. */
function removedSession(event: OpenCodeEvent): string | null {
  if (event.type === 'session.deleted') return event.properties.sessionID
  // Only a number archives. A patch that changes other times, or clears this one, leaves the
  // session in the store.
  const isArchived = event.type === 'session.patched' && typeof event.properties.patch.time?.archived === 'number'
  return isArchived ? event.properties.sessionID : null
}

/** Also right for sessions that the store does not hold yet, whose events would else be lost. */
export async function fetchSessionsReconciled(store: ChildStore, fetch: () => Promise<SessionRecord[]>): Promise<SessionRecord[]> {
  const patches = new Map<string, SessionPatch[]>()
  const deleted = new Set<string>()
  // Appends, as the patches of a session have to be applied in the order in which they came.
  const note = (id: string, patch: SessionPatch) => patches.set(id, [...(patches.get(id) ?? []), patch])
  const sessions = await observeDuring(store, fetch, (event) => {
    // Every patch is kept, also for ids that may not be in the answer; those are simply not used.
    if (event.type === 'session.patched') note(event.properties.sessionID, event.properties.patch)
    else if (event.type === 'session.revert.committed') note(event.properties.sessionID, { revert: null })
    else if (event.type === 'session.deleted') deleted.add(event.properties.sessionID)
  })
  // Deletion outweighs patches. For the others the fetched record is the start and each patch
  // builds on the result of the one before: a title from the first and an outcome from the second
  // both end up in the session.
  return sessions.filter(({ id }) => !deleted.has(id)).map((session) => (patches.get(session.id) ?? []).reduce(applySessionPatch, session))
}

/** The sessions whose status an event told while the answer was on its way: of them it says nothing new. */
export async function fetchWhileWatchingStatuses<Answer>(
  store: ChildStore,
  fetch: () => Promise<Answer>,
): Promise<{ answer: Answer; told: ReadonlySet<string> }> {
  // Only the ids are collected. The answer is returned unchanged, and the caller decides what to
  // do with the sessions named here.
  const told = new Set<string>()
  const answer = await observeDuring(store, fetch, (event) => {
    if (/^session\.(status|idle|error|deleted)$/.test(event.type)) told.add((event.properties as { sessionID: string }).sessionID)
  })
  return { answer, told }
}

/**
 * Fetched statuses, overruled first by changes seen in the store and then by events. With the
 * answer busy and an idle event meanwhile, the result is idle.
 */
export async function fetchSessionStatusesReconciled(
  store: ChildStore,
  fetch: () => Promise<Record<string, SessionStatus>>,
): Promise<Record<string, SessionStatus>> {
  const before = store.getState().session_status
  // Null stands for a session whose status has to go, which differs from an id that is missing
  // here: of that one nothing was heard.
  const told = new Map<string, SessionStatus | null>()
  // Spread into a new object, so the corrections below do not alter what the fetch returned.
  const statuses = {
    ...(await observeDuring(store, fetch, (event) => {
      const removed = removedSession(event)
      // Comes first because an archiving arrives as an ordinary patch, and because a removed
      // session gets no status at all.
      if (removed) told.set(removed, null)
      else if (event.type === 'session.status') told.set(event.properties.sessionID, event.properties.status)
      else if (event.type === 'session.idle' || event.type === 'session.error') told.set(event.properties.sessionID, { type: 'idle' })
    })),
  }
  const held = store.getState().session_status
  // Ids from both sides, since a status may have been added or removed. One that was held before
  // and is gone now is told as null and drops out of the answer.
  for (const id of new Set([...Object.keys(before), ...Object.keys(held)])) {
    // An event has precedence over the comparison. The comparison is by identity, so an equal
    // status in a new object counts as a change.
    if (held[id] !== before[id] && !told.has(id)) told.set(id, held[id] ?? null)
  }
  for (const [id, status] of told) {
    if (status) statuses[id] = status
    else delete statuses[id]
  }
  return statuses
}

type Request = PermissionRequest | FormRequest
type Requests<Kind extends Request> = Record<string, Kind[]>

/** `readEvent` tells what an event does to a request of this kind: adds it, or settles it with null. */
export async function fetchPendingRequestsReconciled<Kind extends Request>(
  store: ChildStore,
  selectHeld: (state: ChildStoreState) => Requests<Kind>,
  fetch: () => Promise<readonly Kind[]>,
  readEvent: (event: OpenCodeEvent) => { id: string; request: Kind | null } | null,
): Promise<Requests<Kind>> {
  // Taken before the fetch; without it a request that was answered meanwhile could not be told
  // from one the store had not known.
  const before = byId(selectHeld(store.getState()))
  const told = new Map<string, Kind | null>()
  const removedSessions = new Set<string>()
  const fetched = await observeDuring(store, fetch, (event) => {
    const removed = removedSession(event)
    const change = readEvent(event)
    // The removal of a session settles all its requests at once, so such an event is not also
    // noted as a change to a single one.
    if (removed) removedSessions.add(removed)
    else if (change) told.set(change.id, change.request)
  })
  const held = byId(selectHeld(store.getState()))
  const requests = new Map(fetched.map((request) => [request.id, request]))
  // Held before and gone now means settled here, even if the server still listed it.
  for (const id of before.keys()) if (!held.has(id)) requests.delete(id)
  // Added or replaced during the fetch, so the store's version is the newer one. An unchanged
  // request is left as the server told it.
  for (const [id, request] of held) if (before.get(id) !== request) requests.set(id, request)
  // Events come last and decide. A request that was both asked and settled during the fetch is in
  // neither snapshot; only its null here removes it from the answer.
  for (const [id, request] of told) {
    if (request) requests.set(id, request)
    else requests.delete(id)
  }

  const bySession: Requests<Kind> = {}
  // Requests added from the store or from events stand at the end of the map, so the order by id
  // is made anew before they are grouped.
  for (const request of [...requests.values()].sort((one, other) => compareIds(one.id, other.id))) {
    // Requests without a session have no key to be filed under and are left out.
    if (request.sessionID && !removedSessions.has(request.sessionID)) (bySession[request.sessionID] ??= []).push(request)
  }
  return bySession
}

/**
 * Drops the grouping by session, so that a request can be looked up by its own id.
 */
function byId<Kind extends Request>(requests: Requests<Kind>): Map<string, Kind> {
  return new Map(
    Object.values(requests)
      .flat()
      .map((request) => [request.id, request]),
  )
}
