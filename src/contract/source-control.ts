import { z } from 'zod'
import { parseUrl } from '../lib/parse-url'
import { gitRemotesSchema } from './git-network'

// Accounts at GitHub and GitLab, and which of them a repository works with: the calls below /api/source-control. Those about
// issues and pull requests stand in trackers.ts and tracker-actions.ts.

// ---- hosts

const instanceFields = {
  provider: z.enum(['github', 'gitlab']),
  /** "github.com"; for GitLab the origin, such as "https://gitlab.com". */
  instance: z.string().min(1),
}
export const instanceSchema = z.strictObject(instanceFields)
export type SourceControlInstance = z.output<typeof instanceSchema>
export type Provider = SourceControlInstance['provider']

export const githubInstance: SourceControlInstance = { provider: 'github', instance: 'github.com' }
export const gitlabInstance: SourceControlInstance = { provider: 'gitlab', instance: 'https://gitlab.com' }

const loopbackNames = ['localhost', '127.0.0.1', '::1', '[::1]']

/** Null: there can be no such host. A token is only ever sent encrypted, or within this machine. */
export function normalizeInstance({ provider, instance }: SourceControlInstance): SourceControlInstance | null {
  const text = instance.trim()
  const url = parseUrl(text.includes('://') ? text : `https://${text}`)
  if (!url || url.username || url.password || url.search || url.hash || !['', '/'].includes(url.pathname)) return null
  if (provider === 'github') return url.hostname.replace(/\.$/, '') === githubInstance.instance ? githubInstance : null
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && loopbackNames.includes(url.hostname))
  return isSafe ? { provider, instance: url.origin } : null
}

/** Where its repositories are reached over the web. */
export function originOf({ provider, instance }: SourceControlInstance): string {
  return provider === 'github' ? `https://${instance}` : instance
}

export function instanceKey({ provider, instance }: SourceControlInstance): string {
  return `${provider} ${instance}`
}

// ---- accounts

const accountRefFields = { ...instanceFields, accountId: z.string().min(1) }
export const accountRefSchema = z.strictObject(accountRefFields)
export type AccountRef = z.output<typeof accountRefSchema>

export const hostUserSchema = z.object({
  id: z.string(),
  username: z.string(),
  name: z.string().optional(),
  avatarUrl: z.string().optional(),
  email: z.string().optional(),
})
export type HostUser = z.output<typeof hostUserSchema>

export const accountSchema = z.object({
  /** The id stays the same when its user signs in again. */
  id: z.string(),
  /** "invalid": the host takes its token no more. */
  status: z.enum(['valid', 'invalid']),
  /** The one in use where a repository names no other. */
  current: z.boolean(),
  /** "cli": from the host's command-line tool on the server's machine, which keeps its token. */
  source: z.literal('cli').optional(),
  user: hostUserSchema,
  /** Folders of the repositories that somebody has bound to it. */
  repositories: z.array(z.string()),
})
export type HostAccount = z.output<typeof accountSchema>

/** GET /auth/status?provider=&instance=, and the answer of every call that changes accounts. */
export const authStatusSchema = z.object({
  ...instanceFields,
  /** The host could not be asked. What is known of the accounts stays. */
  isUnreachable: z.boolean(),
  /** Why, in a sentence for the user. */
  problem: z.string().optional(),
  /** Somebody is signed in with the host's command-line tool on the server's machine. */
  cli: z.object({ isUsed: z.boolean() }).optional(),
  accounts: z.array(accountSchema),
  /** The ways in which accounts can be added here. */
  methods: z.array(z.enum(['device', 'token'])),
})
export type AuthStatus = z.output<typeof authStatusSchema>

/** GET /hosts: what is known without asking them. The two that everybody knows come first, then those with an account. */
export const hostsSchema = z.object({ hosts: z.array(authStatusSchema) })

/** POST /auth/token, after the host was asked whose it is. Refused with the code "INVALID_TOKEN". */
export const tokenSignInSchema = instanceSchema.extend({ token: z.string().trim().min(1) })

/** POST /auth/cli: whether the sign-in of the host's command-line tool counts here. */
export const useCliSchema = instanceSchema.extend({ isUsed: z.boolean() })

/** POST /auth/start with an instance */
export const deviceSignInSchema = z.object({
  flowId: z.string(),
  userCode: z.string(),
  /** Where the user types the code. */
  verificationUri: z.string(),
  /** The same page with the code in it. */
  verificationUriComplete: z.string().optional(),
  /** Seconds between two questions whether it is done. */
  interval: z.number(),
})
export type DeviceSignIn = z.output<typeof deviceSignInSchema>

/** POST /auth/complete */
export const deviceQuestionSchema = instanceSchema.extend({ flowId: z.string() })

export const deviceResultSchema = z.discriminatedUnion('status', [
  z.object({ status: z.literal('connected') }),
  z.object({ status: z.literal('pending'), interval: z.number() }),
  z.object({ status: z.literal('failed'), reason: z.enum(['denied', 'expired', 'refused']) }),
])
export type DeviceResult = z.output<typeof deviceResultSchema>

// ---- repositories

/** Owner and repository become parts of addresses: "." and ".." would lead elsewhere. */
const pathPart = String.raw`(?!\.{1,2}(?:/|$))[\w.-]+`
const repositoryFields = {
  owner: z.string().regex(new RegExp(`^${pathPart}(?:/${pathPart})*$`)),
  repo: z.string().regex(new RegExp(`^${pathPart}$`)),
}
/** A repository at its host. At GitLab `owner` is the path of its group, such as "tools/platform". */
export const hostRepositorySchema = z.strictObject(repositoryFields)
export type HostRepository = z.output<typeof hostRepositorySchema>

/** A repository at its host, and the account that it is asked about with. Every call about issues and pull requests names both. */
export const sourceControlContextSchema = z.strictObject({ ...accountRefFields, ...repositoryFields })
export type SourceControlContext = z.output<typeof sourceControlContextSchema>

const remoteFields = gitRemotesSchema.shape.remotes.element.shape
const endpointSchema = remoteFields.fetch

/** A repository with its remotes as they are now. */
export const repositoryContextSchema = z.strictObject({
  /** All worktrees of a repository have the same id. */
  repositoryId: z.string().min(1),
  remotes: gitRemotesSchema.shape.remotes,
})
export type RepositoryContext = z.output<typeof repositoryContextSchema>

/** Who a remote is reached as. "system": whatever git on the server's machine uses by itself. */
export const transportSchema = z.discriminatedUnion('transport', [
  z.strictObject({ transport: z.literal('https'), credentialAccount: accountRefSchema }),
  z.strictObject({ transport: z.literal('ssh'), sshCredentialId: z.string().min(1) }),
  z.strictObject({ transport: z.literal('anonymous') }),
  z.strictObject({ transport: z.literal('system') }),
])
export type Transport = z.output<typeof transportSchema>

const modeSchema = z.enum(['anonymous', 'system', 'managed'])

export const bindingRemoteSchema = z.strictObject({
  ...remoteFields,
  mode: modeSchema,
  /** "confirmation-required": its account or key is gone. "config-changed": it leads elsewhere than when it was bound. */
  readiness: z.enum(['ready', 'confirmation-required', 'config-changed']),
  /** Of "managed" ones: the id of an account for web addresses, of a key for ssh. */
  credentialId: z.string().optional(),
  /** Nobody has chosen anything for it, or for others at its host. */
  inherited: z.literal(true).optional(),
})
export type BindingRemote = z.output<typeof bindingRemoteSchema>

export const auxiliaryEndpointSchema = z.strictObject({
  kind: z.enum(['submodule', 'lfs']),
  endpoint: endpointSchema,
  mode: modeSchema,
  readiness: z.enum(['ready', 'confirmation-required']),
  credentialId: z.string().optional(),
})
export type AuxiliaryEndpoint = z.output<typeof auxiliaryEndpointSchema>

/** GET /binding?directory= */
export const bindingReadSchema = z.strictObject({
  repository: repositoryContextSchema,
  /** Grows by one with every change. */
  revision: z.number().int().min(1),
  state: z.enum(['bound', 'needs-attention']),
  remotes: z.array(bindingRemoteSchema),
  auxiliary: z.array(auxiliaryEndpointSchema).max(256),
  /** What lies behind the remotes at known hosts, that of "origin" first. Without an account nobody is signed in there. */
  hosted: z.array(
    z.strictObject({
      ...instanceFields,
      ...repositoryFields,
      remote: z.string(),
      accountId: z.string().nullable(),
      /** By the identity that was chosen for the repository: the account in use doesn't count there. */
      isBound: z.literal(true).optional(),
    }),
  ),
})
export type BindingRead = z.output<typeof bindingReadSchema>

/** The repository that counts where nothing names a remote. */
export function findUsualRepository(hosted: BindingRead['hosted']): BindingRead['hosted'][number] | undefined {
  return hosted.find(({ accountId, isBound }) => accountId !== null || isBound) ?? hosted[0]
}

/** What the user has seen. A change of anything else is refused with the code "BINDING_CHANGED". */
export type ExpectedBinding = { expectedRepositoryId: string; expectedRevision: number }
