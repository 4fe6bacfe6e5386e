/*
 * Fetches the pending forms and permission requests of a directory again and puts the answer in
 * place of what the store holds for the given sessions. Both kinds take the same path, through a
 * table that tells how to fetch them, how to read them from events and how to announce them. The
 * store is written before anything is announced, so a notice never precedes its request.
 */
import { opencodeClient } from '../../runtime/opencode/client'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { FormRequest, PermissionRequest } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { ChildStore, ChildStoreState } from '../directories/child-store'
import { withoutRequestsOfHost } from './permission-host'
import { fetchPendingRequestsReconciled } from '../reconciled-fetch'
import { announceForm, announcePermission } from './request-toasts'
import { keepIfSame, withoutKeys } from '../same-content'

type Requests = { permission: PermissionRequest; form: FormRequest }
type RequestKind = keyof Requests

type KindTable = {
  [Kind in RequestKind]: {
    fetch(directory: string): Promise<Requests[Kind][]>
    /** What an event does to a request: adds it, or settles it with null. */
    read(event: OpenCodeEvent): { id: string; request: Requests[Kind] | null } | null
    announce(directory: string, request: Requests[Kind]): void
  }
}

const kinds: KindTable = {
  permission: {
    async fetch(directory) {
      return withoutRequestsOfHost(await opencodeClient.listPendingPermissions({ directories: [directory] }), directory)
    },
    read(event) {
      if (event.type === 'permission.asked') return { id: event.properties.id, request: event.properties }
      return event.type === 'permission.replied' ? { id: event.properties.requestID, request: null } : null
    },
    announce: announcePermission,
  },
  form: {
    fetch: (directory) => opencodeClient.listPendingForms({ directories: [directory] }),
    read(event) {
      if (event.type === 'form.created') return { id: event.properties.form.id, request: event.properties.form }
      return event.type === 'form.settled' ? { id: event.properties.formID, request: null } : null
    },
    announce: announceForm,
  },
}

/**
 * Reads again what these sessions wait for; without a list, all that the store knows. Tells the user of what is new. Never
 * rejects: what can't be read stays as it is.
 */
export async function resyncPendingRequests(
  directory: string,
  store: ChildStore,
  sessionIds: readonly string[] = listKnownSessions(store.getState()),
  { includePermissions = true }: { includePermissions?: boolean } = {},
): Promise<void> {
  if (sessionIds.length === 0) return
  // Each kind settles by itself: when the forms can't be read, the permissions are still applied.
  // Without permissions the entry is just false, which counts as settled.
  await Promise.allSettled([
    resync('form', directory, store, sessionIds),
    includePermissions && resync('permission', directory, store, sessionIds),
  ])
}

async function resync<Kind extends RequestKind>(
  kind: Kind,
  directory: string,
  store: ChildStore,
  sessionIds: readonly string[],
): Promise<void> {
  // Taken before the fetch, so that an answer arriving after a switch of servers is dropped.
  const runtime = captureRuntime()
  const { fetch, read, announce } = kinds[kind]
  const select = (state: ChildStoreState) => state[kind] as Record<string, Requests[Kind][]>
  // Noted before the fetch: a request that an event adds meanwhile counts as new here, and the
  // keys kept by the announcements prevent a second toast.
  const before = new Set(
    Object.values(select(store.getState()))
      .flat()
      .map(({ id }) => id),
  )
  const fetched = await fetchPendingRequestsReconciled<Requests[Kind]>(store, select, () => fetch(directory), read)
  if (!runtime.isCurrent()) return

  const held = select(store.getState())
  // A session without fetched requests gets no key, which clears its old ones. With a:[1], b:[2],
  // c:[3] held, a and b asked for and a:[4] fetched, the result is c:[3], a:[4].
  const own = Object.fromEntries(sessionIds.flatMap((id) => (fetched[id] ? [[id, fetched[id]]] : [])))
  const next = keepIfSame(held, { ...withoutKeys(held, sessionIds), ...own })
  // When the content is the same, next is the held map itself, and subscribers are not woken.
  if (next !== held) store.setState({ [kind]: next })
  for (const request of Object.values(own).flat()) if (!before.has(request.id)) announce(directory, request)
}

/**
 * Sessions count as known even without a record, as long as one of the maps has an entry for them.
 */
function listKnownSessions({ session, message, session_status, form, permission }: ChildStoreState): string[] {
  const maps = [message, session_status, form, permission]
  return [...new Set([...session.map(({ id }) => id), ...maps.flatMap((map) => Object.keys(map))])]
}
