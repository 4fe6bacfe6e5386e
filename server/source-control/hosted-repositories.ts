import type { GitRemote } from '../../src/contract/git-network'
import { hostRepositorySchema, originOf, type HostRepository, type SourceControlInstance } from '../../src/contract/source-control'
import { decodeAddress } from '../../src/lib/decode-address'
import { parseUrl } from '../../src/lib/parse-url'
import { sshDestinationOf } from '../../src/lib/remote-address'
import { realHostOf } from '../git/ssh/host-names'

export type HostedRepository = SourceControlInstance & HostRepository

/** The repository of a known host behind an address of git, or null. */
export function hostedRepositoryAt(address: string, instances: readonly SourceControlInstance[]): HostedRepository | null {
  const url = parseUrl(address)
  const isOfWeb = url !== null && /^https?:$/.test(url.protocol)
  const host = isOfWeb ? url.host : sshDestinationOf(address)?.host
  if (!host) return null
  const findAt = (name: string) =>
    instances.find((known) => {
      const { host: hostAndPort, hostname } = new URL(originOf(known))
      return isOfWeb
        ? hostAndPort === name.replace(/^www\./, '')
        : hostname === name.toLowerCase().replace(/^(ssh|altssh)\.(?=git(hub|lab)\.com$)/, '')
    })
  // Behind a host that is known by its own name, ssh may call another machine.
  const instance = findAt(host) ?? (isOfWeb ? undefined : findAt(realHostOf(host)))
  const path = url?.host ? url.pathname : address.slice(address.indexOf(':') + 1)
  const names = decodeAddress(path)
    .replace(/(\.git)?\/*$/, '')
    .split('/')
    .filter(Boolean)
  const repo = names.pop()
  if (!instance || !repo || names.length === 0 || (instance.provider === 'github' && names.length > 1)) return null
  const found = hostRepositorySchema.safeParse({ owner: names.join('/'), repo })
  return found.success ? { ...instance, ...found.data } : null
}

/** The repository of "origin" comes first. */
export function listHostedRepositories(
  remotes: readonly GitRemote[],
  instances: readonly SourceControlInstance[],
): (HostedRepository & { remote: string })[] {
  const ordered = [...remotes].sort((one, other) => Number(other.name === 'origin') - Number(one.name === 'origin'))
  return ordered.flatMap(({ name, fetch }) => {
    const found = hostedRepositoryAt(fetch.displayUrl.split(' ')[0] ?? '', instances)
    return found ? { ...found, remote: name } : []
  })
}
