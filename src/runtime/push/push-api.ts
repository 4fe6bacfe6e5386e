import { z } from 'zod'
import { phoneReach, pushKey, pushSubscribed } from '../../contract/push'
import type { Locale } from '../../lib/locales'
import type { PushApi } from '../apis'
import { readInstallId } from '../app-descriptor'
import { callServer, type ServerCall } from '../call-server'

const push = '/api/push'
const inTime = (call: ServerCall = {}): ServerCall => ({ signal: AbortSignal.timeout(15_000), ...call })

/** `readLocale`: the language in which the user is told. */
export const createPushApi = (readLocale: () => Locale): PushApi => ({
  getVapidPublicKey: () => callServer(`${push}/key`, pushKey, inTime()),
  subscribe(subscription) {
    const body = { ...subscription, installId: readInstallId(), locale: readLocale() }
    return callServer(`${push}/subscriptions`, pushSubscribed, inTime({ method: 'POST', body }))
  },
  async unsubscribe({ endpoint }) {
    await callServer(`${push}/subscriptions`, z.unknown(), inTime({ method: 'DELETE', body: { endpoint } }))
  },
  async registerApnsToken(phone) {
    const body = { ...phone, installId: readInstallId(), locale: readLocale() }
    await callServer(`${push}/phones`, z.unknown(), inTime({ method: 'POST', body }))
  },
  async unregisterApnsToken({ token }) {
    await callServer(`${push}/phones`, z.unknown(), inTime({ method: 'DELETE', body: { token } }))
  },
})

/** Whether notices of this server come to phones at all. */
export async function canReachPhones(): Promise<boolean> {
  return (await callServer(`${push}/phones`, phoneReach, inTime())).reachable
}

/** Whoever has a window before them needs no message beside it. */
export async function reportActivity(active: boolean): Promise<void> {
  const body = { installId: readInstallId(), active, at: Date.now() }
  // The last one is sent while the page goes away.
  await callServer(`${push}/activity`, z.unknown(), { method: 'POST', body, keepalive: true })
}
