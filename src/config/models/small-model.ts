import type { SmallModelRequest } from '../../contract/config'
import { isRecord } from '../../lib/is-record'
import { runtimeFetch } from '../../runtime/request'
import { notify } from '../../sessions/notify'

type SmallModelOptions = {
  signal?: AbortSignal
  /** The caller deals with these itself, like 404: the server has no small model. */
  silentStatuses?: readonly number[]
  notifyOnError?: boolean
}

/** Has a small model write one text. The answer is JSON with `text`, or with `error`; the user is told of failures. */
export async function requestSmallModelGeneration(
  request: SmallModelRequest & { sessionID?: string },
  options: SmallModelOptions = {},
): Promise<Response> {
  const { signal, silentStatuses = [], notifyOnError = true } = options
  const response = await runtimeFetch('/api/small-model/generate', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(request),
    directory: request.directory,
    signal,
  }).catch((error: unknown) => {
    if (notifyOnError && !signal?.aborted) notify('error', 'common.smallModel.failed')
    throw error
  })
  if (response.ok || !notifyOnError || silentStatuses.includes(response.status)) return response
  const answer: unknown = await response.clone().json().catch(() => null)
  const reason = isRecord(answer) && typeof answer.error === 'string' ? answer.error : undefined
  notify('error', 'common.smallModel.failed', reason)
  return response
}
