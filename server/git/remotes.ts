import { createHash } from 'node:crypto'
import { remoteDisplayUrl, type GitRemote } from '../../src/contract/git-network'
import { HttpFailure } from '../http/failure'
import { askGit } from './run-git'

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
  return [...addresses].map(([name, { fetch, push }]) => ({ name, fetch: endpointOf(fetch), push: endpointOf(push) }))
}

function endpointOf(addresses: string[]): GitRemote['fetch'] {
  const fingerprint = createHash('sha256').update(addresses.join('\n')).digest('hex')
  return { displayUrl: addresses.map(remoteDisplayUrl).join(' '), fingerprint }
}

/** Whoever works in the repository, an agent too, can lead a remote elsewhere. Nothing goes to an address that nobody has seen. */
export async function requireRemote(root: string, kind: 'fetch' | 'push', remote: { remote: string; endpoint: GitRemote['fetch'] }): Promise<void> {
  const found = (await readRemotes(root)).find(({ name }) => name === remote.remote)
  if (!found || found.name.startsWith('-')) throw new HttpFailure(409, `There is no remote "${remote.remote}" any more.`, { code: 'changed' })
  if (found[kind].fingerprint !== remote.endpoint.fingerprint) {
    throw new HttpFailure(409, `"${remote.remote}" leads to ${found[kind].displayUrl} by now. Try again if that is right.`, { code: 'changed' })
  }
}

/** The machine that an address leads to; a folder of this one stands for itself. */
export function hostOf(displayUrl: string): string {
  return /^[a-z][\w+.-]*:\/\/(?:[^/@]*@)?([^/:]+)/i.exec(displayUrl)?.[1] ?? /^(?:[^/@:]*@)?([^/:]+):/.exec(displayUrl)?.[1] ?? displayUrl
}

/** A program that asks on the screen of the server's machine would wait for ever. One that was set up for git alone answers by itself. */
export function neverAsks(): Record<string, string> {
  return { GIT_ASKPASS: process.env.GIT_ASKPASS ?? '', SSH_ASKPASS_REQUIRE: 'never' }
}
