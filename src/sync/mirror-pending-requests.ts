import { type ChildStore, subscribeFormChanges, subscribePermissionChanges } from './child-store'
import type { ChildStoreRegistry } from './child-store-registry'
import { globalFormSessionId } from './event-directory'
import { PendingRequestsDraft } from './pending-requests-store'

const mirrored = new WeakSet<object>()

/**
 * The folders' stores hold what is asked there, however it came in: by events, by a reading, or taken away by an action of
 * this window. The list of all folders follows them for as long as they live.
 */
export function mirrorPendingRequests(registry: ChildStoreRegistry): void {
  if (mirrored.has(registry)) return
  mirrored.add(registry)
  const followStores = () => {
    for (const [directory, store] of registry.children) {
      if (mirrored.has(store)) continue
      mirrored.add(store)
      const copy = () => {
        if (registry.getChild(directory) === store) copyRequests(directory, store)
      }
      subscribePermissionChanges(store, copy)
      subscribeFormChanges(store, copy)
    }
  }
  followStores()
  registry.subscribeRegistry(followStores)
}

function copyRequests(directory: string, store: ChildStore): void {
  const { permission, form } = store.getState()
  const draft = new PendingRequestsDraft()
  const known = [...draft.entries].flatMap(([id, entry]) => (entry.directory === directory ? id : []))
  for (const sessionId of new Set([...known, ...Object.keys(permission), ...Object.keys(form)])) {
    // Forms of no session are filed under one id in every folder.
    if (sessionId === globalFormSessionId) continue
    draft.replace(directory, sessionId, { permissions: permission[sessionId] ?? [], forms: form[sessionId] ?? [] })
  }
  draft.publish()
}
