import { z } from 'zod'
import { isRecord } from '../../lib/is-record'
import { readJson, writeText } from '../browser-storage'
import { invokeDesktopCommand } from '../desktop-bridge'
import { getRuntimeKey } from '../endpoint'
import { isDesktopShell } from '../platform'
import { originOf } from '../server-address'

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
      const host = ends.localHost ?? ends.local_host
      if (typeof id !== 'string' || enabled === false || type !== 'local' || typeof port !== 'number') return []
      return [{ id, label: `${String(name)}: ${port}`, address: `http://${nameToOpen(host)}:${port}` }]
    })
  })
}

/** A port may be open at every address of this computer, which is none to open. */
function nameToOpen(host: unknown): string {
  if (typeof host !== 'string' || ['', '*', '0.0.0.0', '::'].includes(host)) return '127.0.0.1'
  return host.includes(':') ? `[${host}]` : host
}

const openedKey = 'morvalen.ssh.openedForwards'
const storedOpened = z.object({ runtimeKey: z.string(), origins: z.array(z.string()) })

/** Their origins, also after a reload. Elsewhere "127.0.0.1" is the machine of the window's server. */
function readOpened(): string[] {
  const { data } = storedOpened.safeParse(readJson(openedKey, 'sessionStorage'))
  return data?.runtimeKey === getRuntimeKey() ? data.origins : []
}

/** An action of the user opens this forward: from now on its address is one of this device. */
export function noteOpenedForward({ address }: SshForward): void {
  const origin = originOf(address)
  const opened = readOpened()
  if (!origin || opened.includes(origin)) return
  writeText(openedKey, JSON.stringify({ runtimeKey: getRuntimeKey(), origins: [...opened, origin] }), 'sessionStorage')
}

export function isOpenedForward(address: string): boolean {
  return readOpened().includes(originOf(address) ?? '')
}
