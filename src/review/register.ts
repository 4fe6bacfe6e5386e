import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerBackgroundWork } from '../shell/window-parts'

// What the review of changes adds to the main window.

const views = () => import('./views')

registerContextSurface('diff', { load: async () => (await views()).loadChangesView() })
registerContextSurface('walkthrough', { load: async () => (await views()).loadWalkthroughView() })
registerBackgroundWork(() => import('./agents/review-loops').then((module) => module.ReviewLoops))
