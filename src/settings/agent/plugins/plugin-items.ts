/*
 * Offers the adding of a plugin as a settings item with keywords, whose preparation starts or
 * resumes the draft.
 */
import type { SettingsItem } from '../../../shell/settings-pages'
import { startPluginDraft } from './plugin-drafts'

export const pluginItems: readonly SettingsItem[] = [
  {
    id: 'plugins.spec',
    titleKey: 'settings.plugins.sidebar.actions.addTitle',
    descriptionKey: 'settings.plugins.grid.emptyHint',
    keywords: 'extension addon npm package install hook new create',
    prepare: startPluginDraft,
  },
]
