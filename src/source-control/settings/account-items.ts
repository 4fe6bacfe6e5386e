/*
 * Holds one settings entry as plain data, with translation keys in place of its title and
 * description.
 */
import type { SettingsItem } from '../../shell/settings-pages'

export const accountItems: readonly SettingsItem[] = [
  {
    id: 'integrations.github', titleKey: 'settings.page.integrations.title', descriptionKey: 'settings.page.integrations.description',
    keywords: 'account sign in login token device code push pull credentials self-hosted instance remote',
  },
]
