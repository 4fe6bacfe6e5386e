import { getRuntimeKey } from '../../runtime/endpoint'
import { draftIdentity, isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { findMainChat } from '../../sessions/drafts/content-place'
import { readLastDraftFolder, writeLastDraftFolder } from '../../sessions/drafts/last-draft-target'
import {
  type DraftOptions,
  findDraftTarget,
  isDraftShown,
  openNewSessionDraft,
  setDraftPermissionMode,
} from '../../sessions/drafts/session-draft'
import { isDraftStarting } from '../../sessions/drafts/started-sessions'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { giveBackContent } from '../composer/content/composer-content'
import { findOutboxEntry, redirectOutbox } from './outbox'

/** For the place of a first message. Once that is on its way, the next new session goes on with what is half written elsewhere. */
export function openFormerDraft(place: DraftOptions): void {
  const { project } = findDraftTarget(place)
  const left = project && readLastDraftFolder(project.id)
  openNewSessionDraft(place)
  if (!left) return
  const { draftId } = useSessionUiStore.getState().newSessionDraft
  const stop = useSessionUiStore.subscribe(() => {
    if (isDraftShown({ draftId })) return
    stop()
    const isSent = isDraftStarting((draft) => draft.draftId === draftId)
    if (isSent && isDraftWritten(draftIdentity(getRuntimeKey(), left, null))) writeLastDraftFolder(project.id, left)
  })
}

/** The user goes back to the draft of a message that still waits, and to what was written there after it. */
export function returnToStartingDraft(id: string): void {
  const entry = findOutboxEntry(id)
  const { draft, target, rest } = entry?.message ?? {}
  if (!entry || !draft || !target) return
  // These belong to the message, or went with the former opening.
  const { sessionId: _made, formerDraftId: _former, preparedChatDirectory: _dropped, ...place } = draft
  openFormerDraft(place)
  setDraftPermissionMode(draft.permissionMode)
  redirectOutbox(target, findMainChat())
  if (!rest) return
  entry.change({ rest: undefined })
  giveBackContent(entry.message.target, rest)
}
