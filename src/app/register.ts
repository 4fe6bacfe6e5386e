import { registerLayoutDialog } from '../shell/layout-views'
import { registerWindowDialog } from '../shell/window-parts'

registerWindowDialog(() => import('./keys/chord-hint').then((module) => module.ChordHint))
registerWindowDialog(() => import('../ui/dialogs/confirm-dialog').then((module) => module.WindowConfirmDialog))
registerLayoutDialog({
  isOpen: (state) => state.isPanelChoiceOpen,
  close: (state) => state.setPanelChoiceOpen(false),
  load: () => import('./panels/rail/context-rail-configure-dialog').then((module) => module.ContextRailConfigureDialog),
})
