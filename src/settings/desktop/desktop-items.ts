import { isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import type { SettingsItem } from '../../shell/settings-pages'

/** What the search finds of the desktop application's own settings. */
export const desktopItems: readonly SettingsItem[] = [
  {
    id: 'sessions.desktop-ui-password', titleKey: 'settings.morvalen.desktopPassword.field.password', isOffered: isDesktopLocalRuntime,
    keywords: 'sign in login security protect lock',
  },
  {
    id: 'sessions.desktop-lan-access', titleKey: 'settings.morvalen.desktopNetwork.field.allowLanAccess', isOffered: isDesktopLocalRuntime,
    keywords: 'lan wifi phone tablet remote local network address',
  },
]
