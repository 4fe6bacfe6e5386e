/*
 * Describes the Git settings page to the settings shell: how to load its component, and which
 * items it contains.
 */
import { itemsOf } from '../../../kit/preferences/preference'
import type { SettingsPage } from '../../../shell/settings-pages'
import { gitPreferences } from './git-preferences'

export const gitSettings: SettingsPage = {
  // Imported on demand, so the page's code isn't loaded along with this description.
  load: () => import('./git-page').then((module) => module.GitIdentitiesPage),
  // The preference items are derived from gitPreferences, so a new row there needs nothing here.
  loadItems: async () => [
    {
      id: 'git.identities',
      titleKey: 'settings.gitIdentities.page.section.title',
      descriptionKey: 'settings.gitIdentities.page.section.description',
      keywords: 'git identity author user name email ssh key signing gpg account profile',
    },
    ...itemsOf([gitPreferences]),
  ],
}
