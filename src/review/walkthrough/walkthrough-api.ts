import type { z } from 'zod'
import {
  type GenerateWalkthroughInput, walkthroughCancelled, walkthroughFailure, type WalkthroughFailure, walkthroughProgress, type WalkthroughResult,
  walkthroughResult, type WalkthroughSource, type WalkthroughStage,
} from '../../contract/walkthroughs'
import { translateNow } from '../../i18n/translate-now'
import { runtimeFetch, type RuntimeFetchOptions } from '../../runtime/request'

/** What the server says to a call that it refuses, in its own words. Other failures never reached it. */
export class WalkthroughError extends Error {
  override name = 'WalkthroughError'

  constructor(readonly failure: Omit<WalkthroughFailure, 'code'> & { code?: WalkthroughFailure['code'] | 'server-unsupported' }) {
    super(failure.error)
  }
}

async function call<Schema extends z.ZodType>(path: string, schema: Schema, options: RuntimeFetchOptions & { body?: string }): Promise<z.output<Schema>> {
  const headers = options.body === undefined ? undefined : { 'content-type': 'application/json' }
  const response = await runtimeFetch(`/api/walkthrough${path}`, { ...options, headers })
  const isJson = response.headers.get('content-type')?.includes('json') === true
  const error = translateNow('walkthrough.loadFailed')
  // An older server answers with its page.
  if (!isJson && (response.ok || response.status === 404)) throw new WalkthroughError({ error, code: 'server-unsupported' })
  const answer: unknown = await response.json().catch(() => null)
  if (response.ok && answer !== null) return schema.parse(answer)
  const failure = walkthroughFailure.safeParse(answer).data
  // The connection may have broken in the middle of an answer.
  throw failure ? new WalkthroughError(failure) : new Error(error)
}

/** `model`: which would write it, as "provider/model". */
export function loadWalkthrough(
  directory: string, source: WalkthroughSource, model: string | undefined, signal: AbortSignal,
): Promise<WalkthroughResult> {
  return call('', walkthroughResult, { directory, query: { source: JSON.stringify(source), model }, signal })
}

/** Settles when it is written. */
export function generateWalkthrough(directory: string, request: GenerateWalkthroughInput, signal: AbortSignal): Promise<WalkthroughResult> {
  return call('/generate', walkthroughResult, { method: 'POST', directory, body: JSON.stringify(request), signal })
}

export async function cancelWalkthrough(directory: string, source: WalkthroughSource): Promise<void> {
  await call('/cancel', walkthroughCancelled, { method: 'POST', directory, body: JSON.stringify({ source }) })
}

/** Null: nobody writes one, or the server doesn't say. */
export async function getWalkthroughProgress(directory: string, source: WalkthroughSource, signal: AbortSignal): Promise<WalkthroughStage | null> {
  const query = { source: JSON.stringify(source) }
  return call('/progress', walkthroughProgress, { directory, query, signal }).then(({ stage }) => stage, () => null)
}
