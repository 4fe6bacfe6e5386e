import { renewClientToken } from '../endpoint'
import { runtimeState } from '../endpoint-state'
import { findCurrentHost, isCurrentHost } from './current-host'

/** Another window of this device may have signed in, which ends the token of this one. Answers whether there was a newer one. */
export async function takeNewerToken(): Promise<boolean> {
  const host = await findCurrentHost()
  if (!host?.clientToken || !isCurrentHost(host) || host.clientToken === runtimeState().clientToken) return false
  renewClientToken(host.clientToken)
  return true
}
