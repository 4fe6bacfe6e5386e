/*
 * Keeps the index of sessions: two lists, active and archived, and the lookups derived from them.
 * Changes come in two ways. Single mutations go through `applySessionMutations`, which updates
 * just the affected parts and numbers each batch. A listing is merged with the held records by
 * `mergeListing`, corrected by `protectMutatedSessions` with the revision from when it began, and
 * then put in place by `applySessionLists`. The functions return new objects instead of altering
 * the state, and reuse held ones where nothing changed, so that identity can serve as a sign of
 * change.
 */
import type { SessionRecord } from '../../runtime/opencode/records'
import { isVSCodeWebView } from '../../runtime/platform'
import { chooseOverListed } from '../../sync/events/record-patches'
import type { SessionMutation } from '../../sync/neighbours'
import { isSameContent, keepIfSame } from '../../sync/same-content'
import { isInChatDirectory } from '../directories/chat-directories'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import {
  compareByActivity,
  isSameSessionList,
  isSameSessionRecord,
  mergeSessionRecords,
  resolveSessionDirectory,
} from '../../sync/session-records'
import { buildSessionStructure, type SessionChange, type SessionStructureIndex, updateSessionStructure } from './session-structure'

/** Where the findings of a review go: from the review to the session that it is about, or the other way round. */
export type ReviewTransferDirection = 'review-to-original' | 'original-to-review'

export type SessionLists = { activeSessions: readonly SessionRecord[]; archivedSessions: readonly SessionRecord[] }

/** Every session of the server, in all folders. The rest is derived from the two lists. */
export type SessionIndex = SessionLists & {
  /**
   * Holds active and archived sessions alike.
   */
  entityById: ReadonlyMap<string, SessionRecord>
  structure: SessionStructureIndex
  /** Active sessions. */
  sessionsByDirectory: ReadonlyMap<string, readonly SessionRecord[]>
  /**
   * Has entries for active sessions whose other half is active too.
   */
  reviewTransferBySessionId: ReadonlyMap<string, ReviewTransferDirection>
  /** Counts the changes made to single sessions, so that a listing can tell what is newer than itself. */
  mutationRevision: number
  /**
   * Removed sessions keep their entry; through it a late listing that still has them is kept from
   * bringing them back.
   */
  mutationRevisionBySessionId: ReadonlyMap<string, number>
}

/**
 * The presence of the time decides, not its value: 0 counts as archived too.
 */
export function isArchived({ time }: SessionRecord): boolean {
  return time.archived !== undefined
}

export function splitSessions(sessions: readonly SessionRecord[]): SessionLists {
  return {
    activeSessions: sessions.filter((session) => !isArchived(session)),
    archivedSessions: sessions.filter(isArchived),
  }
}

// ---- single sessions

export function applySessionMutations<State extends SessionIndex>(state: State, mutations: readonly SessionMutation[]): State {
  // Removals pass unchecked, as they carry an id and no folder. If nothing is left, the revision
  // does not rise either.
  const wanted = mutations.filter((mutation) => mutation.type === 'remove' || !isHiddenHere(mutation.session))
  if (wanted.length === 0) return state

  const mutationRevision = state.mutationRevision + 1
  const mutationRevisionBySessionId = new Map(state.mutationRevisionBySessionId)
  const entityById = new Map(state.entityById)
  const changes = new Map<string, SessionChange>()
  for (const mutation of wanted) {
    const sessionId = mutation.type === 'upsert' ? mutation.session.id : mutation.sessionId
    // Noted before the comparison below, so even a mutation that changes nothing guards its
    // session against an older listing.
    mutationRevisionBySessionId.set(sessionId, mutationRevision)
    const held = entityById.get(sessionId)
    const next = mutation.type === 'upsert' ? mergeSessionRecords(mutation.session, held) : undefined
    // Two undefined values are equal as well, so removing an unknown session ends here.
    if (held === next || (held && next && isSameSessionRecord(held, next))) continue
    if (next) entityById.set(sessionId, next)
    else entityById.delete(sessionId)
    // Several changes to one session become one, from the state before the batch to the last one.
    // Setting an existing key would leave it at its old place in the Map, so it is deleted first.
    // If `a` enters, then `b`, and `a` is changed again, the order is `b`, `a`, and `changeList`
    // puts `a` on top.
    const earlier = changes.get(sessionId)
    changes.delete(sessionId)
    changes.set(sessionId, { sessionId, previous: earlier ? earlier.previous : held, next })
  }
  const counted = { ...state, mutationRevision, mutationRevisionBySessionId }
  // The lists stay the same objects, and only the counters move on.
  if (changes.size === 0) return counted

  const activeSessions = changeList(state.activeSessions, changes, (session) => !isArchived(session))
  const structure = updateSessionStructure(state.structure, changes.values())
  // Reviews are told by their metadata, and a session that comes or goes may be the other half of one.
  const mayChangeReviews =
    structure !== state.structure ||
    [...changes.values()].some(({ previous, next }) => {
      return !isSameContent(previous?.metadata, next?.metadata)
    })
  return {
    ...counted,
    entityById,
    activeSessions,
    archivedSessions: changeList(state.archivedSessions, changes, isArchived),
    structure,
    sessionsByDirectory: changeDirectories(state.sessionsByDirectory, changes, { structure, entityById }),
    reviewTransferBySessionId: mayChangeReviews
      ? findReviewTransfers(activeSessions, structure, state.reviewTransferBySessionId)
      : state.reviewTransferBySessionId,
  }
}

/** What enters the list comes first, the latest at the top; the rest keeps its place. */
function changeList(
  list: readonly SessionRecord[],
  changes: ReadonlyMap<string, SessionChange>,
  belongs: (session: SessionRecord) => boolean,
): readonly SessionRecord[] {
  const isIn = (session: SessionRecord | undefined) => session !== undefined && belongs(session)
  // A session concerns this list if it was in it or is in it now. Archiving concerns both lists:
  // it leaves one and enters the other.
  const concerned = [...changes.values()].filter(({ previous, next }) => isIn(previous) || isIn(next))
  if (concerned.length === 0) return list
  // Collects the entering sessions; reversing puts the latest change first.
  const changed = concerned.flatMap(({ previous, next }) => (next && isIn(next) && !isIn(previous) ? next : [])).reverse()
  // Most often a single session is new, and the list may be long.
  if (changed.length === concerned.length) return [...changed, ...list]
  // Sessions that stay are replaced where they stand, and those that left are skipped. Archiving
  // `b` in `a,b,c` gives `a,c`. Entering ones are not in the old list, so none is added twice.
  for (const session of list) {
    const change = changes.get(session.id)
    if (!change) changed.push(session)
    else if (change.next && isIn(change.next)) changed.push(change.next)
  }
  return changed
}

function changeDirectories(
  held: SessionIndex['sessionsByDirectory'],
  changes: ReadonlyMap<string, SessionChange>,
  { structure, entityById }: Pick<SessionIndex, 'structure' | 'entityById'>,
): SessionIndex['sessionsByDirectory'] {
  // Both versions count: a session that moves from `/p` to `/q` changes the lists of both folders.
  const versions = [...changes.values()].flatMap(({ previous, next }) => [previous, next])
  const touched = new Set(
    versions.flatMap((session) => {
      // An archived version stands in no folder list and so touches none.
      return session && !isArchived(session) ? (resolveSessionDirectory(session) ?? []) : []
    }),
  )
  if (touched.size === 0) return held
  const changed = new Map(held)
  for (const directory of touched) {
    // Reads the updated structure and entities, so both must be finished before this runs. A
    // folder that the structure no longer knows loses its entry.
    const sessions = structure.activeIdsByDirectory.get(directory)?.flatMap((id) => entityById.get(id) ?? [])
    if (sessions) changed.set(directory, sessions)
    else changed.delete(directory)
  }
  return changed
}

/** Sessions whose review is at hand, too. */
function findReviewTransfers(
  activeSessions: readonly SessionRecord[],
  { activeSessionIds }: SessionStructureIndex,
  held: SessionIndex['reviewTransferBySessionId'] = new Map(),
): SessionIndex['reviewTransferBySessionId'] {
  const transfers = new Map<string, ReviewTransferDirection>()
  for (const session of activeSessions) {
    const { kind, originalSessionID, reviewSessionID } = readMorvalenMetadata(session)
    if (kind === 'review') {
      // A link in the metadata is not enough: its target must be active, or there is nowhere to
      // transfer to.
      if (originalSessionID && activeSessionIds.includes(originalSessionID)) transfers.set(session.id, 'review-to-original')
    } else if (reviewSessionID && activeSessionIds.includes(reviewSessionID)) transfers.set(session.id, 'original-to-review')
  }
  // With equal sizes, finding each new entry among the held ones proves the maps equal, and the
  // held one is returned to keep its identity.
  const isSame = transfers.size === held.size && [...transfers].every(([id, direction]) => held.get(id) === direction)
  return isSame ? held : transfers
}

/** The editor shows the sessions of its own folders only. */
function isHiddenHere(session: SessionRecord): boolean {
  return isVSCodeWebView() && isInChatDirectory(session.directory)
}

// ---- whole lists

/** Keeps every object whose content is the same, down to the state itself. */
export function applySessionLists<State extends SessionIndex>(state: State, lists: SessionLists): State {
  // The mutation counters are left alone throughout: a listing is no change to a single session.
  const activeSessions = keepList(state.activeSessions, lists.activeSessions)
  const archivedSessions = keepList(state.archivedSessions, lists.archivedSessions)
  const isActiveSame = activeSessions === state.activeSessions
  if (isActiveSame && archivedSessions === state.archivedSessions) return state
  const entityById = new Map([...activeSessions, ...archivedSessions].map((session) => [session.id, session]))
  // Archived sessions have no part in the structure, folders or reviews, so these can stay when
  // only the archive differs.
  if (isActiveSame) return { ...state, archivedSessions, entityById }
  return { ...state, archivedSessions, entityById, ...indexActiveSessions(activeSessions, state.reviewTransferBySessionId) }
}

function keepList(held: readonly SessionRecord[], next: readonly SessionRecord[]): readonly SessionRecord[] {
  // Hidden sessions are taken out before the comparison; otherwise their presence in a listing
  // would make the lists differ each time.
  const shown = next.filter((session) => !isHiddenHere(session))
  return isSameSessionList(held, shown) ? held : shown
}

/**
 * Builds in one pass what `applySessionMutations` keeps up step by step; both must lead to the
 * same index. Passing the held transfers lets an equal map keep its identity.
 */
function indexActiveSessions(activeSessions: readonly SessionRecord[], transfers?: SessionIndex['reviewTransferBySessionId']) {
  const structure = buildSessionStructure(activeSessions)
  const sessionsByDirectory = new Map<string, SessionRecord[]>()
  for (const session of activeSessions) {
    const directory = resolveSessionDirectory(session)
    // Such a session remains in the active list but is found under no folder.
    if (!directory) continue
    const list = sessionsByDirectory.get(directory)
    if (list) list.push(session)
    else sessionsByDirectory.set(directory, [session])
  }
  const reviewTransferBySessionId = findReviewTransfers(activeSessions, structure, transfers)
  return { activeSessions, structure, sessionsByDirectory, reviewTransferBySessionId }
}

/**
 * Expects active sessions: they are neither split nor filtered here.
 */
export function createSessionIndex(activeSessions: readonly SessionRecord[]): SessionIndex {
  return {
    ...indexActiveSessions(activeSessions),
    archivedSessions: [],
    entityById: new Map(activeSessions.map((session) => [session.id, session])),
    mutationRevision: 0,
    mutationRevisionBySessionId: new Map(),
  }
}

// ---- what a listing answered

/**
 * The lists after a listing: its records take the place of the held ones, and of the others those stay that the listing
 * could not know.
 */
export function mergeListing(
  state: SessionIndex,
  listed: readonly SessionRecord[],
  isKept: (session: SessionRecord) => boolean,
): SessionLists {
  const listedIds = new Set(listed.map(({ id }) => id))
  const merged = listed.map((session) => {
    const held = state.entityById.get(session.id)
    // The listed record wins, and the held one fills its gaps.
    const next = mergeSessionRecords(session, held)
    return held && isSameSessionRecord(held, next) ? keepIfSame(held, next) : next
  })
  // Anything held that the listing lacks is dropped unless `isKept` speaks for it.
  const others = [...state.activeSessions, ...state.archivedSessions].filter((held) => !listedIds.has(held.id) && isKept(held))
  return splitSessions([...merged, ...others].sort(compareByActivity))
}

/** Sessions that were changed or removed after `revision` stay as they are now: the listing is older than that. */
export function protectMutatedSessions(state: SessionIndex, lists: SessionLists, revision: number): SessionLists {
  // With `revision` 4, a session changed at 5 is protected and one changed at 4 is not. The caller
  // must therefore note the revision before it asks for the listing.
  const mutated = new Set([...state.mutationRevisionBySessionId].flatMap(([id, changedAt]) => (changedAt > revision ? id : [])))
  if (mutated.size === 0) return lists
  const protect = (listed: readonly SessionRecord[], held: readonly SessionRecord[]) => {
    const own = new Map(held.filter(({ id }) => mutated.has(id)).map((session) => [session.id, session]))
    // An unchanged session passes as listed. A mutated one is settled against the version held in
    // this same list; if there is none, it was removed or has moved to the other list, and is
    // dropped.
    const kept = listed.flatMap((session) => {
      if (!mutated.has(session.id)) return session
      const version = own.get(session.id)
      // Taken out once used, so that the leftovers are just the sessions that the listing did not
      // have in this list.
      own.delete(session.id)
      return version ? chooseOverListed(version, session) : []
    })
    // The leftovers, such as sessions created or archived since, go to the front.
    return [...own.values(), ...kept]
  }
  return {
    activeSessions: protect(lists.activeSessions, state.activeSessions),
    archivedSessions: protect(lists.archivedSessions, state.archivedSessions),
  }
}

/** Adds sessions that somebody knows of and neither list holds. */
export function addMissingSessions(lists: SessionLists, sessions: readonly SessionRecord[]): SessionLists {
  // Ids of both lists count, so an archived session is not added again as an active one.
  const known = new Set([...lists.activeSessions, ...lists.archivedSessions].map(({ id }) => id))
  const missing = sessions.filter(({ id }) => !known.has(id))
  // New ones go to the end without sorting; if none is missing, the given object itself is
  // returned.
  return missing.length > 0 ? { ...lists, activeSessions: [...lists.activeSessions, ...missing] } : lists
}
