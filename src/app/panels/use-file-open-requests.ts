import { useEffect } from 'react'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { isTextEntryTarget } from '../../ui/text-entry'

/** Opens the files that the server asks this window to show, an agent's tool for instance. */
export function useFileOpenRequests(): void {
  useEffect(() => {
    return subscribeAppEvents((event) => {
      if (event.type !== 'file-open-request' || !useContextSurfaceViews.getState().surfaces.file) return
      const directory = event.directory || getChatDirectory()
      if (!directory) return
      const { isMobile, openContextPanelTab } = useUIStore.getState()
      // Somebody who writes where the file would show goes on doing so: it then only gets its tab. On phones that is everywhere.
      const isWriting = isTextEntryTarget(document.activeElement) && (isMobile || document.activeElement?.closest('[data-context-zone]'))
      openContextPanelTab(directory, { mode: 'file', targetPath: event.path }, { reveal: !isWriting })
    })
  }, [])
}
