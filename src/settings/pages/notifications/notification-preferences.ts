import { isDesktopShell, isWebRuntime } from '../../../runtime/platform'
import type { PreferenceSection } from '../../../kit/preferences/preference'

export const deliverySection: PreferenceSection = {
  id: 'notifications.delivery',
  title: 'settings.notifications.page.delivery.title',
  rows: [
    {
      id: 'notifications.enabled',
      control: 'own',
      label: 'settings.notifications.page.delivery.enableLabel',
      keywords: 'alerts desktop browser popups permission',
    },
    {
      id: 'notifications.focused',
      control: 'own',
      label: 'settings.notifications.page.delivery.focusedLabel',
      keywords: 'always hidden visible window',
    },
    {
      id: 'notifications.push',
      control: 'own',
      label: 'settings.notifications.page.push.enableLabel',
      keywords: 'web push background closed browser service worker phone',
      isOffered: isWebRuntime,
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
    },
    {
      id: 'notifications.subtasks',
      control: 'switch',
      setting: 'notifyOnSubtasks',
      label: 'settings.notifications.page.events.subtaskLabel',
      keywords: 'subagent child',
    },
    {
      id: 'notifications.error',
      control: 'switch',
      setting: 'notifyOnError',
      label: 'settings.notifications.page.events.errorLabel',
      keywords: 'failed problem',
    },
    {
      id: 'notifications.question',
      control: 'switch',
      setting: 'notifyOnQuestion',
      label: 'settings.notifications.page.events.questionLabel',
      keywords: 'permission waits for me answer',
    },
  ],
}
