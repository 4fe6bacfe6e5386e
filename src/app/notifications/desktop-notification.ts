import type { NotificationRequest } from '../../runtime/apis'
import { getDesktopBridge } from '../../runtime/desktop-bridge'

/** Tells the user by a notification of the system. A click on it brings the session forward. */
export async function sendDesktopNotification(request: NotificationRequest): Promise<boolean> {
  const bridge = getDesktopBridge()
  if (typeof bridge?.invoke !== 'function') return false
  const { title, body, tag, kind, sessionId, directory, runtimeKey, requireHidden, showWhenFocused } = request
  const payload = { title, body, tag, kind, sessionId, directory, runtimeKey, requireHidden, showWhenFocused }
  try {
    await bridge.invoke('desktop_notify', { payload })
    return true
  } catch (error) {
    console.warn('Failed to send native notification (desktop)', error)
    return false
  }
}
