import { contextTabId } from './context-panel-tabs'

// How an address reaches a browser tab of the context panel that shows another page by now. A view that is still to come needs no
// call: it starts from the tab's stored address.

type Listener = (url: string) => void

const listeners = new Map<string, Set<Listener>>()

const keyOf = (directoryKey: string, tabId: string) => `${directoryKey}\n${tabId}`

export function requestBrowserNavigation(directoryKey: string, dedupeKey: string, url: string): void {
  for (const listener of listeners.get(keyOf(directoryKey, contextTabId('browser', dedupeKey))) ?? []) listener(url)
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
