import type { z } from 'zod'
import { isRecord } from '../lib/is-record'
import { runtimeFetch, type RuntimeFetchOptions } from './request'

/** The server refused a call, or failed at it. The message is its own, and empty where it gave none: `explainFailure` says it to the user. */
export class ServerCallError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
    /** All that the server has sent. */
    readonly answer?: unknown,
  ) {
    super(message)
    this.name = 'ServerCallError'
  }
}

export type ServerCall = Pick<
  RuntimeFetchOptions,
  'method' | 'query' | 'directory' | 'signal' | 'keepalive' | 'priority' | 'isRepeatable'
> & {
  body?: unknown
}

/** A call that sends and answers JSON. A read never joins an older one that is under way: a change must show in the next. */
export async function callServer<Schema extends z.ZodType>(path: string, schema: Schema, call: ServerCall = {}): Promise<z.output<Schema>> {
  const { body, signal, ...options } = call
  const json = body === undefined ? {} : { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } }
  const response = await runtimeFetch(path, { ...options, ...json, signal: signal ?? new AbortController().signal })
  const answer: unknown = await response.json().catch((failure: Error) => {
    // A connection that ended within the answer is none of its faults.
    if (response.ok && failure.name !== 'SyntaxError') throw failure
    return null
  })
  const parsed = response.ok ? schema.safeParse(answer) : null
  if (parsed?.success) return parsed.data
  // What stands before the server may answer in its place, such as with a page to sign in.
  if (parsed && !signal?.aborted) console.warn(`The answer of ${path} cannot be read:`, parsed.error)
  throw refusalOf(response, answer)
}

function refusalOf({ status }: Response, answer: unknown): ServerCallError {
  const { error, code } = isRecord(answer) ? answer : {}
  return new ServerCallError(typeof error === 'string' ? error : '', status, typeof code === 'string' ? code : undefined, answer)
}

/** For calls that send or answer something else than JSON. */
export async function readRefusal(response: Response): Promise<ServerCallError> {
  return refusalOf(response, await response.json().catch(() => null))
}
