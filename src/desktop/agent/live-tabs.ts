import { contextTabKey, wakeContextTab } from '../../shell/context-panel/context-surface-views'
import type { WorkInPage } from './work-in-page'

// The tabs whose pages are loaded in this window. Their views enter themselves here.

export type LiveTab = { work: WorkInPage; readTitle(): string }

const live = new Map<string, LiveTab>()
const arrivals = new EventTarget()
/** The agent has to hear of a tab that doesn't come before it gives up by itself. */
const longestLoading = 45_000

export function registerLiveTab(directoryKey: string, tabId: string, tab: LiveTab): () => void {
  const key = contextTabKey(directoryKey, tabId)
  live.set(key, tab)
  arrivals.dispatchEvent(new Event(key))
  return () => void (live.get(key) === tab && live.delete(key))
}

export function findLiveTab(directoryKey: string, tabId: string): LiveTab | null {
  return live.get(contextTabKey(directoryKey, tabId)) ?? null
}

/** Loads the tab where it isn't. Null: that took too long. */
export async function loadTab(directoryKey: string, tabId: string): Promise<LiveTab | null> {
  wakeContextTab(directoryKey, tabId)
  const there = findLiveTab(directoryKey, tabId)
  if (there) return there
  await new Promise((resolve) => {
    arrivals.addEventListener(contextTabKey(directoryKey, tabId), resolve, { once: true, signal: AbortSignal.timeout(longestLoading) })
    setTimeout(resolve, longestLoading)
  })
  return findLiveTab(directoryKey, tabId)
}
