import type { z } from 'zod'
import { isRecord } from '../lib/is-record'
import { runtimeFetch, type RuntimeFetchOptions } from './request'

/** The server refused a call, or failed at it. The message is its own. */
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

type ServerCall = Pick<RuntimeFetchOptions, 'method' | 'query' | 'directory' | 'signal' | 'keepalive' | 'isRepeatable'> & {
  body?: unknown
  /** The message when the server gives none. */
  failure: string
}

/** A call that sends and answers JSON. A read never joins an older one that is under way: a change must show in the next. */
export async function callServer<Schema extends z.ZodType>(path: string, schema: Schema, call: ServerCall): Promise<z.output<Schema>> {
  const { body, failure, signal, ...options } = call
  const json = body === undefined ? {} : { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } }
  const response = await runtimeFetch(path, { ...options, ...json, signal: signal ?? new AbortController().signal })
  const answer: unknown = await response.json().catch(() => null)
  const parsed = response.ok ? schema.safeParse(answer) : null
  if (parsed?.success) return parsed.data
  // What stands before the server may answer in its place, such as with a page to sign in.
  if (parsed && !signal?.aborted) console.warn(`The answer of ${path} cannot be read:`, parsed.error)
  const { error, code } = isRecord(answer) ? answer : {}
  throw new ServerCallError((typeof error === 'string' && error) || failure, response.status, typeof code === 'string' ? code : undefined, answer)
}
