import { z } from 'zod'
import { isWebAddress, sshDestinationOf } from '../lib/remote-address'
import { accountRefSchema, bindingReadSchema, originOf, type Transport } from './source-control'

// The calls below /api/git/identities, /api/git/identity, /api/git/ssh-keys and /api/git/host-key.

const line = z.string().regex(/^[^\r\n\0]*$/)

/** Who commits, and how remotes are signed in to. Keys and tokens stay on the server; this only names them. */
export const gitIdentitySchema = z.object({
  id: z.string().regex(/^[\w-]{1,100}$/),
  name: line,
  userName: line.min(1),
  userEmail: line.min(1),
  /** "system": whatever git on the server's machine uses by itself. */
  transport: z.enum(['system', 'ssh', 'account', 'anonymous']),
  account: accountRefSchema.nullable(),
  sshCredentialId: z.string().nullable(),
  signCommits: z.boolean(),
  signingKey: line.nullable(),
  color: z.string(),
  icon: z.string(),
})
export type GitIdentity = z.output<typeof gitIdentitySchema>

/** Stands for the machine's own name and sign-in. No stored identity has it. */
export const globalIdentityId = 'global'

const authorSchema = z.object({ userName: z.string(), userEmail: z.string() })
export type GitAuthorName = z.output<typeof authorSchema>

/** GET /identities, and the answer of PUT and DELETE /identities/{id}. `global`: the machine's own name. */
export const gitIdentitiesSchema = z.object({ identities: z.array(gitIdentitySchema), global: authorSchema.nullable() })
export type GitIdentities = z.output<typeof gitIdentitiesSchema>

/** GET /identity: who commits in a repository. */
export const repositoryIdentitySchema = z.object({
  author: authorSchema.nullable(),
  /** The identity that was chosen for it, while it still says the same. */
  identityId: z.string().nullable(),
  /** The repository itself names somebody. */
  isOwn: z.boolean(),
})
export type RepositoryIdentity = z.output<typeof repositoryIdentitySchema>

/** A remote, at the addresses that the user has seen. */
const seenRemoteSchema = z.object({ name: z.string(), fetch: z.string(), push: z.string() })
export type SeenRemote = z.output<typeof seenRemoteSchema>

/** PUT /identity: who commits, and how this remote is reached, with all others at the same host. */
export const chooseIdentitySchema = z.object({ identityId: z.string(), remote: seenRemoteSchema.nullable() })

export const chosenIdentitySchema = z.object({
  identity: repositoryIdentitySchema,
  binding: bindingReadSchema,
  /** Other remotes that had a sign-in of their own, and have none any more. */
  released: z.array(z.string()),
})
export type ChosenIdentity = z.output<typeof chosenIdentitySchema>

/** PUT /identity/remote: how this one remote is reached. Answers the binding. */
export const bindRemoteSchema = z.object({ identityId: z.string(), remote: seenRemoteSchema })

// ---- what fits where

type SignIn = Pick<GitIdentity, 'transport' | 'account' | 'sshCredentialId'>

/** Null: something is missing in it. */
export function transportOfIdentity({ transport, account, sshCredentialId }: SignIn): Transport | null {
  if (transport === 'account') return account && { transport: 'https', credentialAccount: account }
  if (transport === 'ssh') return sshCredentialId ? { transport, sshCredentialId } : null
  return { transport }
}

/** Why a remote can't be reached this way. Null: it can. */
export function misfitOf(transport: Transport, address: string): 'needs-ssh' | 'needs-https' | 'other-host' | null {
  if (transport.transport === 'system') return null
  if (transport.transport === 'ssh') return sshDestinationOf(address) ? null : 'needs-ssh'
  if (!isWebAddress(address)) return 'needs-https'
  if (transport.transport === 'anonymous') return null
  return new URL(address).origin === originOf(transport.credentialAccount) ? null : 'other-host'
}

// ---- ssh keys

const sshKeySchema = z.object({
  id: z.string(),
  label: z.string(),
  fingerprint: z.string(),
  /** Why it can't be used now. */
  problem: z.enum(['unreadable', 'changed']).nullable(),
})
export type SshKey = z.output<typeof sshKeySchema>

/** GET /ssh-keys, and the answer of an import. `isSupported`: there is an ssh on the server's machine. */
export const sshKeysSchema = z.object({ isSupported: z.boolean(), keys: z.array(sshKeySchema) })
export type SshKeys = z.output<typeof sshKeysSchema>

const foundKeySchema = z.object({
  label: z.string(),
  /** By this id the key can be imported, for ten minutes. */
  candidateId: z.string().optional(),
  fingerprint: z.string().optional(),
  problem: z.enum(['unreadable', 'insecure-permissions', 'passphrase']).optional(),
})
export type FoundSshKey = z.output<typeof foundKeySchema>

/** POST /ssh-keys/discover */
export const foundSshKeysSchema = z.object({ found: z.array(foundKeySchema), isCut: z.boolean() })

/** POST /ssh-keys/import. Refused when the file holds another key by now. */
export const importSshKeySchema = z.object({ candidateId: z.string(), fingerprint: z.string() })
export const importedSshKeySchema = sshKeysSchema.extend({ importedId: z.string() })

// ---- hosts

/** GET /host-key?remote= or ?address=: how a server shows itself that this machine has never talked to. */
export const hostKeySchema = z.object({
  host: z.string(),
  kind: z.string(),
  fingerprint: z.string(),
  /** This machine trusts it already. */
  isKnown: z.boolean(),
})
export type HostKey = z.output<typeof hostKeySchema>
/** POST /host-key with the same query: from now on this machine trusts it. */
export const trustHostSchema = hostKeySchema.pick({ fingerprint: true })
