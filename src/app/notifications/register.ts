import { type NotificationRequest, registerRuntimeApi } from '../../runtime/apis'
import { isDesktopShell } from '../../runtime/platform'
import { enterPaletteCommands } from '../../shell/palette-commands'
import { useUIStore } from '../../shell/ui-store'
import { registerNoticeDelivery } from '../../sync/events/server-notices'

/** What tells the user is fetched with the first notice. */
async function notify(request: NotificationRequest): Promise<boolean> {
  if (isDesktopShell()) return (await import('./desktop-notification')).sendDesktopNotification(request)
  return (await import('./web-notification')).sendWebNotification(request)
}

const canNotify = () => isDesktopShell() || ('Notification' in window && Notification.permission === 'granted')
const areOn = () => useUIStore.getState().nativeNotificationsEnabled && canNotify()

registerRuntimeApi('notifications', () => ({ notifyAgentCompletion: notify, canNotify }))

// The server tells every window what happens in sessions; whether and when that is shown is each device's choice.
registerNoticeDelivery(async (notice) => {
  const requireHidden = notice.requireHidden || useUIStore.getState().notificationMode === 'hidden-only'
  return areOn() && notify({ ...notice, requireHidden })
})

enterPaletteCommands('notifications', [
  {
    id: 'notifications-on',
    title: (t) => t('notifications.switchOn'),
    icon: 'notification-3',
    isOffered: () => !areOn() && (isDesktopShell() || 'Notification' in window),
    run: () => import('./switch-notifications').then((module) => module.switchNotificationsOn()),
  },
  {
    id: 'notifications-off',
    title: (t) => t('notifications.switchOff'),
    icon: 'notification-3',
    isSecondary: true,
    isOffered: areOn,
    run: () => import('./switch-notifications').then((module) => module.switchNotificationsOff()),
  },
])
