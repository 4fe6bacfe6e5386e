import type { FormRequest, PermissionRequest } from '../../runtime/opencode/records'
import { type ChildStore, type ChildStoreState, subscribeFormChanges, subscribePermissionChanges } from '../directories/child-store'
import type { ChildStoreRegistry } from '../directories/child-store-registry'
import { globalFormSessionId } from '../events/event-directory'
import { compareIds } from '../messages/message-order'
import { keepIfSame, withoutKeys } from '../same-content'
import { PendingRequestsDraft, type PendingRequestsState, usePendingRequestsStore } from './pending-requests-store'

type Held = Pick<ChildStoreState, 'permission' | 'form'>

const mirrored = new WeakSet<object>()

/**
 * The folders' stores hold what is asked there, however it came in: by events, by a reading, or taken away by an action of
 * this window. The list of all folders follows their changes for as long as they live. It often knows of a request before its
 * folder is read: until then the store has it from there, so that the question comes with the chat.
 */
export function mirrorPendingRequests(registry: ChildStoreRegistry): void {
  if (mirrored.has(registry)) return
  mirrored.add(registry)
  const followStores = () => {
    for (const [directory, store] of registry.children) {
      if (mirrored.has(store)) continue
      mirrored.add(store)
      followStore(directory, store, () => registry.getChild(directory) === store)
    }
  }
  followStores()
  registry.subscribeRegistry(followStores)
}

function followStore(directory: string, store: ChildStore, isInUse: () => boolean): void {
  let copied: Held = { permission: {}, form: {} }
  const copy = () => {
    const before = copied
    copied = store.getState()
    if (isInUse()) copyChanges(directory, before, copied)
  }
  subscribePermissionChanges(store, copy)
  subscribeFormChanges(store, copy)

  const stopAdopting = usePendingRequestsStore.subscribe(({ bySession }, before) => {
    if (!isInUse() || store.getState().status === 'complete') stopAdopting()
    else if (bySession !== before.bySession) adoptChanges(directory, store, before.bySession, bySession)
  })
  adoptChanges(directory, store, new Map(), usePendingRequestsStore.getState().bySession)
}

type Entries = PendingRequestsState['bySession']

function adoptChanges(directory: string, store: ChildStore, before: Entries, after: Entries): void {
  const changed = [...new Set([...before.keys(), ...after.keys()])].filter((id) => {
    return before.get(id) !== after.get(id) && (after.get(id) ?? before.get(id))?.directory === directory
  })
  if (changed.length === 0) return
  const held = store.getState()
  const replace = <Request>(lists: Record<string, Request[]>, find: (id: string) => readonly Request[] | undefined) => {
    const own = changed.flatMap((id): [string, Request[]][] => (find(id)?.length ? [[id, [...find(id)!]]] : []))
    return keepIfSame(lists, { ...withoutKeys(lists, changed), ...Object.fromEntries(own) })
  }
  const permission = replace(held.permission, (id) => after.get(id)?.permissions)
  const form = replace(held.form, (id) => after.get(id)?.forms)
  if (permission !== held.permission || form !== held.form) store.setState({ permission, form })
}

/** A store that has not read its folder knows only of what it heard: what it never held is not its to take away. */
function copyChanges(directory: string, before: Held, after: Held): void {
  const draft = new PendingRequestsDraft()
  const sessionIds = new Set([before.permission, after.permission, before.form, after.form].flatMap((map) => Object.keys(map)))
  // Forms of no session are filed under one id in every folder.
  sessionIds.delete(globalFormSessionId)
  for (const id of sessionIds) {
    if (before.permission[id] === after.permission[id] && before.form[id] === after.form[id]) continue
    const held = draft.current(id)
    draft.replace(directory, id, {
      permissions: followChange<PermissionRequest>(held?.permissions, before.permission[id], after.permission[id]),
      forms: followChange<FormRequest>(held?.forms, before.form[id], after.form[id]),
    })
  }
  draft.publish()
}

function followChange<Request extends { id: string }>(
  held: readonly Request[] = [],
  before: readonly Request[] = [],
  after: readonly Request[] = [],
): readonly Request[] {
  if (before === after) return held
  const known = new Set([...before, ...after].map(({ id }) => id))
  return [...held.filter(({ id }) => !known.has(id)), ...after].sort((one, other) => compareIds(one.id, other.id))
}
