import { type DeviceResult, deviceResultSchema } from '../contract/source-control'
import { pause } from '../lib/pause'
import { callServer } from '../runtime/call-server'
import { getApiBaseUrl } from '../runtime/endpoint'
import { originOf, pageOrigin } from '../runtime/server-address'

/** On the page of a service. */
export type BrowserSignIn = { kind: 'starting' } | { kind: 'waiting'; address: string } | { kind: 'failed'; message: string }

/** How this window reaches the server. Services lead the browser back there. */
export function windowOrigin(): string {
  return originOf(getApiBaseUrl()) ?? pageOrigin()
}

type SignInEnd = Exclude<DeviceResult, { status: 'pending' }>
type FollowOptions = { body: object; isStill(): boolean; interval?: number }

/** Asks at `path` until a sign-in somewhere else has ended. Null: nobody waits for it any more. */
export async function followSignIn(path: string, { body, isStill, interval = 1 }: FollowOptions): Promise<SignInEnd | null> {
  for (let seconds = interval; ;) {
    await pause(seconds * 1000)
    if (!isStill()) return null
    // A connection that breaks meanwhile ends nothing.
    const result = await callServer(path, deviceResultSchema, { method: 'POST', body }).catch(() => null)
    if (!isStill()) return null
    if (result?.status === 'pending') seconds = result.interval
    else if (result) return result
  }
}
