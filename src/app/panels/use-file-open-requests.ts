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
      // Somebody who writes beside the chat goes on doing so: the file then only gets its tab.
      const isWriting = isTextEntryTarget(document.activeElement) && document.activeElement?.closest('[data-context-zone]')
      useUIStore.getState().openContextPanelTab(directory, { mode: 'file', targetPath: event.path }, { reveal: !isWriting })
    })
  }, [])
}
