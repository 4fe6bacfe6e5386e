import { translateNow } from '../../i18n/translate-now'
import { isPhoneShell } from '../../runtime/platform'
import { reportActivity } from '../../runtime/push/push-api'
import { renewPush, unsubscribeFromPush } from '../../runtime/push/push-subscription'
import { toast } from '../../ui/toast'

let renewal: Promise<boolean> | null = null

/** Keeps the server's list of browsers right while this one is in use, and tells it whether the user is looking. */
export async function keepPush(isActive: boolean): Promise<void> {
  // A phone tells its server anew with each connection.
  renewal ??= isPhoneShell() ? Promise.resolve(true) : renewPush()
  try {
    // A page that goes away has no time to wait for anything.
    if (!isActive || (await renewal)) await reportActivity(isActive)
  } catch {
    // The server may be away. The next sign of life tries again.
    renewal = null
  }
}

/** The server words its notices as this window does. */
export async function renewForLanguage(): Promise<void> {
  renewal = null
  await keepPush(true)
}

/** A user who wants no notifications wants none from the server either. */
export async function endPush(): Promise<void> {
  renewal = null
  if (isPhoneShell()) return
  await unsubscribeFromPush().catch((error: unknown) => {
    console.warn('The push subscription could not be ended:', error)
    toast.error(translateNow('settings.notifications.page.toast.disableBackgroundFailed'))
  })
}
