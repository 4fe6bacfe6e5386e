/*
 * Importing this module registers four parts as a side effect. Each is handed over as a function
 * with a dynamic import, so registering does not load the code; calling that function does.
 */
import { registerContextSurface, registerFileTree } from '../shell/context-panel/context-surface-views'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'

// What files add to the main window.

registerContextSurface('file', { load: () => import('./view/files-view').then((module) => module.FilesView), bodies: 'shared' })
registerFileTree({ load: () => import('./tree/file-tree').then((module) => module.SidebarFilesTree) })
registerWindowDialog(() => import('../kit/files/unsaved-files-dialog').then((module) => module.UnsavedFilesDialog))
registerBackgroundWork('all', () => import('./view/left-files').then((module) => module.LeftFiles))
