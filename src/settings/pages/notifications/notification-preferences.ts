/*
 * Describes the notification settings as data and decides which of them are offered. The two
 * sections list rows by id: a "switch" row names the setting that it changes, while an "own" row
 * is drawn by the page under the same id. Most rows depend on notices being switched on and
 * permitted, which is looked up at the moment of asking.
 */
import { isDesktopShell, isPhoneShell, isWebRuntime } from '../../../runtime/platform'
import { useUIStore } from '../../../shell/ui-store'
import type { PreferenceSection } from '../../../kit/preferences/preference'

/** Only browsers ask the user; the shells may always notify. */
export function readPermission(): NotificationPermission | 'unsupported' {
  // This comes before any look at the browser's API, so a shell's answer does not depend on
  // whether its window has one.
  if (!isWebRuntime()) return 'granted'
  // The check by name is needed because reading `Notification.permission` where the API is missing
  // would throw.
  return 'Notification' in window ? Notification.permission : 'unsupported'
}

/** Otherwise no row says more of them than the switch that turns them on. */
export const areNoticesOn = () => useUIStore.getState().nativeNotificationsEnabled && readPermission() === 'granted'

/**
 * The dock badge does not depend on `areNoticesOn`: on the desktop it is offered even with notices
 * off.
 */
export const deliverySection: PreferenceSection = {
  id: 'notifications.delivery',
  title: 'settings.notifications.page.delivery.title',
  rows: [
    {
      id: 'notifications.enabled',
      control: 'own',
      label: 'settings.notifications.page.delivery.enableLabel',
      keywords: 'alerts desktop browser popups permission tell done answer finished failed waits subagent',
    },
    {
      id: 'notifications.focused',
      control: 'own',
      label: 'settings.notifications.page.delivery.focusedLabel',
      keywords: 'always hidden visible window',
      // A function, so that it is evaluated when the rows are drawn and not once when the module
      // loads.
      isOffered: () => areNoticesOn() && !isPhoneShell(),
    },
    {
      id: 'notifications.push',
      control: 'own',
      label: 'settings.notifications.page.push.enableLabel',
      keywords: 'web push background closed browser service worker phone',
      // Both conditions count: a desktop or phone shell has no such row even with notices on.
      isOffered: () => areNoticesOn() && isWebRuntime(),
    },
    {
      id: 'notifications.dock-badge',
      control: 'switch',
      setting: 'dockBadgeEnabled',
      label: 'settings.notifications.page.delivery.badgeLabel',
      keywords: 'dock taskbar icon number unread',
      isOffered: isDesktopShell,
    },
  ],
}

/**
 * These rows disappear together when notices are off, but their settings are not changed by that.
 */
export const eventsSection: PreferenceSection = {
  id: 'notifications.events',
  title: 'settings.notifications.page.events.title',
  rows: [
    {
      id: 'notifications.completion',
      control: 'switch',
      setting: 'notifyOnCompletion',
      label: 'settings.notifications.page.events.completionLabel',
      keywords: 'done finished ready',
      isOffered: areNoticesOn,
    },
    {
      id: 'notifications.subtasks',
      control: 'switch',
      setting: 'notifyOnSubtasks',
      label: 'settings.notifications.page.events.subtaskLabel',
      keywords: 'subagent child',
      isOffered: areNoticesOn,
    },
    {
      id: 'notifications.error',
      control: 'switch',
      setting: 'notifyOnError',
      label: 'settings.notifications.page.events.errorLabel',
      keywords: 'failed problem',
      isOffered: areNoticesOn,
    },
    {
      id: 'notifications.question',
      control: 'switch',
      setting: 'notifyOnQuestion',
      label: 'settings.notifications.page.events.questionLabel',
      keywords: 'permission waits for me answer',
      isOffered: areNoticesOn,
    },
  ],
}
