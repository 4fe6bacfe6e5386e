import { gatherFromWorktree } from '../../chat/composer/content/gather-from-worktree'
import { leavePickFolder } from '../../git/merging/leave-pick-folder'
import { getWorktreeStatus, isWorktreeSafeToRemove, removeWorktree, type WorktreeGitStatus } from '../../git/worktrees/remove-worktree'
import { worktreeDisplayName } from '../../git/worktrees/worktree-names'
import { translateNow as t } from '../../i18n/translate-now'
import { hasErrorCode } from '../../lib/error-code'
import { formatPathForDisplay, isPathWithin, normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { setDraftBootstrapPendingDirectory, setNewSessionDraftTarget } from '../../sessions/drafts/session-draft'
import { isArchived } from '../../sessions/lists/session-lists'
import { listKnownSessions, listSessionsIn } from '../../sessions/lists/session-queries'
import { archiveSessions } from '../../sessions/operations/session-lifecycle'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { WorktreeMetadata } from '../../sessions/worktrees/worktree-records'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { isChangedMeanwhile } from '../../ui/dialogs/ask-before-loss'
import { toast } from '../../ui/toast'
import { reportBatch } from '../session-tree-removal'
import { askQuestion, type WorktreeRemoval } from './question-store'

/** Worktrees that are being looked at before they go without a question. */
const checkedPaths = new Set<string>()

/** Names the sessions that work there. `skipIfSafe`: one with nothing to lose goes at once, with its branch. */
export async function requestWorktreeRemoval(worktree: WorktreeMetadata, { skipIfSafe = false } = {}): Promise<void> {
  const path = normalizePath(worktree.path)
  const describe = () => ({ worktree, sessions: listSessionsIn(path) })
  const ask = () => askQuestion({ kind: 'worktree', ...describe() })
  if (!skipIfSafe) return ask()

  if (checkedPaths.has(path)) return
  checkedPaths.add(path)
  const runtime = captureRuntime()
  try {
    const status = await getWorktreeStatus(path).catch(() => null)
    if (!runtime.isCurrent()) return
    const removal = describe()
    const isAtWork = removal.sessions.some(({ id }) => useSessionStatusStore.getState().activeSessionIds.has(id))
    if (!status || !isWorktreeSafeToRemove(status) || isAtWork) ask()
    else await removeWorktreeInBackground(removal, { deleteLocalBranch: true, state: status.state, onlyIfIdle: true })
  } finally {
    checkedPaths.delete(path)
  }
}

/** What the removal of a worktree would cost. `status` is null when it could not be read. `mergedCommit`: the last that its pull request has merged. */
export function listRemovalWarnings(
  status: WorktreeGitStatus | null,
  removal: { deleteLocalBranch: boolean; deletedOnRemote?: string; mergedCommit?: string; isAtWork: boolean },
) {
  const isMerged = Boolean(status?.commit) && status?.commit === removal.mergedCommit
  const warnings = [
    ['unchecked', !status],
    ['uncommitted', status?.isDirty],
    ['unsaved', status?.unsavedCount],
    ['submodules', status?.submoduleCommits],
    ['halfway', status?.waitingPick],
    ['ignored', status?.ignored.count],
    ['detached', status?.branch === null && status.ownCommits !== 0],
    ['unpushed', removal.deleteLocalBranch && status?.ownCommits !== 0 && !isMerged],
    // Others may have pushed there since.
    ['everywhere', removal.deleteLocalBranch && removal.deletedOnRemote && !(isMerged && status?.behind === 0)],
    ['atWork', removal.isAtWork],
    ['commands', status?.commands.length],
  ] as const
  return warnings.flatMap(([warning, holds]) => (holds ? [warning] : []))
}

/** The branch of the remote that is only this one's copy: after a renaming, another name there may be somebody else's. */
export function findOwnRemoteBranch({ branch, upstream }: WorktreeGitStatus): string | undefined {
  return upstream && upstream.slice(upstream.indexOf('/') + 1) === branch ? upstream : undefined
}

/**
 * Its sessions are archived once it is gone, and not otherwise. One toast follows it from beginning to end. When something was
 * written in it since its `state` was read, it stays, and the user is asked anew.
 */
export async function removeWorktreeInBackground(
  removal: WorktreeRemoval,
  {
    deletedOnRemote,
    pickDirectory,
    ...options
  }: {
    deleteLocalBranch: boolean
    deletedOnRemote?: string
    state: string | null
    /** Nobody was asked. */
    onlyIfIdle?: true
    /** Where its commits wait halfway to another branch. That folder goes, too. */
    pickDirectory?: string
  },
): Promise<void> {
  const { worktree, sessions } = removal
  const name = worktreeDisplayName(worktree)
  const id = toast.loading(t('sessions.sidebar.sessionDialogs.worktree.removingTitle', { name }))
  const runtime = captureRuntime()
  // Once it is gone, nobody knows any more which project its folders belonged to.
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const findPlace = (directory: string) => {
    return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, directory)
  }
  const findOwner = (directory: string) => findPlace(directory)?.project
  const place = findPlace(worktree.path)
  const owner = place?.project.path ?? ''
  // Of a bare repository's own folder nothing can be asked. Elsewhere the project may be a folder that the branch there now lacks.
  const isApart = place?.kind === 'worktree' && !isPathWithin(owner, worktree.projectDirectory)
  const projectPath = normalizePath((isApart && owner) || worktree.projectDirectory || owner)
  let hasBegun = false
  try {
    const remote = deletedOnRemote ? await import('../../git/sync/delete-on-remote') : null
    const deletion = await remote?.planDeletionOnRemote(projectPath, deletedOnRemote!)
    // Another server may have a worktree of its own at this path.
    runtime.assertCurrent()
    if (pickDirectory) await leavePickFolder(pickDirectory, projectPath)
    hasBegun = true
    const end = await removeWorktree({ path: projectPath }, worktree, { ...options, sessions: sessions.map((session) => session.id) })
    if (deletion) void remote!.deleteOnRemote(projectPath, deletion)
    leaveRemovedWorktree(normalizePath(worktree.path), findOwner)
    await gatherFromWorktree(normalizePath(worktree.path), availableWorktreesByProject)
    // Some may have been moved elsewhere since the user was asked. What the server has archived by now this window has yet to leave.
    const archived = listKnownSessions().filter(isArchived)
    const left = new Set([...listSessionsIn(worktree.path), ...archived].map(({ id }) => id))
    const archive = await archiveSessions(
      sessions.flatMap(({ id }) => (left.has(id) ? id : [])),
      { expectedRuntimeKey: runtime.runtimeKey },
    )
    const path = formatPathForDisplay(worktree.path, useDirectoryStore.getState().homeDirectory)
    const description = t(`sessions.sidebar.sessionDialogs.worktree.${end === 'leftFiles' ? 'leftFiles' : 'removed'}`, { path })
    toast.success(t('sessions.sidebar.sessionDialogs.worktree.removedTitle', { name }), { id, description })
    reportBatch('archive', [], archive.failedIds, t)
  } catch (error) {
    // It goes on there, and is seen by whoever comes back.
    if (hasBegun && hasErrorCode(error, 'server-changed')) return toast.dismiss(id)
    if (isChangedMeanwhile(error)) {
      toast.dismiss(id)
      return askQuestion({ kind: 'worktree', worktree, sessions: listSessionsIn(worktree.path), hasChanged: true })
    }
    const description = explainFailure(error, t('sessions.sidebar.dialogs.deleteResult.tryAgain'))
    toast.error(t('sessions.sidebar.sessionDialogs.worktree.errorRemoveTitle', { name }), { id, description })
  }
}

/** Whatever of the window was in the worktree goes on in its project. */
function leaveRemovedWorktree(path: string, findOwner: (directory: string) => ProjectRecord | undefined): void {
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  const drafted = draft.open && isPathWithin(draft.directoryOverride, path) && findOwner(draft.directoryOverride!)
  if (drafted) {
    setDraftBootstrapPendingDirectory(null)
    setNewSessionDraftTarget({ projectId: drafted.id, directoryOverride: drafted.path })
  }
  const { currentDirectory, setDirectory } = useDirectoryStore.getState()
  const shown = isPathWithin(currentDirectory, path) && findOwner(currentDirectory)
  if (shown) setDirectory(shown.path)
}
