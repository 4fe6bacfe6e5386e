/*
 * Gives the settings one entry for the web search choice, with words such as provider names as
 * keywords.
 */
import type { SettingsItem } from '../../../shell/settings-pages'

export const webSearchItems: readonly SettingsItem[] = [
  {
    id: 'web-search.provider',
    titleKey: 'settings.webSearch.section.provider',
    descriptionKey: 'settings.page.webSearch.description',
    keywords: 'internet browse online look up api key exa tavily firecrawl off disable random',
  },
]
