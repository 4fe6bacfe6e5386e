import type { StripProps } from '../../shell/chat/session-strips'
import { AutoReviewStrip } from './auto-review-strip'
import { RequestedReviewDialog } from './requested-review'
import { ReviewOfferStrip } from './review-offer-strip'

/** What is to be said of the reviews of a session. */
export function ReviewStrips(props: StripProps) {
  const { sessionId, directory } = props
  return (
    <>
      {directory && <RequestedReviewDialog sessionId={sessionId} directory={directory} />}
      <AutoReviewStrip {...props} />
      <ReviewOfferStrip {...props} />
    </>
  )
}
