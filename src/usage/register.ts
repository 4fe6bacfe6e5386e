/*
 * Enters the usage views into the shell's registries as a side effect of being imported. Each
 * entry hands over a loader, so view code is fetched only when a loader runs.
 */
import { sessionStatusRows, workStatusParts } from '../shell/chat/work-status-parts'
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerFullPage } from '../shell/layout-views'
import { registerSettingsPage } from '../shell/settings-pages'

// What the window tells of tokens and money.

const views = () => import('./views')

// Four loaders share `views()`; the module system keeps the loaded module, so repeated calls don't
// evaluate it again.
registerFullPage('isUsageStatsPageOpen', { load: async () => (await views()).loadUsagePage() })
registerContextSurface('context', { bodies: 'while-shown', load: async () => (await views()).loadContextInspector() })
workStatusParts.enter('usage', async () => (await views()).loadLimitsSection())
sessionStatusRows.enter('context', async () => (await views()).loadContextRow())
registerSettingsPage('usage', () => import('./limits/limits-settings').then((module) => module.limitsSettings))
