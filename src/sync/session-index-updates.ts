import { getRuntimeKey } from '../runtime/endpoint'
import type { OpenCodeEvent, SessionPatch } from '../runtime/opencode/events'
import type { SessionRecord } from '../runtime/opencode/records'
import { isOnlyActivityTimeChange, isSameSessionRecord, mergeSessionRecords } from './session-records'
import { neighbour, type SessionMutation } from './neighbours'
import { applySessionPatch } from './events/record-patches'
import { isSameContent } from './same-content'
import { stripRevertSnapshot } from './directories/session-pages'

/**
 * Records that changed in nothing that lists show but the time of their last activity. A working session changes it all
 * the time, and the lists that are sorted by it should not move until it has settled.
 */
const deferred = new Map<string, { runtimeKey: string; session: SessionRecord }>()

/** What events told of sessions that the index does not hold yet: their listing may be on its way, and older. */
const unlisted = new Map<string, { runtimeKey: string; patches: SessionPatch[]; since: number }>()
const listingPause = 1_000
const longestListing = 60_000
let unlistedTimer: ReturnType<typeof setTimeout> | undefined

function keepForListing(sessionID: string, patch: SessionPatch): void {
  const runtimeKey = getRuntimeKey()
  const held = unlisted.get(sessionID)
  const kept = held?.runtimeKey === runtimeKey ? held : { runtimeKey, patches: [], since: Date.now() }
  unlisted.set(sessionID, { ...kept, patches: [...kept.patches, patch] })
  unlistedTimer ??= setTimeout(lookForUnlisted, listingPause)
}

function lookForUnlisted(): void {
  unlistedTimer = undefined
  for (const [id, { since, runtimeKey }] of unlisted) {
    if (runtimeKey !== getRuntimeKey() || Date.now() - since > longestListing) unlisted.delete(id)
  }
  const listed = [...unlisted.keys()].filter((id) => neighbour('sessionIndex')?.find(id))
  // A patch without content brings those that wait.
  applySessionEventsToIndex(listed.map((sessionID) => ({ type: 'session.patched', properties: { sessionID, patch: {} } })))
  if (unlisted.size > 0) unlistedTimer = setTimeout(lookForUnlisted, listingPause)
}

/** Keeps the index of all sessions in step with the events. */
export function applySessionEventsToIndex(events: readonly OpenCodeEvent[]): void {
  const index = neighbour('sessionIndex')
  if (!index) return
  const runtimeKey = getRuntimeKey()
  const changed = new Map<string, SessionRecord | null>()
  const mutations: SessionMutation[] = []
  const find = (id: string) => (changed.has(id) ? (changed.get(id) ?? undefined) : index.find(id))
  const upsert = (incoming: SessionRecord) => {
    const session = mergeSessionRecords(incoming, find(incoming.id))
    changed.set(session.id, session)
    mutations.push({ type: 'upsert', session })
  }

  for (const event of events) {
    switch (event.type) {
      case 'session.idle':
      case 'session.error': {
        const { sessionID } = event.properties
        const update = deferred.get(sessionID)
        deferred.delete(sessionID)
        const held = find(sessionID)
        if (update?.runtimeKey === runtimeKey && held && isOnlyActivityTimeChange(held, update.session)) upsert(update.session)
        break
      }
      case 'session.created': {
        const session = stripRevertSnapshot(event.properties.info)
        unlisted.delete(session.id)
        const held = find(session.id)
        if (!held || !isSameContent(held, session)) upsert(session)
        break
      }
      case 'session.revert.committed':
      case 'session.patched': {
        const { sessionID } = event.properties
        const patch = event.type === 'session.patched' ? event.properties.patch : { revert: null }
        const held = find(sessionID)
        if (!held) {
          keepForListing(sessionID, patch)
          break
        }
        const late = unlisted.get(sessionID)?.runtimeKey === runtimeKey ? unlisted.get(sessionID)!.patches : []
        unlisted.delete(sessionID)
        const latest = deferred.get(sessionID)
        // What waits was made from an older record when this window has changed the session since, by restoring it for instance.
        const base = latest?.runtimeKey === runtimeKey && differsLittle(held, latest.session) ? latest.session : held
        const session = stripRevertSnapshot([...late, patch].reduce(applyIndexSessionPatch, base))
        if (isSameContent(held, session)) break
        // The end of the run may have come together with what had to wait.
        if (differsLittle(held, session) && late.length === 0) deferred.set(sessionID, { runtimeKey, session })
        else {
          deferred.delete(sessionID)
          upsert(session)
        }
        break
      }
      case 'session.deleted': {
        const { sessionID } = event.properties
        deferred.delete(sessionID)
        unlisted.delete(sessionID)
        changed.set(sessionID, null)
        mutations.push({ type: 'remove', sessionId: sessionID })
      }
    }
  }
  if (mutations.length > 0) index.applySessionMutations(mutations)
}

function differsLittle(held: SessionRecord, next: SessionRecord): boolean {
  return isSameSessionRecord(held, next) || isOnlyActivityTimeChange(held, next)
}

/** As in the folders' stores, but a session leaves the archive only by its own event. */
function applyIndexSessionPatch(session: SessionRecord, patch: SessionPatch): SessionRecord {
  if (patch.time?.archived !== null) return applySessionPatch(session, patch)
  const { archived: _kept, ...time } = patch.time
  return applySessionPatch(session, { ...patch, time })
}
