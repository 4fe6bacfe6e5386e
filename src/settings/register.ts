import { registerSettingsScreen } from '../shell/layout-views'
import { enterPaletteSettings } from '../shell/palette-commands'
import { registerSettingsPage } from '../shell/settings-pages'

// The settings screen, and the pages that no other feature owns.

registerSettingsScreen({ load: () => import('./view/settings-window').then((module) => module.SettingsWindow) })

enterPaletteSettings(async () => (await import('./palette-settings')).listPaletteSettings())

const loadItems = () => import('./pages/page-items').then((module) => module.pageItems)

registerSettingsPage('general', {
  load: () => import('./pages/general-page').then((module) => module.GeneralPage),
  loadItems: async () => (await loadItems()).general,
})
registerSettingsPage('appearance', {
  load: () => import('./pages/appearance-page').then((module) => module.AppearancePage),
  loadItems: async () => (await loadItems()).appearance,
})
registerSettingsPage('chat', {
  load: () => import('./pages/chat-page').then((module) => module.ChatSettingsPage),
  loadItems: async () => (await loadItems()).chat,
})
registerSettingsPage('notifications', {
  load: () => import('./pages/notifications-page').then((module) => module.NotificationsPage),
  loadItems: async () => (await loadItems()).notifications,
})
registerSettingsPage('shortcuts', {
  load: () => import('./pages/shortcuts/shortcuts-page').then((module) => module.ShortcutsPage),
  loadItems: async () => (await import('./pages/shortcuts/shortcut-items')).listShortcutItems(),
})
registerSettingsPage('projects', {
  load: () => import('./projects/projects-page').then((module) => module.ProjectsPage),
  loadList: () => import('./projects/projects-list').then((module) => module.ProjectsList),
  loadItems: async () => (await import('./projects/project-tabs')).listProjectItems(),
})
registerSettingsPage('sessions', {
  load: () => import('./pages/sessions-page').then((module) => module.SessionsPage),
  loadItems: async () => (await loadItems()).sessions,
})
registerSettingsPage('providers', {
  load: () => import('./agent/providers/providers-page').then((module) => module.ProvidersPage),
  loadItems: async () => (await import('./agent/providers/items')).providerItems,
})
registerSettingsPage('routing', {
  load: () => import('./agent/routing/routing-page').then((module) => module.RoutingPage),
  loadItems: async () => (await import('./agent/routing/items')).routingItems,
})
registerSettingsPage('behavior', {
  load: () => import('./agent/behavior/behavior-page').then((module) => module.BehaviorPage),
  loadItems: async () => (await import('./agent/behavior/items')).behaviorItems,
})
registerSettingsPage('mcp', {
  load: () => import('./agent/mcp/mcp-page').then((module) => module.McpServerPage),
  loadList: () => import('./agent/mcp/mcp-list').then((module) => module.McpServersList),
  loadItems: async () => (await import('./agent/mcp/items')).mcpItems,
})
registerSettingsPage('magic-prompts', {
  load: () => import('./agent/prompts/prompts-page').then((module) => module.MagicPromptPage),
  loadList: () => import('./agent/prompts/prompts-list').then((module) => module.MagicPromptsSidebar),
  loadItems: async () => (await import('./agent/prompts/items')).promptItems,
})
registerSettingsPage('web-search', {
  load: () => import('./agent/web-search/web-search-page').then((module) => module.WebSearchPage),
  loadItems: async () => (await import('./agent/web-search/items')).webSearchItems,
})
registerSettingsPage('plugins', {
  load: () => import('./agent/plugins/plugins-page').then((module) => module.PluginsPage),
  loadList: () => import('./agent/plugins/plugins-list').then((module) => module.PluginsList),
  loadItems: async () => (await import('./agent/plugins/items')).pluginItems,
})
registerSettingsPage('skills.catalog', {
  load: () => import('./agent/skills-catalog/skills-catalog-page').then((module) => module.SkillsCatalogPage),
  loadItems: async () => (await import('./agent/skills-catalog/items')).skillsCatalogItems,
})
