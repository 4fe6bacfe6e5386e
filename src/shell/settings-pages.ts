import { create } from 'zustand'
import type { TranslationKey } from '../i18n/translate'
import type { LoadView } from '../ui/late-view'

// The pages of the settings screen. Each feature enters its own from its `register.ts`; a page that nobody entered isn't offered.

export type SettingsPageSlug =
  | 'general'
  | 'appearance'
  | 'chat'
  | 'notifications'
  | 'sessions'
  | 'routing'
  | 'shortcuts'
  | 'voice'
  | 'integrations'
  | 'extensions'
  | 'usage'
  | 'about'
  | 'projects'
  | 'remote-instances'
  | 'tunnel'
  | 'git'
  | 'providers'
  | 'web-search'
  | 'agents'
  | 'behavior'
  | 'commands'
  | 'mcp'
  | 'plugins'
  | 'isolated-spaces'
  | 'magic-prompts'
  | 'snippets'
  | 'skills.installed'
  | 'skills.catalog'

/** One row that a search finds. `id` is what the row carries as its `settingsItem`. */
export type SettingsItem = {
  id: string
  titleKey: TranslationKey
  descriptionKey?: TranslationKey
  /** The words people use for it that don't stand in its texts, in English. */
  keywords?: string
  /** Left out: always. */
  isOffered?: () => boolean
  /** Brings the row onto the page, for pages that show only a part of themselves at a time. */
  prepare?: () => void
}

export type SettingsPage = {
  load: LoadView
  /** A list beside the page, from which one entry is chosen. On a phone it comes first, and the page after a choice. */
  loadList?: LoadView<{ onItemSelect?: () => void }>
  loadItems: () => Promise<readonly SettingsItem[]>
}

export type SettingsPages = { [Slug in SettingsPageSlug]?: SettingsPage }

export const useSettingsPages = create<SettingsPages>()(() => ({}))

/**
 * `loadPage` fetches where the page comes from, in a file of its own: the first screen needs none of it. `hasList`: the page has a
 * `loadList`.
 */
export function registerSettingsPage(slug: SettingsPageSlug, loadPage: () => Promise<SettingsPage>, hasList = false): void {
  const page: SettingsPage = {
    load: async () => (await loadPage()).load(),
    loadList: hasList ? async () => (await loadPage()).loadList!() : undefined,
    loadItems: async () => (await loadPage()).loadItems(),
  }
  useSettingsPages.setState({ [slug]: page })
}
