import { type NotificationRequest, registerRuntimeApi } from '../../runtime/apis'
import { isDesktopShell } from '../../runtime/platform'
import { registerNoticeDelivery } from '../../sync/server-notices'

/** What tells the user is fetched with the first notice. */
async function notify(request: NotificationRequest): Promise<boolean> {
  if (isDesktopShell()) return (await import('./desktop-notification')).sendDesktopNotification(request)
  return (await import('./web-notification')).sendWebNotification(request)
}

registerRuntimeApi('notifications', () => ({
  notifyAgentCompletion: notify,
  canNotify: () => isDesktopShell() || ('Notification' in window && Notification.permission === 'granted'),
}))
registerNoticeDelivery(notify)
