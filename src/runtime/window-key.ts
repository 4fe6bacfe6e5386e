import { windowHeader } from '../contract/window-header'
import { runtimeState } from './endpoint-state'
import { originOf, pageOrigin } from './server-address'

const key = 'mv.access.window-key'

/** The browser may have no room for it. Whoever comes to make some must get in, at least until this page goes. */
let unkept: string | null = null

/** Told by a sign-in, whose cookie counts only together with it. Other servers give cookies that this page doesn't send. */
export function keepWindowKey(windowKey: string | undefined): void {
  const { apiBaseUrl, relayTunnel } = runtimeState()
  if (!windowKey || relayTunnel || !isOfPage(apiBaseUrl)) return
  // The former one would be taken for that of this sign-in.
  localStorage.removeItem(key)
  try {
    localStorage.setItem(key, windowKey)
    unkept = null
  } catch {
    unkept = windowKey
  }
}

/** Goes with every call to a server. Read anew each time: another tab may have signed in. */
export function windowHeaders(address: string, isThroughRelay = false): Record<string, string> {
  const own = !isThroughRelay && isOfPage(address) ? (globalThis.localStorage?.getItem(key) ?? unkept) : null
  return { [windowHeader]: own || '1' }
}

function isOfPage(address: string): boolean {
  const page = originOf(pageOrigin())
  return page !== null && originOf(address || page) === page
}
