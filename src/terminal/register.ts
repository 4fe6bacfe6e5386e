/*
 * Importing this module is enough to plug terminals into the window: it registers a context
 * surface, a dialog and a background part at load time. Each is given as a dynamic import, so
 * registering pulls in none of their code.
 */
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerLayoutDialog } from '../shell/layout-views'
import { useUIStore } from '../shell/ui-store'
import { registerBackgroundWork } from '../shell/window-parts'

// What terminals add to the main window.

const loadView = () => import('./view/terminal-view').then((module) => module.TerminalView)

registerContextSurface('terminal', {
  load: loadView,
  bodies: 'shared',
  // A null target means the panel's own directory, so only a target that differs from it counts as
  // elsewhere.
  props: ({ directory, tab, visible }) => ({
    directory: tab.targetDirectory ?? directory,
    isElsewhere: tab.targetDirectory !== null && tab.targetDirectory !== directory,
    visible,
    onLastTabClosed: () => useUIStore.getState().closeContextPanelTab(directory, tab.id),
  }),
})
registerLayoutDialog({
  isOpen: (state) => state.isProjectActionsDialogOpen,
  close: (state) => state.setProjectActionsDialogOpen(false),
  load: () => import('./actions/project-actions-dialog').then((module) => module.ProjectActionsDialog),
})
registerBackgroundWork('all', () => import('./sessions/terminal-keep-alive').then((module) => module.TerminalKeepAlive))
