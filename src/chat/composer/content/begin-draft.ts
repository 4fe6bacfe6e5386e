import { storeCommentsAnew } from '../../../sessions/drafts/comment-storage'
import type { DraftIdentity } from '../../../sessions/drafts/composer-drafts'
import { beginText } from './composer-texts'
import { leaveAttachments } from './stored-attachments'

/** For a new session that comes on screen or is given something: what another window is writing there stays in that one, with all beside it. */
export function beginDraft(identity: DraftIdentity): void {
  if (!beginText(identity)) return
  leaveAttachments(identity)
  storeCommentsAnew()
}
