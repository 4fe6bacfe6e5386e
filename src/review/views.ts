// Where the views of this room come from. The first screen knows only this file, which keeps its own script short.

export const loadChangesView = () => import('./changes-view').then((module) => module.ChangesView)
export const loadWalkthroughView = () => import('./walkthrough/walkthrough-view').then((module) => module.WalkthroughView)
