/*
 * Turns questions and changes about identities, ssh keys and host keys into server calls. Each
 * function ties one route to the schema for its answer and hands back the promise, keeping nothing
 * itself; identities-state puts the identity lists into the store. Calls about one repository pass
 * its directory as an option beside the body, while those about the identities and ssh keys
 * themselves have none.
 */
import { gitSuccessSchema } from '../../contract/git'
import {
  chosenIdentitySchema,
  foundSshKeysSchema,
  gitIdentitiesSchema,
  hostKeySchema,
  importedSshKeySchema,
  repositoryIdentitySchema,
  sshKeysSchema,
  type ChosenIdentity,
  type FoundSshKey,
  type GitIdentities,
  type GitIdentity,
  type HostKey,
  type RepositoryIdentity,
  type SeenRemote,
  type SshKeys,
} from '../../contract/git-identities'
import { checkoutPartsSchema, type CheckoutPart, type CheckoutParts } from '../../contract/git-parts'
import { bindingReadSchema, type BindingRead } from '../../contract/source-control'
import { callServer } from '../../runtime/call-server'
import { changeRepository } from '../api/change-repository'

// Each call rejects with a sentence for the user.

export const getIdentities = (): Promise<GitIdentities> => callServer('/api/git/identities', gitIdentitiesSchema)

/**
 * The id goes into the path as well as the body, so a new identity needs its id before this call.
 * The answer is the whole GitIdentities, which saveIdentity shows without a second read.
 */
export function putIdentity(identity: GitIdentity): Promise<GitIdentities> {
  return callServer(`/api/git/identities/${identity.id}`, gitIdentitiesSchema, { method: 'PUT', body: identity })
}

export function deleteIdentity(id: string): Promise<GitIdentities> {
  return callServer(`/api/git/identities/${id}`, gitIdentitiesSchema, { method: 'DELETE' })
}

export function getRepositoryIdentity(directory: string): Promise<RepositoryIdentity> {
  return callServer('/api/git/identity', repositoryIdentitySchema, { directory })
}

/**
 * Goes through changeRepository with a short name, not through callServer with a full path as
 * putRemoteIdentity does. A null `remote` is still sent, as null.
 */
export function putRepositoryIdentity(directory: string, identityId: string, remote: SeenRemote | null): Promise<ChosenIdentity> {
  return changeRepository('identity', chosenIdentitySchema, { method: 'PUT', directory, body: { identityId, remote } })
}

export function putRemoteIdentity(directory: string, identityId: string, remote: SeenRemote): Promise<BindingRead> {
  return callServer('/api/git/identity/remote', bindingReadSchema, { method: 'PUT', directory, body: { identityId, remote } })
}

export function getCheckoutParts(directory: string): Promise<CheckoutParts> {
  return callServer('/api/git/parts', checkoutPartsSchema, { directory })
}

/** Null: as a remote at the same host. */
export function putPartIdentity(directory: string, identityId: string | null, { kind, endpoint }: CheckoutPart): Promise<BindingRead> {
  // Of the endpoint only the fingerprint is sent. `as const` keeps the method as the literal 'PUT'
  // instead of a plain string.
  const call = { method: 'PUT', directory, body: { identityId, kind, fingerprint: endpoint.fingerprint } } as const
  return callServer('/api/git/identity/part', bindingReadSchema, call)
}

// ---- ssh keys

export const getSshKeys = (): Promise<SshKeys> => callServer('/api/git/ssh-keys', sshKeysSchema)

export function discoverSshKeys() {
  return callServer('/api/git/ssh-keys/discover', foundSshKeysSchema, { method: 'POST' })
}

export function importSshKey({ candidateId, fingerprint }: FoundSshKey) {
  return callServer('/api/git/ssh-keys/import', importedSshKeySchema, { method: 'POST', body: { candidateId, fingerprint } })
}

// ---- hosts

/** Of a repository's remote, or of an address that is to be cloned. */
export type HostPlace = { directory: string; remote: string } | { address: string }

/**
 * The `in` test tells the two forms apart. { directory: '/w', remote: 'origin' } gives directory
 * '/w' and query { remote: 'origin' }; { address: 'a' } gives only query { address: 'a' }.
 */
const placeOf = (place: HostPlace) =>
  'address' in place ? { query: place } : { directory: place.directory, query: { remote: place.remote } }

export function getHostKey(place: HostPlace): Promise<HostKey> {
  return callServer('/api/git/host-key', hostKeySchema, { ...placeOf(place) })
}

/**
 * Needs a HostKey, so getHostKey has to be asked first for the same place. The answer is checked
 * against its schema and then dropped.
 */
export async function trustHostKey(place: HostPlace, { fingerprint }: HostKey): Promise<void> {
  await callServer('/api/git/host-key', gitSuccessSchema, { ...placeOf(place), method: 'POST', body: { fingerprint } })
}
