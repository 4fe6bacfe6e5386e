import { fromBase64Url } from '../../lib/base64url'
import { getRuntimeApis, type PushApi } from '../apis'
import { isPushOfOther, rememberPush } from './push-state'
import { getServiceWorkerRegistration } from './service-worker'

// This browser's subscription to the server's notices. It only counts as on when the server knows it, too.

const longestWait = 15_000

export function canSubscribeToPush(): boolean {
  return 'serviceWorker' in navigator && 'PushManager' in window && 'Notification' in window
}

/** To be called after a click, with the permission to notify. Fails when the browser or the server does not take part. */
export async function subscribeToPush(): Promise<void> {
  const api = pushApiOfWindow()
  const { publicKey } = await api.getVapidPublicKey()
  const { pushManager } = await startServiceWorker()
  const existing = await pushManager.getSubscription()
  try {
    const subscription = await subscriptionFor(pushManager, existing, publicKey)
    await tellServer(api, subscription)
    rememberPush(true)
  } catch (error) {
    // Half a subscription would look as if it were on.
    await (await pushManager.getSubscription())?.unsubscribe().catch(() => false)
    rememberPush(false)
    throw error
  }
}

/** Answers whether the server reaches this browser, after telling it again: it may have lost its list, or have a new key. */
export async function renewPush(): Promise<boolean> {
  if (!canSubscribeToPush() || isPushOfOther()) return false
  const registration = await getServiceWorkerRegistration()
  const existing = await registration?.pushManager?.getSubscription()
  if (!registration || !existing || Notification.permission !== 'granted') {
    rememberPush(false)
    return false
  }
  const api = pushApiOfWindow()
  const { publicKey } = await api.getVapidPublicKey()
  await tellServer(api, await subscriptionFor(registration.pushManager, existing, publicKey))
  rememberPush(true)
  return true
}

/** Fails when the browser keeps its subscription. */
export async function unsubscribeFromPush(): Promise<void> {
  const registration = canSubscribeToPush() ? await getServiceWorkerRegistration() : null
  const subscription = await registration?.pushManager?.getSubscription()
  if (subscription) {
    const { endpoint } = subscription
    if (!(await subscription.unsubscribe())) throw new Error('The browser keeps its push subscription')
    // A server that can't be told finds out with its next notice.
    await getRuntimeApis()
      ?.push?.unsubscribe({ endpoint })
      .catch(() => {})
  }
  rememberPush(false)
}

function pushApiOfWindow(): PushApi {
  const api = getRuntimeApis()?.push
  if (!api) throw new Error('This window has no push notices')
  return api
}

async function startServiceWorker(): Promise<ServiceWorkerRegistration> {
  const { serviceWorker } = navigator
  if (!(await serviceWorker.getRegistration())) await serviceWorker.register('/sw.js', { scope: '/' })
  return inTime(serviceWorker.ready, 'Service worker activation timed out')
}

/** A subscription holds for one key. One for another server's key is given up. */
async function subscriptionFor(manager: PushManager, existing: PushSubscription | null, publicKey: string): Promise<PushSubscription> {
  const applicationServerKey = fromBase64Url(publicKey)
  if (existing && isSameKey(existing.options.applicationServerKey, applicationServerKey)) return existing
  await existing?.unsubscribe()
  return inTime(manager.subscribe({ userVisibleOnly: true, applicationServerKey }), 'Push subscription timed out')
}

async function tellServer(api: PushApi, subscription: PushSubscription): Promise<void> {
  const { endpoint, keys } = subscription.toJSON()
  if (!endpoint || !keys?.p256dh || !keys.auth) throw new Error('Push subscription missing keys')
  const { p256dh, auth } = keys
  const { ok } = await api.subscribe({ endpoint, keys: { p256dh, auth }, origin: location.origin, platform: 'web' })
  if (!ok) throw new Error('The server did not take the push subscription')
}

function isSameKey(held: ArrayBuffer | null, wanted: Uint8Array): boolean {
  const bytes = held && new Uint8Array(held)
  return bytes?.length === wanted.length && bytes.every((byte, index) => byte === wanted[index])
}

async function inTime<Result>(work: Promise<Result>, message: string): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(message)), longestWait)
  })
  return Promise.race([work, timeout]).finally(() => clearTimeout(timer))
}
