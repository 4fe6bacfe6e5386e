import { isDeepStrictEqual } from 'node:util'
import { sshDestinationOf, type SshDestination } from '../../../src/lib/remote-address'
import { quote, runSsh } from './run-ssh'

/** What the user's ssh configuration says about the way to a host. Which keys it names for it doesn't count. */
export async function readHostOptions(addresses: readonly string[]): Promise<string[]> {
  const [destination, ...others] = addresses.map(sshDestinationOf)
  // Options hold for every host that the same command reaches.
  if (!destination || others.some((other) => !isDeepStrictEqual(other, destination))) return []
  const { isFine, output } = await runSsh('ssh', ['-G', ...argumentsOf(destination)])
  if (!isFine) return []
  const said = new Map(output.split('\n').map((line) => [line.split(' ', 1)[0]!, line.slice(line.indexOf(' ') + 1)]))
  const kept = ['HostName', 'Port', 'User', 'HostKeyAlias', 'UserKnownHostsFile', 'GlobalKnownHostsFile', 'ConnectTimeout', 'ProxyCommand']
  const options = kept.flatMap((name) => {
    const value = said.get(name.toLowerCase())
    return value && value !== 'none' ? [`${name}=${value}`] : []
  })
  const jump = said.get('proxyjump')
  return jump && jump !== 'none' ? [...options, `ProxyCommand=${jumpOver(jump)}`] : options
}

/** The machines in between are reached as the user reaches them. */
function jumpOver(hosts: string): string {
  const [last, ...before] = hosts.split(',').toReversed()
  const over = before.length > 0 ? `-J ${quote(before.toReversed().join(','))} ` : ''
  return `ssh -o BatchMode=yes ${over}-W '[%h]:%p' ${quote(last!.includes('://') ? last! : `ssh://${last}`)}`
}

export function argumentsOf({ host, user, port }: SshDestination): string[] {
  return [...(port ? ['-p', port] : []), '--', user ? `${user}@${host}` : host]
}
