import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerBackgroundWork } from '../shell/window-parts'

// What the review of changes adds to the main window.

registerContextSurface('diff', { load: () => import('./load-changes-view').then((module) => module.loadChangesView()) })
registerContextSurface('walkthrough', { load: () => import('./load-walkthrough-view').then((module) => module.loadWalkthroughView()) })
registerBackgroundWork(() => import('./agents/review-loops').then((module) => module.ReviewLoops))
