import { phoneReach, pushKey, pushSubscribed } from '../../contract/push'
import type { Locale } from '../../lib/locales'
import type { PushApi } from '../apis'
import { readInstallId } from '../app-descriptor'
import { runtimeFetch } from '../request'

async function send(method: 'POST' | 'DELETE', path: string, body: object, init: RequestInit = {}): Promise<Response> {
  const headers = { 'Content-Type': 'application/json' }
  const response = await runtimeFetch(`/api/push/${path}`, { method, headers, body: JSON.stringify(body), ...init })
  if (!response.ok) throw new Error(`The server answered ${response.status}`)
  return response
}

const signal = () => AbortSignal.timeout(15_000)

/** `readLocale`: the language in which the user is told. */
export const createPushApi = (readLocale: () => Locale): PushApi => ({
  async getVapidPublicKey() {
    const response = await runtimeFetch('/api/push/key', { signal: signal() })
    if (!response.ok) throw new Error(`The server answered ${response.status}`)
    return pushKey.parse(await response.json())
  },
  async subscribe(subscription) {
    const response = await send('POST', 'subscriptions', { ...subscription, installId: readInstallId(), locale: readLocale() }, { signal: signal() })
    return pushSubscribed.parse(await response.json())
  },
  async unsubscribe({ endpoint }) {
    await send('DELETE', 'subscriptions', { endpoint }, { signal: signal() })
  },
  async registerApnsToken(phone) {
    await send('POST', 'phones', { ...phone, installId: readInstallId(), locale: readLocale() }, { signal: signal() })
  },
  async unregisterApnsToken({ token }) {
    await send('DELETE', 'phones', { token }, { signal: signal() })
  },
})

/** Whether notices of this server come to phones at all. */
export async function canReachPhones(): Promise<boolean> {
  const response = await runtimeFetch('/api/push/phones', { signal: signal() })
  if (!response.ok) throw new Error(`The server answered ${response.status}`)
  return phoneReach.parse(await response.json()).reachable
}

/** Whoever has a window before them needs no message beside it. */
export async function reportActivity(active: boolean): Promise<void> {
  // The last one is sent while the page goes away.
  await send('POST', 'activity', { installId: readInstallId(), active, at: Date.now() }, { keepalive: true })
}
