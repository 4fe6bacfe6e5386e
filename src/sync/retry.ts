import { pause } from '../lib/pause'
import { isRecord } from '../lib/is-record'

const transientTexts = [
  'transport failure',
  'load failed',
  'network connection was lost',
  'network request failed',
  'failed to fetch',
  'econnreset',
  'econnrefused',
  'etimedout',
  'socket hang up',
  'opencode api unavailable',
  '503',
  '502',
  'terminated',
  'request timed out',
]

/** Whether the same reading may well succeed a moment later. */
export function isTransientError(error: unknown): boolean {
  if (error == null || isAbort(error) || (error instanceof Error && isAbort(error.cause))) return false
  const text = (error instanceof Error ? error.message : String(error)).toLowerCase()
  const status = isRecord(error) ? error.status : undefined
  return (typeof status === 'number' && status >= 500 && status < 600) || transientTexts.some((part) => text.includes(part))
}

function isAbort(error: unknown): boolean {
  return isRecord(error) && error.name === 'AbortError'
}

type RetryOptions = {
  attempts?: number
  /** Before the second attempt, in ms; each further pause is `factor` times as long, up to `maxDelay`. */
  delay?: number
  factor?: number
  maxDelay?: number
  retryIf?(error: unknown): boolean
}

/** Only for what can be done twice. Rejects with the last failure. */
export async function retryTransient<Result>(operation: () => Promise<Result>, options: RetryOptions = {}): Promise<Result> {
  const { attempts = 3, delay = 500, factor = 2, maxDelay = 10_000, retryIf = isTransientError } = options
  for (let failures = 0; ; failures += 1) {
    try {
      return await operation()
    } catch (error) {
      if (failures + 1 >= attempts || !retryIf(error)) throw error
      await pause(Math.min(delay * factor ** failures, maxDelay))
    }
  }
}
