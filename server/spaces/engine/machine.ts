import { sshDestinationOf } from '../../../src/lib/remote-address'
import { missingSsh } from '../../git/run/run-git'
import { argumentsOf } from '../../git/ssh/host-options'
import { quote } from '../../git/ssh/run-ssh'
import type { RunResult } from '../../processes/run-program'
import { SpaceError } from '../space-error'

// Another machine whose container engine runs spaces. It is reached with the user's own ssh, and its keys and settings.

const options = [
  // Nobody sits here who could answer a question, and a host that shows a strange key may be anybody.
  'BatchMode=yes',
  'StrictHostKeyChecking=yes',
  'UpdateHostKeys=no',
  // A connection that somebody else shares would end with theirs.
  'ControlPath=none',
  'ConnectTimeout=10',
  'ServerAliveInterval=10',
  'ServerAliveCountMax=3',
  // What the user has set up for their own work there.
  'RemoteCommand=none',
  'ClearAllForwardings=yes',
  'ForwardAgent=no',
  'ForwardX11=no',
  'PermitLocalCommand=no',
]

/** How ssh itself ends when it fails, and not the command. */
const sshFailure = 255

/** Null: this names no machine, or is something that ssh would take for an option. */
export function readMachine(text: string): string | null {
  const name = text.trim()
  return /^(ssh:\/\/)?[^/\s]+$/.test(name) && sshDestinationOf(addressOf(name)) ? name : null
}

const addressOf = (machine: string) => (machine.includes('://') ? machine : `ssh://${machine}`)

/** What ssh needs to run this there. The shell of the other machine reads it as these words and nothing else. */
export function machineArguments(machine: string, command: readonly string[], hasTerminal: boolean): string[] {
  const destination = sshDestinationOf(addressOf(machine))
  if (!destination) throw new SpaceError('machine_invalid', `“${machine}” names no machine for ssh.`)
  // Engines often lie where only shells with a terminal look.
  const line = `PATH="$PATH:/usr/local/bin:/opt/homebrew/bin" ${command.map(quote).join(' ')}`
  return [hasTerminal ? '-tt' : '-T', ...options.flatMap((option) => ['-o', option]), ...argumentsOf(destination), line]
}

/** Null: the machine was reached, and the command has ended by itself. */
export function findMachineFailure(machine: string, { code, messages, isMissing }: RunResult & { isMissing: boolean }): SpaceError | null {
  if (isMissing) return new SpaceError('machine_unreachable', missingSsh, { machine, reason: missingSsh })
  if (code !== sshFailure && code !== null) return null
  if (/Host key verification failed/.test(messages)) {
    return new SpaceError('machine_unknown', `${machine} shows a key that this server doesn’t know.`, { machine })
  }
  const reason = messages
    .trim()
    .split('\n')
    .at(-1)!
    .replace(/^ssh: /, '')
    .trim()
  return new SpaceError('machine_unreachable', `${machine} can’t be reached. ${reason}`.trim(), { machine, reason })
}
