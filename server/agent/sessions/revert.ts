import type { SessionMessageInfo, SessionRevert } from '@opencode/client'
import { ApiError, messageNotFound } from '../http/errors'
import type { SnapshotStore } from '../snapshots/snapshot-store'
import type { StoredSession } from './stored-session'

/**
 * Hides a session's messages from one on and puts back the files they changed. Nothing is lost until the revert is
 * committed: the state from before it is remembered, also when the boundary moves.
 */
export async function stageRevert(
  session: StoredSession,
  messageID: string,
  withFiles: boolean,
  snapshots: SnapshotStore,
): Promise<SessionRevert> {
  const { messages, info } = session.state
  const boundary = messages.findIndex((message) => message.id === messageID)
  if (boundary < 0) throw messageNotFound(session.id, messageID)
  const { directory } = info.location
  const changed = withFiles ? changedSince(messages, boundary) : new Map<string, string>()

  const revert = await orUnknownError(async (): Promise<SessionRevert> => {
    await putBack(session, snapshots)
    const original = changed.size > 0 ? await snapshots.take(directory) : null
    if (!original) return { messageID }
    for (const snapshot of new Set(changed.values())) {
      const files = [...changed].flatMap(([file, from]) => (from === snapshot ? [file] : []))
      await snapshots.restore(directory, snapshot, files)
    }
    const reverted = await snapshots.take(directory)
    const files = reverted ? await snapshots.diff(directory, reverted, original, [...changed.keys()]) : []
    return { messageID, snapshot: original, files }
  })
  session.emit('session.revert.staged', { revert })
  return revert
}

export async function clearRevert(session: StoredSession, snapshots: SnapshotStore): Promise<void> {
  if (!session.info.revert) return
  await orUnknownError(() => putBack(session, snapshots))
  session.emit('session.revert.cleared', {})
}

export function commitRevert(session: StoredSession): void {
  const { revert } = session.info
  if (revert) session.emit('session.revert.committed', { to: revert.messageID })
}

/** The files as they were before the revert that is staged now. */
async function putBack(session: StoredSession, snapshots: SnapshotStore): Promise<void> {
  const { revert, location } = session.info
  if (!revert?.snapshot || !revert.files) return
  await snapshots.restore(
    location.directory,
    revert.snapshot,
    revert.files.map((file) => file.file),
  )
}

/**
 * Each file that a message from `boundary` on has changed, with the snapshot from before its first change. What was
 * changed before the session moved to its present folder lies elsewhere and stays.
 */
function changedSince(messages: SessionMessageInfo[], boundary: number): Map<string, string> {
  const arrival = messages.findLastIndex((message) => message.type === 'location-switched')
  const changed = new Map<string, string>()
  for (const message of messages.slice(Math.max(boundary, arrival + 1))) {
    if (message.type !== 'assistant' || !message.snapshot?.start) continue
    for (const file of message.snapshot.files ?? []) if (!changed.has(file)) changed.set(file, message.snapshot.start)
  }
  return changed
}

async function orUnknownError<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error)
    throw new ApiError('UnknownError', `The files could not be put back: ${reason}`)
  }
}
