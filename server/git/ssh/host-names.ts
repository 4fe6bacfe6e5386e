import { sshDestinationOf, type SshDestination } from '../../../src/lib/remote-address'
import { argumentsOf } from './host-options'
import { runSsh } from './run-ssh'

// Whoever has several accounts at a host gives it several names in ssh's configuration, such as "github.com-work".

/** In milliseconds. Some configurations have names looked up, or run programs to find out where the machine is. */
const longestLook = 2_000
const realNames = new Map<string, string>()
const looks = new Map<string, Promise<void>>()

/** The host that ssh calls by this name, as far as `readHostNames` has asked. */
export const realHostOf = (host: string): string => realNames.get(host) ?? host

export async function readHostNames(addresses: readonly string[]): Promise<void> {
  const destinations = new Map(addresses.map(sshDestinationOf).flatMap((found) => (found ? [[found.host, found]] : [])))
  const waits = [...destinations].map(([host, destination]) => {
    const look = looks.get(host) ?? lookUp(host, destination).finally(() => looks.delete(host))
    looks.set(host, look)
    // All that is done with a remote waits for this. A name seldom changes, and one that could not be found out would take as long again.
    return realNames.has(host) ? undefined : look
  })
  await Promise.all(waits)
}

async function lookUp(host: string, destination: SshDestination): Promise<void> {
  const { output } = await runSsh('ssh', ['-G', ...argumentsOf(destination)], longestLook)
  const [, name = realHostOf(host)] = /^hostname (.+)$/m.exec(output) ?? []
  realNames.set(host, name)
}
