// Where the views of this room come from. The first screen knows only this file, which keeps its own script short.

export const loadRunOverview = () => import('./overview/run-overview').then((module) => module.RunOverview)
export const loadAskModelsDialog = () => import('./actions/ask-models-dialog').then((module) => module.AskModelsDialog)
export const loadAutoFusion = () => import('./fusion/auto-fusion').then((module) => module.AutoFusion)
export const loadRunStrip = () => import('./overview/run-strip').then((module) => module.RunStrip)
export const loadRunMenuItem = () => import('./overview/run-menu-item').then((module) => module.RunMenuItem)
export const loadAskModelsAction = () => import('./actions/use-ask-models-action').then((module) => module.useAskModelsAction)
