import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerFullPage } from '../shell/layout-views'

// What the window tells of tokens and money. The limits of providers are a page of the settings.

const views = () => import('./views')

registerFullPage('isUsageStatsPageOpen', { load: async () => (await views()).loadUsagePage() })
registerContextSurface('context', { bodies: 'while-shown', load: async () => (await views()).loadContextInspector() })
