import { misfitOf, transportOfIdentity, type GitIdentity, type SeenRemote } from '../../../src/contract/git-identities'
import type { GitRemote } from '../../../src/contract/git-network'
import type { CheckoutPart } from '../../../src/contract/git-parts'
import type { BindingRead, Transport } from '../../../src/contract/source-control'
import { HttpFailure } from '../../http/failure'
import type { Services } from '../../services'
import type { StoredBinding } from '../../source-control/bindings'
import type { Checkout } from '../checkout'
import { addressesOf, hostOf } from '../network/remotes'
import { writeAuthor } from './author'

const misfits = {
  'needs-ssh': 'This identity signs in with an ssh key, and the remote has another kind of address.',
  'needs-https': 'This identity reaches remotes over https, and the remote has another kind of address.',
  'other-host': 'The account of this identity is at another host than the remote.',
}

type Bindings = Pick<Services, 'bindings' | 'accounts' | 'sshKeys'>

/**
 * Whoever chooses an identity commits as it from then on, and reaches the remote as it, with all others at the same host. For the
 * rest nobody has chosen anything any more: nothing is left with the keys of the identity before. No identity stands for the
 * machine's own name and sign-in. Answers the remotes that had a sign-in of their own, and have none any more.
 */
export async function chooseIdentity(
  services: Bindings,
  checkout: Checkout,
  identity: GitIdentity | null,
  remote: SeenRemote | null,
): Promise<string[]> {
  let released: string[] = []
  if (remote) {
    await bind(services, checkout, identity, remote, (held, transport, { repository, found }) => {
      const isReachedAlike = (other: GitRemote) =>
        hostOf(other.fetch.displayUrl) === hostOf(found.fetch.displayUrl) && !findMisfit(transport, addressesOf(other))
      const reached = identity ? repository.remotes.filter(isReachedAlike) : []
      const remotes = Object.fromEntries(reached.map((other) => [other.name, boundTo(transport, other, identity)]))
      released = Object.keys(held.remotes).filter((name) => name !== found.name && !remotes[name])
      return { ...held, remotes }
    })
  }
  await writeAuthor(checkout.root, identity).catch((error: Error) => {
    throw new HttpFailure(500, `The sign-in was changed, but the author was not: ${error.message}`)
  })
  return released
}

/** How a single remote is reached, also when others at its host are reached otherwise. Nobody commits as somebody else by that. */
export function bindRemote(services: Bindings, checkout: Checkout, identity: GitIdentity | null, remote: SeenRemote): Promise<BindingRead> {
  return bind(services, checkout, identity, remote, (held, transport, { found }) => {
    return { ...held, remotes: { ...held.remotes, [found.name]: boundTo(transport, found, identity) } }
  })
}

/** How submodules or large files are reached that lie at this address. */
export function bindPart(services: Bindings, checkout: Checkout, identity: GitIdentity | null, part: CheckoutPart): Promise<BindingRead> {
  const { displayUrl } = part.endpoint
  return changePart(services, checkout, part, { displayUrl, choice: requireFitting(services, identity, [displayUrl]) })
}

/** Without a choice they are reached as a remote at the same host. */
export function releasePart(services: Bindings, checkout: Checkout, part: CheckoutPart): Promise<BindingRead> {
  return changePart(services, checkout, part, null)
}

type BoundPart = StoredBinding['auxiliary'][string]

async function changePart(
  { bindings }: Bindings,
  checkout: Checkout,
  { kind, endpoint }: CheckoutPart,
  bound: BoundPart | null,
): Promise<BindingRead> {
  const { repository, revision } = await bindings.read(checkout)
  return bindings.change(checkout, { expectedRepositoryId: repository.repositoryId, expectedRevision: revision }, (held) => {
    const { [`${kind} ${endpoint.fingerprint}`]: _former, ...others } = held.auxiliary
    return { ...held, auxiliary: bound ? { ...others, [`${kind} ${endpoint.fingerprint}`]: bound } : others }
  })
}

type Update = (
  held: StoredBinding,
  transport: Transport,
  place: { repository: BindingRead['repository']; found: GitRemote },
) => StoredBinding

async function bind(
  services: Bindings,
  checkout: Checkout,
  identity: GitIdentity | null,
  seen: SeenRemote,
  update: Update,
): Promise<BindingRead> {
  const { bindings } = services
  const { repository, revision } = await bindings.read(checkout)
  const found = repository.remotes.find(({ name }) => name === seen.name)
  if (!found || found.fetch.fingerprint !== seen.fetch || found.push.fingerprint !== seen.push) {
    throw new HttpFailure(409, `"${seen.name}" leads elsewhere by now. Look at it again.`, { code: 'BINDING_CHANGED' })
  }
  const transport = requireFitting(services, identity, addressesOf(found))
  const expected = { expectedRepositoryId: repository.repositoryId, expectedRevision: revision }
  return bindings.change(checkout, expected, (held) => update(held, transport, { repository, found }))
}

/** How it signs in there. Refuses with a sentence for the user when it can't. */
export function requireFitting(
  services: Pick<Bindings, 'accounts' | 'sshKeys'>,
  identity: GitIdentity | null,
  addresses: readonly string[],
): Transport {
  const transport = identity ? transportOfIdentity(identity) : { transport: 'system' as const }
  if (!transport)
    throw new HttpFailure(409, 'This identity has no key or account any more. Choose one for it in the settings.', {
      code: 'identity-unusable',
    })
  const misfit = findMisfit(transport, addresses)
  if (misfit) throw new HttpFailure(409, misfits[misfit], { code: 'CREDENTIAL_MISMATCH' })
  if (!canSignIn(services, transport)) {
    throw new HttpFailure(
      409,
      'The account or key of this identity can’t be used any more. Sign in again, or choose another one for it in the settings.',
      {
        code: 'identity-unusable',
      },
    )
  }
  return transport
}

function canSignIn({ accounts, sshKeys }: Pick<Bindings, 'accounts' | 'sshKeys'>, transport: Transport): boolean {
  if (transport.transport === 'https') return accounts.isValid(transport.credentialAccount)
  return transport.transport !== 'ssh' || sshKeys.has(transport.sshCredentialId)
}

function boundTo(choice: Transport, { fetch, push }: GitRemote, identity: GitIdentity | null): StoredBinding['remotes'][string] {
  const chosen = identity && { identityId: identity.id, ...(identity.account && { account: identity.account }) }
  return { choice, ...chosen, fetch: fetch.fingerprint, push: push.fingerprint }
}

function findMisfit(transport: Transport, addresses: readonly string[]) {
  return addresses.map((address) => misfitOf(transport, address)).find(Boolean)
}
