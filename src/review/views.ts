// Where the views of this room come from. The first screen knows only this file, which keeps its own script short.

export const loadChangesView = () => import('./changes-view').then((module) => module.ChangesView)
export const loadWalkthroughView = () => import('./walkthrough/walkthrough-view').then((module) => module.WalkthroughView)
export const loadReviewStrips = () => import('./agents/review-strips').then((module) => module.ReviewStrips)
export const loadPassOnAction = () => import('./agents/use-pass-on-action').then((module) => module.usePassOnAction)
export const loadFileDiffDialog = () => import('./files/file-diff-dialog').then((module) => module.FileDiffDialog)
export const requestReview = (sessionId: string) => import('./agents/requested-review').then((module) => module.requestReview(sessionId))
export const loadPullLinks = () => import('./comparisons/pull-links').then((module) => module.PullLinks)
export const loadPullFileLink = () => import('./comparisons/pull-links').then((module) => module.PullFileLink)
