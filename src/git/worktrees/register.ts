import { isVSCodeWebView } from '../../runtime/platform'
import { onWorktreeAwaitedAgain } from '../../sessions/worktrees/awaited-worktree'
import { registerLayoutDialog } from '../../shell/layout-views'
import { finishDraftWorktree } from './draft-worktree'

// What worktrees add to the main window. The editor has one folder, and no worktrees.

if (!isVSCodeWebView()) {
  registerLayoutDialog({
    isOpen: (state) => state.isNewWorktreeDialogOpen,
    close: (state) => state.setNewWorktreeDialogOpen(false),
    load: () => import('./new-worktree-dialog').then((module) => module.NewWorktreeDialog),
  })
  onWorktreeAwaitedAgain((awaited) => void finishDraftWorktree(awaited))
}
