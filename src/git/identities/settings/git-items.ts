/*
 * Lists the git entries of the settings: the identities, written out under the id that their card
 * on the page uses, then those of gitPreferences.
 */
import { itemsOf } from '../../../settings/preferences/preference'
import type { SettingsItem } from '../../../shell/settings-pages'
import { gitPreferences } from './git-preferences'

export const gitItems: readonly SettingsItem[] = [
  {
    id: 'git.identities', titleKey: 'settings.gitIdentities.page.section.title', descriptionKey: 'settings.gitIdentities.page.section.description',
    keywords: 'git author user name email ssh key signing gpg account profile',
  },
  ...itemsOf([gitPreferences]),
]
