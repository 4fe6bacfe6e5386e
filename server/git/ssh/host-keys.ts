import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { HostKey } from '../../../src/contract/git-identities'
import { sshDestinationOf, type SshDestination } from '../../../src/lib/remote-address'
import { HttpFailure } from '../../http/failure'
import { makeTemporaryFolder, removeTemporaryFolder } from '../../storage/temporary-folder'
import { changedHost, missingSsh } from '../run/run-git'
import { argumentsOf } from './host-options'
import { fingerprintOf } from './read-key'
import { runSsh, type SshResult } from './run-ssh'

/** `line`: as known_hosts holds it. */
type Seen = Omit<HostKey, 'isKnown'> & { line: string }

const longestLook = 20_000

/**
 * How the host of this address shows itself, and whether ssh would go on with that. Nothing is noted, and nobody signs in. Rejects
 * when it has shown something else before: somebody may stand in between.
 */
export async function lookAtHost(address: string): Promise<HostKey & Seen> {
  const destination = requireDestination(address)
  const [seen, { messages }] = await Promise.all([readHostKey(destination), greet(destination, ['StrictHostKeyChecking=yes'])])
  const isKnown = !/Host key verification failed/.test(messages)
  // Ssh takes a key of another kind for that of a new host.
  const isChanged = changedHost.test(messages) || (!isKnown && (await hasNoted(seen.line.split(' ')[0]!, destination)))
  if (!isChanged) return { ...seen, isKnown }
  const advice = 'Ask whoever runs it before you remove the old key from known_hosts.'
  throw new HttpFailure(409, `${seen.host} shows another key than before. ${advice}`, { code: 'CHANGED_HOST', host: seen.host })
}

async function hasNoted(name: string, destination: SshDestination): Promise<boolean> {
  return (await runSsh('ssh-keygen', ['-F', name, '-f', await findKnownHosts(destination)])).isFine
}

async function readHostKey(destination: SshDestination): Promise<Seen> {
  const folder = await makeTemporaryFolder()
  try {
    const note = join(folder, 'known_hosts')
    const options = [
      'StrictHostKeyChecking=accept-new',
      `UserKnownHostsFile=${quoteWord(note)}`,
      'GlobalKnownHostsFile=none',
      'HashKnownHosts=no',
    ]
    const { messages } = await greet(destination, options)
    const line = (await readFile(note, 'utf8').catch(() => '')).split('\n').find(Boolean)
    const [, kind, key] = line?.split(' ') ?? []
    if (!line || !kind || !key) throw new HttpFailure(502, messages.trim().split('\n').at(-1) || `${destination.host} did not answer.`)
    return { host: destination.host, kind: kind.replace(/^ssh-|-.*$/g, '').toUpperCase(), fingerprint: fingerprintOf(key), line }
  } finally {
    await removeTemporaryFolder(folder)
  }
}

/** As far as the keys of hosts are compared, and no further. */
async function greet(destination: SshDestination, options: readonly string[]): Promise<SshResult> {
  const more = ['BatchMode=yes', 'UpdateHostKeys=no', 'PreferredAuthentications=none', 'ControlPath=none', 'ConnectTimeout=15']
  const result = await runSsh(
    'ssh',
    [...[...options, ...more].flatMap((option) => ['-o', option]), ...argumentsOf(destination)],
    longestLook,
  )
  if (result.isMissing) throw new HttpFailure(409, missingSsh, { code: 'program-missing', program: 'ssh' })
  return result
}

function requireDestination(address: string): SshDestination {
  const destination = sshDestinationOf(address)
  if (!destination) throw new HttpFailure(409, `${address} is no address for ssh.`)
  return destination
}

/** Notes the key for every ssh of this user, when it still is the one whose fingerprint somebody has confirmed. */
export async function trustHost(address: string, fingerprint: string): Promise<void> {
  const seen = await lookAtHost(address)
  if (seen.fingerprint !== fingerprint)
    throw new HttpFailure(409, `${seen.host} shows another key now. Look at it again.`, { code: 'changed' })
  if (seen.isKnown) return
  await addLine(await findKnownHosts(requireDestination(address)), seen.line).catch((error: Error) => {
    throw new HttpFailure(409, `The key can’t be noted: ${error.message}`)
  })
}

async function findKnownHosts(destination: SshDestination): Promise<string> {
  const { output } = await runSsh('ssh', ['-G', ...argumentsOf(destination)])
  const said = /^userknownhostsfile (\S+)/m.exec(output)?.[1]?.replace(/^~(?=\/)/, homedir())
  return said && said !== '/dev/null' ? said : join(homedir(), '.ssh', 'known_hosts')
}

async function addLine(file: string, line: string): Promise<void> {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  const held = await readFile(file, 'utf8').catch(() => '')
  await appendFile(file, `${held && !held.endsWith('\n') ? '\n' : ''}${line}\n`, { mode: 0o600 })
}

/** Ssh parts the value of an option at its spaces. */
const quoteWord = (path: string) => (path.includes(' ') ? `"${path}"` : path)
