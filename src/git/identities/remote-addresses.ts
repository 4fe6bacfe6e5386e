import type { GitRemote } from '../../contract/git-network'
import { parseUrl } from '../../lib/parse-url'
import { sshDestinationOf } from '../../lib/remote-address'

/** One remote may be pushed to several places. */
export function addressesOf({ fetch, push }: Pick<GitRemote, 'fetch' | 'push'>): string[] {
  return [...new Set([fetch, push].flatMap(({ displayUrl }) => displayUrl.split(' ')))]
}

/** For texts. A folder of the server's machine stands for itself. */
export function hostNameOf(address = ''): string {
  return sshDestinationOf(address)?.host ?? (parseUrl(address)?.host || address)
}
