import { registerLayoutDialog } from '../../shell/layout-views'

// The two dialogs that tell what the window can do. Each is fetched when it is first opened.

registerLayoutDialog({
  isOpen: (state) => state.isCommandPaletteOpen,
  close: (state) => state.setCommandPaletteOpen(false),
  load: () => import('./command-palette').then((module) => module.CommandPalette),
})
registerLayoutDialog({
  isOpen: (state) => state.isHelpDialogOpen,
  close: (state) => state.setHelpDialogOpen(false),
  load: () => import('../help/help-dialog').then((module) => module.HelpDialog),
})
