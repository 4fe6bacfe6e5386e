/*
 * Runs for its side effects: importing it hands the shell its views, dialogs, background work,
 * menu item and palette commands, and it exports nothing. The views, dialogs and export item are
 * given as loaders around dynamic imports, so their modules are fetched when a loader is called;
 * OldSessions is imported up front.
 */
import { getChatDirectory } from '../sessions/directories/chat-directory'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { findWorktreeOf } from '../sessions/worktrees/find-worktree'
import { registerHeader, registerLayoutDialog, registerSidebar } from '../shell/layout-views'
import { enterPaletteCommands } from '../shell/palette-commands'
import { sessionMenuItems } from '../shell/session-menu'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'
import { OldSessions } from './old-sessions'

// What the sidebar and the header add to the main window.

sessionMenuItems.enter('export', () => import('./rows/menus/export-menu-item').then((module) => module.ExportMenuItem))
registerSidebar({ load: () => import('./session-sidebar').then((module) => module.WindowSidebar) })
// The switcher flag alone is not enough: with isSessionSwitcherOpen set but isMobile false, the
// sheet counts as closed. Closing clears that flag and leaves isMobile as it is.
registerLayoutDialog({
  isOpen: (state) => state.isMobile && state.isSessionSwitcherOpen,
  close: (state) => state.setSessionSwitcherOpen(false),
  load: () => import('./frame/sidebar-sheet').then((module) => module.SidebarSheet),
})
registerBackgroundWork('main', async () => OldSessions)

registerHeader({ load: () => import('./header/main-header').then((module) => module.MainHeader) })
registerWindowDialog(() => import('./dialogs/question-dialog').then((module) => module.SessionQuestionDialog))
enterPaletteCommands('session-rows', [
  {
    id: 'pin-session',
    title: (t) => t('commandPalette.item.pinSession'),
    icon: 'pushpin',
    isSecondary: true,
    isOffered: () => useSessionUiStore.getState().currentSessionId !== null,
    run: () => import('./rows/session-actions').then((module) => module.toggleCurrentSessionPin()),
  },
  {
    id: 'remove-worktree',
    title: (t) => t('commandPalette.item.removeWorktree'),
    icon: 'git-branch',
    isSecondary: true,
    isOffered: () => findWorktreeOf(getChatDirectory()) !== undefined,
    run: async () => {
      // Looked up again, since the chat directory may have changed after the command was offered,
      // and before the await, so that loading the dialog can't shift the target.
      const worktree = findWorktreeOf(getChatDirectory())
      const { requestWorktreeRemoval } = await import('./dialogs/worktree-removal')
      if (worktree) await requestWorktreeRemoval(worktree)
    },
  },
])
