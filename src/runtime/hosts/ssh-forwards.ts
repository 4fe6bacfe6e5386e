import { isRecord } from '../../lib/is-record'
import { invokeDesktopCommand } from '../desktop-bridge'
import { isDesktopShell } from '../platform'

/** A port of a machine that the desktop shell reaches over SSH, opened on this computer. */
export type SshForward = { id: string; label: string; address: string }

/** None outside the desktop shell, and when that doesn't say. */
export async function listSshForwards(): Promise<SshForward[]> {
  if (!isDesktopShell()) return []
  const answer = await invokeDesktopCommand('desktop_ssh_list').catch(() => null)
  const instances = isRecord(answer) && Array.isArray(answer.instances) ? answer.instances.filter(isRecord) : []
  return instances.flatMap((instance) => {
    const forwards = instance.portForwards ?? instance.port_forwards
    const name = [instance.nickname, instance.sshCommand ?? instance.ssh_command].find((text) => typeof text === 'string' && text !== '')
    return (Array.isArray(forwards) ? forwards.filter(isRecord) : []).flatMap(({ id, enabled, type = 'local', ...ends }) => {
      const port = ends.localPort ?? ends.local_port
      if (typeof id !== 'string' || enabled === false || type !== 'local' || typeof port !== 'number') return []
      return [{ id, label: `${String(name)}: ${port}`, address: `http://localhost:${port}` }]
    })
  })
}
