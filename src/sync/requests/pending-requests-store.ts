import { create } from 'zustand'
import type { PageNotice } from '../../contract/sessions'
import { normalizePath } from '../../lib/paths'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { FormRequest, PermissionRequest } from '../../runtime/opencode/records'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { compareIds } from '../messages/message-order'
import { RecentKeys } from '../recent-keys'
import { keepIfSame } from '../same-content'

export { resyncPendingRequests } from './resync-pending-requests'

// What the agent waits for the user to decide or answer, in all folders.

type PendingLists = {
  permissions: readonly PermissionRequest[]
  forms: readonly FormRequest[]
  /** Pages that the agent shows and whose answer it waits for. */
  pages: readonly PageNotice[]
}

export type PendingRequestsEntry = PendingLists & { directory: string }
export type PendingRequestsState = {
  /** Only sessions that wait for something. */
  bySession: ReadonlyMap<string, PendingRequestsEntry>
}

const none: readonly never[] = []
const noLists: PendingLists = { permissions: none, forms: none, pages: none }

/** All empty lists are one, so that views of them have no reason to wake. */
function shared<Request>(list: readonly Request[]): readonly Request[] {
  return list.length > 0 ? list : none
}

export const usePendingRequestsStore = create<PendingRequestsState>()(() => ({ bySession: new Map() }))

/** A list that was read a moment before may still name them. */
const settledRequests = new RecentKeys()

registerRuntimeReset('caches', () => {
  settledRequests.clear()
  usePendingRequestsStore.setState({ bySession: new Map() })
})

type Asked =
  | { kind: 'permission'; request: PermissionRequest }
  | { kind: 'form'; request: FormRequest }
  | { kind: 'page'; request: PageNotice }

const listOfKind = { permission: 'permissions', form: 'forms', page: 'pages' } as const

/** Collects changes, so that the store is written once, and only when something changed. */
export class PendingRequestsDraft {
  #bySession: Map<string, PendingRequestsEntry> | null = null

  current(sessionId: string): PendingRequestsEntry | undefined {
    return this.entries.get(sessionId)
  }

  get entries(): PendingRequestsState['bySession'] {
    return this.#bySession ?? usePendingRequestsStore.getState().bySession
  }

  write(sessionId: string, { directory, permissions, forms, pages }: PendingRequestsEntry): void {
    const held = this.current(sessionId)
    const isSame = held?.permissions === permissions && held.forms === forms && held.pages === pages && held.directory === directory
    const isEmpty = permissions.length + forms.length + pages.length === 0
    if (isSame || (isEmpty && !held)) return
    this.#bySession ??= new Map(this.entries)
    if (isEmpty) this.#bySession.delete(sessionId)
    else this.#bySession.set(sessionId, { directory, permissions: shared(permissions), forms: shared(forms), pages: shared(pages) })
  }

  /** Replaces the lists that are named. One with the same content stays the same object. */
  replace(directory: string, sessionId: string, lists: Partial<PendingLists>): void {
    const held = this.current(sessionId) ?? noLists
    this.write(sessionId, {
      directory,
      permissions: keepIfSame(held.permissions, lists.permissions ?? held.permissions),
      forms: keepIfSame(held.forms, lists.forms ?? held.forms),
      pages: keepIfSame(held.pages, lists.pages ?? held.pages),
    })
  }

  /** Adds the request, or puts it in the place of the one with its id. */
  ask(directory: string, sessionId: string, { kind, request }: Asked): void {
    const name = listOfKind[kind]
    const others = (this.current(sessionId)?.[name] ?? none).filter(({ id }) => id !== request.id)
    this.replace(directory, sessionId, { [name]: [...others, request].sort((one, other) => compareIds(one.id, other.id)) })
  }

  settle(name: keyof PendingLists, sessionId: string, requestId: string): void {
    settledRequests.add(requestId)
    const entry = this.current(sessionId)
    const rest = entry?.[name].filter(({ id }) => id !== requestId)
    if (entry && rest && rest.length < entry[name].length) this.write(sessionId, { ...entry, [name]: rest })
  }

  remove(sessionId: string): void {
    const entry = this.current(sessionId)
    if (entry) this.write(sessionId, { ...entry, ...noLists })
  }

  publish(): void {
    if (this.#bySession) usePendingRequestsStore.setState({ bySession: this.#bySession })
    this.#bySession = null
  }
}

/** The events of one folder, in their order. */
export function applyPendingRequestEvents(folder: string, events: readonly OpenCodeEvent[]): void {
  const directory = normalizePath(folder)
  const draft = new PendingRequestsDraft()
  for (const event of events) {
    switch (event.type) {
      case 'permission.asked': {
        const { id, sessionID } = event.properties
        if (id && sessionID) draft.ask(directory, sessionID, { kind: 'permission', request: event.properties })
        break
      }
      case 'form.created': {
        const { id, sessionID } = event.properties.form
        if (id && sessionID) draft.ask(directory, sessionID, { kind: 'form', request: event.properties.form })
        break
      }
      case 'permission.replied':
        draft.settle('permissions', event.properties.sessionID, event.properties.requestID)
        break
      case 'form.settled':
        draft.settle('forms', event.properties.sessionID, event.properties.formID)
        break
      case 'session.deleted':
        draft.remove(event.properties.sessionID)
    }
  }
  draft.publish()
}

/** What the server says that these sessions wait for. */
export function applyPendingRequestsSnapshot(snapshot: readonly ({ sessionId: string } & PendingRequestsEntry)[]): void {
  const draft = new PendingRequestsDraft()
  const isOpen = ({ id }: { id: string }) => !settledRequests.has(id)
  for (const { sessionId, directory, permissions, forms, pages } of snapshot) {
    draft.replace(normalizePath(directory), sessionId, {
      permissions: permissions.filter(isOpen),
      forms: forms.filter(isOpen),
      pages: pages.filter(isOpen),
    })
  }
  draft.publish()
}
