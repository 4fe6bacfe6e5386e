/*
 * Describes the extensions page to the settings. The page's code is imported only when load is
 * called, and the ids in loadItems match the settingsItem of its two cards.
 */
import type { SettingsPage } from '../../shell/settings-pages'

export const extensionSettings: SettingsPage = {
  load: () => import('./extensions-page').then((module) => module.ExtensionsPage),
  loadItems: async () => [
    {
      id: 'extensions.add',
      titleKey: 'settings.extensions.add.title',
      descriptionKey: 'settings.extensions.add.description',
      keywords: 'install zip repository git folder',
    },
    {
      id: 'extensions.installed',
      titleKey: 'settings.extensions.installed.title',
      keywords: 'remove update permissions rights approve disable',
    },
  ],
}
