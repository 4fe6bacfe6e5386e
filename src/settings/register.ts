import { registerSettingsScreen } from '../shell/layout-views'
import { enterPaletteSettings } from '../shell/palette-commands'
import { registerSettingsPage } from '../shell/settings-pages'

// The settings screen, and the pages that no other feature owns.

registerSettingsScreen({ load: () => import('./view/settings-window').then((module) => module.SettingsWindow) })

enterPaletteSettings(async () => (await import('./palette-settings')).listPaletteSettings())

const loadPages = () => import('./page-loaders').then((module) => module.pageLoaders)

const pages = [
  'general', 'appearance', 'chat', 'notifications', 'sessions', 'routing', 'shortcuts', 'providers', 'web-search', 'behavior', 'skills.catalog',
  'usage', 'voice', 'git', 'integrations',
] as const

for (const slug of pages) {
  registerSettingsPage(slug, {
    load: async () => (await loadPages())[slug].load(),
    loadItems: async () => (await loadPages())[slug].loadItems(),
  })
}

const pagesWithList = ['projects', 'agents', 'commands', 'mcp', 'plugins', 'skills.installed', 'snippets', 'magic-prompts'] as const

for (const slug of pagesWithList) {
  registerSettingsPage(slug, {
    load: async () => (await loadPages())[slug].load(),
    loadList: async () => (await loadPages())[slug].loadList(),
    loadItems: async () => (await loadPages())[slug].loadItems(),
  })
}
