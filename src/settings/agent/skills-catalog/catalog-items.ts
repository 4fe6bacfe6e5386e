/*
 * Describes the entries of the skills catalog settings as plain data. The ids for the sources and
 * for adding a catalog recur as `data-settings-item` in catalog-sources.tsx and must match.
 */
import type { SettingsItem } from '../../../shell/settings-pages'

export const skillsCatalogItems: readonly SettingsItem[] = [
  {
    id: 'skills.catalog.search',
    titleKey: 'settings.skills.catalog.page.searchAllPlaceholder',
    keywords: 'find install download skill marketplace store',
  },
  { id: 'skills.catalog.source', titleKey: 'settings.skills.catalog.page.section.sources', keywords: 'sources repositories github skills' },
  {
    id: 'skills.catalog.add-catalog',
    titleKey: 'settings.skills.catalog.page.source.addOwnTitle',
    keywords: 'own repository git source team company skills',
  },
]
