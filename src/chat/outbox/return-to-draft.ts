import { draftIdentity, isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { findMainChat } from '../../sessions/drafts/content-place'
import { readLastDraftFolder, writeLastDraftFolder } from '../../sessions/drafts/last-draft-target'
import { openNewSessionDraft, setDraftPermissionMode } from '../../sessions/drafts/session-draft'
import { giveBackContent } from '../composer/content/composer-content'
import { findOutboxEntry, redirectOutbox } from './outbox'

/** The user goes back to the draft of a message that still waits, and to what was written there after it. */
export function returnToStartingDraft(id: string): void {
  const entry = findOutboxEntry(id)
  const { draft, target, rest } = entry?.message ?? {}
  if (!entry || !draft || !target) return
  // These belong to the message, or went with the former opening.
  const { sessionId: _made, formerDraftId: _former, preparedChatDirectory: _dropped, ...place } = draft
  const { selectedProjectId: projectId } = draft
  const left = projectId && readLastDraftFolder(projectId)
  openNewSessionDraft(place)
  setDraftPermissionMode(draft.permissionMode)
  // Soon this one is a session, and the next new one goes on with what is half written.
  if (projectId && left && isDraftWritten(draftIdentity(target.runtimeKey, left, null))) writeLastDraftFolder(projectId, left)
  redirectOutbox(target, findMainChat())
  if (!rest) return
  entry.change({ rest: undefined })
  giveBackContent(entry.message.target, rest)
}
