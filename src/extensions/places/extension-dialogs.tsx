import { ApprovalDialog } from '../settings/approval-dialog'
import { PopoverOverlay } from '../popovers/popover-overlay'
import { AttachDialog } from './attach-dialog'
import { BackgroundRuns } from './background-runs'

/** What extensions open over the window, what is asked before they run, and what they do unseen. */
export function ExtensionDialogs() {
  return (
    <>
      <ApprovalDialog />
      <AttachDialog />
      <PopoverOverlay />
      <BackgroundRuns />
    </>
  )
}
