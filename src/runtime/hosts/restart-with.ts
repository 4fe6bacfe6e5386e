import { restartToDefaultHost } from '../desktop-windows'
import { chooseDefaultHost } from './desktop-hosts'

/**
 * Begins anew with this server, or with the default one. "local" also ends client mode: the shell starts its own server again. Rejects
 * when the shell doesn't do it: then nothing else would happen.
 */
export async function restartWith(hostId?: string): Promise<void> {
  if (hostId) await chooseDefaultHost(hostId)
  if (!(await restartToDefaultHost())) throw new Error('not-restarted')
}
