import { isVSCodeWebView } from '../runtime/platform'
import { shortcutActionRegistry } from '../shell/shortcuts/action-registry'

// What git adds to the main window.

shortcutActionRegistry.register('new_chat_worktree', () => {
  // The editor has one folder, and no worktrees.
  if (isVSCodeWebView()) return shortcutActionRegistry.invoke('new_chat')
  return import('./quick-worktree').then((module) => module.startQuickWorktree())
})
