// Where the views of this room come from. The first screen knows only this file, which keeps its own script short.

export const loadUsagePage = () => import('./statistics/usage-page').then((module) => module.UsagePage)
export const loadContextInspector = () => import('./context/context-inspector').then((module) => module.ContextInspector)
export const loadLimitsSection = () => import('./limits/limits-section').then((module) => module.limitsSection)
export const loadContextRow = () => import('./context/context-row').then((module) => module.ContextRow)
