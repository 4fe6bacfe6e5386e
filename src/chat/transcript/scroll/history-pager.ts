import { createStore } from 'zustand'
import type { MessageLoaderSnapshot } from '../../../sync/messages/message-history'

type History = {
  getSnapshot(): Pick<MessageLoaderSnapshot, 'status' | 'complete' | 'cursor'>
  /** Never rejects: the snapshot tells of a failure. */
  loadOlder(): Promise<void>
}

/** A reader who goes on scrolling does not ask a failing server at every turn of the wheel. */
const restAfterFailure = 3_000

export type HistoryPager = ReturnType<typeof createHistoryPager>

/** Loads a session's older messages, one page at a time. */
export function createHistoryPager(history: History) {
  const state = createStore(() => ({ isLoadingOlder: false, hasFailed: false }))
  let running: Promise<boolean> | null = null
  let failedAt = -Infinity

  /** Answers whether the history has grown. */
  function loadEarlier(): Promise<boolean> {
    const { complete, cursor } = history.getSnapshot()
    if (running || complete || !cursor) return running ?? Promise.resolve(false)
    state.setState({ isLoadingOlder: true, hasFailed: false })
    running = history.loadOlder().then(() => {
      const after = history.getSnapshot()
      const hasFailed = after.status === 'error'
      if (hasFailed) failedAt = Date.now()
      running = null
      state.setState({ isLoadingOlder: false, hasFailed })
      return !hasFailed && (after.complete || after.cursor !== cursor)
    })
    return running
  }

  return {
    state,
    loadEarlier,
    /** For loads that nobody asked for in so many words. */
    loadAhead(): void {
      if (Date.now() - failedAt > restAfterFailure) void loadEarlier()
    },
    /** Goes on until the test holds or there is no more. Answers whether it holds. */
    async loadUntil(isDone: () => boolean): Promise<boolean> {
      while (!isDone()) if (!(await loadEarlier())) return isDone()
      return true
    },
  }
}
