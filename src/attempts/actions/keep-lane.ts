import { listFamily } from '../../chat/work-status/session-family'
import { findProjectForPath } from '../../git/worktrees/draft-worktree'
import { getWorktreeStatus, removeWorktree, type WorktreeGitStatus } from '../../git/worktrees/remove-worktree'
import { snapshotWorktree } from '../../git/worktrees/worktrees-api'
import { isPathWithin } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import { isMissing } from '../../runtime/opencode/errors'
import { captureRuntime } from '../../runtime/runtime-guard'
import { type MultiRunMembership, readMultiRunMembership } from '../../sessions/attempts/membership'
import type { MultiRunGroup, MultiRunMember } from '../../sessions/attempts/run-index'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { listSessionsIn } from '../../sessions/lists/session-queries'
import { archiveSessions } from '../../sessions/operations/session-lifecycle'
import { listRunsToStop } from '../../sessions/operations/stop-runs'
import { readGitLocation, readWorktreeBootstrap } from '../../sessions/worktrees/worktree-server'

/** Why the worktree of an attempt stays. */
export type WorktreeHold = 'holdsMore' | 'inUse' | 'failed'

export type KeptLane = {
  /** Sessions that could not be archived. */
  failedIds: string[]
  leftWorktrees: { directory: string; why: WorktreeHold }[]
}

/** Somebody has put it into the archive, such as another device that keeps another one. */
export class KeptGoneError extends Error {}

/** Where the state of a session's worktree is kept for a month. */
export const snapshotRefOf = (runKey: string, sessionId: string) => `refs/morvalen/runs/${runKey.replace(/[^\w-]/g, '-')}/${sessionId}`

/** Its own, and all that worked for it. */
export function listSessionsOfAttempt(sessionId: string): string[] {
  return listFamily(useGlobalSessions.getState().entityById, sessionId).map(({ id }) => id)
}

/** Archives all other attempts, and removes the worktrees that were made for them. Rejects when there is nothing to keep. */
export async function keepLane(run: MultiRunGroup, keptId: string): Promise<KeptLane> {
  const runtime = captureRuntime()
  const members = [...run.lanes, ...run.fusions]
  const kept = members.find(({ sessionId }) => sessionId === keptId)
  const fresh = kept && (await opencodeClient.getSession(keptId, kept.session.directory))
  if (!fresh || fresh.time.archived) throw new KeptGoneError('The attempt to keep is no longer there')
  // One that came back from the archive left its files behind with its worktree.
  const hasLostFiles =
    kept.membership.hasOwnWorktree === true && !(await findOwnWorktree(fresh.directory, kept.membership).catch(passIfGone))
  const keeping = { runKey: run.key, keptId, hasLostFiles }
  const result: KeptLane = { failedIds: [], leftWorktrees: [] }
  for (const member of members) {
    if (member.sessionId === keptId) continue
    runtime.assertCurrent()
    await retire(member, keeping, result).catch((error: unknown) => {
      runtime.assertCurrent()
      if (error instanceof KeptGoneError) throw error
      console.warn('An attempt could not be put away:', error)
      result.failedIds.push(member.sessionId)
    })
  }
  return result
}

async function retire(
  { sessionId, session: { directory } }: MultiRunMember,
  { runKey, keptId, hasLostFiles }: { runKey: string; keptId: string; hasLostFiles: boolean },
  result: KeptLane,
): Promise<void> {
  // Another window may have taken the session out of the run, or given it back to the user.
  const session = await opencodeClient.getSession(sessionId, directory).catch((error: unknown) => {
    if (isMissing(error)) return null
    throw error
  })
  const membership = session && readMultiRunMembership(session)
  if (membership?.group.id !== runKey) return
  const ids = listSessionsOfAttempt(sessionId)
  const running = listRunsToStop(ids)
  const { archivedIds, isKeptGone } = await archiveSessions(ids, { keptId })
  if (isKeptGone) throw new KeptGoneError('The attempt to keep is in the archive by now')
  if (!archivedIds.includes(sessionId)) return void result.failedIds.push(sessionId)
  // Only now: had another device been faster, it would be the one to go on.
  const stopping = Promise.all(running.map((id) => opencodeClient.abortSession(id, directory)))
  const remove = async () => {
    const own = await findOwnWorktree(directory, membership)
    if (!own) return null
    return hasLostFiles ? ('holdsMore' as const) : removeOwnWorktree(directory, own, snapshotRefOf(runKey, sessionId))
  }
  const why = await stopping
    .then(() => (membership.hasOwnWorktree ? remove().catch(passIfGone) : null))
    .catch((error: unknown) => {
      console.warn('The worktree of an attempt could not be removed:', error)
      return 'failed' as const
    })
  if (why && membership.hasOwnWorktree) result.leftWorktrees.push({ directory, why })
}

/** Another device that keeps an attempt may have removed the worktree first. */
function passIfGone(error: unknown): null {
  if ((error as { status?: unknown }).status === 404) return null
  throw error
}

/** What git ignores is lost with a worktree. That is fine for whole folders, such as installed packages. */
function canBeKeptAsCommit({
  ignored,
  unsavedCount,
  commands,
  submoduleCommits,
  hasInnerChanges,
  waitingPick,
}: WorktreeGitStatus): boolean {
  const hasIgnoredFiles = ignored.count > ignored.paths.length || ignored.paths.some((path) => !path.endsWith('/'))
  return !hasIgnoredFiles && !hasInnerChanges && !waitingPick && unsavedCount + commands.length + submoduleCommits === 0
}

type OwnWorktree = { worktreeRoot: string; ownBranch: string }

/** The worktree that was made for an attempt. Null once it works elsewhere: what is around it then was not made for it. */
async function findOwnWorktree(directory: string, { groupSlug }: MultiRunMembership): Promise<OwnWorktree | null> {
  // The project may be a folder in its repository.
  const { worktreeRoot } = await readGitLocation(directory)
  const ownBranch = (await readWorktreeBootstrap(worktreeRoot))?.ownBranch
  return ownBranch?.split('/').includes(groupSlug) ? { worktreeRoot, ownBranch } : null
}

/** What was committed or changed in it can still be found under the ref. Null: it is gone. */
async function removeOwnWorktree(directory: string, { worktreeRoot, ownBranch }: OwnWorktree, ref: string): Promise<WorktreeHold | null> {
  if (listSessionsIn(worktreeRoot).length > 0) return 'inUse'
  const project = findProjectForPath(directory)
  const status = await getWorktreeStatus(worktreeRoot)
  if (!project) return 'failed'
  if (!canBeKeptAsCommit(status)) return 'holdsMore'
  await snapshotWorktree(worktreeRoot, ref)
  await removeWorktree(
    project,
    { path: worktreeRoot },
    // The agent, or the user, may have gone to a branch that was there before.
    { deleteLocalBranch: status.branch === ownBranch, deleteOwnBranch: true, state: status.state },
  )
  const { currentDirectory, setDirectory } = useDirectoryStore.getState()
  if (isPathWithin(currentDirectory, worktreeRoot)) setDirectory(project.path)
  return null
}
