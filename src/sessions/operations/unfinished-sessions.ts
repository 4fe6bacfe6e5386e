import { create } from 'zustand'
import { listAttachmentOwners } from '../../runtime/draft-database'
import type { SessionRecord } from '../../runtime/opencode/records'
import { resolveSessionDirectory } from '../../sync/session-records'
import { pendingSideId } from '../btw-panel-store'
import { type DraftIdentity, draftKey, identityOfDraftKey, isDraftWritten, loadPersistedDrafts } from '../drafts/composer-drafts'
import { findChatOf } from '../drafts/content-place'
import { useContextDraftsStore } from '../drafts/context-drafts-store'
import { getOpenCommentText, openCommentsKey, useOpenCommentsStore } from '../drafts/open-comments-store'
import { isSessionPinned, usePinnedSessionsStore } from '../lists/pinned-sessions-store'
import { isSessionInWork } from '../metadata/session-work'
import { refreshQueues } from '../queue/message-queue-copy'
import { useMessageQueueStore } from '../queue/message-queue-store'
import { readTaskTargets } from './task-targets'

// Whatever cleans up by itself leaves alone what the user wants at hand, or has not finished with.

/** The keys of the drafts with files, also of those that this window has never shown. */
export const useDraftsWithFiles = create<{ keys: readonly string[] }>()(() => ({ keys: [] }))

export async function readDraftsWithFiles(): Promise<void> {
  useDraftsWithFiles.setState({ keys: await listAttachmentOwners() })
}

/** As of the last `readUnfinished`. */
let taskTargets: ReadonlySet<string> = new Set()

/** Before anything is cleaned up. Answers whether all of it is known. */
export async function readUnfinished(): Promise<boolean> {
  const [areQueuesKnown, targets] = await Promise.all([refreshQueues(), readTaskTargets().catch(() => null), readDraftsWithFiles()])
  if (targets) taskTargets = targets
  return areQueuesKnown && targets !== null
}

/** The keys of drafts and comments, which are the same for a session. Also what another window has written there. */
function listWrittenKeys(draftsWithFiles: readonly string[]): string[] {
  const keys = [loadPersistedDrafts().drafts, useContextDraftsStore.getState().drafts].flatMap(Object.keys)
  const commented = Object.entries(useOpenCommentsStore.getState().comments).flatMap(([key, comments]) => {
    return comments.some(({ id }) => getOpenCommentText(id).trim()) ? key : []
  })
  return [...keys, ...commented, ...draftsWithFiles]
}

/** Whether something for the folder's next session is half written. */
export function isNextSessionWritten(identity: DraftIdentity | null): boolean {
  if (!identity) return false
  const keys = [draftKey(identity), openCommentsKey({ ...identity, sessionKey: 'draft' })]
  return isDraftWritten(identity) || listWrittenKeys(useDraftsWithFiles.getState().keys).some((key) => keys.includes(key))
}

/** Answers what tells of a session whether it stays. */
export function findUnfinished(
  pins = usePinnedSessionsStore.getState().ids,
  draftsWithFiles = useDraftsWithFiles.getState().keys,
): (session: SessionRecord) => boolean {
  const { queues } = useMessageQueueStore.getState()
  // A draft lies where its session was when that was last on screen.
  const written = new Set(listWrittenKeys(draftsWithFiles).map((key) => identityOfDraftKey(key).sessionId))
  return (session) => {
    const { id, directory } = session
    if (isSessionPinned(pins, directory, id) || isSessionInWork(session) || taskTargets.has(id) || queues[id]?.messages.length) return true
    // What the browser is to keep nothing of, only this window knows.
    const { identity } = findChatOf(id, resolveSessionDirectory(session))
    return [id, pendingSideId(id)].some((sessionId) => written.has(sessionId) || isDraftWritten({ ...identity, sessionId }))
  }
}
