import { registerLayoutDialog } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { followStream } from '../../sync/events/event-followers'
import './early-errors'

registerLayoutDialog({
  isOpen: (state) => state.isOpenCodeStatusDialogOpen,
  close: (state) => state.setOpenCodeStatusDialogOpen(false),
  load: () => import('./report/status-dialog').then((module) => module.OpenCodeStatusDialog),
})
registerLayoutDialog({
  isOpen: (state) => state.isAboutDialogOpen,
  close: (state) => state.setAboutDialogOpen(false),
  load: () => import('./about-dialog').then((module) => module.AboutDialog),
})

followStream((change) => {
  useUIStore.getState().setEventStreamStatus(change.type === 'connected' ? 'connected' : `disconnected: ${change.reason}`)
})
