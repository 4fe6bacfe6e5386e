/*
 * Offers a message action that passes a finished answer to the other session of a review. The
 * direction comes from the global session list, the running reviews from the auto-review store.
 */
import type { MessageAction } from '../../shell/chat/message-actions'
import { useI18n } from '../../i18n/i18n-provider'
import type { MessageRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useAutoReviewStore } from './auto-review-store'

/** Hands an answer to the other side of a review. Null outside of reviews, and while that goes by itself. */
export function usePassOnAction(info: MessageRecord, text: string): MessageAction | null {
  const { t } = useI18n()
  const direction = useGlobalSessions(({ reviewTransferBySessionId }) => reviewTransferBySessionId.get(info.sessionID))
  const isAutomatic = useAutoReviewStore(({ runsByOriginalSessionID }) => {
    // The store is keyed by original session, so a reviewer is found only by going through the
    // runs.
    return Object.values(runsByOriginalSessionID).some(({ status, originalSessionID, reviewSessionID }) => {
      return status === 'running' && (originalSessionID === info.sessionID || reviewSessionID === info.sessionID)
    })
  })
  // An answer still being written has no `completed` time and can't be passed on yet.
  if (info.role !== 'assistant' || !direction || isAutomatic || !text || info.time.completed === undefined) return null
  return {
    id: 'pass-on',
    label: t(direction === 'review-to-original' ? 'chat.autoReview.transfer.toOriginal' : 'chat.autoReview.transfer.toReviewer'),
    icon: 'send-plane',
    onPointerRow: true,
    // The module is loaded on the first click.
    onSelect: () => void import('./pass-on-answer').then((module) => module.passOnAnswer(info, text, direction)),
  }
}
