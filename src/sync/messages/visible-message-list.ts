import type { MessageRecord, MessageWithParts, PartRecord } from '../../runtime/opencode/records'
import type { ChildStore, ChildStoreState } from '../directories/child-store'
import { sortedSearch, visibleMessages } from './message-order'
import { isSmallHost } from './message-window'
import { neighbour } from '../neighbours'

/** A session's messages as the transcript shows them. What does not change stays the same object. */
export type VisibleMessageList = {
  sessionID: string
  /** The store's list that this one was made of. */
  sourceMessages: readonly MessageRecord[]
  /** The messages before the revert point. */
  visibleMessages: readonly MessageRecord[]
  revertMessageID?: string
  list: readonly MessageWithParts[]
  byId: ReadonlyMap<string, MessageWithParts>
} & Suspension

/** While the user works with a message its parts stay as they are; without an id those of all messages do. */
export type Suspension = { suspendPartUpdates: boolean; suspendedPartUpdatesMessageID?: string }

const noMessages: MessageRecord[] = []
const noParts: PartRecord[] = []

export const emptyVisibleList: VisibleMessageList = {
  sessionID: '',
  sourceMessages: noMessages,
  visibleMessages: noMessages,
  list: [],
  byId: new Map(),
  suspendPartUpdates: false,
}

/** An archived session is only in the list of all. */
export function revertPointOf({ session }: Pick<ChildStoreState, 'session'>, sessionID: string): string | undefined {
  const { found, index } = sortedSearch(session, sessionID)
  return (found ? session[index] : neighbour('sessionIndex')?.find(sessionID))?.revert?.messageID
}

export function isPartUpdateSuspended(suspension: Suspension, messageID: string): boolean {
  const { suspendPartUpdates, suspendedPartUpdatesMessageID: id } = suspension
  return suspendPartUpdates && (id === undefined || id === messageID)
}

/** Answers the previous list while it is still right. */
export function buildVisibleMessageList(
  state: Pick<ChildStoreState, 'session' | 'message' | 'wholeHistories' | 'part'>,
  sessionID: string,
  previous: VisibleMessageList | undefined,
  suspension: Suspension = { suspendPartUpdates: false },
): VisibleMessageList {
  const held = previous?.sessionID === sessionID ? previous : undefined
  const sourceMessages = state.message[sessionID] ?? noMessages
  const revertMessageID = revertPointOf(state, sessionID)
  const isSameCut = held?.sourceMessages === sourceMessages && held.revertMessageID === revertMessageID
  const visible = isSameCut ? held.visibleMessages : visibleMessages(state, sessionID, revertMessageID)

  const list = visible.map((info): MessageWithParts => {
    const entry = held?.byId.get(info.id)
    const parts = entry && isPartUpdateSuspended(suspension, info.id) ? entry.parts : (state.part[info.id] ?? noParts)
    return entry?.info === info && entry.parts === parts ? entry : { info, parts }
  })
  const isSame =
    isSameCut &&
    held.suspendPartUpdates === suspension.suspendPartUpdates &&
    held.suspendedPartUpdatesMessageID === suspension.suspendedPartUpdatesMessageID &&
    list.every((entry, index) => entry === held.list[index])
  if (isSame) return held
  // Another list of the same entries would make every view of it draw again.
  const isSameList = held?.list.length === list.length && list.every((entry, index) => entry === held.list[index])
  return {
    sessionID,
    sourceMessages,
    visibleMessages: visible,
    ...(revertMessageID !== undefined && { revertMessageID }),
    ...suspension,
    list: isSameList ? held.list : list,
    byId: isSameList ? held.byId : new Map(list.map((entry) => [entry.info.id, entry])),
  }
}

// ---- lists that several views of a session share

/** By session, the latest last. A list that holds something back belongs to its view alone. */
const caches = new WeakMap<ChildStore, Map<string, VisibleMessageList>>()

export function findCachedList(store: ChildStore, sessionID: string): VisibleMessageList | undefined {
  return caches.get(store)?.get(sessionID)
}

/** Devices with little memory keep few lists, and no long ones. */
export function cacheVisibleMessageList(store: ChildStore, visible: VisibleMessageList): void {
  const { sessionID, list, suspendPartUpdates } = visible
  if (!sessionID || suspendPartUpdates) return
  const [capacity, longest] = isSmallHost() ? [2, 150] : [12, Infinity]
  const cache = caches.get(store) ?? openCache(store)
  cache.delete(sessionID)
  if (list.length <= longest) cache.set(sessionID, visible)
  while (cache.size > capacity) cache.delete(cache.keys().next().value!)
}

/** What the store drops from memory must not live on here. */
function openCache(store: ChildStore): Map<string, VisibleMessageList> {
  const cache = new Map<string, VisibleMessageList>()
  caches.set(store, cache)
  store.subscribe(({ message }, previous) => {
    if (message === previous.message) return
    for (const sessionID of cache.keys()) if (!message[sessionID]) cache.delete(sessionID)
  })
  return cache
}
