import type { Context, Hono } from 'hono'
import { gitAuthorSchema } from '../../../src/contract/git-changes'
import {
  bindRemoteSchema,
  chooseIdentitySchema,
  gitIdentitySchema,
  globalIdentityId,
  importSshKeySchema,
  trustHostSchema,
  type ChosenIdentity,
  type GitIdentities,
  type HostKey,
  type SshKeys,
} from '../../../src/contract/git-identities'
import { isValidGitRemoteUrl } from '../../../src/contract/git-network'
import { bindPartSchema } from '../../../src/contract/git-parts'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Services, ServicesWith } from '../../services'
import type { CheckoutFinders } from '../git-calls'
import { readParts } from '../network/parts'
import { readRemotes } from '../network/remotes'
import { changeRepository } from '../repository'
import { lookAtHost, trustHost } from '../ssh/host-keys'
import { readGlobalAuthor, readRepositoryIdentity, writeGlobalAuthor } from './author'
import { bindPart, bindRemote, chooseIdentity, releasePart } from './choose-identity'
import type { IdentityBook } from './identity-book'

type OwnServices = ServicesWith<'identities' | 'sshKeys'>

/** Who commits, with which key, and whom this machine trusts to be the other side. */
export function enterIdentityCalls(http: Hono, finders: CheckoutFinders, services: OwnServices): void {
  enterIdentityList(http, services)
  enterRepositoryIdentity(http, finders, services)
  enterKeyCalls(http, services)
  enterHostCalls(http, finders)
}

function enterIdentityList(http: Hono, { settings, sshKeys: keys, identities: book, bindings }: OwnServices): void {
  const answer = async () => answerJson({ identities: [...book.all], global: await readGlobalAuthor() } satisfies GitIdentities)

  http.get('/api/git/identities', answer)
  http.put('/api/git/identities/:id', async (context) => {
    const identity = await readBody(context.req.raw, gitIdentitySchema)
    if (identity.id !== context.req.param('id') || identity.id === globalIdentityId) throw new HttpFailure(400, 'This id is taken.')
    const { sshCredentialId } = identity
    if (sshCredentialId && !keys.has(sshCredentialId))
      throw new HttpFailure(409, 'This ssh key has been removed. Choose another one.', { code: 'identity-unusable' })
    const former = book.all.find(({ id }) => id === identity.id)?.sshCredentialId
    await book.save(identity)
    // Repositories that were given this identity follow, unless the key may have come from another one.
    const isStillUsed = book.all.some((other) => other.sshCredentialId === former)
    if (former && sshCredentialId && !isStillUsed) await bindings.exchangeKey(former, sshCredentialId)
    await bindings.followIdentity(identity)
    await keys.dropUnused(usageOf(book, bindings))
    return answer()
  })
  http.delete('/api/git/identities/:id', async (context) => {
    const id = context.req.param('id')
    await book.remove(id)
    if (settings.read().defaultGitIdentityId === id) await settings.change({ defaultGitIdentityId: '' })
    await keys.dropUnused(usageOf(book, bindings))
    return answer()
  })
}

/** Repositories keep the key that they were bound to when its identity is deleted. */
function usageOf(book: IdentityBook, bindings: Services['bindings']): (sshCredentialId: string) => boolean {
  return (id) => book.all.some(({ sshCredentialId }) => sshCredentialId === id) || bindings.usesKey(id)
}

function enterRepositoryIdentity(http: Hono, { checkoutOf, ownCheckoutOf }: CheckoutFinders, services: OwnServices): void {
  const book = services.identities
  const find = (id: string) => (id === globalIdentityId ? null : book.require(id))

  http.get('/api/git/identity', async (context) => {
    return answerJson(await readRepositoryIdentity((await checkoutOf(context)).root, book.all))
  })
  http.put('/api/git/author', async (context) => {
    const author = await readBody(context.req.raw, gitAuthorSchema)
    await writeGlobalAuthor((await ownCheckoutOf(context)).root, author)
    return answerJson({ success: true })
  })
  http.put('/api/git/identity', async (context) => {
    const { identityId, remote } = await readBody(context.req.raw, chooseIdentitySchema)
    const checkout = await ownCheckoutOf(context)
    const identity = find(identityId)
    const released = await changeRepository(checkout, () => chooseIdentity(services, checkout, identity, remote))
    const answer = {
      identity: await readRepositoryIdentity(checkout.root, book.all),
      binding: await services.bindings.read(checkout),
      released,
    }
    return answerJson(answer satisfies ChosenIdentity)
  })
  http.put('/api/git/identity/remote', async (context) => {
    const { identityId, remote } = await readBody(context.req.raw, bindRemoteSchema)
    return answerJson(await bindRemote(services, await ownCheckoutOf(context), find(identityId), remote))
  })
  http.get('/api/git/parts', async (context) => answerJson(await readParts(await checkoutOf(context))))
  http.put('/api/git/identity/part', async (context) => {
    const { identityId, kind, fingerprint } = await readBody(context.req.raw, bindPartSchema)
    const checkout = await ownCheckoutOf(context)
    const part = (await readParts(checkout)).parts.find((other) => other.kind === kind && other.endpoint.fingerprint === fingerprint)
    if (!part) throw new HttpFailure(409, 'This address has changed. Look at it again.', { code: 'BINDING_CHANGED' })
    return answerJson(
      await (identityId === null ? releasePart(services, checkout, part) : bindPart(services, checkout, find(identityId), part)),
    )
  })
}

function enterKeyCalls(http: Hono, { sshKeys: keys, identities, bindings }: OwnServices): void {
  const describe = async (): Promise<SshKeys> => ({ isSupported: await keys.isSupported(), keys: await keys.list() })

  http.get('/api/git/ssh-keys', async () => answerJson(await describe()))
  http.post('/api/git/ssh-keys/discover', async () => answerJson(await keys.discover()))
  http.post('/api/git/ssh-keys/import', async (context) => {
    const { candidateId, fingerprint } = await readBody(context.req.raw, importSshKeySchema)
    const importedId = await keys.import(candidateId, fingerprint, usageOf(identities, bindings))
    return answerJson({ ...(await describe()), importedId })
  })
}

function enterHostCalls(http: Hono, { ownCheckoutOf }: CheckoutFinders): void {
  /** Of a remote, or the one that is to be cloned. */
  const addressOf = async (context: Context) => {
    const { remote: name, address } = context.req.query()
    if (address && isValidGitRemoteUrl(address)) return address
    const remote = (await readRemotes((await ownCheckoutOf(context)).root)).find((other) => other.name === name)
    if (!remote) throw new HttpFailure(404, `There is no remote "${name}" any more.`, { code: 'remote-gone', remote: name })
    return remote.fetch.displayUrl.split(' ')[0]!
  }
  http.get('/api/git/host-key', async (context) => {
    const { host, kind, fingerprint, isKnown } = await lookAtHost(await addressOf(context))
    return answerJson({ host, kind, fingerprint, isKnown } satisfies HostKey)
  })
  http.post('/api/git/host-key', async (context) => {
    const { fingerprint } = await readBody(context.req.raw, trustHostSchema)
    await trustHost(await addressOf(context), fingerprint)
    return answerJson({ success: true })
  })
}
