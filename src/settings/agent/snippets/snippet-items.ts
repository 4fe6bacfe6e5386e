/*
 * Offers the creation of a snippet as a settings item, which begins the draft, or goes on with it,
 * in the directory that is current when `prepare` runs.
 */
import type { SettingsItem } from '../../../shell/settings-pages'
import { getSettingsDirectory } from '../kit/settings-directory'
import { beginSnippet } from './snippet-actions'

export function listSnippetItems(): SettingsItem[] {
  return [
    {
      id: 'snippets.name',
      titleKey: 'settings.snippets.sidebar.actions.create',
      keywords: 'create add text block reuse hashtag template',
      prepare: () => beginSnippet(getSettingsDirectory()),
    },
  ]
}
