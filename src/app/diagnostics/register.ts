/*
 * Importing this registers the diagnostic dialogs and the place of the memory panel with the
 * shell, each behind a dynamic import. It also copies the state of the event stream into the UI
 * store, where the status report reads it, with the reason when the stream is disconnected.
 */
import { registerLayoutDialog } from '../../shell/layout-views'
import { registerWindowDialog } from '../../shell/window-parts'
import { useUIStore } from '../../shell/ui-store'
import { followStream } from '../../sync/events/event-followers'
import './early-errors'

export const loadStatusDialog = () => import('./report/status-dialog').then((module) => module.OpenCodeStatusDialog)

registerLayoutDialog({
  isOpen: (state) => state.isOpenCodeStatusDialogOpen,
  close: (state) => state.setOpenCodeStatusDialogOpen(false),
  load: loadStatusDialog,
})
registerLayoutDialog({
  isOpen: (state) => state.isAboutDialogOpen,
  close: (state) => state.setAboutDialogOpen(false),
  load: () => import('./about-dialog').then((module) => module.AboutDialog),
})

registerWindowDialog(() => import('./memory/memory-debug-place').then((module) => module.MemoryDebugPlace))

followStream((change) => {
  useUIStore.getState().setEventStreamStatus(change.type === 'connected' ? 'connected' : `disconnected: ${change.reason}`)
})
