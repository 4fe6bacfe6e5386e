/*
 * Registers the settings screen, the palette's settings and a set of pages when it is imported.
 * Only loaders are handed over, so the code of the screen and pages is fetched when one of them is
 * called.
 */
import { registerSettingsScreen } from '../shell/layout-views'
import { enterPaletteSettings } from '../shell/palette-commands'
import { registerSettingsPage } from '../shell/settings-pages'
import { lateModule } from '../ui/late-module'
import type { pageLoaders } from './page-loaders'

// The settings screen, and the pages that no other feature owns.

registerSettingsScreen({ load: () => import('./view/settings-window').then((module) => module.SettingsWindow) })

const paletteSettings = lateModule(() => import('./palette-settings'), { isOnDemand: true })
enterPaletteSettings(async () => (await paletteSettings.load())?.listPaletteSettings() ?? [])

/**
 * The import of `pageLoaders` above is for types only: a slug without a loader fails to compile,
 * yet the module stays out of the initial load.
 */
const loadPage = async (slug: keyof typeof pageLoaders) => (await import('./page-loaders')).pageLoaders[slug]

const pages = [
  'general',
  'appearance',
  'chat',
  'notifications',
  'sessions',
  'routing',
  'shortcuts',
  'voice',
  'providers',
  'web-search',
  'behavior',
  'skills.catalog',
] as const
for (const slug of pages) registerSettingsPage(slug, () => loadPage(slug))

const pagesWithList = ['projects', 'agents', 'commands', 'mcp', 'plugins', 'skills.installed', 'snippets', 'magic-prompts'] as const
for (const slug of pagesWithList) registerSettingsPage(slug, () => loadPage(slug), true)
