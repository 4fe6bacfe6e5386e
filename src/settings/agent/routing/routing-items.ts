/*
 * Describes the entries of the routing settings as plain data: an id, translation keys for the
 * texts shown, and English `keywords` that go in untranslated. The three ids for switching,
 * fallback model and fallback thinking recur as `settingsItem` on the rows in routing-page.tsx, so
 * both places must change together.
 */
import type { SettingsItem } from '../../../shell/settings-pages'

export const routingItems: readonly SettingsItem[] = [
  {
    id: 'providers.classification',
    titleKey: 'settings.classification.kesh.title',
    descriptionKey: 'settings.classification.kesh.info',
    keywords: 'kesh small model endpoint openrouter ollama safe safety permission judge',
  },
  { id: 'routing.enabled', titleKey: 'settings.routing.auto.enable', keywords: 'automatic model router choose switch' },
  {
    id: 'routing.fallback-model',
    titleKey: 'settings.routing.auto.fallbackModel',
    descriptionKey: 'settings.routing.auto.fallbackModelInfo',
    keywords: 'default auto',
  },
  { id: 'routing.fallback-thinking', titleKey: 'settings.routing.auto.fallbackThinking', keywords: 'effort reasoning variant' },
  {
    id: 'routing.add-category',
    titleKey: 'settings.routing.categories.addLabel',
    descriptionKey: 'settings.routing.categories.description',
    keywords: 'sort kinds tasks rules model for',
  },
]
