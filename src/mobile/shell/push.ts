import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { useI18nStore } from '../../i18n/i18n-store'
import { isRecord } from '../../lib/is-record'
import { getRuntimeApis, type PhoneRegistration } from '../../runtime/apis'
import { readHostGlobal } from '../../runtime/host-globals'
import { findCurrentHost } from '../../runtime/hosts/current-host'
import { endNotices } from '../../runtime/hosts/phone-farewells'
import { callPhone, followPhone, isAndroid } from '../../runtime/phone-plugins'
import { phoneTokenKey, rememberPush } from '../../runtime/push/push-state'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { useUIStore } from '../../shell/ui-store'

const keyForm = /^[A-Za-z\d+/]{43}=$/

async function readPushKey(): Promise<string | undefined> {
  const answer = await callPhone('PushKey', 'get').catch(() => null)
  return [readHostGlobal('__MORVALEN_PUSH_KEY__'), isRecord(answer) ? answer.key : null].find(
    (key): key is string => typeof key === 'string' && keyForm.test(key),
  )
}

async function describePhone(token: string): Promise<PhoneRegistration> {
  const environment = { development: 'sandbox', production: 'production' }[
    String(readHostGlobal('__MORVALEN_APNS_ENV__'))
  ] as PhoneRegistration['environment']
  const pushKey = await readPushKey()
  return { token, platform: isAndroid() ? 'android' : 'ios', ...(environment && { environment }), ...(pushKey && { pushKey }) }
}

const isGranted = (answer: unknown) => isRecord(answer) && answer.receive === 'granted'

/** Lets the window's server reach the phone while the application is closed. Answers how to stop listening. */
function registerPhone(): () => void {
  const stops = [
    followPhone<{ value: string }>('PushNotifications', 'registration', async ({ value }) => {
      try {
        // A server that was removed meanwhile is left with the window.
        if (!(await findCurrentHost())) return
        await getRuntimeApis()?.push?.registerApnsToken(await describePhone(value))
        localStorage.setItem(phoneTokenKey, value)
        rememberPush(true)
      } catch (error) {
        console.warn('The server could not be told how to reach this phone:', error)
      }
    }),
    followPhone('PushNotifications', 'registrationError', (error) => console.warn('The phone takes no notices:', error)),
  ]
  const ask = async () => {
    const isAllowed =
      isGranted(await callPhone('PushNotifications', 'checkPermissions')) ||
      isGranted(await callPhone('PushNotifications', 'requestPermissions'))
    if (isAllowed) await callPhone('PushNotifications', 'register')
  }
  ask().catch(() => {})
  return () => {
    for (const stop of stops) stop()
  }
}

/** Also at a server that could not be told when notices were switched off. */
async function unregisterPhone(): Promise<void> {
  const token = localStorage.getItem(phoneTokenKey)
  if (!token) return
  await getRuntimeApis()?.push?.unregisterApnsToken({ token })
  rememberPush(false)
}

export function usePhonePush(): void {
  const isConnected = useConfigStore((state) => state.isConnected)
  // The server forgets the phone with the right under which it came: whoever signs in anew brings it again.
  const isSignedIn = SessionAuthState(({ state }) => state === 'ok')
  const isWanted = useUIStore((state) => state.nativeNotificationsEnabled)
  const locale = useI18nStore((state) => state.locale)
  useEffect(() => void (isConnected && endNotices()), [isConnected])
  useEffect(() => {
    if (!isConnected || !isSignedIn) return
    if (isWanted) return registerPhone()
    unregisterPhone().catch(() => {})
    // The server is told the language with the phone.
  }, [isConnected, isSignedIn, isWanted, locale])
}
