import { isRecord } from '../../lib/is-record'
import { pause } from '../../lib/pause'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { parseSshConnectionStatus, parseSshRemoteInstance, type SshConnectionStatus, type SshRemoteInstance } from './ssh-instance'

// The desktop shell owns the connections; the application asks for them and looks how they stand.

async function ask(command: string, field: string, args?: Record<string, unknown>): Promise<unknown[]> {
  const answer = await invokeDesktopCommand(command, args)
  const list = isRecord(answer) ? answer[field] : null
  return Array.isArray(list) ? list : []
}

export async function listSshInstances(): Promise<SshRemoteInstance[]> {
  return (await ask('desktop_ssh_list', 'instances')).flatMap((entry) => parseSshRemoteInstance(entry) ?? [])
}

/** Without an id those of all. */
export async function readSshStatuses(id?: string): Promise<SshConnectionStatus[]> {
  return (await ask('desktop_ssh_status', 'statuses', id ? { id } : {})).flatMap((entry) => parseSshConnectionStatus(entry) ?? [])
}

/** Settles when the connection has begun. */
export const connectSshInstance = (id: string) => invokeDesktopCommand('desktop_ssh_connect', { id })
export const disconnectSshInstance = (id: string) => invokeDesktopCommand('desktop_ssh_disconnect', { id })
export const removeSshInstance = (id: string) => invokeDesktopCommand('desktop_ssh_remove', { id })
export const openSshInstance = (id: string) => invokeDesktopCommand('desktop_ssh_open', { id })
export const saveSshInstance = (instance: SshRemoteInstance) => invokeDesktopCommand('desktop_ssh_save', { instance })

export const sshWaitCancelled = 'The wait for the SSH connection was cancelled'

const pauseBetween = 700
/** The shell begins soon after it was asked to. Later it rests only when another window has ended the connection. */
const longestRest = 5_000

type WaitOptions = {
  /** For how long no step may take. A long installation goes on for as long as it gets ahead. */
  longestStep: number
  onStatus(status: SshConnectionStatus): void
  isCancelled?: () => boolean
}

/** Fails with what the shell says, or with `sshWaitCancelled`. */
export async function waitForSshReady(
  id: string,
  { longestStep, onStatus, isCancelled = () => false }: WaitOptions,
): Promise<SshConnectionStatus> {
  let phase = ''
  let deadline = Date.now() + longestStep
  while (Date.now() < deadline) {
    if (isCancelled()) throw new Error(sshWaitCancelled)
    const status = (await readSshStatuses(id).catch(() => [])).find((known) => known.id === id)
    if (status) {
      onStatus(status)
      if (status.phase === 'ready') return status
      if (status.phase === 'error') throw new Error(status.detail ?? 'SSH connection failed')
      if (status.phase !== phase) deadline = Date.now() + (status.phase === 'idle' ? longestRest : longestStep)
      phase = status.phase
    }
    await pause(pauseBetween)
  }
  if (isCancelled()) throw new Error(sshWaitCancelled)
  throw new Error(phase === 'idle' ? 'The SSH connection was ended' : 'Timed out waiting for SSH connection')
}
