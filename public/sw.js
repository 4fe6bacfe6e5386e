// Tells the user of what happened at the server while no window of Morvalen was in sight. It keeps no pages or files.

/**
 * @typedef {object} PushNotificationPayload
 * @property {string} [title]
 * @property {string} [body]
 * @property {string} [icon]
 * @property {string} [badge]
 * @property {string} [tag] Takes the place of an earlier notification with the same one.
 * @property {{ url?: string, sessionId?: string, directory?: string, runtimeKey?: string }} [data] What a click opens.
 */

self.addEventListener('install', () => self.skipWaiting())
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
self.addEventListener('push', (event) => event.waitUntil(showPush(readPayload(event.data))))
self.addEventListener('notificationclick', (event) => {
  event.notification.close()
  event.waitUntil(openTarget(event.notification.data))
})

/** All windows of this site, also those that were loaded before this worker. */
function listWindows() {
  return self.clients.matchAll({ type: 'window', includeUncontrolled: true })
}

/** @returns {PushNotificationPayload | null} */
function readPayload(message) {
  try {
    const payload = message?.json()
    return typeof payload === 'object' ? payload : null
  } catch {
    return null
  }
}

async function showPush(payload) {
  if (!payload) return
  const windows = await listWindows()
  // Whoever has a window before them hears of it there.
  if (windows.some(({ focused, visibilityState }) => focused || visibilityState === 'visible')) return
  const { title, body = '', icon = '/apple-touch-icon-180x180.png', badge = '/favicon-32.png', tag, data } = payload
  // Without `renotify` it would take the place of an earlier one unheard.
  await self.registration.showNotification(title || 'Morvalen', { body, icon, badge, tag, renotify: Boolean(tag), data })
}

function findTarget(data) {
  const [url, sessionId] = [data?.url, data?.sessionId].map((value) => (typeof value === 'string' ? value.trim() : ''))
  const target = new URL(url || (sessionId ? `/?session=${encodeURIComponent(sessionId)}` : '/'), self.location.origin)
  // What a message names is only ever a place in this application.
  return target.origin === self.location.origin ? target.href : self.location.origin
}

async function openTarget(data) {
  const client = (await listWindows()).find((window) => 'focus' in window)
  if (client) await Promise.all([client.focus(), lead(client, data)])
  else await self.clients.openWindow?.(findTarget(data))
}

async function lead(client, data) {
  // A window that can't be moved is better than none.
  if (!(await opensItself(client, data))) await client.navigate?.(findTarget(data)).catch(() => {})
}

/** How long (ms) a window may take to wake and answer. */
const patience = 2500

/**
 * Answers whether the window goes there without being loaded anew, which would cost all that is open and half typed in it. One that
 * has not started can't.
 */
function opensItself(client, data) {
  if (!data?.sessionId || data.url) return false
  const { port1, port2 } = new MessageChannel()
  return new Promise((resolve) => {
    port1.onmessage = () => resolve(true)
    setTimeout(resolve, patience, false)
    client.postMessage({ type: 'morvalen:open-session', detail: data }, [port2])
  })
}
