/*
 * Runs for its side effects when imported: it hands the shell, the settings and the worktree
 * picker their loaders for issues and pull requests. The loaders are functions around a dynamic
 * import, so a component's module is fetched when a loader is called and not when this one is
 * evaluated. Each picks one named export, which has to keep its name there.
 */
import { linearSections } from '../accounts/settings/linear-sections'
import { worktreeItemPickers } from '../git/worktrees/worktree-items'
import { isVSCodeWebView } from '../runtime/platform'
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerFullPage } from '../shell/layout-views'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'

// What issues and pull requests add to the main window.

registerBackgroundWork('all', () => import('./pulls/follow-branch-pulls').then((module) => module.BranchPullFollower))
registerBackgroundWork('all', () => import('./linear/offer-linear').then((module) => module.LinearOffer))
registerWindowDialog(() => import('./picker/picker-host').then((module) => module.PickerHost))
linearSections.enter('projects', () => import('./linear/linear-projects').then((module) => module.LinearProjects))
worktreeItemPickers.enter('repository', () => import('./picker/picker-dialog').then((module) => module.WorktreeItemPicker))
worktreeItemPickers.enter('linear', () => import('./linear/linear-picker').then((module) => module.WorktreeIssuePicker))
registerContextSurface('pr', { load: () => import('./pulls/pull-panel').then((module) => module.PullPanel) })
// Asked once, as the module is evaluated. In a VS Code webview neither the full page nor the
// cleanup is registered.
if (!isVSCodeWebView()) {
  registerFullPage('isSourceBoardOpen', { load: () => import('./board/board-page').then((module) => module.BoardPage) })
  registerBackgroundWork('main', () => import('./pulls/merged-worktree-cleanup').then((module) => module.MergedWorktreeCleanup))
}
