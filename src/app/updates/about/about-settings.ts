/*
 * Describes the about page to the settings shell. The page component sits behind a dynamic import
 * and is fetched only when `load` is called, while the entries with their extra keywords are plain
 * data that can be read without it.
 */
import type { SettingsPage } from '../../../shell/settings-pages'

export const aboutSettings: SettingsPage = {
  load: () => import('./about-page').then((module) => module.AboutPage),
  loadItems: async () => [
    { id: 'about.versions', titleKey: 'settings.morvalen.about.section.versions', keywords: 'release number opencode agent server' },
    { id: 'about.updates', titleKey: 'settings.morvalen.about.section.updates', keywords: 'upgrade newest check changelog' },
    {
      id: 'about.addresses',
      titleKey: 'settings.morvalen.about.section.addresses',
      keywords: 'phone tablet address url network lan ip tunnel open',
    },
    {
      id: 'about.diagnostics',
      titleKey: 'settings.morvalen.about.diagnostics.label',
      keywords: 'bug report support copy information system',
    },
  ],
}
