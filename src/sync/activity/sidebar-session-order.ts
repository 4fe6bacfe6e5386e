/*
 * Sorts sessions for display and puts children directly behind their parent. The sort keys are
 * computed once per session, so that the pin check and the rank lookup don't run again at every
 * comparison. A list without parents and without a given structure is sorted flat. Otherwise
 * placeSessions divides the ids into roots and children, and a depth-first walk collects them in a
 * Set, which keeps the order and bars repeats.
 */
import { bumpSyncCounter } from '../../lib/sync-counters'
import type { SessionRecord } from '../../runtime/opencode/records'
import { sessionActivityTime } from '../session-records'
import type { SidebarRanks } from './sidebar-order-store'

type Structure = { rootIds: readonly string[]; childrenByParentId: ReadonlyMap<string, readonly string[]> }
type IsPinned = (session: SessionRecord) => boolean

/** Pinned sessions come first, then those that began or ended to work last, then those that were used last. */
export function compareSidebarSessions(one: SessionRecord, other: SessionRecord, isPinned: IsPinned, ranks: SidebarRanks): number {
  return compareKeys(sortKeys(one, isPinned, ranks), sortKeys(other, isPinned, ranks))
}

/**
 * `lifecycle` equals `fallback` for a session without a rank, so the two are compared on one
 * scale: a rank of 10 beats a last use at 9.
 */
type SortKeys = { session: SessionRecord; pinned: boolean; fallback: number; lifecycle: number; created: number }

function sortKeys(session: SessionRecord, isPinned: IsPinned, ranks: SidebarRanks): SortKeys {
  const {
    id,
    time: { created },
  } = session
  const pinned = isPinned(session)
  // A pinned session without a rank is placed by its creation, so using it again does not move it
  // among the pinned ones.
  const fallback = pinned ? created : sessionActivityTime(session)
  return { session, pinned, fallback, lifecycle: ranks.get(id) ?? fallback, created }
}

function compareKeys(one: SortKeys, other: SortKeys): number {
  // A difference of 0 passes the decision on to the next key, and the id settles what is left, so
  // the result does not depend on the order of the input. Ranks count only between sessions with
  // the same parent: a child with rank 8 goes before its sibling used at 3, but the rank is
  // ignored against a session elsewhere in the tree.
  return (
    Number(other.pinned) - Number(one.pinned) ||
    (one.session.parentID === other.session.parentID ? other.lifecycle - one.lifecycle : 0) ||
    other.fallback - one.fallback ||
    other.created - one.created ||
    one.session.id.localeCompare(other.session.id)
  )
}

/** The sessions as the sidebar lists them, each followed by its child sessions. Those whose parent is missing are roots. */
export function buildSidebarSessionOrder(
  sessions: readonly SessionRecord[],
  isPinned: IsPinned,
  ranks: SidebarRanks,
  structure?: Structure,
): SessionRecord[] {
  bumpSyncCounter('sidebarOrderBuilds')
  bumpSyncCounter('sidebarOrderMetadataEntries', sessions.length)
  // As a rule there is no tree to follow.
  if (!structure && !sessions.some(({ parentID }) => parentID)) {
    // The first map makes a new array, so the sort leaves the caller's list as it was.
    return sessions
      .map((session) => sortKeys(session, isPinned, ranks))
      .sort(compareKeys)
      .map(({ session }) => session)
  }
  const byId = new Map(sessions.map((session) => [session.id, session]))
  const keys = new Map(sessions.map((session) => [session.id, sortKeys(session, isPinned, ranks)]))
  // Sorts a copy, since the ids may belong to a list that is read-only. Each id must have its
  // keys, which holds because placeSessions passes on listed sessions only.
  const sorted = (ids: readonly string[]) => [...ids].sort((one, other) => compareKeys(keys.get(one)!, keys.get(other)!))

  const { roots, children } = placeSessions(byId, structure)
  const order = new Set<string>()
  const add = (ids: readonly string[]) => {
    for (const id of sorted(ids)) {
      // The id is noted before its children are visited. With a as the parent of b and b as the
      // parent of a, the walk stops here when it meets the first one again, instead of recursing
      // without end.
      if (order.has(id)) continue
      order.add(id)
      add(children.get(id) ?? [])
    }
  }
  add(roots)
  // Sessions that are each other's parents hang on no root.
  if (order.size < byId.size) add([...byId.keys()].filter((id) => !order.has(id)))
  return [...order].map((id) => byId.get(id)!)
}

function placeSessions(sessions: ReadonlyMap<string, SessionRecord>, structure?: Structure) {
  const roots = (structure?.rootIds ?? []).filter((id) => sessions.has(id))
  const children = new Map<string, string[]>()
  // The first place that a session gets is the one it keeps: as a root of the structure, then as a
  // child in it, and only then by its own parentID.
  const placed = new Set(roots)
  for (const [parentID, ids] of structure?.childrenByParentId ?? []) {
    // The children of a parent that is not listed stay unplaced here, so the loop below still
    // finds them a place.
    if (!sessions.has(parentID)) continue
    const own = ids.filter((id) => sessions.has(id) && !placed.has(id))
    children.set(parentID, own)
    for (const id of own) placed.add(id)
  }
  for (const { id, parentID } of sessions.values()) {
    if (placed.has(id)) continue
    if (!parentID || !sessions.has(parentID)) roots.push(id)
    else if (children.has(parentID)) children.get(parentID)!.push(id)
    else children.set(parentID, [id])
  }
  return { roots, children }
}
