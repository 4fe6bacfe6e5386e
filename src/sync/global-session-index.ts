import { normalizePath } from '../lib/paths'
import type { SessionRecord } from '../runtime/opencode/records'
import { type ChildStoreRegistry, getChildStoreRegistry } from './directories/child-store-registry'

export type GlobalSessionIndex = {
  sessions: ReadonlyMap<string, SessionRecord>
  directories: ReadonlyMap<string, string>
}

let built: { registry: ChildStoreRegistry | null; lists: SessionRecord[][]; index: GlobalSessionIndex } = {
  registry: null,
  lists: [],
  index: { sessions: new Map(), directories: new Map() },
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
      // One that has moved may have been read once more for its former folder, and stays there as it was then.
      if (sessions.has(session.id) && normalizePath(session.directory) !== directory) continue
      sessions.set(session.id, session)
      directories.set(session.id, directory)
    }
  }
  built = { registry, lists, index: { sessions, directories } }
  return built.index
}
