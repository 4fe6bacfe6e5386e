/*
 * These hooks give React views the parts of chosen messages, whether a session can be shown, and
 * its visible message list. Each pairs a selector that reads the child store's state with a watch
 * that calls wake for the changes that matter to it. The selector yields the value, and the watch
 * filters out notifications that could not alter it. The list hook also shares finished lists
 * through a cache per store, so a list built by one view can serve as the starting point for
 * another.
 */
import { useCallback, useMemo } from 'react'
import { bumpSyncCounter } from '../lib/sync-counters'
import type { MessageWithParts, PartRecord } from '../runtime/opencode/records'
import { type ChildStore, type ChildStoreState, subscribeSessionMessageChanges } from './directories/child-store'
import { getSessionRenderability } from './messages/session-protection'
import {
  buildVisibleMessageList,
  cacheVisibleMessageList,
  emptyVisibleList,
  findCachedList,
  isPartUpdateSuspended,
  revertPointOf,
  type VisibleMessageList,
} from './messages/visible-message-list'
import { neighbour } from './neighbours'
import { useRemembered, useStoreValue, type Watch } from './store-slice'
import { chatDemand, type Directory, type Id, useCurrentChildStore } from './sync-hooks'

// How views read whole messages with their parts, which only the transcript of a session and its like do.

type PartsById = Readonly<Record<string, readonly PartRecord[]>>

const noParts: readonly PartRecord[] = []
/**
 * Shared constants, so that an empty answer is the same object on every read and does not look
 * like a change.
 */
const noPartsById: PartsById = {}

/**
 * Answers one entry for each id, with an empty list where the store has no parts. The array is a
 * dependency by identity, so a caller that builds a new one on each render also gets a new watch
 * on each render.
 */
export function usePartsByMessageIds(messageIDs: readonly string[], directory?: Directory): PartsById {
  const remembered = useRemembered<PartsById>()
  const watch = useCallback<Watch>(
    (store, wake) => {
      if (messageIDs.length === 0) return () => {}
      return store.subscribe((state, previous) => {
        // Comparing the whole map first spares the walk over the ids when the update touched no
        // parts.
        if (state.part !== previous.part && messageIDs.some((id) => state.part[id] !== previous.part[id])) wake()
      })
    },
    [messageIDs],
  )
  return useStoreValue(
    useCurrentChildStore(directory),
    (state) => {
      if (messageIDs.length === 0) return noPartsById
      // The lists themselves are the inputs, not the whole part map, so parts that change in a
      // message outside messageIDs leave these inputs as they were.
      const lists = messageIDs.map((id) => state?.part[id] ?? noParts)
      return remembered.read([messageIDs, ...lists], () => Object.fromEntries(messageIDs.map((id, index) => [id, lists[index]!])))
    },
    watch,
  )
}

/** The session has messages that the transcript can show. */
export function useSessionRenderable(sessionID: Id, directory?: Directory): boolean {
  const watch = useCallback<Watch>(
    (store, wake) => {
      if (!sessionID) return () => {}
      return subscribeSessionMessageChanges(store, sessionID, ({ messagesChanged, reset, partMessageIDs }) => {
        const state = store.getState()
        // New content in messages that still have parts can't make a renderable session
        // unrenderable; parts that have vanished might, so those wake the view. The skip also
        // needs the session to be renderable now, or its first showing would be missed.
        const isHarmless = !messagesChanged && !reset && partMessageIDs.every((id) => state.part[id] !== undefined)
        if (isHarmless && isRenderable(state, sessionID)) bumpSyncCounter('sessionRenderableNotificationSkips')
        else wake()
      })
    },
    [sessionID],
  )
  return useStoreValue(useCurrentChildStore(directory), (state) => isRenderable(state, sessionID), watch)
}

function isRenderable(state: ChildStoreState | undefined, sessionID: Id): boolean {
  if (!state || !sessionID) return false
  const { hasMessages, renderable } = getSessionRenderability(state, sessionID)
  return hasMessages && renderable
}

type MessageObserver = Parameters<typeof subscribeSessionMessageChanges>[2]
type MessageChange = Parameters<MessageObserver>[0]

function watchMessagesAndRevert(store: ChildStore, sessionID: string, wake: () => void, canSkip: (change: MessageChange) => boolean) {
  const stopMessages = subscribeSessionMessageChanges(store, sessionID, (change) => {
    if (!canSkip(change)) wake()
  })
  // The last seen revert point is shared by both subscriptions below. Whichever fires first wakes
  // the view and records the new point, and the other then finds nothing new.
  let revertPoint = revertPointOf(store.getState(), sessionID)
  const followRevert = () => {
    const next = revertPointOf(store.getState(), sessionID)
    if (next !== revertPoint) wake()
    revertPoint = next
  }
  const stopRevert = store.subscribe((state, previous) => state.session !== previous.session && followRevert())
  const stopIndex = neighbour('sessionIndex')?.subscribe(followRevert)
  return () => {
    stopMessages()
    stopRevert()
    stopIndex?.()
  }
}

type MessageListOptions = {
  /** While off the last list stays, and nothing is watched. */
  enabled?: boolean
  /** Holds back what changes within messages: of all, or of the one that is named. */
  suspendPartUpdates?: boolean
  suspendPartUpdatesForMessageId?: string
}

/** The messages before the revert point with their parts, oldest first. */
export function useSessionMessageList(
  sessionID: Id,
  directory?: Directory,
  { enabled = true, suspendPartUpdates = false, suspendPartUpdatesForMessageId }: MessageListOptions = {},
): readonly MessageWithParts[] {
  const store = useCurrentChildStore(directory, chatDemand)
  const remembered = useRemembered<VisibleMessageList>()
  // Kept as one object while the settings stay the same, because it is both a dependency of watch
  // and an input of the remembered list.
  const suspension = useMemo(() => {
    return { suspendPartUpdates, suspendedPartUpdatesMessageID: suspendPartUpdatesForMessageId }
  }, [suspendPartUpdates, suspendPartUpdatesForMessageId])
  const watch = useCallback<Watch>(
    (watched, wake) => {
      if (!sessionID || !enabled) return () => {}
      return watchMessagesAndRevert(watched, sessionID, wake, ({ messagesChanged, reset, partMessageIDs }) => {
        const isHeldBack =
          !messagesChanged &&
          !reset &&
          partMessageIDs.every((id) => {
            // Being suspended is not enough: the message must already be in the list held here, or
            // the view would never learn of it. One changed message that fails the test wakes the
            // view for all of them.
            return isPartUpdateSuspended(suspension, id) && remembered.value?.byId.has(id)
          })
        if (isHeldBack) bumpSyncCounter('sessionMessageRecordNotificationSkips')
        return isHeldBack
      })
    },
    [sessionID, enabled, suspension, remembered],
  )

  return useStoreValue(
    store,
    (state) => {
      // After a switch to another session the remembered list still belongs to the old one, and
      // must not be shown or built upon.
      const held = remembered.value?.sessionID === sessionID ? remembered.value : undefined
      if (!enabled) return held?.list ?? emptyVisibleList.list
      if (!sessionID || !state || !store) return emptyVisibleList.list
      const inputs = [sessionID, suspension, state.message[sessionID], state.part, revertPointOf(state, sessionID)]
      return remembered.read(inputs, () => {
        const shared = findCachedList(store, sessionID)
        // While all part updates are suspended, this view's own list goes first, since the shared
        // one may already contain newer parts from a view that isn't suspended.
        const previous = suspendPartUpdates ? (held ?? shared) : (shared ?? held)
        const list = buildVisibleMessageList(state, sessionID, previous, suspension)
        if (list !== shared) cacheVisibleMessageList(store, list)
        return list
      }).list
    },
    watch,
  )
}
