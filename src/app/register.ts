/*
 * Hands the shell loaders for dialogs, background followers, the boot screen and the services
 * menu. Registration is a side effect of importing this module, while each loader imports its view
 * only once it is called. Every loader picks a named export out of the loaded module, so renaming
 * one of those components means changing its line here too.
 */
import { registerLayoutDialog } from '../shell/layout-views'
import { registerServicesMenu } from '../shell/services-menu'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'
import { registerBootScreen } from './start-up/splash/boot-screen'

registerWindowDialog(() => import('./keys/chord-hint').then((module) => module.ChordHint))
registerWindowDialog(() => import('./layout/late-followers').then((module) => module.LateFollowers))
registerWindowDialog(() => import('../ui/dialogs/confirm-dialog').then((module) => module.WindowConfirmDialog))
registerWindowDialog(() => import('../ui/dialogs/app-link-dialog').then((module) => module.AppLinkConfirmDialog))
registerWindowDialog(() => import('../ui/dialogs/shared-trust-dialog').then((module) => module.SharedTrustDialog))
registerWindowDialog(() => import('./start-up/failures/project-config-error-toast').then((module) => module.ProjectConfigErrorToast))
registerBackgroundWork('all', () => import('./servers/page-server-follower').then((module) => module.PageServerFollower))
registerBackgroundWork('all', () => import('../sidebar/follow-worktrees').then((module) => module.WorktreeFollower))
// Unlike the window dialogs above, this one comes with its own open state: `isOpen` and `close`
// have to work on the same flag, or closing would leave the dialog open.
registerLayoutDialog({
  isOpen: (state) => state.isPanelChoiceOpen,
  close: (state) => state.setPanelChoiceOpen(false),
  load: () => import('./panels/rail/context-rail-configure-dialog').then((module) => module.ContextRailConfigureDialog),
})

registerBootScreen(() => import('./start-up/first-screens/boot-screen').then((module) => module.BootScreen))
registerServicesMenu(() => import('./servers/services-menu').then((module) => module.ServicesMenu))
