import { isRecord } from '../../lib/is-record'
import { pause } from '../../lib/pause'
import { invokeDesktopCommand } from '../desktop-bridge'
import { getApiBaseUrl } from '../endpoint'
import { isCurrentHost } from './current-host'
import type { DesktopHost } from './desktop-hosts'
import { normalizeHostUrl } from './host-addresses'
import { connectDirectly, cutOff } from './host-routes'

const longestAnswer = 10_000

/**
 * Stays with a machine that is reached over SSH, on whatever port of this one. While there is no connection another program may
 * listen there.
 */
export async function followSsh(host: DesktopHost): Promise<void> {
  const answer = await Promise.race([invokeDesktopCommand('desktop_ssh_status', { id: host.id }), pause(longestAnswer)])
  // Nobody knows who listens there, and whoever waits for this is not to find out.
  if (answer === undefined && isCurrentHost(host)) return cutOff()
  const statuses = isRecord(answer) && Array.isArray(answer.statuses) ? answer.statuses.filter(isRecord) : []
  const status = statuses.find(({ id }) => id === host.id)
  if (!status || !isCurrentHost(host)) return
  const localUrl = status.localUrl ?? status.local_url
  const address = status.phase === 'ready' && typeof localUrl === 'string' ? normalizeHostUrl(localUrl) : null
  if (!address) cutOff()
  else if (address !== getApiBaseUrl()) connectDirectly({ ...host, sshForwarded: true }, address)
}
