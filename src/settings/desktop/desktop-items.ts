/*
 * Lists the entries by which desktop settings can be found. Ids have to agree with the
 * settingsItem of the rows, some of which are put together at run time: the shell switch
 * launch_at_login becomes sessions.desktop-launch-at-login. Renaming one side alone breaks that
 * link. The conditions are handed over as functions, so the runtime is looked at when they are
 * called and not when the module loads.
 */
import { isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { operatingSystem } from '../../runtime/platform'
import type { SettingsItem } from '../../shell/settings-pages'

/** What the search finds of the desktop application's own settings. */
export const desktopItems: readonly SettingsItem[] = [
  {
    id: 'sessions.desktop-launch-at-login',
    titleKey: 'settings.morvalen.desktopNetwork.field.launchAtLogin',
    isOffered: isDesktopLocalRuntime,
    keywords: 'autostart login boot automatically',
  },
  {
    id: 'sessions.desktop-minimize-to-tray',
    titleKey: 'settings.morvalen.desktopNetwork.field.minimizeToTray',
    isOffered: isDesktopLocalRuntime,
    keywords: 'background close quit minimize icon',
  },
  {
    id: 'sessions.desktop-keep-awake',
    titleKey: 'settings.morvalen.desktopNetwork.field.keepAwake',
    isOffered: isDesktopLocalRuntime,
    keywords: 'sleep standby power energy',
  },
  {
    id: 'sessions.desktop-mac-menu-bar',
    titleKey: 'settings.morvalen.desktopNetwork.field.macMenuBar',
    // Must name the same system as the darwin entry of windowOptions in the card. Otherwise the
    // entry would be offered where no such row is drawn.
    isOffered: () => isDesktopLocalRuntime() && operatingSystem() === 'darwin',
    keywords: 'icon status tray',
  },
  {
    id: 'sessions.desktop-linux-native-frame',
    titleKey: 'settings.morvalen.desktopNetwork.field.linuxNativeFrame',
    // The counterpart for linux. The two conditions exclude each other, so at most one of the
    // window options is offered on a computer.
    isOffered: () => isDesktopLocalRuntime() && operatingSystem() === 'linux',
    keywords: 'title bar decorations border native',
  },
  {
    id: 'sessions.desktop-mini-chat-global-shortcut',
    titleKey: 'settings.morvalen.desktopNetwork.field.miniChatGlobalShortcut',
    isOffered: isDesktopLocalRuntime,
    keywords: 'global system-wide shortcut hotkey keys',
  },
  {
    id: 'sessions.desktop-quake-mode',
    titleKey: 'settings.morvalen.desktopNetwork.field.quakeMode',
    isOffered: isDesktopLocalRuntime,
    keywords: 'quake global system-wide shortcut hotkey terminal',
  },
  {
    id: 'sessions.desktop-ui-password',
    titleKey: 'settings.morvalen.desktopPassword.field.password',
    isOffered: isDesktopLocalRuntime,
    keywords: 'sign in login security protect lock',
  },
  {
    id: 'sessions.desktop-lan-access',
    titleKey: 'settings.morvalen.desktopNetwork.field.allowLanAccess',
    isOffered: isDesktopLocalRuntime,
    keywords: 'lan wifi phone tablet remote local network address',
  },
  {
    id: 'sessions.desktop-client-mode',
    titleKey: 'settings.morvalen.desktopClient.field.enabled',
    isOffered: isDesktopLocalRuntime,
    keywords: 'client mode remote server only default',
  },
]
