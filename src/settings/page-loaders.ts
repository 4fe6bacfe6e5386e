/*
 * Maps the slug of a settings page to functions that fetch its component, the items it contains
 * and, for pages with a list beside them, that list. Everything sits behind a dynamic `import()`,
 * so reading this table loads none of the pages. The three parts load separately, which lets a
 * caller get a page's items without its component. A module that has been loaded once is reused by
 * later calls.
 */
import type { SettingsPage, SettingsPageSlug } from '../shell/settings-pages'

// Where the pages of the settings come from. The list itself comes with the settings window: it is long, and the first screen needs none.

const loadItems = () => import('./pages/page-items').then((module) => module.pageItems)

/**
 * The paths are written out in full in each entry because a bundler has to see them to split the
 * code; a path put together from the slug would hide them. `satisfies` checks slugs and shapes but
 * keeps the exact type of each entry, and leaves it open for a slug to have none.
 */
export const pageLoaders = {
  general: {
    // `import()` gives the whole module, so `then` picks the one export that is wanted. Renaming
    // that export means changing it here too.
    load: () => import('./pages/general/general-page').then((module) => module.GeneralPage),
    // The call inside means the function above, not this property of the same name. Pages that use
    // it share a single module and each take their own part of it.
    loadItems: async () => (await loadItems()).general,
  },
  appearance: {
    load: () => import('./pages/appearance/appearance-page').then((module) => module.AppearancePage),
    loadItems: async () => (await loadItems()).appearance,
  },
  chat: {
    load: () => import('./pages/chat/chat-page').then((module) => module.ChatSettingsPage),
    loadItems: async () => (await loadItems()).chat,
  },
  notifications: {
    load: () => import('./pages/notifications/notifications-page').then((module) => module.NotificationsPage),
    loadItems: async () => (await loadItems()).notifications,
  },
  voice: {
    load: () => import('./pages/voice/voice-page').then((module) => module.VoicePage),
    loadItems: async () => (await loadItems()).voice,
  },
  shortcuts: {
    load: () => import('./pages/shortcuts/shortcuts-page').then((module) => module.ShortcutsPage),
    // These items come from a function, so they are listed anew at each call, while the module
    // itself is fetched once.
    loadItems: async () => (await import('./pages/shortcuts/shortcut-items')).listShortcutItems(),
  },
  projects: {
    load: () => import('./projects/projects-page').then((module) => module.ProjectsPage),
    // `loadList` stands beside `load` in the entries whose registry kind is "split". Keep the two
    // in step when a page changes its kind.
    loadList: () => import('./projects/projects-list').then((module) => module.ProjectsList),
    // The items come from the module of the project tabs and are listed at the time of the call.
    loadItems: async () => (await import('./projects/project-tabs')).listProjectItems(),
  },
  sessions: {
    load: () => import('./pages/sessions/sessions-page').then((module) => module.SessionsPage),
    loadItems: async () => (await loadItems()).sessions,
  },
  providers: {
    load: () => import('./agent/providers/providers-page').then((module) => module.ProvidersPage),
    // Items of this page live next to it instead of in the shared `page-items`. As a constant,
    // they are the same array or object at each call.
    loadItems: async () => (await import('./agent/providers/provider-items')).providerItems,
  },
  routing: {
    load: () => import('./agent/routing/routing-page').then((module) => module.RoutingPage),
    loadItems: async () => (await import('./agent/routing/routing-items')).routingItems,
  },
  behavior: {
    load: () => import('./agent/behavior/behavior-page').then((module) => module.BehaviorPage),
    loadItems: async () => (await import('./agent/behavior/behavior-items')).behaviorItems,
  },
  mcp: {
    load: () => import('./agent/mcp/mcp-page').then((module) => module.McpServerPage),
    loadList: () => import('./agent/mcp/mcp-list').then((module) => module.McpServersList),
    loadItems: async () => (await import('./agent/mcp/mcp-items')).mcpItems,
  },
  'magic-prompts': {
    load: () => import('./agent/prompts/prompts-page').then((module) => module.MagicPromptPage),
    loadList: () => import('./agent/prompts/prompts-list').then((module) => module.MagicPromptsSidebar),
    loadItems: async () => (await import('./agent/prompts/prompt-items')).promptItems,
  },
  'web-search': {
    load: () => import('./agent/web-search/web-search-page').then((module) => module.WebSearchPage),
    loadItems: async () => (await import('./agent/web-search/web-search-items')).webSearchItems,
  },
  plugins: {
    load: () => import('./agent/plugins/plugins-page').then((module) => module.PluginsPage),
    loadList: () => import('./agent/plugins/plugins-list').then((module) => module.PluginsList),
    loadItems: async () => (await import('./agent/plugins/plugin-items')).pluginItems,
  },
  'skills.catalog': {
    // The catalog is a single page without a list, unlike `skills.installed`, which shares the
    // first part of its slug.
    load: () => import('./agent/skills-catalog/skills-catalog-page').then((module) => module.SkillsCatalogPage),
    loadItems: async () => (await import('./agent/skills-catalog/catalog-items')).skillsCatalogItems,
  },
  agents: {
    load: () => import('./agent/agents/agent-page').then((module) => module.AgentPage),
    loadList: () => import('./agent/agents/agents-list').then((module) => module.AgentsList),
    // Calls a function where most single pages read a constant, so the answer can differ from one
    // call to the next.
    loadItems: async () => (await import('./agent/agents/agent-items')).listAgentItems(),
  },
  commands: {
    load: () => import('./agent/commands/command-page').then((module) => module.CommandPage),
    loadList: () => import('./agent/commands/commands-list').then((module) => module.CommandsList),
    loadItems: async () => (await import('./agent/commands/command-items')).listCommandItems(),
  },
  'skills.installed': {
    load: () => import('./agent/skills/skill-page').then((module) => module.SkillPage),
    loadList: () => import('./agent/skills/skills-list').then((module) => module.SkillsList),
    // Items, list and page are three modules, and asking for the items here leaves the other two
    // unloaded.
    loadItems: async () => (await import('./agent/skills/skill-items')).listSkillItems(),
  },
  snippets: {
    load: () => import('./agent/snippets/snippet-page').then((module) => module.SnippetPage),
    loadList: () => import('./agent/snippets/snippets-list').then((module) => module.SnippetsList),
    loadItems: async () => (await import('./agent/snippets/snippet-items')).listSnippetItems(),
  },
} satisfies { [Slug in SettingsPageSlug]?: SettingsPage }
