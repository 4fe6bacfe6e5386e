import type { TranslationKey } from '../i18n/translate'
import { translateFailure } from '../i18n/translate-failure'
import { keepOwnOrder, translateNow } from '../i18n/translate-now'
import { type ErrorCode, hasErrorCode } from '../lib/error-code'
import { isRecord } from '../lib/is-record'
import { ServerCallError } from '../runtime/call-server'
import { isTransientNetworkError, OpenCodeApiError } from '../runtime/opencode/errors'
import { findSession } from '../sync/session-family'
import { explainFailuresBy } from '../ui/failure-words'

/** The failures of this window itself. The first that fits decides. */
const ownFailures: [ErrorCode, TranslationKey][] = [
  ['server-changed', 'common.failure.serverChanged'],
  ['folder-unknown', 'common.failure.folderUnknown'],
  ['folder-gone', 'common.failure.folderGone'],
  ['unusable-answer', 'common.failure.server'],
  ['agent-stopped', 'common.failure.agentStopped'],
  ['provider-gone', 'common.failure.providerGone'],
]

/** OpenCode calls a session that it no longer has by its id. Undefined for every other failure. */
export function describeMissingSession(error: unknown): string | undefined {
  if (!(error instanceof OpenCodeApiError) || error.tag !== 'SessionNotFoundError') return undefined
  const title = findSession(/\bses_\w+/.exec(error.detail)?.[0] ?? '')?.title.trim()
  return title ? translateNow('common.failure.namedSessionGone', { title }) : translateNow('common.failure.sessionGone')
}

/** What the server refuses every day has a code, and a text in `i18n/en/failure.ts`. The rest it says in its own words. */
function describeRefusal({ code, answer, message }: Pick<ServerCallError, 'code' | 'answer' | 'message'>): string | undefined {
  const { details } = isRecord(answer) ? answer : {}
  return (code && translateFailure(code, { ...(answer as object), ...(details as object) })) || keepOwnOrder(message) || undefined
}

/** Why something failed, as a sentence for the user; nothing where nobody knows. */
export function describeFailure(error: unknown): string | undefined {
  // Git's words, too: what they say of a connection is about another one.
  if (error instanceof ServerCallError) return describeRefusal(error)
  if (error instanceof Error && error.cause instanceof ServerCallError) return describeRefusal(error.cause)
  const missing = describeMissingSession(error)
  if (missing) return missing
  const own = ownFailures.find(([code]) => hasErrorCode(error, code))
  if (own) return translateNow(own[1])
  if (error instanceof OpenCodeApiError && isRecord(error.answer) && typeof error.answer.code === 'string') {
    return describeRefusal({ code: error.answer.code, answer: error.answer, message: error.detail })
  }
  const isUnanswered = isTransientNetworkError(error) || (error instanceof Error && isTransientNetworkError(error.cause))
  if (isUnanswered) return translateNow('common.failure.noAnswer')
  return (
    keepOwnOrder(error instanceof OpenCodeApiError ? error.detail : error instanceof Error ? error.message : String(error ?? '')) ||
    undefined
  )
}

/** Describes a failure where something has to be said in any case. */
export function explainFailure(error: unknown, otherwise = translateNow('common.failure.server')): string {
  return describeFailure(error) ?? otherwise
}

explainFailuresBy(explainFailure)
