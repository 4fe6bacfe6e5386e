import type { TranslationKey } from '../i18n/translate'
import { translateNow } from '../i18n/translate-now'
import { ServerCallError } from '../runtime/call-server'
import { isTransientNetworkError, OpenCodeApiError } from '../runtime/opencode/errors'

/** The first that fits decides. */
const knownReasons: [RegExp, TranslationKey][] = [
  [/runtime changed/i, 'common.failure.serverChanged'],
  [/directory is unknown|folder of this session is not known/i, 'common.failure.folderUnknown'],
  [/request failed with \d+|malformed|was not JSON|did not return/i, 'common.failure.server'],
]

/** Why something failed, as a sentence for the user; nothing where nobody knows. */
export function describeFailure(error: unknown): string | undefined {
  // The server's own words, or git's: what they say of a connection is about another one.
  if (error instanceof ServerCallError) return error.message || undefined
  if (error instanceof OpenCodeApiError && error.tag === 'SessionNotFoundError') return translateNow('chat.toast.sessionGone')
  const text = error instanceof OpenCodeApiError ? error.detail : error instanceof Error ? error.message : String(error ?? '')
  const known = knownReasons.find(([pattern]) => pattern.test(text))
  if (known) return translateNow(known[1])
  return isTransientNetworkError(error) ? translateNow('common.failure.noAnswer') : text || undefined
}

/** The same where something has to be said in any case. */
export function explainFailure(error: unknown, otherwise = translateNow('common.failure.server')): string {
  return describeFailure(error) ?? otherwise
}
