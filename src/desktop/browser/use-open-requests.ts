import { useEffect, useEffectEvent } from 'react'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { clearPendingBrowserNavigation, subscribeToBrowserNavigation } from '../../shell/context-panel/pending-browser-navigation'

/** Follows links of the application that lead to a tab which is there already. */
export function useOpenRequests(panel: string, tabId: string, open: (address: string) => void): void {
  const follow = useEffectEvent(open)
  useEffect(() => {
    const key = contextPanelDirectoryKey(panel)
    clearPendingBrowserNavigation(key, tabId)
    return subscribeToBrowserNavigation(key, tabId, ({ url }) => follow(url))
  }, [panel, tabId])
}
