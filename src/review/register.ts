import { registerContextSurface } from '../shell/context-panel/context-surface-views'

// What the review of changes adds to the main window.

registerContextSurface('diff', { load: () => import('./load-changes-view').then((module) => module.loadChangesView()) })
