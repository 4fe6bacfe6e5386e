import type { SessionRecord, SessionStatus } from '../runtime/opencode/records'
import { bumpSyncCounter } from '../lib/sync-counters'
import type { ChildStoreState } from './directories/child-store'
import { type ChildStoreRegistry, getChildStoreRegistry } from './directories/child-store-registry'
import { sortedSearch } from './messages/message-order'

export type GlobalSessionIndex = {
  sessions: ReadonlyMap<string, SessionRecord>
  directories: ReadonlyMap<string, string>
}

let built: { registry: ChildStoreRegistry | null; lists: SessionRecord[][]; index: GlobalSessionIndex } = {
  registry: null, lists: [], index: { sessions: new Map(), directories: new Map() },
}

/** Every session that the folders' stores hold, and its folder. Built anew only when one of the lists changed. */
export function getGlobalSessionIndex(): GlobalSessionIndex {
  const registry = getChildStoreRegistry()
  if (!registry) return built.index
  const lists = [...registry.children.values()].map((store) => store.getState().session)
  const isSameList = lists.length === built.lists.length && lists.every((list, index) => list === built.lists[index])
  const isSame = isSameList && built.registry === registry
  if (isSame) return built.index

  const sessions = new Map<string, SessionRecord>()
  const directories = new Map<string, string>()
  for (const [directory, store] of registry.children) {
    for (const session of store.getState().session) {
      sessions.set(session.id, session)
      directories.set(session.id, directory)
    }
  }
  built = { registry, lists, index: { sessions, directories } }
  return built.index
}

/** The status of every session. Where several stores know one, the store with the newest record of it counts. */
export function aggregateSessionStatuses(states: readonly ChildStoreState[]): Record<string, SessionStatus> {
  const statuses: Record<string, SessionStatus> = {}
  const updatedAt: Record<string, number> = {}
  for (const { session, session_status } of states) {
    for (const [id, status] of Object.entries(session_status)) {
      bumpSyncCounter('statusAggregationCandidates')
      const { found, index } = sortedSearch(session, id)
      const time = found ? session[index]!.time.updated : -1
      if (id in statuses && time <= updatedAt[id]!) continue
      statuses[id] = status
      updatedAt[id] = time
    }
  }
  return statuses
}
