/*
 * Starts a move of a session tree from the interface and reports its result in a toast. A request
 * names an existing worktree, a project folder or a quick move into a new worktree; each ends in
 * moveSessionTree, which does the moving and the way back. For a quick move the worktree is made
 * as part of that call, together with the function that removes it again. Errors from any of these
 * steps come back to startSessionTreeMove, which turns them into a message.
 */
import { getGitStatus } from '../../../git/api/repository-api'
import { readCurrentBranchName } from '../../../git/state/read-branch'
import { createProjectWorktree } from '../../../git/worktrees/create-worktree'
import { findProjectForPath } from '../../../git/worktrees/draft-worktree'
import { removeWorktree } from '../../../git/worktrees/remove-worktree'
import { generateWorktreeName } from '../../../git/worktrees/worktree-names'
import { translateNow as t } from '../../../i18n/translate-now'
import { pathBaseName } from '../../../lib/paths'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { describeFailure } from '../../../sessions/describe-failure'
import { resolveSessionDirectory } from '../../../sync/session-records'
import { projectSetupCommandsFor } from '../../../sessions/projects/project-setup'
import { waitForWorktreeBootstrap } from '../../../sessions/worktrees/follow-bootstrap'
import { folderInWorktree, type WorktreeMetadata } from '../../../sessions/worktrees/worktree-records'
import { toast } from '../../../ui/toast'
import { isMovingTreeAtWork } from '../descendants'
import {
  moveSessionTree,
  moveSessionTreeToWorktree,
  SessionAtWorkError,
  SessionMoveOutcomeUnknownError,
  type SessionMovePreparation,
  type SessionTree,
} from './move-session-tree'

export type SessionMoveRequest = { root: SessionRecord } & (
  | { kind: 'existing'; destination: WorktreeMetadata }
  | { kind: 'project'; projectDirectory: string }
  | { kind: 'quick' }
)

/** Tells in a toast how it went. */
export async function startSessionTreeMove(request: SessionMoveRequest): Promise<void> {
  const { root, kind } = request
  const sourceDirectory = resolveSessionDirectory(root)
  // Without a known folder there is nothing to move from, and no toast appears.
  if (!sourceDirectory) return
  const tellBusy = () => void toast.info(t('sessions.sidebar.session.moveToWorktree.tooltipBusy'))
  // A subagent may have begun while the menu was open.
  if (isMovingTreeAtWork(root)) return tellBusy()
  try {
    await move({ root, sourceDirectory }, request)
    const done = t(`sessions.sidebar.session.moveToWorktree.${kind === 'quick' ? 'success' : 'existingSuccess'}`)
    // Asks about the old folder, after the move: uncommitted changes stay there. hasChanges
    // answers false when the status can't be read, so a finished move is never reported as failed
    // on its account.
    if (await hasChanges(sourceDirectory)) {
      const description = t('sessions.sidebar.session.moveToWorktree.changesStay', { folder: pathBaseName(sourceDirectory) })
      toast.warning(done, { description })
    } else toast.success(done)
  } catch (error) {
    // The same answer as above, for an agent that began while the destination was being prepared.
    if (error instanceof SessionAtWorkError) return tellBusy()
    toast.error(t(`sessions.sidebar.session.moveToWorktree.${kind === 'quick' ? 'failed' : 'existingFailed'}`), {
      description:
        error instanceof SessionMoveOutcomeUnknownError
          ? t('sessions.sidebar.session.moveToWorktree.outcomeUnknown')
          : describeFailure(error),
    })
  }
}

async function hasChanges(directory: string): Promise<boolean> {
  // What can't be read, a chat's folder for instance, has nothing to leave behind.
  return getGitStatus(directory).then(
    ({ isClean }) => !isClean,
    () => false,
  )
}

function move(tree: SessionTree, request: SessionMoveRequest): Promise<string> {
  if (request.kind === 'existing') return moveSessionTreeToWorktree(tree, request.destination)
  // Null metadata unties the sessions from their worktree. There is no onMoveFailure, as the
  // folder wasn't made for this move.
  if (request.kind === 'project') return moveSessionTree(tree, async () => ({ directory: request.projectDirectory, metadata: null }))
  // Runs only once the sessions are marked as pending, so a second request for them fails before
  // it makes another worktree.
  return moveSessionTree(tree, () => prepareNewWorktree(tree.sourceDirectory))
}

/** The new worktree begins at the branch that the session works on. */
async function prepareNewWorktree(sourceDirectory: string): Promise<SessionMovePreparation> {
  const project = findProjectForPath(sourceDirectory)
  if (!project) throw new Error('Unable to resolve worktree project')
  const [branch, setupCommands] = await Promise.all([readCurrentBranchName(sourceDirectory), projectSetupCommandsFor(project)])
  const options = { preferredName: generateWorktreeName(), startRef: branch ?? undefined, setupCommands }
  const worktree = await createProjectWorktree(project, options)
  // Used twice: here if the checkout fails, and by moveSessionTree if the move does. The local
  // branch goes too.
  const remove = () => removeWorktree(project, worktree, { deleteLocalBranch: true })
  try {
    await waitForWorktreeBootstrap(worktree.path, 'checkout')
  } catch (error) {
    // Until this function returns, moveSessionTree has no onMoveFailure to call, so the removal
    // happens here. Its own failure is swallowed to let the bootstrap error reach the toast.
    await remove().catch(() => {})
    throw error
  }
  return { directory: folderInWorktree(worktree), metadata: { ...worktree, worktreeStatus: 'ready' }, onMoveFailure: remove }
}
