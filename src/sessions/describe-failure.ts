import type { TranslationKey } from '../i18n/translate'
import { translateNow } from '../i18n/translate-now'
import { hasErrorCode } from '../lib/error-code'
import { ServerCallError } from '../runtime/call-server'
import { isTransientNetworkError, OpenCodeApiError } from '../runtime/opencode/errors'
import { findSession } from '../sync/session-family'

/** The first that fits decides. */
const knownReasons: [RegExp, TranslationKey][] = [
  [/directory is unknown|folder of this session is not known/i, 'common.failure.folderUnknown'],
  [/request failed with \d+|malformed|was not JSON|did not return/i, 'common.failure.server'],
]

/** OpenCode calls a session that it no longer has by its id. Undefined for every other failure. */
export function describeMissingSession(error: unknown): string | undefined {
  if (!(error instanceof OpenCodeApiError) || error.tag !== 'SessionNotFoundError') return undefined
  const title = findSession(/\bses_\w+/.exec(error.detail)?.[0] ?? '')?.title.trim()
  return title ? translateNow('common.failure.namedSessionGone', { title }) : translateNow('common.failure.sessionGone')
}

/** Why something failed, as a sentence for the user; nothing where nobody knows. */
export function describeFailure(error: unknown): string | undefined {
  // The server's own words, or git's: what they say of a connection is about another one.
  if (error instanceof ServerCallError) return error.message || undefined
  const missing = describeMissingSession(error)
  if (missing) return missing
  if (hasErrorCode(error, 'server-changed')) return translateNow('common.failure.serverChanged')
  const text = error instanceof OpenCodeApiError ? error.detail : error instanceof Error ? error.message : String(error ?? '')
  const known = knownReasons.find(([pattern]) => pattern.test(text))
  if (known) return translateNow(known[1])
  const isUnanswered = isTransientNetworkError(error) || (error instanceof Error && isTransientNetworkError(error.cause))
  return isUnanswered ? translateNow('common.failure.noAnswer') : text || undefined
}

/** Describes a failure where something has to be said in any case. */
export function explainFailure(error: unknown, otherwise = translateNow('common.failure.server')): string {
  return describeFailure(error) ?? otherwise
}
