import { OpenCode, type OpenCodeClient } from '@opencode-ai/client'
import { withCode } from '../../lib/error-code'
import { isRecord } from '../../lib/is-record'
import { runtimeFetch, type RuntimeFetchOptions } from '../request'
import { captureRuntime } from '../runtime-guard'
import { sendWaitingPost, sizeOf } from '../waiting-requests'
import { markNetworkFailure, NotSentError, OpenCodeApiError, RefusedRequestError, runOpenCodeOperation } from './errors'
import { insertLongAddresses } from './long-addresses'

const defaultTimeout = 60_000

/** Answers of these calls go on for as long as the caller listens. */
const streamPath = /^\/api\/(event|experimental\/session\/[^/]+\/log)$/

/** What OpenCode does or admits at once, such as a prompt. Other calls last as long as the agent or a model works. */
const promptPost = /^\/api\/session(?!\/import|\/[^/]+\/(wait|generate))(?=[/?]|$)/

/** A second message with the id of the first one is none, and a choice is made however often one makes it. */
function isRepeatable(address: string, body: RequestInit['body']): boolean {
  return /\/(model|agent|prompt|command|synthetic)$/.test(address) && /^{"(id|model|agent)"/.test(String(body))
}

type ApiClientOptions = {
  /** Every request of the client is about this folder. */
  directory?: string
  requestTimeoutMs?: number
}

/** OpenCode's published client, with its requests sent the way every request of this window goes. */
export function createApiClient({ directory, requestTimeoutMs = defaultTimeout }: ApiClientOptions = {}): OpenCodeClient {
  // Bound to the server of now, whatever the way to it: a flow that outlives a switch must not reach the next one by this client.
  const runtime = captureRuntime()
  return OpenCode.make({
    // Only what follows it counts.
    baseUrl: 'http://localhost',
    headers: directory ? { 'x-opencode-directory': encodeURIComponent(directory) } : undefined,
    fetch: async (target, init) => {
      if (!runtime.isCurrent()) throw withCode(new NotSentError('Runtime changed'), 'server-changed')
      const { pathname, search } = new URL(String(target))
      const isStream = streamPath.test(pathname)
      const request = { ...init, body: insertLongAddresses(init?.body), isRepeatable: isRepeatable(pathname, init?.body) }
      const response = await sendWithTimeout(pathname + search, request, isStream ? null : requestTimeoutMs)
      if (!response.ok) throw await readRefusal(response)
      return response
    },
  })
}

type DirectRequest = Pick<RuntimeFetchOptions, 'method' | 'query' | 'directory'> & { body?: unknown }

/** Calls what OpenCode's API has on this server and the published client lacks. Answers the JSON of the answer. */
export function requestOpenCode<Answer>(
  operation: string,
  path: string,
  { body, ...options }: DirectRequest = {},
): Promise<Answer> {
  return runOpenCodeOperation(operation, async () => {
    const json = body === undefined ? {} : { body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }
    const response = await sendWithTimeout(path, { ...options, ...json }, defaultTimeout)
    if (!response.ok) throw await readRefusal(response)
    const answer: unknown = await response.json().catch(() => null)
    if (!isRecord(answer)) throw new OpenCodeApiError(operation, 'unreadable answer', { status: response.status })
    return answer as Answer
  })
}

/**
 * A POST may take as long as it takes: nobody could tell whether it had its effect. Only where the way to the server was lost meanwhile
 * nobody waits for its answer any longer.
 */
async function sendWithTimeout(address: string, init: RuntimeFetchOptions, timeoutMs: number | null): Promise<Response> {
  const isPost = init.method === 'POST'
  const timeout = timeoutMs === null || isPost ? null : AbortSignal.timeout(timeoutMs)
  const send = async (lostWay?: AbortSignal) => {
    const signals = [init.signal, timeout, lostWay].filter((signal) => signal != null)
    const response = await runtimeFetch(address, { ...init, signal: signals.length > 1 ? AbortSignal.any(signals) : signals[0] })
    // The network of a hotel answers everything with the page on which one signs in to it.
    if (response.ok && response.headers.get('content-type')?.includes('html')) throw new TypeError('A page came in place of the answer')
    return response
  }
  try {
    return await (isPost && !init.isRepeatable && promptPost.test(address) ? sendWaitingPost(send, sizeOf(init.body)) : send())
  } catch (failure) {
    if (init.signal?.aborted) throw failure
    throw markNetworkFailure(timeout?.aborted ? new Error(`OpenCode request timed out after ${timeoutMs}ms`) : failure)
  }
}

/**
 * A refusal with its own text and status. The client reads an error's body only for statuses it expects, and only one form of it:
 * the rest it would reduce to "unexpected status" or to an object without a text.
 */
async function readRefusal(response: Response): Promise<RefusedRequestError> {
  const body: unknown = await response.json().catch(() => null)
  const fields = isRecord(body) ? body : {}
  const data = isRecord(fields.data) ? fields.data : {}
  const texts = [fields.message, fields.error, data.message].filter((text) => typeof text === 'string')
  const tag = [fields._tag, fields.name].find((name) => typeof name === 'string')
  const ref = typeof fields.ref === 'string' ? fields.ref : undefined
  return new RefusedRequestError(texts.find(Boolean) ?? tag ?? `status ${response.status}`, response.status, tag, ref)
}
