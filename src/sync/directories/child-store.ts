import { createStore, type StoreApi } from 'zustand/vanilla'
import { bumpSyncCounter, type SyncCounterName } from '../../lib/sync-counters'
import type { ConfigRecord } from '../../runtime/opencode/conversion/convert-records'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type {
  FormRequest,
  MessageRecord,
  PartRecord,
  PermissionRequest,
  SessionRecord,
  SessionStatus,
  VcsRecord,
} from '../../runtime/opencode/records'
import { readDirectoryCache, writeDirectoryCache } from '../session-list-storage'
import type { StreamedTexts } from '../events/streamed-text'

/** What is known of one folder's work. Writers replace the maps and lists they change, and only those. */
export type ChildStoreState = {
  /** The folder's project at OpenCode. */
  project: string
  config: ConfigRecord
  /** The folder as OpenCode resolves it, the root of its project, and the user's home folder. */
  path: { directory: string; worktree: string; home: string }
  status: 'loading' | 'partial' | 'complete'
  vcs?: VcsRecord

  /** Root and child sessions, sorted by id. */
  session: SessionRecord[]
  /** The number of root sessions. */
  sessionTotal: number
  /** Where the list comes from: local storage, a complete listing, or an event since. */
  sessionListSource: 'empty' | 'persisted' | 'authoritative' | 'live'
  /** Counts the changes that events made to the list, so that a listing can tell what is newer than itself. */
  sessionRevision: number
  sessionEventRevision: Record<string, number>
  sessionDeletedRevision: Record<string, number>

  session_status: Record<string, SessionStatus>
  /** The statuses were read from the server. */
  sessionStatusReady?: boolean
  /** Statuses that no longer count, until the next event or complete reading. */
  sessionStatusInvalidated?: Record<string, true>

  /** By session, sorted by id. */
  permission: Record<string, PermissionRequest[]>
  form: Record<string, FormRequest[]>

  /** By session, in message order. A session has an entry as soon as one of its messages is held. */
  message: Record<string, MessageRecord[]>
  /** Sessions of which the first message is held, too. */
  wholeHistories: Record<string, true>
  /** By message. */
  part: Record<string, PartRecord[]>
  /** Parts whose text and events are out of step for the moment. */
  streamedTexts: StreamedTexts
}

export type ChildStore = StoreApi<ChildStoreState>

export type SessionMessageChange = {
  /** The session's list of messages is another one. */
  messagesChanged: boolean
  /** Parts changed, and it is not known whose. */
  reset: boolean
  partMessageIDs: string[]
}

/** `seedSessions`: begin with the sessions that the last visit left in local storage. */
export function createChildStore(directory: string, seedSessions: boolean): ChildStore {
  const { vcs, sessions = [] } = readDirectoryCache(directory)
  const seed = seedSessions ? sessions : []
  const store: ChildStore = createStore(() => ({
    project: '',
    config: {},
    path: { directory: '', worktree: '', home: '' },
    status: 'loading',
    ...(vcs && { vcs }),
    session: seed,
    sessionTotal: seed.filter(({ parentID }) => !parentID).length,
    sessionListSource: seed.length > 0 ? 'persisted' : 'empty',
    sessionRevision: 0,
    sessionEventRevision: {},
    sessionDeletedRevision: {},
    session_status: {},
    permission: {},
    form: {},
    message: {},
    wholeHistories: {},
    part: {},
    streamedTexts: {},
  }))
  const watchers: StoreWatchers = {
    activity: new Set(),
    permissions: new Set(),
    forms: new Set(),
    messages: new Map(),
    changedParts: new Map(),
  }
  watchersOf.set(store, watchers)
  store.subscribe((state, previous) => {
    if (state.vcs !== previous.vcs) writeDirectoryCache(directory, 'vcs', state.vcs)
    if (state.session !== previous.session) writeDirectoryCache(directory, 'sessions', state.session)
    if (state.permission !== previous.permission) call(watchers.permissions, 'permissionChangeCallbacks')
    if (state.form !== previous.form) call(watchers.forms, 'formChangeCallbacks')
    reportMessageChanges(watchers, state, previous)
  })
  return store
}

// ---- who watches a store for less than every change

type ActivityObserver = (event: OpenCodeEvent) => void
type MessageObserver = (change: SessionMessageChange) => void

type StoreWatchers = {
  activity: Set<ActivityObserver>
  permissions: Set<() => void>
  forms: Set<() => void>
  /** By session. */
  messages: Map<string, Set<MessageObserver>>
  /** By session, the messages whose parts the coming change of the store is about. */
  changedParts: Map<string, Set<string>>
}

const watchersOf = new WeakMap<ChildStore, StoreWatchers>()

function watch<Watcher>(watchers: Set<Watcher> | undefined, watcher: Watcher): () => void {
  watchers?.add(watcher)
  return () => void watchers?.delete(watcher)
}

function call(watchers: ReadonlySet<() => void>, counter: SyncCounterName): void {
  if (watchers.size === 0) return
  bumpSyncCounter(counter, watchers.size)
  for (const watcher of [...watchers]) watcher()
}

/** Hears of the events that concern sessions, statuses and requests as they are applied to the store. */
export function observeStoreActivity(store: ChildStore, observer: ActivityObserver): () => void {
  return watch(watchersOf.get(store)?.activity, observer)
}

export function notifyStoreActivity(store: ChildStore, event: OpenCodeEvent): void {
  for (const observer of watchersOf.get(store)?.activity ?? []) observer(event)
}

/** Told after the store's permission requests changed. */
export function subscribePermissionChanges(store: ChildStore, listener: () => void): () => void {
  return watch(watchersOf.get(store)?.permissions, listener)
}

/** Told after the store's forms changed. */
export function subscribeFormChanges(store: ChildStore, listener: () => void): () => void {
  return watch(watchersOf.get(store)?.forms, listener)
}

/** Told after the session's messages or their parts changed. */
export function subscribeSessionMessageChanges(store: ChildStore, sessionID: string, observer: MessageObserver): () => void {
  const { messages } = watchersOf.get(store)!
  const observers = messages.get(sessionID) ?? new Set()
  messages.set(sessionID, observers)
  observers.add(observer)
  return () => {
    observers.delete(observer)
    if (observers.size === 0 && messages.get(sessionID) === observers) messages.delete(sessionID)
  }
}

/** The sessions whose messages some view shows. */
export function listWatchedSessions(store: ChildStore): string[] {
  return [...(watchersOf.get(store)?.messages.keys() ?? [])]
}

export function isSessionWatchedIn(store: ChildStore | undefined, sessionID: string): boolean {
  return store !== undefined && watchersOf.get(store)?.messages.has(sessionID) === true
}

/** Names a message whose parts the next change of the store is about, so that only its session's observers wake. */
export function noteChangedParts(store: ChildStore, sessionID: string, messageID: string): void {
  const { messages, changedParts } = watchersOf.get(store)!
  if (messages.size === 0) return
  const noted = changedParts.get(sessionID)
  if (noted) noted.add(messageID)
  else changedParts.set(sessionID, new Set([messageID]))
}

function reportMessageChanges(watchers: StoreWatchers, state: ChildStoreState, previous: ChildStoreState): void {
  const { messages } = watchers
  const changedParts = watchers.changedParts
  watchers.changedParts = new Map()
  const partsChanged = state.part !== previous.part
  if (messages.size === 0 || (!partsChanged && state.message === previous.message)) return

  for (const [sessionID, observers] of [...messages]) {
    const messagesChanged = state.message[sessionID] !== previous.message[sessionID]
    const partMessageIDs = partsChanged ? [...(changedParts.get(sessionID) ?? [])] : []
    const reset = partsChanged && changedParts.size === 0
    if (!messagesChanged && !reset && partMessageIDs.length === 0) continue
    bumpSyncCounter('sessionMessageChangeCallbacks', observers.size)
    for (const observer of [...observers]) observer({ messagesChanged, reset, partMessageIDs })
  }
}
