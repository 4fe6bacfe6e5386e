import { appendFile, mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { HostKey } from '../../../src/contract/git-identities'
import { sshDestinationOf, type SshDestination } from '../../../src/lib/remote-address'
import { HttpFailure } from '../../http/failure'
import { argumentsOf } from './host-options'
import { fingerprintOf } from './read-key'
import { runSsh, type SshResult } from './run-ssh'

type Seen = Omit<HostKey, 'isKnown'> & { line: string }

const longestLook = 20_000

/** How the host of this address shows itself. Nothing is noted, and nobody signs in. */
export async function readHostKey(address: string): Promise<Seen> {
  const destination = requireDestination(address)
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-host-'))
  try {
    const note = join(folder, 'known_hosts')
    const options = [
      'StrictHostKeyChecking=accept-new', `UserKnownHostsFile=${quoteWord(note)}`, 'GlobalKnownHostsFile=none', 'HashKnownHosts=no',
    ]
    const { messages } = await greet(destination, options)
    const line = (await readFile(note, 'utf8').catch(() => '')).split('\n').find(Boolean)
    const [, kind, key] = line?.split(' ') ?? []
    if (!line || !kind || !key) throw new HttpFailure(502, messages.trim().split('\n').at(-1) || `${destination.host} did not answer.`)
    return { host: destination.host, kind: kind.replace(/^ssh-|-.*$/g, '').toUpperCase(), fingerprint: fingerprintOf(key), line }
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Whether ssh would go on with what the host shows. */
export async function isHostKnown(address: string): Promise<boolean> {
  const { messages } = await greet(requireDestination(address), ['StrictHostKeyChecking=yes'])
  return !/Host key verification failed/.test(messages)
}

/** As far as the keys of hosts are compared, and no further. */
function greet(destination: SshDestination, options: readonly string[]): Promise<SshResult> {
  const more = ['BatchMode=yes', 'UpdateHostKeys=no', 'PreferredAuthentications=none', 'ControlPath=none', 'ConnectTimeout=15']
  return runSsh('ssh', [...[...options, ...more].flatMap((option) => ['-o', option]), ...argumentsOf(destination)], longestLook)
}

function requireDestination(address: string): SshDestination {
  const destination = sshDestinationOf(address)
  if (!destination) throw new HttpFailure(409, `${address} is no address for ssh.`)
  return destination
}

/** Notes the key for every ssh of this user, when it still is the one whose fingerprint somebody has confirmed. */
export async function trustHost(address: string, fingerprint: string): Promise<void> {
  const seen = await readHostKey(address)
  if (seen.fingerprint !== fingerprint) throw new HttpFailure(409, `${seen.host} shows another key now. Look at it again.`, { code: 'changed' })
  const { output } = await runSsh('ssh', ['-G', ...argumentsOf(requireDestination(address))])
  const said = /^userknownhostsfile (\S+)/m.exec(output)?.[1]?.replace(/^~(?=\/)/, homedir())
  const file = said && said !== '/dev/null' ? said : join(homedir(), '.ssh', 'known_hosts')
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  const held = await readFile(file, 'utf8').catch(() => '')
  await appendFile(file, `${held && !held.endsWith('\n') ? '\n' : ''}${seen.line}\n`, { mode: 0o600 })
}

/** Ssh parts the value of an option at its spaces. */
const quoteWord = (path: string) => (path.includes(' ') ? `"${path}"` : path)
