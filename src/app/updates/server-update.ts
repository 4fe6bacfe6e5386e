/*
 * Starts the server's update and then watches until the new server answers. The install call
 * returns a target that tells the waiting loop what to look for: an exact version for the desktop
 * app, or a changed version or start time for a package manager. The start time has to be read
 * before the install, as it can't be had from the old server later. Failures come back as
 * outcomes, and a poll that fails just leads to the next one.
 */
import { pause } from '../../lib/pause'
import { updateInstallSchema, updateStatusSchema } from '../../contract/updates'
import { isRecord } from '../../lib/is-record'
import { runtimeFetch } from '../../runtime/request'
import { explainFailure } from '../../sessions/describe-failure'
import { updateCheckPath } from '../../shell/updates/update-check'

// The server updates itself, and is away for a while. Nothing here rejects.

type Request = (path: string, init: RequestInit) => Promise<Response>

export type UpdateTarget = { owner: 'desktop-app'; version: string } | { owner: 'package-manager' }
export type InstallOutcome = { success: true; autoRestart: boolean; target: UpdateTarget } | { success: false; error?: string }

const errorOf = (reply: unknown) => (isRecord(reply) && typeof reply.error === 'string' ? reply.error : undefined)

/**
 * A symbol can't be equal to anything parsed from JSON, so even a reply of null stays distinct
 * from an unreadable body.
 */
const unanswered = Symbol('no answer of the server itself')

export async function installServerUpdate(request: Request = runtimeFetch): Promise<InstallOutcome> {
  try {
    const response = await request('/api/morvalen/update-install', { method: 'POST', headers: { 'Content-Type': 'application/json' } })
    const reply: unknown = await response.json().catch(() => unanswered)
    // Something between here and the server has ended the long request, and the server goes on.
    if (reply === unanswered) return { success: true, autoRestart: true, target: { owner: 'package-manager' } }
    // Comes after the test for an unreadable body: a 504 with an HTML page counts as an update
    // under way, while a 500 with JSON is a failure.
    if (!response.ok) return { success: false, error: errorOf(reply) }
    const { data } = updateInstallSchema.safeParse(reply)
    if (!data) return { success: false }
    const { updateOwner, version, autoRestart = true } = data
    if (updateOwner !== 'desktop-app') return { success: true, autoRestart, target: { owner: 'package-manager' } }
    // The wait for a desktop app compares versions, so success without a version would leave it
    // nothing to compare with.
    return version ? { success: true, autoRestart, target: { owner: updateOwner, version } } : { success: false }
  } catch (error) {
    return { success: false, error: explainFailure(error) }
  }
}

export type WaitOutcome = { status: 'applied' | 'timeout' } | { status: 'failed'; error?: string }

/** `previousStart`: when the server started that is to be replaced. */
type WaitOptions = { fetchUpdate?: Request; maxWaitMs?: number; intervalMs?: number; previousStart?: string }

const longestAttempt = 10_000
const statusPath = `${updateCheckPath}?appType=web&reportUsage=false&updateStatus=true`

/** When the server started. Undefined if it doesn't say. */
export async function readServerStart(): Promise<string | undefined> {
  try {
    const response = await runtimeFetch(statusPath, { signal: AbortSignal.timeout(longestAttempt) })
    return updateStatusSchema.parse(await response.json()).startedAt
  } catch {
    return undefined
  }
}

export async function waitForUpdateApplied(
  target: UpdateTarget,
  previousVersion?: string,
  options: WaitOptions = {},
): Promise<WaitOutcome> {
  const { fetchUpdate = runtimeFetch, maxWaitMs = 600_000, intervalMs = 2_000, previousStart } = options
  const deadline = Date.now() + maxWaitMs
  const remaining = () => deadline - Date.now()
  while (remaining() > 0) {
    // One signal covers both requests of an attempt. With 3,000 ms left it ends after 3,000 rather
    // than 10,000, and the floor of 1 guards against time that passed since the loop's test.
    const signal = AbortSignal.timeout(Math.max(1, Math.min(remaining(), longestAttempt)))
    const get = (path: string) => fetchUpdate(path, { headers: { Accept: 'application/json' }, signal })
    // While the server restarts, requests fail or time out; that counts as "not yet" and must not
    // end the wait.
    const outcome = await lookOnce(get, target, previousVersion, previousStart).catch(() => null)
    if (outcome) return outcome
    // The last pause is cut to the time left: 500 ms before the deadline it lasts 500, not 2,000.
    if (remaining() > 0) await pause(Math.min(intervalMs, remaining()))
  }
  return { status: 'timeout' }
}

async function lookOnce(
  get: (path: string) => Promise<Response>,
  target: UpdateTarget,
  previousVersion?: string,
  previousStart?: string,
): Promise<WaitOutcome | null> {
  const response = await get(statusPath)
  const reply: unknown = await response.json().catch(() => null)
  if (response.ok) {
    const { available, currentVersion, error, startedAt } = updateStatusSchema.parse(reply)
    if (error) return { status: 'failed', error }
    // Here the version alone decides; a restart with the old version keeps the loop going.
    if (target.owner === 'desktop-app') return currentVersion === target.version ? { status: 'applied' } : null
    // Both versions must be known, since a missing one would otherwise look like a change.
    const hasChanged = Boolean(previousVersion && currentVersion && currentVersion !== previousVersion)
    // The start time also catches a server that came back with the same version number.
    if (hasChanged || (previousStart && startedAt !== previousStart)) return { status: 'applied' }
    if (available) return null
    // The server that was to be replaced is at rest: the request never reached it.
    return { status: previousStart ? 'failed' : 'applied' }
  }
  if (isRecord(reply) && reply.code === 'DESKTOP_UPDATE_RESTART_FAILED') return { status: 'failed', error: errorOf(reply) }
  // A server that has forgotten who we are is a new one.
  const isNew = target.owner === 'package-manager' && [401, 403].includes(response.status) && (await get('/health')).ok
  return isNew ? { status: 'applied' } : null
}
