import type { SmallModelRequest } from '../../contract/config'
import { readRefusal } from '../../runtime/call-server'
import { runtimeFetch } from '../../runtime/request'
import { describeFailure } from '../../sessions/describe-failure'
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
  notify('error', 'common.smallModel.failed', describeFailure(await readRefusal(response.clone())))
  return response
}
