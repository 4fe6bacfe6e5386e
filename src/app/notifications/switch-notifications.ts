import { translateNow } from '../../i18n/translate-now'
import { isDesktopShell } from '../../runtime/platform'
import { notify } from '../../sessions/notify'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'

/** For this device. A browser is asked for its permission first, which it only grants right after a click or a key. */
export async function switchNotificationsOn(): Promise<void> {
  const isAllowed = isDesktopShell() || (await Notification.requestPermission()) === 'granted'
  if (!isAllowed) return notify('error', 'notifications.denied.title', { key: 'notifications.denied.description' })
  useUIStore.getState().setNativeNotificationsEnabled(true)
  toast.success(translateNow('notifications.on.title'), { description: translateNow('notifications.on.description') })
}

export function switchNotificationsOff(): void {
  useUIStore.getState().setNativeNotificationsEnabled(false)
  notify('info', 'notifications.off.title')
}
