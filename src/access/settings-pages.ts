/*
 * Describes two settings pages, one for remote instances and one for the tunnel, as data for the
 * settings window. Each has a loader that imports its component on demand, and a list of entries
 * with translation keys and search words. The entries can be read without loading the page
 * component.
 */
import { hasHostKeeper } from '../runtime/hosts/host-keeper'
import { isDesktopShell } from '../runtime/platform'
import type { SettingsPage } from '../shell/settings-pages'

// The pages of the settings that this room owns. They come with the settings window.

export const remoteInstancesPage: SettingsPage = {
  load: () => import('./devices/remote-instances-page').then((module) => module.RemoteInstancesPage),
  // The `id` values share the page's prefix. `isOffered` is handed over as a function, not as its
  // result, so whoever reads the entries decides when the platform is asked.
  loadItems: async () => [
    {
      id: 'remote-instances.devices',
      titleKey: 'settings.remoteInstances.clientAuth.title',
      descriptionKey: 'settings.remoteInstances.clientAuth.description',
      keywords: 'phone tablet pair qr code link connect client token revoke',
    },
    {
      id: 'remote-instances.servers',
      titleKey: 'settings.remoteInstances.direct.title',
      descriptionKey: 'settings.remoteInstances.direct.description',
      keywords: 'remote instance address import link',
      isOffered: hasHostKeeper,
    },
    {
      id: 'remote-instances.ssh',
      titleKey: 'settings.remoteInstances.ssh.title',
      descriptionKey: 'settings.remoteInstances.ssh.description',
      keywords: 'remote instance machine port forwarding tunnel',
      isOffered: isDesktopShell,
    },
  ],
}

export const tunnelPage: SettingsPage = {
  load: () => import('./tunnel/tunnel-page').then((module) => module.TunnelPage),
  // The two lifetimes share their keywords, so a search for `expire` matches both; only their
  // titles tell them apart.
  loadItems: async () => [
    {
      id: 'tunnel.state',
      titleKey: 'settings.page.tunnel.title',
      descriptionKey: 'settings.page.tunnel.description',
      keywords: 'public address share link',
    },
    { id: 'tunnel.link-time', titleKey: 'settings.morvalen.tunnel.lifetimes.link', keywords: 'expire lifetime' },
    { id: 'tunnel.session-time', titleKey: 'settings.morvalen.tunnel.lifetimes.session', keywords: 'expire lifetime' },
  ],
}
