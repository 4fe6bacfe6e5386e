/*
 * Holds the rows of the Git preferences as plain data, in which titles, labels and descriptions
 * are translation keys. The 'choice' row names its setting and the two values it may take, while
 * the two 'own' rows name no setting.
 */
import type { PreferenceSection } from '../../../kit/preferences/preference'

/**
 * GitmojiRow and IgnoredFilesRow repeat their ids as `settingsItem`, so an id has to change in
 * both places.
 */
export const gitPreferences: PreferenceSection = {
  title: 'settings.git.preferences.title',
  rows: [
    {
      id: 'git.changes-view-mode',
      control: 'choice',
      setting: 'gitChangesViewMode',
      label: 'settings.git.preferences.changes',
      keywords: 'git changed files folders tree flat list',
      options: [
        { value: 'flat', label: 'settings.git.preferences.changesFlat' },
        { value: 'tree', label: 'settings.git.preferences.changesTree' },
      ],
    },
    {
      id: 'git.gitmoji',
      control: 'own',
      label: 'settings.git.preferences.gitmoji',
      description: 'settings.git.preferences.gitmojiInfo',
      keywords: 'commit message emoji picker',
    },
    {
      id: 'git.gitignored-files',
      control: 'own',
      label: 'settings.git.preferences.ignored',
      description: 'settings.git.preferences.ignoredInfo',
      keywords: 'gitignore ignored files tree hidden',
    },
  ],
}
