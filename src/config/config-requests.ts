import { translateNow } from '../i18n/translate-now'
import { isRecord } from '../lib/is-record'
import { markNetworkFailure } from '../runtime/opencode/errors'
import { runtimeFetch, type RuntimeFetchOptions } from '../runtime/request'
import { captureRuntime } from '../runtime/runtime-guard'

type ConfigRequest = Omit<RuntimeFetchOptions, 'body' | 'headers'> & {
  /** What the error says when the server gives no text of its own. */
  failure: string
  /** Sent as JSON. */
  body?: object
}

/** The server refused. The message is for the user. */
export class ConfigRequestError extends Error {
  override name = 'ConfigRequestError'

  constructor(message: string, readonly status: number) {
    super(message)
  }
}

/**
 * One of the server's calls for OpenCode's configuration. Fails with a text for the user, and also when the window has
 * moved to another server meanwhile. An answer that is not JSON counts as none.
 */
export async function requestConfig(path: string, { failure, body, ...options }: ConfigRequest): Promise<unknown> {
  const runtime = captureRuntime()
  const headers = { Accept: 'application/json', ...(body && { 'Content-Type': 'application/json' }) }
  // What the browser keeps may be older than the last change.
  const response = await runtimeFetch(path, { cache: 'no-cache', ...options, headers, body: body && JSON.stringify(body) }).catch((error: unknown) => {
    throw error instanceof TypeError ? noAnswer(error) : error
  })
  const answer: unknown = await response.json().catch(() => null)
  runtime.assertCurrent()
  if (response.ok) return answer
  const error = isRecord(answer) ? answer.error : undefined
  throw new ConfigRequestError(typeof error === 'string' && error ? error : failure, response.status)
}

/** Each browser has words of its own for a server that is away, and none of them are for users. */
function noAnswer(cause: TypeError): Error {
  return markNetworkFailure(new Error(translateNow('common.failure.noAnswer'), { cause }))
}

/** For calls that answer a list and nothing else. */
export async function requestConfigList<Entry>(path: string, request: ConfigRequest): Promise<Entry[]> {
  const answer = await requestConfig(path, request)
  if (!Array.isArray(answer)) throw new Error(request.failure)
  return answer
}
