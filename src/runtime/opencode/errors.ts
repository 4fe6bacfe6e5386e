import { ClientError } from '@opencode/client'
import { openCodeErrorStatuses } from '../../contract/opencode-errors'
import { isRecord } from '../../lib/is-record'

type ErrorFacts = {
  status?: number
  /** OpenCode's name for the kind of error. A 404 without one means that this OpenCode does not know the call. */
  tag?: string
  ref?: string
  /** All that was sent with the refusal. */
  answer?: unknown
  cause?: unknown
}

/** What every operation of `opencodeClient` fails with. `detail` is the text for the user. */
export class OpenCodeApiError extends Error {
  readonly status?: number
  readonly tag?: string
  readonly ref?: string
  readonly answer?: unknown

  constructor(
    readonly operation: string,
    readonly detail: string,
    { status, tag, ref, answer, cause }: ErrorFacts = {},
  ) {
    super(`OpenCode operation ${operation} failed: ${detail}`, { cause })
    this.name = 'OpenCodeApiError'
    this.status = status
    this.tag = tag
    this.ref = ref
    this.answer = answer
  }
}

/** An answer with an error status, caught before the published client could drop its text or its status. */
export class RefusedRequestError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly tag?: string,
    readonly ref?: string,
    readonly answer?: unknown,
  ) {
    super(message)
    this.name = 'RefusedRequestError'
  }
}

/** A send that was stopped in this window before OpenCode was asked: neither the network's fault nor a provider's. */
export class NotSentError extends Error {
  override name = 'NotSentError'
}

// ---- failures that never reached the server

const networkFailures = new WeakSet<object>()

export function markNetworkFailure<Failure>(failure: Failure): Failure {
  if (typeof failure === 'object' && failure !== null) networkFailures.add(failure)
  return failure
}

function isNetworkFailure(failure: unknown): boolean {
  return typeof failure === 'object' && failure !== null && networkFailures.has(failure)
}

/**
 * Whether the same request may well succeed a moment later, or has even arrived although its answer did not. Texts don't count:
 * a "timeout" may be that of a provider behind OpenCode.
 */
export function isTransientNetworkError(failure: unknown): boolean {
  if (failure instanceof NotSentError || !isRecord(failure)) return false
  if (typeof failure.status === 'number') return [408, 503, 504].includes(failure.status)
  // Browsers say with a TypeError that nobody was reached.
  return isNetworkFailure(failure) || failure instanceof TypeError || failure.name === 'AbortError' || failure.name === 'TimeoutError'
}

/** OpenCode itself says that it has no such thing. A 404 that names no kind is that of a proxy on the way. */
export function isMissing(failure: unknown): boolean {
  return failure instanceof OpenCodeApiError && failure.status === 404 && failure.tag !== undefined
}

/** The server has decided so, as for an isolated space that doesn't run or a folder that is gone, and would again. */
export function isDecided(failure: unknown): boolean {
  return failure instanceof OpenCodeApiError && (failure.status === 409 || failure.tag === 'LocationNotFoundError')
}

/**
 * Whether a request may have been carried out although it failed. An error within OpenCode, or on the way to it, says nothing
 * about that: only a refusal does, and a command that failed by itself.
 */
export function isUnconfirmed(failure: unknown): boolean {
  if (failure instanceof NotSentError) return false
  if (isTransientNetworkError(failure) || !isRecord(failure)) return isTransientNetworkError(failure)
  if (failure.tag === 'CommandExecutionError') return false
  // The message's id is in use: only by itself, from an earlier try.
  return failure.tag === 'ConflictError' || (typeof failure.status === 'number' && failure.status >= 500)
}

// ---- conversion

/** Names a failure of OpenCode's client after the operation; one that has a name keeps it. */
export function toOpenCodeApiError(operation: string, failure: unknown): OpenCodeApiError {
  if (failure instanceof OpenCodeApiError) return failure
  const refusal = [failure, causeOf(failure)].find((error) => error instanceof RefusedRequestError)
  if (refusal) {
    const { message, status, tag, ref, answer } = refusal
    return new OpenCodeApiError(operation, message, { status, tag, ref, answer, cause: failure })
  }
  if (failure instanceof ClientError) return convertClientError(operation, failure)
  if (isRecord(failure) && typeof failure._tag === 'string') {
    const { _tag: tag, message, ref } = failure
    const detail = typeof message === 'string' && message ? message : tag
    return new OpenCodeApiError(operation, detail, {
      status: (openCodeErrorStatuses as Record<string, number>)[tag],
      tag,
      ref: optionalText(ref),
      cause: failure,
    })
  }
  return keepTransience(failure, new OpenCodeApiError(operation, textOf(failure), { cause: failure }))
}

function convertClientError(operation: string, failure: ClientError): OpenCodeApiError {
  const cause = failure.cause ?? failure
  if (failure.reason === 'UnexpectedStatus') {
    const status = isRecord(cause) && typeof cause.status === 'number' ? cause.status : undefined
    return new OpenCodeApiError(operation, 'unexpected status', { status, cause: failure })
  }
  const detail = failure.reason === 'Transport' ? 'transport failure' : failure.reason
  return keepTransience(cause, new OpenCodeApiError(operation, detail, { cause }))
}

/** The converted error's own text no longer tells that the connection failed or broke while the answer was read. */
function keepTransience(failure: unknown, error: OpenCodeApiError): OpenCodeApiError {
  return isTransientNetworkError(failure) ? markNetworkFailure(error) : error
}

/** Runs one call of OpenCode's client; whatever it fails with becomes an OpenCodeApiError. */
export async function runOpenCodeOperation<Result>(operation: string, call: () => Promise<Result>): Promise<Result> {
  try {
    return await call()
  } catch (failure) {
    throw toOpenCodeApiError(operation, failure)
  }
}

function causeOf(failure: unknown): unknown {
  return failure instanceof Error ? failure.cause : undefined
}

function optionalText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

function textOf(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure)
}
