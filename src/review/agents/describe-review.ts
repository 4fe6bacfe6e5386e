/*
 * Turns the state of a review into words for the user: one function for a run that goes on, one
 * for a run that has ended. Both take the translator from the caller and read nothing but the run,
 * so they need no store.
 */
import type { Translate, TranslationKey } from '../../i18n/translate'
import type { AutoReviewRun, ReviewEnd, ReviewPhase } from './auto-review-store'

/**
 * The record type makes the compiler demand a text for each phase, and likewise for each end
 * below.
 */
const phases: Record<ReviewPhase, TranslationKey> = {
  waiting_to_start: 'chat.autoReview.status.waitingForWork',
  waiting_for_handoff: 'chat.autoReview.status.waitingForHandoff',
  waiting_for_reviewer: 'chat.autoReview.status.waitingForReviewer',
  waiting_for_implementer: 'chat.autoReview.status.waitingForImplementer',
}

const ends: Record<ReviewEnd, TranslationKey> = {
  limit: 'chat.autoReview.end.limit',
  'taken-over': 'chat.autoReview.end.takenOver',
  interrupted: 'chat.autoReview.end.interrupted',
  gone: 'chat.autoReview.end.gone',
  moved: 'chat.autoReview.end.moved',
  server: 'chat.autoReview.end.server',
}

export function describePhase({ phase, autoReview, iteration, maxIterations }: AutoReviewRun, t: Translate): string {
  const text = t(phases[phase])
  // The round is `iteration + 1`, capped: with a maximum of 3, iteration 0 shows round 1 and
  // iteration 3 still shows 3, not 4.
  const hasRounds = autoReview && (phase === 'waiting_for_reviewer' || phase === 'waiting_for_implementer')
  return hasRounds
    ? `${text} · ${t('chat.autoReview.round', { round: Math.min(iteration + 1, maxIterations), count: maxIterations })}`
    : text
}

export function describeEnd(
  { status, reason, error, autoReview, maxIterations }: AutoReviewRun,
  t: Translate,
): { text: string; tone: 'success' | 'warning' | 'error' } {
  if (status === 'completed')
    return { text: t(autoReview ? 'chat.autoReview.end.completed' : 'chat.autoReview.end.begun'), tone: 'success' }
  if (status === 'error') {
    return { text: error ? t('chat.autoReview.end.failedWith', { reason: error }) : t('chat.autoReview.end.failed'), tone: 'error' }
  }
  // Reached by any status that isn't handled above, so callers must not pass a running one.
  // Without a reason it reads as interrupted.
  return { text: t(ends[reason ?? 'interrupted'], { count: maxIterations }), tone: 'warning' }
}
