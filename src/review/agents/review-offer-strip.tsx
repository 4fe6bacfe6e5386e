/*
 * Renders a strip that offers a review of finished work, or nothing at all while a condition
 * fails. Hooks gather the setting, the session's state and the store of runs, and one early return
 * weighs them together. The buttons then ask for a review of the session or open a walkthrough of
 * its folder.
 */
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useSessionIdle } from '../../sessions/metadata/session-assist'
import { isSessionReviewOfferable } from '../../sessions/metadata/session-work'
import { useUIStore } from '../../shell/ui-store'
import { useSessionRecordSelector } from '../../sync/sync-hooks'
import { StripButton, UnaskedRow } from '../../kit/panels/strip-parts'
import type { StripProps } from '../../shell/chat/session-strips'
import { showWalkthroughOf } from '../walkthrough/walkthrough-choices-store'
import { useAutoReviewStore } from './auto-review-store'
import { requestReview } from './requested-review'

const selectOffer = (session: SessionRecord | undefined) => {
  // An undefined session counts as having no work, and so does one with a revert in place,
  // whatever isSessionReviewOfferable would say.
  return session !== undefined && !session.revert?.messageID && isSessionReviewOfferable(session)
}

/** Once work is finished: another agent looks through it, or explains it. For those who have switched it on. */
export function ReviewOfferStrip({ sessionId, directory }: StripProps) {
  const { t } = useI18n()
  const isEnabled = useUIStore((state) => state.sessionReviewOfferEnabled && !state.isMobile) && !isVSCodeWebView()
  const isIdle = useSessionIdle(sessionId, directory)
  const hasWork = useSessionRecordSelector(sessionId, directory, selectOffer)
  // Only a running review hides the offer: one that has completed or stopped doesn't.
  const isReviewed = useAutoReviewStore(({ runsByOriginalSessionID: runs }) => runs[sessionId]?.status === 'running')
  // Stands below all the hooks, since React needs them called in the same order on each render.
  if (isReviewed || !isEnabled || !directory || !isIdle || !hasWork) return null
  const explain = () => {
    showWalkthroughOf(directory, { kind: 'working-tree', scope: 'all' })
    useUIStore.getState().openContextPanelTab(directory, { mode: 'walkthrough', targetDirectory: null })
  }
  return (
    <UnaskedRow icon="file-edit">
      <span className="grow truncate">{t('chat.work.reviewHint.text')}</span>
      <StripButton onClick={() => requestReview(sessionId)}>{t('chat.work.reviewHint.aiReview')}</StripButton>
      {spaceIdOfDirectory(directory) === null && <StripButton onClick={explain}>{t('chat.work.reviewHint.explain')}</StripButton>}
    </UnaskedRow>
  )
}
