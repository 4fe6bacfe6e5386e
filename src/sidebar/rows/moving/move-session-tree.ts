import { afterOthers } from '../../../chat/sending/take-backs'
import { normalizePath } from '../../../lib/paths'
import { isTransientNetworkError } from '../../../runtime/opencode/errors'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { setWorktreeMetadata } from '../../../sessions/current-session'
import { refreshSessionsForDirectories } from '../../../sessions/lists/load-sessions'
import { moveSession } from '../../../sessions/operations/move-session'
import { setSessionMovePending, useSessionMoveStore } from '../../../sessions/operations/session-move-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { folderInWorktree, type WorktreeMetadata } from '../../../sessions/worktrees/worktree-records'
import { isMovingTreeAtWork, listCompanions } from '../descendants'

// A session never moves to another folder alone: those that worked for it go along, or none does.

export type SessionTree = { root: SessionRecord; sourceDirectory: string }

export type SessionMovePreparation = {
  directory: string
  /** None for a folder that is no worktree. */
  metadata: WorktreeMetadata | null
  /** Takes away a destination that was made for this move. */
  onMoveFailure?(): Promise<unknown>
}

/** Another device, a review or a goal has set the agent to work meanwhile: it stays where it writes. */
export class SessionAtWorkError extends Error {}

/** The server did not answer: the session may be in the new place, which is therefore kept. */
export class SessionMoveOutcomeUnknownError extends Error {
  constructor(cause: Error) {
    super(cause.message, { cause })
  }
}

export class SessionMoveRollbackError extends AggregateError {
  constructor(cause: Error, failures: readonly unknown[]) {
    super(failures, `${cause.message}. Sub-sessions that could not be moved back: ${failures.length}.`, { cause })
  }
}

/** Answers the folder that the sessions work in from now on. */
export async function moveSessionTree(tree: SessionTree, prepare: () => Promise<SessionMovePreparation>): Promise<string> {
  const ids = [...listCompanions(tree.root), tree.root].map(({ id }) => id)
  if (ids.some((id) => useSessionMoveStore.getState().pendingSessionIds.has(id))) throw new Error('Session move already in progress')
  const runtime = captureRuntime()
  setSessionMovePending(ids, true)
  try {
    // What the user sends until then is for the new folder.
    return await afterOthers(tree.root.id, async () => {
      const destination = await prepare()
      runtime.assertCurrent()
      await moveOneByOne(tree, destination)
      return destination.directory
    })
  } finally {
    setSessionMovePending(ids, false)
  }
}

async function moveOneByOne({ root, sourceDirectory }: SessionTree, destination: SessionMovePreparation): Promise<void> {
  const runtime = captureRuntime()
  const formerMetadata = useSessionUiStore.getState().worktreeMetadata
  const refresh = () => refreshSessionsForDirectories([sourceDirectory, destination.directory]).catch(() => {})
  const moved: SessionRecord[] = []
  try {
    if (isMovingTreeAtWork(root)) throw new SessionAtWorkError()
    // The root last: as long as it has not moved, nothing has for the user.
    for (const session of [...listCompanions(root), root]) {
      await moveSession(session, sourceDirectory, destination.directory)
      moved.push(session)
      setWorktreeMetadata(session.id, destination.metadata)
    }
  } catch (thrown) {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown))
    // Another server knows nothing of these sessions.
    runtime.assertCurrent()
    const failures: unknown[] = []
    for (const session of moved.toReversed()) {
      await moveSession(session, destination.directory, sourceDirectory).then(
        () => setWorktreeMetadata(session.id, formerMetadata.get(session.id) ?? null),
        (failure: unknown) => failures.push(failure),
      )
    }
    const isUncertain = isTransientNetworkError(error)
    if (isUncertain) await refresh()
    if (failures.length > 0) throw new SessionMoveRollbackError(error, failures)
    if (destination.onMoveFailure && isUncertain) throw new SessionMoveOutcomeUnknownError(error)
    await destination.onMoveFailure?.().catch((failure: unknown) => console.warn('[session-actions] clean-up of a move failed', failure))
    throw error
  }
  await refresh()
}

export async function moveSessionTreeToWorktree(tree: SessionTree, destination: WorktreeMetadata): Promise<string> {
  const directory = folderInWorktree(destination)
  if (normalizePath(tree.sourceDirectory) === directory) throw new Error('Source and destination are the same')
  if (destination.worktreeStatus !== 'ready') throw new Error('Destination worktree is not ready')
  const isMainCheckout = normalizePath(destination.path) === normalizePath(destination.projectDirectory)
  return moveSessionTree(tree, async () => ({ directory, metadata: isMainCheckout ? null : destination }))
}
