import { AutoReviewStrip } from '../../review/agents/auto-review-strip'
import { RequestedReviewDialog } from '../../review/agents/requested-review'
import { BackgroundShellsStrip } from './background-shells-strip'
import { MissingFolderStrip } from './missing-folder-strip'
import { RevertedMessagesStrip } from './reverted-messages-strip'
import { ReviewOfferStrip } from './review-offer-strip'
import type { StripProps } from '../../kit/panels/strip-parts'

/** What is to be said of a session now and then. A new one has none of it, so its screen does without. */
export function SessionStrips({ isSettingUp, ...props }: StripProps & { isSettingUp: boolean }) {
  const { sessionId, directory } = props
  return (
    <>
      {directory && !isSettingUp && <MissingFolderStrip sessionId={sessionId} directory={directory} />}
      {directory && <RequestedReviewDialog sessionId={sessionId} directory={directory} />}
      <AutoReviewStrip {...props} />
      <BackgroundShellsStrip {...props} />
      <RevertedMessagesStrip {...props} />
      <ReviewOfferStrip {...props} />
    </>
  )
}
