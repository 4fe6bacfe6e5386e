import type { SettingsPage } from '../../shell/settings-pages'

export const isolatedSpacesSettings: SettingsPage = {
  load: () => import('./isolated-spaces-page').then((module) => module.IsolatedSpacesPage),
  loadItems: async () => [
    {
      id: 'general.isolated-spaces',
      titleKey: 'settings.morvalen.spaces.field.enabled',
      descriptionKey: 'settings.morvalen.spaces.description',
      keywords: 'container docker podman sandbox isolation network allowlist',
    },
    { id: 'general.isolated-spaces-idle-stop', titleKey: 'settings.morvalen.spaces.idleStop.enabled' },
    { id: 'general.isolated-spaces-machine', titleKey: 'settings.morvalen.spaces.machine.title', keywords: 'ssh remote host' },
  ],
}
