import { writeHostGlobal } from '../host-globals'

type HostConfig = { hosts: unknown[]; defaultHostId: string | null; initialHostChoiceCompleted?: boolean }

/** The part of the desktop shell that keeps servers and looks for them. `away`: addresses that can't be reached now. */
export function installDesktopShell(config: HostConfig = { hosts: [], defaultHostId: 'local' }) {
  const away = new Set<string>()
  const shell = {
    config,
    away,
    /** Where the machine that is reached over SSH answers on this one. */
    sshUrl: null as string | null,
    probed: [] as Record<string, unknown>[],
    /** The page looks for no server before this. */
    ready: Promise.resolve() as Promise<unknown>,
    remove: () => writeHostGlobal('__MORVALEN_DESKTOP__', undefined),
  }
  const commands: Record<string, (args: Record<string, never>) => unknown> = {
    desktop_hosts_get: () => structuredClone(shell.config),
    desktop_hosts_set: (args) => void (shell.config = structuredClone(args) as unknown as HostConfig),
    desktop_ssh_status: ({ id }) => ({
      statuses: [{ id, ...(shell.sshUrl ? { phase: 'ready', localUrl: shell.sshUrl } : { phase: 'idle' }) }],
    }),
    async desktop_host_probe(args: { url?: string; expectedServerId?: string; clientToken?: string }) {
      shell.probed.push(args)
      await shell.ready
      if (away.has(args.url!)) return { status: 'unreachable', latencyMs: 0 }
      const health = (await (await fetch(`${args.url}/health`)).json()) as { serverId: string }
      if (args.expectedServerId && health.serverId !== args.expectedServerId) return { status: 'wrong-service', latencyMs: 1 }
      const { ok } = await fetch(`${args.url}/auth/session`, { headers: { authorization: `Bearer ${args.clientToken}` } })
      return { status: ok ? 'ok' : 'auth', latencyMs: 1 }
    },
  }
  writeHostGlobal('__MORVALEN_DESKTOP__', { invoke: async (name: string, args: Record<string, never>) => commands[name]!(args) })
  return shell
}
