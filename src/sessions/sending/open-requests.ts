import { opencodeClient } from '../../runtime/opencode/client'
import { isMissing, OpenCodeApiError } from '../../runtime/opencode/errors'
import type { FormRequest, PermissionRequest } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { ChildStore, ChildStoreState } from '../../sync/directories/child-store'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { findSessionChildStoreDirectory, findSessionRecord, listChildStores } from '../lists/child-store-sessions'
import { getDirectoryForSession } from '../directories/session-directory'

// A new prompt answers whatever the agent was still asking: the open requests of the session and of the sessions that work
// for it are closed before it goes out.

type RequestKind = 'permission' | 'form'
type Requests = { permission: PermissionRequest; form: FormRequest }
type OpenRequest<Kind extends RequestKind> = { store: ChildStore; sessionId: string; request: Requests[Kind] }

/** Answers whether there was any. `asked`: only these, and nothing that was asked since. */
export function dismissOpenPermissionsOnSend(sessionId: string, asked?: readonly string[]): Promise<boolean> {
  return closeOpenRequests('permission', sessionId, asked, 'Failed to dismiss open permission on send:', (id, owner, directory) => {
    return opencodeClient.replyToPermission(owner, id, 'reject', { directory })
  })
}

/** Answers whether there was any. `asked`: only these, and nothing that was asked since. */
export function cancelOpenFormsOnSend(sessionId: string, asked?: readonly string[]): Promise<boolean> {
  return closeOpenRequests('form', sessionId, asked, 'Failed to cancel open form on send:', (id, owner, directory) => {
    return opencodeClient.cancelForm(owner, id, directory)
  })
}

/** The ids of all that the agent asks in the session, or in those that work for it. */
export function listOpenRequests(sessionId: string): string[] {
  return [...collectOpenRequests('permission', sessionId), ...collectOpenRequests('form', sessionId)].map(({ request }) => request.id)
}

async function closeOpenRequests<Kind extends RequestKind>(
  kind: Kind,
  sessionId: string,
  asked: readonly string[] | undefined,
  failure: string,
  close: (requestId: string, sessionId: string, directory: string | null) => Promise<unknown>,
): Promise<boolean> {
  if (!sessionId || !getChildStoreRegistry()) return false
  const open = collectOpenRequests(kind, sessionId).filter(({ request }) => !asked || asked.includes(request.id))
  if (open.length === 0) return false
  const runtime = captureRuntime()
  const directories = open.map(({ request, sessionId: owner }) => findRequestDirectory(kind, owner, request.id))
  for (const { request } of open) removeRequestLocally(kind, request.id)
  await Promise.all(
    open.map(async ({ store, request, sessionId: owner }, index) => {
      try {
        await close(request.id, owner, directories[index] ?? null)
      } catch (error) {
        if (isSettled(error) || !runtime.isCurrent()) return
        console.error(`[session-actions] ${failure}`, error)
        putBack(kind, { store, sessionId: owner, request })
      }
    }),
  )
  return true
}

/** The agent no longer waits for an answer: it got one, or has ended. */
export function isSettled(error: unknown): boolean {
  return isMissing(error) || (error instanceof OpenCodeApiError && error.tag === 'FormAlreadySettledError')
}

function collectOpenRequests<Kind extends RequestKind>(kind: Kind, sessionId: string): OpenRequest<Kind>[] {
  return listChildStores().flatMap(([, store]) => {
    const state = store.getState()
    const requests = requestsOf(state, kind)
    return familyOf(state, sessionId).flatMap((id) => {
      return (requests[id] ?? []).map((request) => ({ store, sessionId: id, request }))
    })
  })
}

/** The session and those that descend from it, as far as this store knows them. */
function familyOf({ session: sessions }: ChildStoreState, sessionId: string): string[] {
  const family = new Set([sessionId])
  // Grows while it is walked.
  for (const parent of family) for (const { id, parentID } of sessions) if (parentID === parent) family.add(id)
  return [...family]
}

function requestsOf<Kind extends RequestKind>(state: ChildStoreState, kind: Kind): Record<string, Requests[Kind][]> {
  return state[kind] as Record<string, Requests[Kind][]>
}

function putBack<Kind extends RequestKind>(kind: Kind, { store, sessionId, request }: OpenRequest<Kind>): void {
  store.setState((state) => {
    const requests = requestsOf(state, kind)
    const held = requests[sessionId] ?? []
    if (held.some(({ id }) => id === request.id)) return state
    const list = [...held, request].sort((one, other) => (one.id < other.id ? -1 : 1))
    return { [kind]: { ...requests, [sessionId]: list } }
  })
}

// ---- one request

export function removePermissionRequestLocally(requestId: string): boolean {
  return removeRequestLocally('permission', requestId)
}

export function removeFormRequestLocally(requestId: string): boolean {
  return removeRequestLocally('form', requestId)
}

/** Looks everywhere: the request may be filed under another session than its own. Answers whether it was there. */
function removeRequestLocally(kind: RequestKind, requestId: string): boolean {
  const changed = listChildStores().filter(([, store]) => {
    const requests = requestsOf(store.getState(), kind)
    const lists = Object.entries(requests).map(([id, list]) => [id, list.filter((request) => request.id !== requestId)] as const)
    if (lists.every(([id, list]) => list.length === requests[id]?.length)) return false
    store.setState({ [kind]: Object.fromEntries(lists.filter(([, list]) => list.length > 0)) })
    return true
  })
  return changed.length > 0
}

/** The folder in which the request must be answered. */
export function findRequestDirectory(kind: RequestKind, sessionId: string, requestId: string): string | null {
  if (!requestId || !getChildStoreRegistry()) return null
  for (const [directory, store] of listChildStores()) {
    const state = store.getState()
    const request = Object.values(requestsOf(state, kind))
      .flat()
      .find(({ id }) => id === requestId)
    if (!request) continue
    return findSessionRecord(state, request.sessionID || sessionId)?.directory || directory
  }
  return getDirectoryForSession(sessionId) ?? findSessionChildStoreDirectory(sessionId)
}
