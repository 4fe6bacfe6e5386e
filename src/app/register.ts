import { registerLayoutDialog } from '../shell/layout-views'
import { registerServicesMenu } from '../shell/services-menu'
import { registerWindowDialog } from '../shell/window-parts'
import { registerBootScreen } from './start-up/splash/boot-screen'

registerWindowDialog(() => import('./keys/chord-hint').then((module) => module.ChordHint))
registerWindowDialog(() => import('../ui/dialogs/confirm-dialog').then((module) => module.WindowConfirmDialog))
registerLayoutDialog({
  isOpen: (state) => state.isPanelChoiceOpen,
  close: (state) => state.setPanelChoiceOpen(false),
  load: () => import('./panels/rail/context-rail-configure-dialog').then((module) => module.ContextRailConfigureDialog),
})

registerBootScreen(() => import('./start-up/first-screens/boot-screen').then((module) => module.BootScreen))
registerServicesMenu(() => import('./servers/services-menu').then((module) => module.ServicesMenu))
