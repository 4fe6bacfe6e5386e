import type { ContextDraftTarget } from '../../sessions/drafts/context-drafts-store'
import { findChat } from './attach-to-chat'
import { giveToNewSession } from './give-to-new-session'

/** Has the draft on screen take an item along, in place of another one that was given to it before. */
export function giveToDraft(link: (draft: ContextDraftTarget) => void): void {
  const draft = findChat()
  if (draft) giveToNewSession(draft, link)
}
