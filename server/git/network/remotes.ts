import { createHash } from 'node:crypto'
import { remoteDisplayUrl, type GitRemote } from '../../../src/contract/git-network'
import { HttpFailure } from '../../http/failure'
import { findCommit } from '../repository'
import { runChange } from '../run/change-checkout'
import { askGit, tryAskGit } from '../run/run-git'

/** With the addresses that git really uses. One remote may be pushed to several places. */
export async function readRemotes(root: string): Promise<GitRemote[]> {
  const addresses = new Map<string, { fetch: string[]; push: string[] }>()
  for (const line of (await askGit(root, ['remote', '--verbose'])).split('\n')) {
    const [, name, address, kind] = /^([^\t]+)\t(.*) \((fetch|push)\)/.exec(line) ?? []
    if (!name || !address) continue
    const known = addresses.get(name) ?? { fetch: [], push: [] }
    known[kind as 'fetch' | 'push'].push(address)
    addresses.set(name, known)
  }
  return [...addresses].map(([name, { fetch, push }]) => {
    const remote = { name, fetch: endpointOf(...fetch), push: endpointOf(...push) }
    const [, user] = /^https?:\/\/([\w.-]+)@/i.exec(push[0] ?? '') ?? []
    if (user) users.set(remote, user)
    return remote
  })
}

/** No field of a remote, as windows get all of those: there may be a token in its place. */
const users = new WeakMap<GitRemote, string>()

/** Whom an address of the web names, such as "https://ada@github.com/...": so git is told which of several accounts is meant. */
export const userOf = (remote: GitRemote): string | undefined => users.get(remote)

export function endpointOf(...addresses: string[]): GitRemote['fetch'] {
  const fingerprint = createHash('sha256').update(addresses.join('\n')).digest('hex')
  return { displayUrl: addresses.map(remoteDisplayUrl).join(' '), fingerprint }
}

/** Where it is fetched from and pushed to. */
export function addressesOf({ fetch, push }: GitRemote): string[] {
  return [fetch, push].flatMap(({ displayUrl }) => displayUrl.split(' '))
}

export async function listRemoteNames(root: string): Promise<string[]> {
  return (await askGit(root, ['remote'])).split('\n').filter(Boolean)
}

/** What the branch is compared with, and pulled from, from then on. */
export async function followRemote(root: string, branch: string, upstream: { remote: string; branch: string }): Promise<void> {
  await runChange(root, ['config', `branch.${branch}.remote`, upstream.remote])
  await runChange(root, ['config', `branch.${branch}.merge`, `refs/heads/${upstream.branch}`])
}

/**
 * The same for a new branch, which the remote may not have yet. Until it has, git says that what the branch follows is gone. That is
 * spared to those whose `git push` follows what it pushes; for all others it would not know where to push.
 */
export async function followWhenPushed(root: string, branch: string, upstream: { remote: string; branch: string }): Promise<void> {
  const { output } = await tryAskGit(root, ['config', '--type=bool', '--get', 'push.autoSetupRemote'])
  const findsPlace = output.trim() === 'true' && upstream.branch === branch
  if (findsPlace && !(await findCommit(root, `refs/remotes/${upstream.remote}/${branch}`)))
    await runChange(root, ['config', `branch.${branch}.remote`, upstream.remote])
  else await followRemote(root, branch, upstream)
}

/** Whoever works in the repository, an agent too, can lead a remote elsewhere. Nothing goes to an address that nobody has seen. */
export async function requireRemote(
  root: string,
  kind: 'fetch' | 'push',
  remote: { remote: string; endpoint: GitRemote['fetch'] },
): Promise<void> {
  const found = (await readRemotes(root)).find(({ name }) => name === remote.remote)
  if (!found || found.name.startsWith('-'))
    throw new HttpFailure(409, `There is no remote "${remote.remote}" any more.`, {
      code: 'remote-gone',
      remote: remote.remote,
    })
  if (found[kind].fingerprint !== remote.endpoint.fingerprint) {
    throw new HttpFailure(409, `"${remote.remote}" leads to ${found[kind].displayUrl} by now. Try again if that is right.`, {
      code: 'remote-moved',
      remote: remote.remote,
      address: found[kind].displayUrl,
    })
  }
}

/** The machine that an address leads to; a folder of this one stands for itself. */
export function hostOf(displayUrl: string): string {
  if (/^(file:|[a-z]:[\\/])/i.test(displayUrl)) return displayUrl
  return /^[a-z][\w+.-]*:\/\/(?:[^/@]*@)?([^/:]+)/i.exec(displayUrl)?.[1] ?? /^(?:[^/@:]*@)?([^/:]+):/.exec(displayUrl)?.[1] ?? displayUrl
}

/** A program that asks on the screen of the server's machine would wait for ever. One that was set up for git alone answers by itself. */
export function neverAsks(): Record<string, string> {
  return { GIT_ASKPASS: process.env.GIT_ASKPASS ?? '', SSH_ASKPASS_REQUIRE: 'never' }
}
