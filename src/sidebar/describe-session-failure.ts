/*
 * Turns a failed session action into text for the user: the failure recorded for some session ids
 * is looked up and then worded, by its status if it is an API error that has one, else by the
 * general description.
 */
import type { Translate } from '../i18n/translate'
import { OpenCodeApiError } from '../runtime/opencode/errors'
import { describeFailure } from '../sessions/describe-failure'
import { getSessionActionFailure } from '../sessions/operations/session-failures'

/** Nothing when no reason was recorded for these sessions. */
export function describeFailureOf(sessionIds: readonly string[], t: Translate): string | undefined {
  const failure = getSessionActionFailure(sessionIds)
  return failure ? describeSessionActionError(failure, t) : undefined
}

export function describeSessionActionError(error: unknown, t: Translate): string {
  const noDetails = t('sessions.sidebar.session.action.noDetails')
  // A status of 0 goes this way too, so the texts below have a real one to show.
  if (!(error instanceof OpenCodeApiError) || !error.status) return describeFailure(error) ?? noDetails
  const { status, ref, tag, detail } = error
  return ref
    ? t('sessions.sidebar.session.action.upstreamErrorWithRef', { status, name: tag || 'Error', ref })
    : t('sessions.sidebar.session.action.upstreamError', { status, message: detail || tag || noDetails })
}
