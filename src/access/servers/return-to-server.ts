import { translateNow as t } from '../../i18n/translate-now'
import { hasRuntimeKey } from '../../runtime/hosts/current-host'
import { type DesktopHost, readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { hasHostKeeper } from '../../runtime/hosts/host-keeper'
import { initialLocalOrigin, isLocalServerStopped, withLocalInstance } from '../../runtime/hosts/instances'
import type { Attention } from '../../sessions/attention'
import { toast } from '../../ui/toast'
import { switchToServer } from './switch-server'

/** Null: there is no way there now. A browser has one server, whatever it had at the page's address before. */
async function findServer(runtimeKey: string): Promise<DesktopHost | null> {
  const list = hasHostKeeper() ? await readDesktopHosts().catch(() => null) : null
  // To start it, the whole application would have to begin anew.
  if (!list || (runtimeKey === 'local' && isLocalServerStopped(list))) return null
  const servers = withLocalInstance(list.hosts, list.localOrigin ?? initialLocalOrigin())
  return servers.find((known) => hasRuntimeKey(known, runtimeKey)) ?? null
}

/**
 * Moves the window to the server with this key, with which it, or another window, has worked. Answers whether it is there, and tells why
 * not. `attention`: of the moment when it was asked for. `again`: asks for it once more.
 */
export async function returnToServer(runtimeKey: string, attention: Attention, again: () => void): Promise<boolean> {
  const host = await findServer(runtimeKey)
  const isWanted = () => !attention.hasTyped()
  const { kind } = host
    ? await switchToServer(host, { isSsh: host.sshForwarded === true, onSshStatus() {}, isWanted })
    : { kind: 'unusable' }
  if (kind === 'cancelled' && !isWanted()) offerOtherServer(again)
  else if (kind !== 'switched') toast.error(t('startup.openRequest.otherServer'))
  return kind === 'switched'
}

/** For whoever has gone on writing while the way was looked for: the rest of it would land at the other server. */
export function offerOtherServer(open: () => void): void {
  toast.info(t('startup.openRequest.elsewhere'), { duration: 10_000, action: { label: t('common.open'), onClick: open } })
}
