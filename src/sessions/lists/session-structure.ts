import type { SessionRecord } from '../../runtime/opencode/records'
import { resolveSessionDirectory } from '../../sync/session-records'

type Ids = readonly string[]

/** The tree of the active sessions, and the folders they live in. Lists that did not change stay the same objects. */
export type SessionStructureIndex = {
  activeSessionIds: Ids
  activeRootIds: Ids
  activeChildrenByParentId: ReadonlyMap<string, Ids>
  activeIdsByDirectory: ReadonlyMap<string, Ids>
}

export type SessionChange = { sessionId: string; previous?: SessionRecord; next?: SessionRecord }

const kinds = ['all', 'roots', 'children', 'directories'] as const
type Kind = (typeof kinds)[number]

/** The lists that a session is in: none while it is archived. All sessions and the roots have one list each. */
function listsOf(session: SessionRecord | undefined): Partial<Record<Kind, string>> {
  if (!session || session.time.archived !== undefined) return {}
  const place = session.parentID ? { children: session.parentID } : { roots: '' }
  return { all: '', ...place, directories: resolveSessionDirectory(session) ?? undefined }
}

export function buildSessionStructure(sessions: readonly SessionRecord[]): SessionStructureIndex {
  const lists: Record<Kind, Map<string, string[]>> = { all: new Map(), roots: new Map(), children: new Map(), directories: new Map() }
  for (const session of sessions) {
    const places = listsOf(session)
    for (const kind of kinds) {
      const key = places[kind]
      if (key === undefined) continue
      const list = lists[kind].get(key)
      if (list) list.push(session.id)
      else lists[kind].set(key, [session.id])
    }
  }
  return {
    activeSessionIds: lists.all.get('') ?? [],
    activeRootIds: lists.roots.get('') ?? [],
    activeChildrenByParentId: lists.children,
    activeIdsByDirectory: lists.directories,
  }
}

/** By id, whether the list has it from now on; the latest change comes last. */
type ListChanges = Map<string, boolean>

/** Sessions that enter a list come first in it, the latest at the top. The same index when no session moved. */
export function updateSessionStructure(structure: SessionStructureIndex, changes: Iterable<SessionChange>): SessionStructureIndex {
  const changed: Record<Kind, Map<string, ListChanges>> = { all: new Map(), roots: new Map(), children: new Map(), directories: new Map() }
  const note = (kind: Kind, key: string | undefined, sessionId: string, isIn: boolean) => {
    if (key === undefined) return
    const list = changed[kind].get(key) ?? new Map()
    changed[kind].set(key, list)
    list.delete(sessionId)
    list.set(sessionId, isIn)
  }
  for (const { sessionId, previous, next } of changes) {
    const [before, after] = [listsOf(previous), listsOf(next)]
    for (const kind of kinds) {
      if (before[kind] === after[kind]) continue
      note(kind, before[kind], sessionId, false)
      note(kind, after[kind], sessionId, true)
    }
  }
  if (kinds.every((kind) => changed[kind].size === 0)) return structure
  return {
    activeSessionIds: changeList(structure.activeSessionIds, changed.all.get('')),
    activeRootIds: changeList(structure.activeRootIds, changed.roots.get('')),
    activeChildrenByParentId: changeLists(structure.activeChildrenByParentId, changed.children),
    activeIdsByDirectory: changeLists(structure.activeIdsByDirectory, changed.directories),
  }
}

function changeList(list: Ids, changes: ListChanges | undefined): Ids {
  if (!changes) return list
  const added = [...changes].flatMap(([id, isIn]) => (isIn ? id : [])).reverse()
  return [...added, ...(added.length === changes.size ? list : list.filter((id) => !changes.has(id)))]
}

function changeLists(lists: ReadonlyMap<string, Ids>, changes: ReadonlyMap<string, ListChanges>): ReadonlyMap<string, Ids> {
  if (changes.size === 0) return lists
  const changed = new Map(lists)
  for (const [key, listChanges] of changes) {
    const list = changeList(changed.get(key) ?? [], listChanges)
    if (list.length > 0) changed.set(key, list)
    else changed.delete(key)
  }
  return changed
}
