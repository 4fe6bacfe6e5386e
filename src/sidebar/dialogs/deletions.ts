/*
 * Decides whether a request to delete sessions or a worktree needs a question, and carries out
 * what doesn't. Requests come in through takeDeletionRequest: sessions go by the user's setting, a
 * worktree by its git status and by whether its sessions are at work. The functions that do the
 * deleting can also be called directly, without that decision. A worktree's removal keeps a fixed
 * order: remove it, move the window out of it, then archive its sessions.
 */
import { findProjectForPath } from '../../git/quick-worktree'
import { getWorktreeStatus, isWorktreeSafeToRemove, removeWorktree, type WorktreeGitStatus } from '../../git/remove-worktree'
import { worktreeDisplayName } from '../../git/worktree-names'
import { translateNow as t } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { setDraftBootstrapPendingDirectory, setNewSessionDraftTarget } from '../../sessions/drafts/session-draft'
import { archiveSessions, deleteSessions } from '../../sessions/operations/session-lifecycle'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { WorktreeMetadata } from '../../sessions/worktrees/worktree-records'
import { useUIStore } from '../../shell/ui-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { toast, type ToastOptions } from '../../ui/toast'
import { describeFailureOf, reportBatch } from '../session-tree-removal'
import type { DeletionRequest } from './dialog-requests'

/** Worktrees that are being looked at before they go without a question. */
const checkedPaths = new Set<string>()

/** Carries out what needs no question, and calls `ask` for the rest. */
export async function takeDeletionRequest(request: DeletionRequest, ask: (request: DeletionRequest) => void): Promise<void> {
  const { mode = 'session', worktree, sessions } = request
  if (mode === 'session') {
    if (sessions.length === 0) return
    return useUIStore.getState().showDeletionDialog ? ask(request) : void (await deleteRequestedSessions(request))
  }
  // The setting for session questions has no say here. Without a worktree record there is nothing
  // to check, so that asks too.
  if (!request.skipDialogIfSafe || !worktree) return ask(request)

  const path = normalizePath(worktree.path)
  if (checkedPaths.has(path)) return
  // The path stays taken through the removal as well, which is awaited below, so a repeated
  // request is dropped until that has ended.
  checkedPaths.add(path)
  const runtime = captureRuntime()
  try {
    // A status that can't be read becomes null and leads to a question instead of an error.
    const status = await getWorktreeStatus(path).catch(() => null)
    // After a switch of runtime the status belongs to the former one, so the request ends with
    // neither question nor removal.
    if (!runtime.isCurrent()) return
    // Read after the wait, so a session that began work meanwhile still counts.
    const isAtWork = sessions.some(({ id }) => useSessionStatusStore.getState().activeSessionIds.has(id))
    if (isWorktreeSafeToRemove(status) && !isAtWork) await removeWorktreeInBackground(worktree, sessions, { deleteLocalBranch: true })
    else ask(request)
  } finally {
    checkedPaths.delete(path)
  }
}

/** Answers whether any session is gone. `options` go to the toast that says so. */
export async function deleteRequestedSessions({ sessions, dateLabel }: DeletionRequest, options?: ToastOptions): Promise<boolean> {
  const { deletedIds, failedIds } = await deleteSessions(sessions.map(({ id }) => id))
  if (sessions.length > 1) {
    const count = failedIds.length
    // A count of failures takes the place of the date: 1 failed out of 3 picks
    // 'singleFailedToDelete', 2 pick 'manyFailedToDelete'.
    const description = count > 0
      ? t(`sessions.sidebar.dialogs.deleteResult.${count === 1 ? 'single' : 'many'}FailedToDelete`, { count })
      : dateLabel && t('sessions.sidebar.dialogs.deleteResult.removedFromDate', { dateLabel })
    reportBatch('delete', deletedIds, failedIds, t, { ...options, description })
  } else if (deletedIds.length > 0) toast.success(t('sessions.sidebar.session.delete.success'), options)
  else toast.error(t('sessions.sidebar.session.delete.error'), { description: describeFailureOf(failedIds, t) })
  return deletedIds.length > 0
}

/** What the removal of a worktree would cost. `status` is null when it could not be read. */
export function listRemovalWarnings(status: WorktreeGitStatus | null, removal: { deleteLocalBranch: boolean; isAtWork: boolean }) {
  // An unread status makes this false, as undefined is not 0. Being behind the upstream loses
  // nothing and isn't looked at.
  const isPushed = Boolean(status?.upstream) && status?.ahead === 0
  const warnings = [
    ['unchecked', !status],
    ['uncommitted', status?.isDirty],
    ['ignored', status?.ignored.count],
    ['detached', status?.branch === null],
    ['unpushed', removal.deleteLocalBranch && !isPushed],
    ['atWork', removal.isAtWork],
  ] as const
  return warnings.flatMap(([warning, holds]) => (holds ? [warning] : []))
}

/** Its sessions are archived once it is gone, and not otherwise. One toast follows it from beginning to end. */
export async function removeWorktreeInBackground(
  worktree: WorktreeMetadata,
  sessions: DeletionRequest['sessions'],
  { deleteLocalBranch }: { deleteLocalBranch: boolean },
): Promise<void> {
  const name = worktreeDisplayName(worktree)
  const id = toast.loading(t('sessions.sidebar.sessionDialogs.worktree.removingTitle', { name }))
  // Taken before the first wait, so archiveSessions is given the runtime in which the removal
  // began.
  const { runtimeKey } = captureRuntime()
  // An empty project directory falls through to the project found for the worktree's path. If no
  // project is known for the result, its id is made from the path, such as 'path:/harbor'.
  const projectPath = normalizePath(worktree.projectDirectory) || findProjectForPath(worktree.path)?.path || ''
  const project = { id: findProjectForPath(projectPath)?.id ?? `path:${projectPath}`, path: projectPath }
  try {
    // A rejection here jumps to the catch, so the window stays where it is and no session is
    // archived.
    await removeWorktree(project, worktree, { deleteLocalBranch })
    leaveRemovedWorktree(normalizePath(worktree.path), project)
    const archive = await archiveSessions(sessions.map((session) => session.id), { expectedRuntimeKey: runtimeKey })
    const description = t('sessions.sidebar.sessionDialogs.worktree.removed')
    toast.success(t('sessions.sidebar.sessionDialogs.worktree.removedTitle', { name }), { id, description })
    reportBatch('archive', [], archive.failedIds, t)
  } catch (error) {
    // An Error with an empty message, or a thrown value that is no Error, gets the general advice
    // instead.
    const description = (error instanceof Error && error.message) || t('sessions.sidebar.dialogs.deleteResult.tryAgain')
    toast.error(t('sessions.sidebar.sessionDialogs.worktree.errorRemoveTitle', { name }), { id, description })
  }
}

/** Whatever of the window was in the worktree goes on in its project. */
function leaveRemovedWorktree(path: string, project: { id: string; path: string }): void {
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  if (draft.open && normalizePath(draft.directoryOverride) === path) {
    setDraftBootstrapPendingDirectory(null)
    setNewSessionDraftTarget({ projectId: project.id, directoryOverride: project.path })
  }
  const { currentDirectory, setDirectory } = useDirectoryStore.getState()
  if (normalizePath(currentDirectory) === path) setDirectory(project.path)
}
