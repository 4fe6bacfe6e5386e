import {
  type GenerateWalkthroughInput,
  walkthroughCancelled,
  walkthroughFailure,
  type WalkthroughFailure,
  walkthroughProgress,
  type WalkthroughResult,
  walkthroughResult,
  type WalkthroughSource,
  type WalkthroughStage,
} from '../../contract/walkthroughs'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { explainFailure } from '../../sessions/describe-failure'

const path = '/api/walkthrough'

/** `model`: which would write it, as "provider/model". */
export function loadWalkthrough(
  directory: string,
  source: WalkthroughSource,
  model: string | undefined,
  signal: AbortSignal,
): Promise<WalkthroughResult> {
  return callServer(path, walkthroughResult, { directory, query: { source: JSON.stringify(source), model }, signal })
}

/** Settles when it is written. */
export function generateWalkthrough(directory: string, request: GenerateWalkthroughInput, signal: AbortSignal): Promise<WalkthroughResult> {
  return callServer(`${path}/generate`, walkthroughResult, { method: 'POST', directory, body: request, signal })
}

export async function cancelWalkthrough(directory: string, source: WalkthroughSource): Promise<void> {
  await callServer(`${path}/cancel`, walkthroughCancelled, { method: 'POST', directory, body: { source } })
}

/** Null: nobody writes one, or the server doesn't say. */
export async function getWalkthroughProgress(
  directory: string,
  source: WalkthroughSource,
  signal: AbortSignal,
): Promise<WalkthroughStage | null> {
  const query = { source: JSON.stringify(source) }
  return callServer(`${path}/progress`, walkthroughProgress, { directory, query, signal }).then(
    ({ stage }) => stage,
    () => null,
  )
}

/** Why there is no tour. Without a code, `error` is all that is known. */
export type TourFailure = Omit<WalkthroughFailure, 'code'> & { code?: WalkthroughFailure['code'] | 'server-unsupported' | 'cut-off' }

export function readTourFailure(error: unknown): TourFailure {
  const words = explainFailure(error)
  if (!(error instanceof ServerCallError)) return { error: words }
  // An older server answers with its page.
  if (error.answer === null && [200, 404].includes(error.status)) return { error: words, code: 'server-unsupported' }
  return { ...walkthroughFailure.safeParse(error.answer).data, error: words }
}
