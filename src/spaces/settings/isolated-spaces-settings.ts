/*
 * Describes the settings page for isolated spaces to the shell, with the page itself and its
 * searchable items loaded on demand. The item of the main switch has no condition, while the other
 * two are offered only when spaces are on, since their rows aren't rendered otherwise.
 */
import type { SettingsPage } from '../../shell/settings-pages'
import { useUIStore } from '../../shell/ui-store'

/** Otherwise the page has only the switch that turns them on. */
const areOn = () => useUIStore.getState().isolatedSpacesEnabled

export const isolatedSpacesSettings: SettingsPage = {
  load: () => import('./isolated-spaces-page').then((module) => module.IsolatedSpacesPage),
  loadItems: async () => [
    {
      id: 'general.isolated-spaces',
      titleKey: 'settings.morvalen.spaces.field.enabled',
      descriptionKey: 'settings.morvalen.spaces.description',
      keywords: 'container docker podman sandbox isolation network allowlist ssh remote another machine',
    },
    { id: 'general.isolated-spaces-idle-stop', titleKey: 'settings.morvalen.spaces.idleStop.enabled', isOffered: areOn },
    {
      id: 'general.isolated-spaces-machine',
      titleKey: 'settings.morvalen.spaces.machine.title',
      keywords: 'ssh remote host',
      isOffered: areOn,
    },
  ],
}
