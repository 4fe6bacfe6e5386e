/*
 * Describes the integrations page to the settings: how its component is loaded, and which entries
 * with title and keywords it has. The entries are given here directly, so reading them does not
 * load the page's component.
 */
import type { SettingsPage } from '../../shell/settings-pages'

export const accountSettings: SettingsPage = {
  load: () => import('./accounts-page').then((module) => module.AccountsPage),
  loadItems: async () => [
    {
      id: 'integrations.github',
      titleKey: 'settings.integrations.repositories',
      descriptionKey: 'settings.page.integrations.description',
      keywords: 'account sign in login token device code push pull credentials self-hosted instance remote',
    },
    { id: 'integrations.linear', titleKey: 'settings.integrations.linear.title', keywords: 'issues tickets tracker workspace key account' },
  ],
}
