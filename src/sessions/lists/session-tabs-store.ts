import { z } from 'zod'
import { create } from 'zustand'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { moveItem } from '../../shell/move-item'
import { readJson, writeText } from '../../runtime/browser-storage'

const storedTabs = z
  .object({
    tabIds: z.array(z.string()),
    /** The tab that the next opened session takes over. */
    previewTabId: z.string().nullable(),
  })
  .catch({ tabIds: [], previewTabId: null })

type SessionTabs = z.output<typeof storedTabs>

type SessionTabsActions = {
  /** `siblingIds`: those that work at the same thing, beside which it finds its place. */
  syncTabsWithCurrentSession(sessionId: string, siblingIds?: readonly string[]): void
  /** The tab stays when another session is opened. A session without a tab gets one. */
  pinTab(sessionId: string): void
  closeTab(sessionId: string): void
  closeOtherTabs(sessionId: string): void
  moveTab(draggedId: string, overId: string): void
}

const mostTabs = 30

const storageKeyOf = (runtimeKey: string) => `mv.session-tabs:${runtimeKey}`
/** Each window has its own, and a new one begins with those that were changed last. */
function readTabs(runtimeKey: string): SessionTabs {
  const key = storageKeyOf(runtimeKey)
  return storedTabs.parse(readJson(key, 'sessionStorage') ?? readJson(key))
}
const append = (tabIds: readonly string[], sessionId: string) => [...tabIds, sessionId].slice(-mostTabs)

/** The sessions that the header keeps at hand. Each server has its own. */
export const useSessionTabsStore = create<SessionTabs & SessionTabsActions>()((set, get) => {
  const change = (tabIds: string[], preview = get().previewTabId) => {
    const tabs = { tabIds, previewTabId: preview !== null && tabIds.includes(preview) ? preview : null }
    set(tabs)
    for (const kind of ['sessionStorage', 'localStorage'] as const) writeText(storageKeyOf(getRuntimeKey()), JSON.stringify(tabs), kind)
  }
  return {
    ...readTabs(getRuntimeKey()),

    syncTabsWithCurrentSession(sessionId, siblingIds = []) {
      const { tabIds, previewTabId } = get()
      if (tabIds.includes(sessionId)) return
      const kept = tabIds.filter((id) => id !== previewTabId)
      const lastSibling = kept.findLastIndex((id) => siblingIds.includes(id))
      if (lastSibling >= 0) change(kept.toSpliced(lastSibling + 1, 0, sessionId).slice(-mostTabs), sessionId)
      else change(previewTabId ? tabIds.map((id) => (id === previewTabId ? sessionId : id)) : append(tabIds, sessionId), sessionId)
    },

    pinTab(sessionId) {
      const { tabIds, previewTabId } = get()
      if (!tabIds.includes(sessionId)) change(append(tabIds, sessionId))
      else if (previewTabId === sessionId) change(tabIds, null)
    },

    closeTab: (sessionId) => change(get().tabIds.filter((id) => id !== sessionId)),
    closeOtherTabs: (sessionId) => change(get().tabIds.filter((id) => id === sessionId)),

    moveTab(draggedId, overId) {
      const { tabIds, previewTabId } = get()
      // Whoever has given it a place wants it there.
      change(moveItem(tabIds, tabIds.indexOf(draggedId), tabIds.indexOf(overId)), previewTabId === draggedId ? null : previewTabId)
    },
  }
})

registerRuntimeReset('caches', ({ runtimeKey }) => useSessionTabsStore.setState(readTabs(runtimeKey)))
