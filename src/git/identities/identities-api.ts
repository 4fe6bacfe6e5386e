import { gitSuccessSchema } from '../../contract/git'
import {
  chosenIdentitySchema, foundSshKeysSchema, gitIdentitiesSchema, hostKeySchema, importedSshKeySchema, repositoryIdentitySchema, sshKeysSchema,
  type ChosenIdentity, type FoundSshKey, type GitIdentities, type GitIdentity, type HostKey, type RepositoryIdentity, type SeenRemote, type SshKeys,
} from '../../contract/git-identities'
import { checkoutPartsSchema, type CheckoutPart, type CheckoutParts } from '../../contract/git-parts'
import { bindingReadSchema, type BindingRead } from '../../contract/source-control'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from '../api/change-repository'

// Each call rejects with a sentence for the user.

const failure = 'The git identities could not be read'

export const getIdentities = (): Promise<GitIdentities> => callServer('/api/git/identities', gitIdentitiesSchema, { failure })

export function putIdentity(identity: GitIdentity): Promise<GitIdentities> {
  const call = { method: 'PUT', body: identity, failure: 'The identity was not saved' } as const
  return callServer(`/api/git/identities/${identity.id}`, gitIdentitiesSchema, call)
}

export function deleteIdentity(id: string): Promise<GitIdentities> {
  return callServer(`/api/git/identities/${id}`, gitIdentitiesSchema, { method: 'DELETE', failure: 'The identity was not deleted' })
}

export function getRepositoryIdentity(directory: string): Promise<RepositoryIdentity> {
  return callServer('/api/git/identity', repositoryIdentitySchema, { directory, failure })
}

export function putRepositoryIdentity(directory: string, identityId: string, remote: SeenRemote | null): Promise<ChosenIdentity> {
  const call = { method: 'PUT', directory, body: { identityId, remote }, failure: 'The identity was not changed' } as const
  return changeRepository('identity', chosenIdentitySchema, call)
}

export function putRemoteIdentity(directory: string, identityId: string, remote: SeenRemote): Promise<BindingRead> {
  const call = { method: 'PUT', directory, body: { identityId, remote }, failure: 'The sign-in was not changed' } as const
  return callServer('/api/git/identity/remote', bindingReadSchema, call)
}

export function getCheckoutParts(directory: string): Promise<CheckoutParts> {
  return callServer('/api/git/parts', checkoutPartsSchema, { directory, failure: 'The submodules could not be read' })
}

/** Null: as a remote at the same host. */
export function putPartIdentity(directory: string, identityId: string | null, { kind, endpoint }: CheckoutPart): Promise<BindingRead> {
  const call = { method: 'PUT', directory, body: { identityId, kind, fingerprint: endpoint.fingerprint }, failure: 'The sign-in was not changed' } as const
  return callServer('/api/git/identity/part', bindingReadSchema, call)
}

// ---- ssh keys

export const getSshKeys = (): Promise<SshKeys> => callServer('/api/git/ssh-keys', sshKeysSchema, { failure: 'The ssh keys could not be read' })

export function discoverSshKeys() {
  return callServer('/api/git/ssh-keys/discover', foundSshKeysSchema, { method: 'POST', failure: 'The ssh keys could not be read' })
}

export function importSshKey({ candidateId, fingerprint }: FoundSshKey) {
  const call = { method: 'POST', body: { candidateId, fingerprint }, failure: 'The ssh key was not added' } as const
  return callServer('/api/git/ssh-keys/import', importedSshKeySchema, call)
}

// ---- hosts

/** Of a repository's remote, or of an address that is to be cloned. */
export type HostPlace = { directory: string; remote: string } | { address: string }

const placeOf = (place: HostPlace) => ('address' in place ? { query: place } : { directory: place.directory, query: { remote: place.remote } })

export function getHostKey(place: HostPlace): Promise<HostKey> {
  return callServer('/api/git/host-key', hostKeySchema, { ...placeOf(place), failure: 'The server did not answer' })
}

export async function trustHostKey(place: HostPlace, { fingerprint }: HostKey): Promise<void> {
  const call = { ...placeOf(place), method: 'POST', body: { fingerprint }, failure: 'The server’s key could not be noted' } as const
  await callServer('/api/git/host-key', gitSuccessSchema, call)
}
