/*
 * Registers the add-project dialog and the archive page and, outside the VS Code webview, the
 * worktrees page and a palette command, all as side effects of being imported. The views sit
 * behind dynamic imports, so registering them doesn't yet load their code.
 */
import { isVSCodeWebView } from '../../runtime/platform'
import { registerFullPage } from '../../shell/layout-views'
import { enterPaletteCommands } from '../../shell/palette-commands'
import { registerWindowDialog } from '../../shell/window-parts'
import { openAddProjectDialog } from '../../shell/add-project-request'

registerWindowDialog(() => import('./add-project-host').then((module) => module.AddProjectHost))
registerFullPage('isArchivePageOpen', { load: () => import('./archive-view').then((module) => module.ArchiveView) })

// The editor's projects are the folders of its workspace, and have no worktrees.
if (!isVSCodeWebView()) {
  registerFullPage('worktreesPageProjectId', { load: () => import('./worktrees-view').then((module) => module.WorktreesView) })
  enterPaletteCommands('projects', [
    { id: 'add-project', title: (t) => t('directoryExplorerDialog.title'), icon: 'folder-add', run: () => openAddProjectDialog() },
  ])
}
