/*
 * Stacks the notices about a missing folder, background shells and reverted messages in that
 * order, handing the same session props to each of them.
 */
import type { StripProps } from '../../shell/chat/session-strips'
import { BackgroundShellsStrip } from './background-shells-strip'
import { MissingFolderStrip } from './missing-folder-strip'
import { RevertedMessagesStrip } from './reverted-messages-strip'

/** What the chat itself says of a session. */
export function ChatStrips(props: StripProps) {
  return (
    <>
      <MissingFolderStrip {...props} />
      <BackgroundShellsStrip {...props} />
      <RevertedMessagesStrip {...props} />
    </>
  )
}
