import { useCallback, useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import type { FormRequest, MessageRecord, PermissionRequest, SessionRecord, SessionStatus } from '../runtime/opencode/records'
import { type ChildStore, type ChildStoreState } from './directories/child-store'
import { getGlobalSessionIndex } from './global-session-index'
import type { MessageLoaderSnapshot } from './messages/message-history'
import { compareIds, sortedSearch } from './messages/message-order'
import { isSameContent } from './same-content'
import { useSessionStatusStore } from './activity/session-status-store'
import {
  type Equals,
  type StoreDemand,
  useFolder,
  useFolderStore,
  useRemembered,
  useStoreValue,
  type Watch,
  watchEverything,
  watchField,
} from './store-slice'
import { useSyncContext, useSyncDirectoryContext } from './sync-context'
import { useSessionSync } from './messages/use-session-sync'

// How views read the live copy. While an answer streams the stores change many times a second, so a view wakes only when
// the slice changed that it shows, and gets the very same object until then. Without a folder the one on screen is meant.

export type Id = string | null | undefined
export type Directory = string | null | undefined

const noMessages: readonly MessageRecord[] = []
const noRequests: readonly never[] = []

/** A chat also needs what the other sessions of its folder are doing. */
export const chatDemand: StoreDemand = { priority: 'visible', reason: 'selected-session' }
const watchSessions = watchField('session')
const watchStatuses = watchField('session_status')

// ---- stores

/** The folder's store; undefined while the view is drawn for the first time. Nothing is read unless `demand` says so. */
export function useCurrentChildStore(directory?: Directory, demand?: StoreDemand): ChildStore | undefined {
  return useFolderStore(useFolder(directory), demand)
}

/** The selector must answer the same object for the same state. */
export function useChildStoreSelector<Value>(selector: (state: ChildStoreState) => Value, directory?: Directory): Value | undefined {
  const store = useCurrentChildStore(directory)
  return useStoreValue(store, (state) => state && selector(state), watchEverything)
}

// ---- sessions

function findIn(state: ChildStoreState | undefined, sessionID: Id): SessionRecord | undefined {
  const { found, index } = state && sessionID ? sortedSearch(state.session, sessionID) : { found: false, index: 0 }
  return found ? state!.session[index] : undefined
}

/** Without a folder the session is looked for in all of them. */
export function useSessionRecord(sessionID: Id, directory?: Directory): SessionRecord | undefined {
  return useSessionRecordSelector(sessionID, directory, asItIs)
}

/** Where the session works now. `known`: until its record says so. */
export function useSessionFolder<Known extends string | null>(sessionID: Id, known: Known): string | Known {
  return useSessionRecordSelector(sessionID, null, selectDirectory) || known
}

const selectDirectory = (session: SessionRecord | undefined) => session?.directory

const asItIs = <Value>(value: Value) => value

export function useSessionRecordSelector<Value>(
  sessionID: Id,
  directory: Directory,
  selector: (session: SessionRecord | undefined) => Value,
  equals: Equals<Value> = Object.is,
): Value {
  const { childStores } = useSyncContext()
  const store = useFolderStore(directory ?? '')
  const remembered = useRemembered<Value>()
  const subscribe = useCallback(
    (wake: () => void) => {
      if (directory) return store ? watchSessions(store, wake) : () => {}
      return childStores.subscribeAllSelected(({ session }) => session, wake)
    },
    [childStores, directory, store],
  )
  return useSyncExternalStore(subscribe, () => {
    const session = directory ? findIn(store?.getState(), sessionID) : getGlobalSessionIndex().sessions.get(sessionID ?? '')
    return remembered.read([session, selector], () => selector(session), equals)
  })
}

/** Every session that the folders' stores hold. `among`: their records of these alone, which wakes nobody when others change. */
export function useLiveSessions(among?: readonly Pick<SessionRecord, 'id'>[]): readonly SessionRecord[] {
  const { childStores } = useSyncContext()
  const remembered = useRemembered<readonly SessionRecord[]>()
  const subscribe = useCallback((wake: () => void) => childStores.subscribeAllSelected(({ session }) => session, wake), [childStores])
  return useSyncExternalStore(subscribe, () => {
    const { sessions } = getGlobalSessionIndex()
    if (!among) return remembered.read([sessions], () => [...sessions.values()])
    const wanted = among.flatMap(({ id }) => sessions.get(id) ?? [])
    return remembered.read(wanted, () => wanted)
  })
}

/** Answers how to make a session fit to be shown, before or while it is opened. */
export function useSessionClickLoader(): (target: { directory: string; sessionID: string }) => Promise<void> {
  const { ensureSessionRenderable } = useSessionSync()
  return useCallback(({ directory, sessionID }) => ensureSessionRenderable(sessionID, false, directory), [ensureSessionRenderable])
}

// ---- statuses

export function useSessionStatus(sessionID: Id, directory?: Directory): SessionStatus | undefined {
  const store = useCurrentChildStore(directory)
  return useStoreValue(store, (state) => (sessionID ? state?.session_status[sessionID] : undefined), watchStatuses)
}

/** The folder's statuses were read, and that of the session counts. */
export function useSessionStatusReady(directory: Directory, sessionID: Id): boolean {
  const read = (state: ChildStoreState | undefined) => {
    return state?.sessionStatusReady === true && !(sessionID && state.sessionStatusInvalidated?.[sessionID])
  }
  return useStoreValue(useCurrentChildStore(directory), read, watchEverything)
}

/** In whatever folder the session works. */
export function useSessionBusy(sessionID: Id): boolean {
  return useSessionStatusStore(({ activeSessionIds }) => activeSessionIds.has(sessionID ?? ''))
}

// ---- messages

export function useSessionHistorySnapshot(sessionID: Id, directory?: Directory): MessageLoaderSnapshot {
  const { messageLoader, directory: current } = useSyncDirectoryContext()
  const folder = directory || current
  const target = useMemo(() => ({ directory: folder, sessionID: sessionID ?? '' }), [folder, sessionID])
  const subscribe = useCallback(
    (wake: () => void) => {
      // When a history is forgotten the loader begins a new record of it, which has to be followed from then on.
      const listener = () => {
        unsubscribe()
        unsubscribe = messageLoader.subscribe(target, listener)
        wake()
      }
      let unsubscribe = messageLoader.subscribe(target, listener)
      return () => unsubscribe()
    },
    [messageLoader, target],
  )
  return useSyncExternalStore(subscribe, () => messageLoader.getSnapshot(target))
}

/** `watchParts`: also wakes when parts changed, of whatever message. */
export function useSessionMessagesSelector<Value>(
  sessionID: Id,
  directory: Directory,
  selector: (messages: readonly MessageRecord[], state: ChildStoreState | undefined) => Value,
  equals: Equals<Value> = Object.is,
  watchParts = false,
): Value {
  const remembered = useRemembered<Value>()
  const watch = useCallback<Watch>(
    (store, wake) =>
      store.subscribe((state, previous) => {
        const isChanged = sessionID && state.message[sessionID] !== previous.message[sessionID]
        if (isChanged || (watchParts && state.part !== previous.part)) wake()
      }),
    [sessionID, watchParts],
  )
  return useStoreValue(
    useCurrentChildStore(directory),
    (state) => {
      const messages = (sessionID && state?.message[sessionID]) || noMessages
      return remembered.read([messages, watchParts && state?.part, selector], () => selector(messages, state), equals)
    },
    watch,
  )
}

// ---- what waits for the user

type RequestsBySession<Request> = Readonly<Record<string, readonly Request[]>>

/** Requests of the session and of those that work for it, since they show in its chat. */
function collectFamilyRequests<Request extends { id: string }>(
  sessions: readonly SessionRecord[],
  requests: RequestsBySession<Request>,
  sessionID: string,
): readonly Request[] {
  if (Object.keys(requests).length === 0) return noRequests
  const family = new Set([sessionID])
  // Grows while it is walked.
  for (const parent of family) for (const { id, parentID } of sessions) if (parentID === parent) family.add(id)
  return [...family].flatMap((id) => requests[id] ?? []).sort((one, other) => compareIds(one.id, other.id))
}

function useSessionRequestsSelector<Request, Value>(
  sessionID: Id,
  directory: Directory,
  select: (state: ChildStoreState) => RequestsBySession<Request>,
  initial: Value,
  compute: (sessions: readonly SessionRecord[], requests: RequestsBySession<Request>, sessionID: string, initial: Value) => Value,
): Value {
  const remembered = useRemembered<Value>()
  const watch = useCallback<Watch>(
    (store, wake) =>
      store.subscribe((state, previous) => {
        if (state.session !== previous.session || select(state) !== select(previous)) wake()
      }),
    [select],
  )
  return useStoreValue(
    useCurrentChildStore(directory, chatDemand),
    (state) => {
      if (!sessionID || !state) return initial
      const requests = select(state)
      const make = () => compute(state.session, requests, sessionID, initial)
      return remembered.read([sessionID, state.session, requests], make, isSameContent)
    },
    watch,
  )
}

const selectPermissions = ({ permission }: ChildStoreState) => permission
const selectForms = ({ form }: ChildStoreState) => form

/** Also those of its subagents, the first to be answered first. */
export function useSessionPermissions(sessionID: Id, directory?: Directory): readonly PermissionRequest[] {
  return useSessionRequestsSelector<PermissionRequest, readonly PermissionRequest[]>(
    sessionID,
    directory,
    selectPermissions,
    noRequests,
    collectFamilyRequests,
  )
}

export function useSessionForms(sessionID: Id, directory?: Directory): readonly FormRequest[] {
  return useSessionRequestsSelector<FormRequest, readonly FormRequest[]>(
    sessionID,
    directory,
    selectForms,
    noRequests,
    collectFamilyRequests,
  )
}

/** Calls back once for each id that was not in the list before. Those of the first list are no news. */
export function useNewRequestEffect(ids: readonly string[], callback: (id: string) => void): void {
  const known = useRef<ReadonlySet<string> | null>(null)
  const latest = useRef(callback)
  useEffect(() => {
    latest.current = callback
  })
  useEffect(() => {
    const before = known.current
    known.current = new Set(ids)
    if (before) for (const id of ids) if (!before.has(id)) latest.current(id)
  }, [ids])
}
