/*
 * Asks one address and boils the answer down to a small record of status, time taken, content type
 * and a one-line summary. The table of targets says what can be asked, and its labels are the keys
 * under which the report's formatters look up the results. A request that fails comes back as a
 * record with status 0, not as an exception.
 */
import { isRecord } from '../../../lib/is-record'
import { type RuntimeFetchOptions, runtimeFetch } from '../../../runtime/request'

export type ProbeResult = {
  /** The answer was a success, and JSON. */
  ok: boolean
  /** 0 without an answer. */
  status: number
  elapsedMs: number
  summary: string
  contentType: string | null
  isTimeout: boolean
  /** What OpenCode says of itself, where it was asked for that. */
  version?: string
}

export type ProbeTarget = { label: string; path: string; includeDirectory: boolean; timeoutMs: number }

const target = (label: string, path: string, timeoutMs = 6_000, includeDirectory = true): ProbeTarget => {
  return { label, path, includeDirectory, timeoutMs }
}

/**
 * The status report prints its probe lines in this order.
 */
export const probeTargets: readonly ProbeTarget[] = [
  target('info', '/api/info', 6_000, false),
  target('config', '/api/config'),
  target('providers', '/api/provider'),
  target('models', '/api/model'),
  target('agents', '/api/agent', 12_000),
  target('commands', '/api/command', 10_000),
  target('location', '/api/location'),
  target('sessions', '/api/session', 12_000),
  target('sessionStatus', '/api/session/active'),
]

/** Never rejects. Of what is answered only the form is kept. */
export async function probeApiTarget(address: string, timeoutMs = 6_000, options: RuntimeFetchOptions = {}): Promise<ProbeResult> {
  const begin = performance.now()
  const limit = AbortSignal.timeout(timeoutMs)
  const elapsed = () => Math.round(performance.now() - begin)
  try {
    // Whichever comes first ends the request, the caller's signal or the time limit. `limit` keeps
    // its own name so that the catch can see whether it ran out.
    const signal = options.signal ? AbortSignal.any([options.signal, limit]) : limit
    // Headers and signal stand after the spread, so they replace the caller's.
    const response = await runtimeFetch(address, { ...options, headers: { Accept: 'application/json' }, signal })
    const contentType = response.headers.get('content-type')?.toLowerCase() ?? null
    const isJson = contentType !== null && contentType.includes('json') && !contentType.includes('text/html')
    // A body that can't be parsed becomes null here. Otherwise it would land in the catch, which
    // reports status 0 although the server did answer.
    const value: unknown = isJson ? await response.json().catch(() => null) : undefined
    const summary = isJson ? summarize(value) : contentType ? `content-type=${contentType}` : 'no content-type'
    const version = isRecord(value) && typeof value.version === 'string' ? value.version : undefined
    return { ok: response.ok && isJson, status: response.status, elapsedMs: elapsed(), summary, contentType, isTimeout: false, version }
  } catch (error) {
    const { name, message } = error instanceof Error ? error : new Error(String(error))
    const isTimeout = limit.aborted || name === 'AbortError' || message.includes('aborted')
    const summary = `error=${isTimeout ? `timeout after ${timeoutMs}ms` : message}`
    return { ok: false, status: 0, elapsedMs: elapsed(), summary, contentType: null, isTimeout }
  }
}

function summarize(value: unknown): string {
  if (Array.isArray(value)) return `json[array] len=${value.length}`
  if (!isRecord(value)) return `json[${typeof value}]`
  // Names of keys only, no values. Ten keys give the first eight and then `,…`.
  const keys = Object.keys(value)
  return `json[object] keys=${keys.slice(0, 8).join(',')}${keys.length > 8 ? ',…' : ''}`
}
