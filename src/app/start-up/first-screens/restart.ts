import { restartToDefaultHost } from '../../../runtime/desktop-windows'
import { chooseDefaultHost } from '../../../runtime/hosts/desktop-hosts'

/** Begins anew with this server, or with the default one. Rejects when the shell doesn't: then nothing else would happen. */
export async function restartWith(hostId?: string): Promise<void> {
  if (hostId) await chooseDefaultHost(hostId)
  if (!(await restartToDefaultHost())) throw new Error('not-restarted')
}
