import type { NotificationRequest } from '../../runtime/apis'
import { isPushOn } from '../../runtime/push/push-state'
import { getServiceWorkerRegistration } from '../../runtime/push/service-worker'
import { openSession } from '../../sync/toasts'
import { allowNotification } from './allow-notification'

const pictures = { icon: '/apple-touch-icon-180x180.png', badge: '/favicon-32.png' }

/** What the window in front has (ms) to say that the user is reading the very thing there. */
const headStart = 250

/** Tells the user by a notification of the browser. Answers whether that is settled, be it by showing none. */
export async function sendWebNotification(request: NotificationRequest): Promise<boolean> {
  if (request.requireHidden && document.hasFocus()) {
    // The user has seen it here, so no other window needs to show it.
    allowNotification(request)
    return true
  }
  if (!('Notification' in window)) {
    console.info('Notifications not supported in this environment', request)
    return false
  }
  try {
    if (Notification.permission === 'default') await Notification.requestPermission()
    if (Notification.permission !== 'granted') {
      console.warn('Notification permission not granted')
      return false
    }
    const registration = await getServiceWorkerRegistration()
    if (await isLeftToPush(registration)) return true
    if (request.requireHidden) await new Promise((resolve) => setTimeout(resolve, headStart))
    if (!allowNotification(request)) return true
    await show(request, registration)
    return true
  } catch (error) {
    console.warn('Failed to send notification', error)
    return false
  }
}

/** The server reaches this browser by itself, and its message shows while no window is in sight. */
async function isLeftToPush(registration: ServiceWorkerRegistration | null): Promise<boolean> {
  if (document.visibilityState === 'visible' || !isPushOn() || !registration?.pushManager) return false
  return (await registration.pushManager.getSubscription().catch(() => null)) !== null
}

async function show(request: NotificationRequest, registration: ServiceWorkerRegistration | null): Promise<void> {
  const { title, body, tag, sessionId, directory = '', runtimeKey = '' } = request
  // Without `renotify` it would take the place of an earlier one unnoticed.
  const options = { ...pictures, body, tag, renotify: Boolean(tag), data: { sessionId, directory, runtimeKey } }
  const isShown = await registration?.showNotification(title || 'Morvalen', options).then(
    () => true,
    () => false,
  )
  if (isShown) return
  const notification = new Notification(title || 'Morvalen', options)
  notification.addEventListener('click', (event) => {
    event.preventDefault()
    window.focus()
    if (sessionId) openSession(sessionId, directory, runtimeKey)
    notification.close()
  })
}
