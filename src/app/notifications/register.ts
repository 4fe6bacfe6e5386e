/*
 * Connects notifications and push to the rest of the application: loading it registers the runtime
 * APIs, the activity report, the delivery of server notices, two store subscriptions and the
 * palette commands. The code that does the work sits behind dynamic imports. A server notice has
 * to pass the user's setting and the platform's permission before it goes to the desktop or web
 * sender. Activity, a changed language and switching off reach the push code only while push is
 * on.
 */
import { getCurrentLocale, useI18nStore } from '../../i18n/i18n-store'
import { type NotificationRequest, registerRuntimeApi } from '../../runtime/apis'
import { isDesktopShell } from '../../runtime/platform'
import { isPushOn } from '../../runtime/push/push-state'
import { registerActivityReport } from '../../shell/activity-report'
import { enterPaletteCommands } from '../../shell/palette-commands'
import { useUIStore } from '../../shell/ui-store'
import { registerNoticeDelivery } from '../../sync/events/server-notices'
import { lateModule } from '../../ui/late-module'

/** What tells the user is fetched with the first notice. */
async function notify(request: NotificationRequest): Promise<boolean> {
  if (isDesktopShell()) return (await import('./desktop-notification')).sendDesktopNotification(request)
  return (await import('./web-notification')).sendWebNotification(request)
}

const canNotify = () => isDesktopShell() || ('Notification' in window && Notification.permission === 'granted')
/**
 * The user's setting and the platform's permission both have to hold. On the desktop the setting
 * alone decides.
 */
const areOn = () => useUIStore.getState().nativeNotificationsEnabled && canNotify()

registerRuntimeApi('notifications', () => ({ notifyAgentCompletion: notify, canNotify }))

/**
 * The module system keeps the import, but each call builds a new push API object.
 */
const loadPush = () => import('../../runtime/push/push-api').then((module) => module.createPushApi(getCurrentLocale))
registerRuntimeApi('push', () => ({
  getVapidPublicKey: async () => (await loadPush()).getVapidPublicKey(),
  subscribe: async (subscription) => (await loadPush()).subscribe(subscription),
  unsubscribe: async (subscription) => (await loadPush()).unsubscribe(subscription),
  registerApnsToken: async (phone) => (await loadPush()).registerApnsToken(phone),
  unregisterApnsToken: async (phone) => (await loadPush()).unregisterApnsToken(phone),
}))

const latePushKeeping = lateModule(() => import('./keep-push'), { isOnDemand: true })
registerActivityReport((isActive) => {
  if (!isPushOn()) return
  // Called at once where it can be: a page that closes does not live to see the end of an import.
  const keeping = latePushKeeping.get()
  if (keeping) void keeping.keepPush(isActive)
  else void latePushKeeping.load().then((module) => module?.keepPush(isActive))
})
// Runs at every change of the store, so the state before is compared: only the step from on to off
// ends push.
useUIStore.subscribe((state, before) => {
  const isSwitchedOff = before.nativeNotificationsEnabled && !state.nativeNotificationsEnabled
  if (isSwitchedOff && isPushOn()) void latePushKeeping.load().then((module) => module?.endPush())
})
useI18nStore.subscribe(({ locale }, before) => {
  if (locale !== before.locale && isPushOn()) void latePushKeeping.load().then((module) => module?.renewForLanguage())
})

// The server tells every window what happens in sessions; whether and when that is shown is each device's choice.
registerNoticeDelivery(async (notice) => {
  const requireHidden = notice.requireHidden || useUIStore.getState().notificationMode === 'hidden-only'
  // `requireHidden` stands after the spread so that it wins: a notice with false still goes out
  // with true in the mode `hidden-only`.
  return areOn() && notify({ ...notice, requireHidden })
})

enterPaletteCommands('notifications', [
  {
    id: 'notifications-on',
    title: (t) => t('notifications.switchOn'),
    icon: 'notification-3',
    // Without the Notification API a browser could not be asked for permission, so the command is
    // not offered there.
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
