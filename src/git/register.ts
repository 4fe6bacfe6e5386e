/*
 * Hooks the git features into the shell as a side effect of being imported. The shortcut for a
 * chat in a worktree starts one for the draft, or falls back to the plain new chat in a VS Code
 * webview.
 */
import { isVSCodeWebView } from '../runtime/platform'
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerSettingsPage } from '../shell/settings-pages'
import { shortcutActionRegistry } from '../shell/shortcuts/action-registry'
import { registerWindowDialog } from '../shell/window-parts'
import { startQuickWorktree } from './worktrees/draft-worktree'

// What git adds to the main window.

shortcutActionRegistry.register('new_chat_worktree', () => {
  // The editor has one folder, and no worktrees.
  if (isVSCodeWebView()) return shortcutActionRegistry.invoke('new_chat')
  return startQuickWorktree()
})

// The views are handed over as functions around import(), so registering them does not itself load
// their modules.
registerWindowDialog(() => import('./changes/changed-files-badge').then((module) => module.ChangedFilesBadge))
registerWindowDialog(() => import('./identities/author-dialog').then((module) => module.AuthorDialog))
registerWindowDialog(() => import('./sync/sync-targets-dialog').then((module) => module.SyncTargetsDialog))
registerContextSurface('git', { load: () => import('./view/git-view').then((module) => module.GitView) })
registerSettingsPage('git', () => import('./identities/settings/git-settings').then((module) => module.gitSettings))
