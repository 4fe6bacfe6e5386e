import { renewClientToken } from '../endpoint'
import { runtimeState } from '../endpoint-state'
import { onReturn } from '../relay/reconnect-pause'
import { SessionAuthState } from '../session-auth-store'
import { isCurrentHost } from './current-host'
import { type DesktopHost, readDesktopHosts } from './desktop-hosts'
import { areOtherServers } from './host-addresses'

/**
 * A phone may start the application by itself, and hands out no token until somebody has unlocked it. Whoever then opens the
 * application needn't sign in.
 */
export function takeTokenLater(host: DesktopHost): void {
  const stop = onReturn(() => void take().catch(() => {}))
  const take = async () => {
    const { hosts } = await readDesktopHosts()
    const clientToken = hosts.find((known) => known.id === host.id && !areOtherServers(known, host))?.clientToken
    if (!clientToken) return
    stop()
    if (!isCurrentHost(host) || runtimeState().clientToken) return
    renewClientToken(clientToken)
    SessionAuthState.getState().markAuthenticated()
  }
}
