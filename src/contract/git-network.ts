import { z } from 'zod'

// The calls below /api/git/network-operations. Whatever talks to a remote is planned first, and then executed by its id.

/** "anonymous": no credentials. "system": those of the machine's own git. */
const transportModeSchema = z.enum(['anonymous', 'system'])

/** POST /network-operations. */
export const networkOperationTargetSchema = z.object({
  operation: z.literal('clone'),
  remoteUrl: z.string(),
  destinationPath: z.string(),
  transportMode: transportModeSchema,
  /** Needed for "system": nobody can tell in advance whose credentials those are. */
  unverifiedConfirmed: z.literal(true).optional(),
  /** Signs in as this git identity, which is that of the new repository from then on. */
  identityId: z.string().optional(),
})
export type NetworkOperationTarget = z.output<typeof networkOperationTargetSchema>

/** POST /api/fs/clone. */
export const cloneRequestSchema = networkOperationTargetSchema.pick({ remoteUrl: true, destinationPath: true })

const operationFields = {
  operationId: z.string().min(1),
  /** Of the server, kept over restarts. */
  runtimeIdentity: z.object({ id: z.string().min(1), platform: z.string().min(1) }),
  state: z.enum(['planned', 'running', 'succeeded', 'failed', 'partial', 'cancelled', 'conflicted', 'outcome-unknown']),
  transport: z.object({ mode: transportModeSchema }),
  /** Only grows. "checked-out": the files of a clone stand. The others are named when they changed something. */
  completedSteps: z.array(z.string()),
  /** While it runs, once git has told. */
  progress: z.object({ phase: z.enum(['receiving', 'resolving', 'checkout']), percent: z.number() }).optional(),
  /** With every end but "succeeded". */
  error: z.object({ code: z.string(), message: z.string() }).optional(),
}

export const networkOperationSchema = z.object({
  ...operationFields,
  /** The same text in every answer. */
  target: z.strictObject({
    operation: z.literal('clone'),
    remote: z.strictObject({ displayUrl: z.string() }),
    destination: z.strictObject({ displayName: z.string() }),
  }),
})
export type NetworkOperation = z.output<typeof networkOperationSchema>

export function hasOperationEnded({ state }: Pick<NetworkOperation, 'state'>): boolean {
  return state !== 'planned' && state !== 'running'
}

// ---- between a repository and its remotes

/** `fingerprint` is of the address that git really uses; the other one is for reading. */
const endpointSchema = z.strictObject({ displayUrl: z.string(), fingerprint: z.string() })

/** GET /api/git/remotes */
export const gitRemotesSchema = z.object({
  remotes: z.array(
    z.object({
      name: z.string(),
      fetch: endpointSchema,
      push: endpointSchema,
      /** The user has chosen that nobody signs in there. */
      isReadOnly: z.literal(true).optional(),
    }),
  ),
})
export type GitRemote = z.output<typeof gitRemotesSchema>['remotes'][number]

/** DELETE /api/git/remotes */
export const removeRemoteRequestSchema = z.object({ remote: z.string() })

const remoteSchema = z.strictObject({ remote: z.string(), endpoint: endpointSchema })
const remoteBranchSchema = remoteSchema.extend({ branch: z.string() })
/** A branch of a remote, at the address that the user has seen. */
export type RemoteBranch = z.output<typeof remoteBranchSchema>

/** `branch` is a local one. */
const transferTargetSchema = z.discriminatedUnion('operation', [
  z.strictObject({ operation: z.literal('fetch'), from: remoteSchema }),
  /** Gets the submodules and large files that are missing. */
  z.strictObject({ operation: z.literal('hydrate'), from: remoteSchema }),
  /** Sets the commits of this machine on top of those of the remote; merges where that would conflict. */
  z.strictObject({ operation: z.literal('pull'), branch: z.string(), from: remoteBranchSchema }),
  z.strictObject({
    operation: z.literal('push'),
    branch: z.string(),
    /** The last commit that goes up. */
    commit: z.string(),
    to: remoteBranchSchema,
    /** The branch follows that of the remote from then on. */
    configureUpstream: z.literal(true).optional(),
    /** Replaces what the remote has, as long as that is this commit. */
    forceWithLease: z.string().optional(),
  }),
  /** Takes a branch off the remote, as long as it ends with that commit. */
  z.strictObject({ operation: z.literal('delete'), to: remoteBranchSchema, commit: z.string() }),
  /** Merges the commits of the remote, or does as "pull" where git is told to for this branch. Then it pushes. */
  z.strictObject({ operation: z.literal('sync'), branch: z.string(), from: remoteBranchSchema, to: remoteBranchSchema }),
])
export type TransferTarget = z.output<typeof transferTargetSchema>

/** POST /network-operations, with the checkout in the query. One that already does the same is answered instead of a new one. */
export const transferRequestSchema = z.object({
  target: transferTargetSchema,
  transportMode: z.literal('system'),
  /** Without it, a push to another host than the last one is refused with the code "other-host". */
  isHostConfirmed: z.literal(true).optional(),
})
export type TransferRequest = z.output<typeof transferRequestSchema>

export const transferErrorCodes = [
  'CONFLICT',
  'AUTHENTICATION_REQUIRED',
  'UNKNOWN_HOST',
  'UNREACHABLE',
  'UNCOMMITTED_CHANGES',
  'INTERRUPTED',
  'FAILED',
  /** The server's certificate, or its ssh key, isn't the one that this machine trusts. */
  'UNTRUSTED_SERVER',
  'CHANGED_HOST',
  /** The remote has commits that are missing here. */
  'REJECTED',
  /** The remote has only what this branch was before it was rebased or amended. */
  'REWRITTEN',
  /** The same, and somebody has pushed newer commits on top of it. */
  'BUILT_UPON',
  /** Somebody has taken commits off the remote branch that are still here. */
  'REPLACED',
  /** The remote has no such branch any more. */
  'BRANCH_GONE',
  /** Git knows no name for the commit that a merge or a rebase makes. */
  'NO_IDENTITY',
  /** It brings what GET /worktrees/withheld answers, which nobody has allowed yet. */
  'PROGRAMS_UNSEEN',
] as const
export type TransferErrorCode = (typeof transferErrorCodes)[number]

export const transferSchema = z.object({
  ...operationFields,
  progress: z.object({ phase: z.enum(['sending', 'receiving', 'resolving', 'checkout']), percent: z.number() }).optional(),
  target: transferTargetSchema,
  error: z
    .object({
      code: z.enum(transferErrorCodes),
      message: z.string(),
      /** What the remote branch has: with "REWRITTEN", and with "REPLACED" where nothing has come in place of what was taken off. */
      remoteCommit: z.string().optional(),
    })
    .optional(),
})
export type Transfer = z.output<typeof transferSchema>

/**
 * GET /network-operations: what runs in a checkout, or else how its last operation failed until somebody has closed that with
 * DELETE /network-operations/{id}.
 */
export const currentTransferSchema = z.object({ operation: transferSchema.nullable() })

// ---- addresses

/** What the server says it will do for this request. */
export function plannedTargetOf({ operation, remoteUrl, destinationPath }: NetworkOperationTarget): NetworkOperation['target'] {
  const displayName = destinationPath.trim().split(/[/\\]/).findLast(Boolean) ?? ''
  return { operation, remote: { displayUrl: remoteDisplayUrl(remoteUrl) }, destination: { displayName } }
}

/** The address without its password, and for the web without its user: there that may be a token. */
export function remoteDisplayUrl(url: string): string {
  return url
    .trim()
    .replace(/^(https?:\/\/)[^/]*@/i, '$1')
    .replace(/^([a-z][\w+.-]*:\/\/[^/:]*):[^/]*@/i, '$1@')
}

const shortForm = /^(?:[A-Za-z0-9._][A-Za-z0-9._-]*@)?[A-Za-z0-9](?:[A-Za-z0-9.-]*[A-Za-z0-9])?:(?!-)([^\s:\\?#]+)$/

/** An address of the web or of ssh without credentials, or `user@host:path`. Git would run programs for some other forms. */
export function isValidGitRemoteUrl(text: string): boolean {
  if (!text.includes('://')) return hasPlainSegments(shortForm.exec(text)?.[1] ?? '')
  try {
    const { protocol, username, password, hostname, pathname } = new URL(text)
    const path = decodeURIComponent(pathname)
    if (!['https:', 'http:', 'ssh:'].includes(protocol) || password || !hostname || hostname.startsWith('-')) return false
    // For the web, a token may stand in its place.
    if (username && !(protocol === 'ssh:' && /^[A-Za-z0-9_][\w.-]*$/.test(username))) return false
    // The parser drops some of these without a word, and git would not.
    // oxlint-disable-next-line no-control-regex
    return !/[?#]/.test(text) && !/[\x00-\x20\x7f\\]/.test(text + path) && hasPlainSegments(path)
  } catch {
    return false
  }
}

function hasPlainSegments(path: string): boolean {
  // The path may begin at the root of the server, and end as that of a folder.
  return path
    .replace(/^\/|\/$/g, '')
    .split('/')
    .every((segment) => !['', '.', '..'].includes(segment))
}
