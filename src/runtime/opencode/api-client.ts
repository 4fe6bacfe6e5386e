import { OpenCode, type OpenCodeClient } from '@opencode/client'
import { withCode } from '../../lib/error-code'
import { isRecord } from '../../lib/is-record'
import { runtimeFetch, type RuntimeFetchOptions } from '../request'
import { captureRuntime } from '../runtime-guard'
import { sendWaitingPost, sizeOf } from '../waiting-requests'
import { markNetworkFailure, NotSentError, RefusedRequestError } from './errors'
import { insertLongAddresses } from './long-addresses'

const defaultTimeout = 60_000

/** What OpenCode does or admits at once, such as a prompt. Other calls last as long as the agent or a model works. */
const promptWork = /^\/api\/session(?!\/[^/]+\/generate)(?=[/?]|$)/

/**
 * A second message with the id of the first one is none, and a choice is made however often one makes it. So is a session renamed,
 * or deleted: the second time it is not there.
 */
function isRepeatable(address: string, { method = 'GET', body }: RequestInit = {}): boolean {
  if (/^(PATCH|DELETE)$/i.test(method)) return /^\/api\/session\/[^/]+$/.test(address)
  return /\/(model|agent|prompt|synthetic)$/.test(address) && /^{"(id|model|agent)"/.test(String(body))
}

/** Nobody could tell whether it had its effect, so it may take as long as it takes. To end a revert writes files, as a POST may. */
function mayTakeLong(method: string | undefined, address: string): boolean {
  return method === 'POST' || (method === 'DELETE' && address.endsWith('/revert'))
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
      const request = { ...init, body: insertLongAddresses(init?.body), isRepeatable: isRepeatable(pathname, init) }
      const response = await sendWithTimeout(pathname + search, request, requestTimeoutMs)
      if (!response.ok) throw await readRefusal(response)
      return response
    },
  })
}

/** Where the way to the server was lost meanwhile, nobody waits any longer for the answer to what may take long. */
async function sendWithTimeout(address: string, init: RuntimeFetchOptions, timeoutMs: number): Promise<Response> {
  const isLong = mayTakeLong(init.method, address)
  const timeout = isLong ? null : AbortSignal.timeout(timeoutMs)
  const send = async (lostWay?: AbortSignal) => {
    const signals = [init.signal, timeout, lostWay].filter((signal) => signal != null)
    const response = await runtimeFetch(address, { ...init, signal: signals.length > 1 ? AbortSignal.any(signals) : signals[0] })
    // The network of a hotel answers everything with the page on which one signs in to it.
    if (response.ok && response.headers.get('content-type')?.includes('html')) throw new TypeError('A page came in place of the answer')
    return response
  }
  try {
    return await (isLong && !init.isRepeatable && promptWork.test(address) ? sendWaitingPost(send, sizeOf(init.body)) : send())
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
  return new RefusedRequestError(texts.find(Boolean) ?? tag ?? `status ${response.status}`, response.status, tag, ref, body)
}
