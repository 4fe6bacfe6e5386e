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
})
export type NetworkOperationTarget = z.output<typeof networkOperationTargetSchema>

/** POST /api/fs/clone. */
export const cloneRequestSchema = networkOperationTargetSchema.pick({ remoteUrl: true, destinationPath: true })

export const networkOperationSchema = z.object({
  operationId: z.string().min(1),
  /** Of the server, kept over restarts. */
  runtimeIdentity: z.object({ id: z.string().min(1), platform: z.string().min(1) }),
  state: z.enum(['planned', 'running', 'succeeded', 'failed', 'partial', 'cancelled', 'conflicted', 'outcome-unknown']),
  transport: z.object({ mode: transportModeSchema }),
  /** The same text in every answer. */
  target: z.strictObject({
    operation: z.literal('clone'),
    remote: z.strictObject({ displayUrl: z.string() }),
    destination: z.strictObject({ displayName: z.string() }),
  }),
  /** Only grows. "checked-out": the files of a clone stand. */
  completedSteps: z.array(z.string()),
  /** While it runs, once git has told. */
  progress: z.object({ phase: z.enum(['receiving', 'resolving', 'checkout']), percent: z.number() }).optional(),
  /** With every end but "succeeded". */
  error: z.object({ code: z.string(), message: z.string() }).optional(),
})
export type NetworkOperation = z.output<typeof networkOperationSchema>

export function hasOperationEnded({ state }: Pick<NetworkOperation, 'state'>): boolean {
  return state !== 'planned' && state !== 'running'
}

/** What the server says it will do for this request. */
export function plannedTargetOf({ operation, remoteUrl, destinationPath }: NetworkOperationTarget): NetworkOperation['target'] {
  const displayName = destinationPath.trim().split(/[/\\]/).findLast(Boolean) ?? ''
  return { operation, remote: { displayUrl: remoteDisplayUrl(remoteUrl) }, destination: { displayName } }
}

/** The address without its password, and for the web without its user: there that may be a token. */
export function remoteDisplayUrl(url: string): string {
  return url.trim().replace(/^(https?:\/\/)[^/]*@/i, '$1').replace(/^([a-z][\w+.-]*:\/\/[^/:]*):[^/]*@/i, '$1@')
}

const shortForm = /^(?:[A-Za-z0-9._][A-Za-z0-9._-]*@)?[A-Za-z0-9](?:[A-Za-z0-9.-]*[A-Za-z0-9])?:(?!-)([^\s:\\?#]+)$/

/** An https or ssh address without credentials, or `user@host:path`. Git would run programs for some other forms. */
export function isValidGitRemoteUrl(text: string): boolean {
  if (!text.includes('://')) return hasPlainSegments(shortForm.exec(text)?.[1] ?? '')
  try {
    const { protocol, username, password, hostname, pathname } = new URL(text)
    const path = decodeURIComponent(pathname)
    if (!['https:', 'ssh:'].includes(protocol) || username || password || !hostname || hostname.startsWith('-')) return false
    // The parser drops some of these without a word, and git would not.
    // oxlint-disable-next-line no-control-regex
    return !/[?#]/.test(text) && !/[\x00-\x20\x7f\\]/.test(text + path) && hasPlainSegments(path.slice(1))
  } catch {
    return false
  }
}

function hasPlainSegments(path: string): boolean {
  return path.split('/').every((segment) => !['', '.', '..'].includes(segment))
}
