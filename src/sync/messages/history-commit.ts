import type { MessageRecord } from '../../runtime/opencode/records'
import { noteBackgroundCalls } from '../activity/background-shells-store'
import type { ChildStore } from '../directories/child-store'
import type { HistoryEntry } from './history-entries'
import type { MessageWindow } from './message-window'
import { addOptimisticMessages, mergeMessagePage, removeMessages } from './page-merge'

export type CommitOptions = {
  mode?: 'merge' | 'prepend'
  /** The messages as they were when the window was asked for, without those that were on their way. */
  heldBefore?: ReadonlySet<MessageRecord>
  /** Messages that lie within the window and are not in it are gone. */
  dropsMissing?: boolean
  /** Older messages go, too. */
  dropsOlder?: boolean
  /** So do those before the window alone: nobody knows whether it goes on from them. */
  dropsEarlier?: boolean
  /** Events were missed since the window was asked for. */
  isOutdated?: boolean
}

/** Puts a window into the store. Answers the session's messages. */
export function commitWindow(store: ChildStore, entry: HistoryEntry, window: MessageWindow, options: CommitOptions): MessageRecord[] {
  const { sessionID } = entry.target
  const state = store.getState()
  const held = state.message[sessionID] ?? []
  const { records, confirmed } = addOptimisticMessages(window.records, entry.optimistic, held)
  const dropped = messagesToDrop(held, window, entry, options)
  const remaining = removeMessages(state, sessionID, dropped)
  const { message, part, streamedTexts, messages } = mergeMessagePage(remaining, sessionID, records, options)
  for (const id of confirmed) entry.optimistic.delete(id)
  for (const { parts } of records) noteBackgroundCalls(parts)
  const isWhole = window.complete || (state.wholeHistories[sessionID] === true && !options.dropsOlder && !options.dropsEarlier)
  const isSameHistory = message === state.message && isWhole === (state.wholeHistories[sessionID] === true)
  if (!isSameHistory || part !== state.part || streamedTexts !== state.streamedTexts) {
    const { [sessionID]: _known, ...others } = state.wholeHistories
    store.setState({ message, wholeHistories: isWhole ? { ...others, [sessionID]: true } : others, part, streamedTexts })
  }
  return messages
}

function messagesToDrop(
  held: readonly MessageRecord[],
  window: MessageWindow,
  { optimistic }: HistoryEntry,
  { heldBefore = new Set(), dropsMissing = false, dropsOlder = false, dropsEarlier = false }: CommitOptions,
): Set<string> {
  const inWindow = new Set(window.records.map(({ info }) => info.id))
  const begin = held.findIndex(({ id }) => inWindow.has(id))
  const isCovered = (index: number) => {
    if (dropsOlder || window.complete) return dropsOlder || dropsMissing
    if (inWindow.size === 0) return false
    return begin >= 0 && index > begin ? dropsMissing : dropsEarlier
  }
  const dropped = held.filter((message, index) => {
    // The server's version of a message that was sent from here takes the place of ours.
    if (inWindow.has(message.id)) return optimistic.get(message.id)?.message === message
    return !optimistic.has(message.id) && heldBefore.has(message) && isCovered(index)
  })
  return new Set(dropped.map(({ id }) => id))
}
