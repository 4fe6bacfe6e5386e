import { contextTabId } from './context-panel-tabs'

// How an address reaches a browser tab of the context panel, whether its view is there yet or not. A view that is there
// listens; for a tab that is still to come the request is noted, and its view starts from the tab's stored address.

export type BrowserNavigation = { url: string }
type Listener = (navigation: BrowserNavigation) => void

const pending = new Set<string>()
const listeners = new Map<string, Set<Listener>>()

const keyOf = (directoryKey: string, tabId: string) => `${directoryKey}\n${tabId}`

/** `hasTab`: whether the folder's panel has the tab already. */
export function requestBrowserNavigation(
  directoryKey: string,
  dedupeKey: string,
  navigation: BrowserNavigation,
  hasTab: (tabId: string) => boolean,
): void {
  const tabId = contextTabId('browser', dedupeKey)
  const key = keyOf(directoryKey, tabId)
  if (!hasTab(tabId)) pending.add(key)
  else for (const listener of listeners.get(key) ?? []) listener(navigation)
}

export function hasPendingBrowserNavigation(directoryKey: string, tabId: string): boolean {
  return pending.has(keyOf(directoryKey, tabId))
}

/** Called by the tab's view once it is there. */
export function clearPendingBrowserNavigation(directoryKey: string, tabId: string): void {
  pending.delete(keyOf(directoryKey, tabId))
}

export function subscribeToBrowserNavigation(directoryKey: string, tabId: string, listener: Listener): () => void {
  const key = keyOf(directoryKey, tabId)
  const ofTab = listeners.get(key) ?? new Set()
  listeners.set(key, ofTab.add(listener))
  return () => {
    ofTab.delete(listener)
    if (ofTab.size === 0 && listeners.get(key) === ofTab) listeners.delete(key)
  }
}
