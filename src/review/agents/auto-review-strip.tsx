/*
 * Picks the review that concerns a session and draws it as one strip, with one view while it runs
 * and another once it has ended. The run comes from the shared store, so a change made there by
 * any window redraws the strip. Buttons act on the store first; stopping may also abort the
 * reviewer's turn at the server.
 */
import { StripButton, StripCloseButton } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import type { StripProps } from '../../shell/chat/session-strips'
import { useI18n } from '../../i18n/i18n-provider'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import { useRevertMarker } from '../../sessions/sending/revert-marker'
import { abortSessionRun } from '../../sessions/sending/abort-session-run'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { getSessionStatusType } from '../../sync/sync-reads'
import { Spinner } from '../../ui/spinner'
import { type AutoReviewRun, forgetRun, isStoppedByUser, stopRun, useAutoReviewStore } from './auto-review-store'
import { describeEnd, describePhase } from './describe-review'
import { openReviewSide } from './open-review-side'

/** The review of this session, or by it: how far it is, and at last how it ended. */
export function AutoReviewStrip({ sessionId }: StripProps) {
  // The session's own review comes first, even an ended one, until it is dismissed. One that the
  // user stopped is passed over, so the session may then show a running review in which it is the
  // reviewer. Both branches return an object held by the store, not a new one, so the selector
  // gives the same result until the store changes.
  const run = useAutoReviewStore(({ runsByOriginalSessionID: runs }) => {
    const own = runs[sessionId]
    return own && !isStoppedByUser(own)
      ? own
      : Object.values(runs).find(({ reviewSessionID, status }) => reviewSessionID === sessionId && status === 'running')
  })
  // Runs of all runtimes lie in the same store. One that was begun at another runtime is kept
  // there but not shown here.
  if (!run || run.runtimeKey !== getRuntimeKey()) return null
  return run.status === 'running' ? <RunningReview run={run} sessionId={sessionId} /> : <EndedReview run={run} />
}

function RunningReview({ run, sessionId }: { run: AutoReviewRun; sessionId: string }) {
  const { t } = useI18n()
  const { originalSessionID, reviewSessionID, directory, phase } = run
  const isOriginal = sessionId === originalSessionID
  const other = isOriginal ? 'review' : 'original'
  // Looks at the other session's open requests, because those are the ones the user can't see in
  // this chat.
  const isAsking = usePendingRequestsStore(({ bySession }) => bySession.has(isOriginal ? reviewSessionID : originalSessionID))
  // Called in a line of its own: behind the `||` below, this hook would be skipped whenever the
  // first session is reverted, and the order of hooks would change between renders.
  const revertedThere = useRevertMarker(reviewSessionID, directory)
  const isReverted = useRevertMarker(originalSessionID, directory) !== undefined || revertedThere !== undefined
  // In the two earlier phases there may be no reviewer to open yet, so the original session gets
  // no button for it.
  const hasReviewer = phase === 'waiting_for_reviewer' || phase === 'waiting_for_implementer'
  // A question wins over a revert, and both win over the phase, since the review waits for the
  // user in these cases. The spinner is left out for the same two.
  const state = isAsking ? t('chat.autoReview.status.asking') : isReverted ? t('chat.autoReview.status.reverted') : describePhase(run, t)

  const stop = () => {
    // Noted before anything is aborted. The status becomes "stopped" without a reason, which is
    // why this strip disappears instead of showing an end.
    stopRun(run)
    // In the other phases it isn't the reviewer's turn, and the first session's own work is left
    // running.
    if (phase === 'waiting_for_reviewer') void stopReviewer(run)
  }
  return (
    <StripRow role="status">
      {isAsking || isReverted ? null : <Spinner className="size-3.5" />}
      <span className="min-w-0 grow truncate">
        <span className="text-foreground">{t('chat.autoReview.title')}</span> ·{' '}
        <span className={isAsking || isReverted ? 'text-warning' : ''}>{state}</span>
      </span>
      {(hasReviewer || !isOriginal) && (
        <StripButton
          aria-label={t(isOriginal ? 'chat.autoReview.actions.openReviewAria' : 'chat.autoReview.actions.openOriginalAria')}
          onClick={() => openReviewSide(run, other)}
        >
          {t('chat.autoReview.actions.open')}
        </StripButton>
      )}
      <StripButton className="text-error" aria-label={t('chat.autoReview.actions.stopAria')} onClick={stop}>
        {t('chat.autoReview.actions.stop')}
      </StripButton>
    </StripRow>
  )
}

/** The reviewer works for nothing else, and out of sight. This window may not know yet that it has begun. */
async function stopReviewer({ reviewSessionID, directory }: AutoReviewRun): Promise<void> {
  // The server is asked only if the local status isn't "busy". If that request fails, the reviewer
  // counts as idle and nothing is aborted.
  const isAtWork =
    getSessionStatusType(reviewSessionID) === 'busy' ||
    reviewSessionID in ((await opencodeClient.getActiveSessionStatuses(directory).catch(() => null)) ?? {})
  if (isAtWork) abortSessionRun(reviewSessionID)
}

/**
 * Stays until the user dismisses it, which deletes the run from the store. The button to the
 * review depends on `lastPrompts.review`: a run that ended before the reviewer was sent anything
 * has nothing to open.
 */
function EndedReview({ run }: { run: AutoReviewRun }) {
  const { t } = useI18n()
  const { text, tone } = describeEnd(run, t)
  const colors = { success: '', warning: 'text-warning', error: 'text-error' }
  return (
    <StripRow role="status" icon={tone === 'success' ? 'check' : 'error-warning'} className={colors[tone]}>
      <span className="min-w-0 grow truncate" title={text}>
        {text}
      </span>
      {run.lastPrompts.review && (
        <StripButton aria-label={t('chat.autoReview.actions.openReviewAria')} onClick={() => openReviewSide(run, 'review')}>
          {t('chat.autoReview.actions.open')}
        </StripButton>
      )}
      <StripCloseButton label={t('chat.autoReview.actions.dismiss')} onClick={() => forgetRun(run)} />
    </StripRow>
  )
}
