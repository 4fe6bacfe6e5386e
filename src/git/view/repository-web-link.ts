/*
 * Turns a git remote address into a page link by splitting it into host and path, then matching
 * the host with a known instance. The link starts with that instance's origin, so the remote's own
 * user, port and scheme don't reach it.
 */
import { githubInstance, gitlabInstance, originOf, type Provider, type SourceControlInstance } from '../../contract/source-control'
import { parseUrl } from '../../lib/parse-url'

type RepositoryWebLink = { provider: Provider; url: string }

/** The page of a repository at its host. Null for addresses of other servers. `instances`: further hosts with an account. */
export function findRepositoryWebLink(remoteUrl: string, instances: readonly SourceControlInstance[]): RepositoryWebLink | null {
  const address = remoteUrl.trim()
  const short = address.includes('://') ? null : /^(?:[^@/:\s]+@)?([^/:\s]+):(\S+)$/.exec(address)
  const long = parseUrl(address)
  if (!short && !/^(https?|ssh|git):$/.test(long?.protocol ?? '')) return null
  const [host, path] = short ? [short[1]!, short[2]!] : [long!.hostname, long!.pathname]
  const instance = [githubInstance, gitlabInstance, ...instances].find((known) => new URL(originOf(known)).hostname === host.toLowerCase())
  const names = path
    .replace(/^\/+|\/+$/g, '')
    .replace(/\.git$/i, '')
    .split('/')
  const isPlain = names.every((name) => /^[\w.-]+$/.test(name) && !['.', '..', '-'].includes(name))
  // So group/sub/repo passes for GitLab, whose groups nest, and is refused for GitHub.
  if (!instance || !isPlain || names.length < 2 || (instance.provider === 'github' && names.length > 2)) return null
  return { provider: instance.provider, url: `${originOf(instance)}/${names.join('/')}` }
}
