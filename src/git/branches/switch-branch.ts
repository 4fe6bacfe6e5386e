import { looseCommitsSchema } from '../../contract/git-history'
import { byCount } from '../../i18n/plural-forms'
import { translateNow } from '../../i18n/translate-now'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { checkoutBranch, checkoutCommit, checkoutNewBranch, renameBranch } from '../api/branches-api'
import { askBesideSessions } from '../ask-beside-sessions'
import { untilRefreshed } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { currentBranchOf } from '../state/read-branch'
import { changeBranchSwitch, nameTarget, useBranchSwitchStore } from './branch-switch-store'
import { noteRecentBranch } from './recent-branches'

/**
 * Checks out a branch, one of a remote (`remotes/...`) or the commit of a hash. Shows it at once, and takes it back with git's own
 * words if that fails. `directory` is a normalised path.
 */
export async function switchBranch(directory: string, target: string, { isCommit = false } = {}): Promise<void> {
  const runtime = captureRuntime()
  if (useBranchSwitchStore.getState().switches.has(directory)) return
  changeBranchSwitch(directory, { target, isCommit, isBlocked: false })
  try {
    if (!(await mayLeave(directory)) || !runtime.isCurrent()) return
    const checkOut = isCommit ? checkoutCommit : checkoutBranch
    const isDone = await checkOut(directory, target).then(
      () => true,
      async (error: unknown) => {
        if (!(error instanceof ServerCallError) || error.code !== 'programs-unseen') throw error
        const { askAboutUnseen } = await import('../worktrees/withheld-parts')
        const digest = await askAboutUnseen(error)
        if (digest === null || !runtime.isCurrent()) return false
        await checkOut(directory, target, digest)
        return true
      },
    )
    if (!isDone) return
    await untilRefreshed(directory)
    // A branch of a remote has another name here.
    const branch = runtime.isCurrent() && currentBranchOf(useGitStore.getState().directories.get(directory))
    if (branch) noteRecentBranch(directory, branch)
    if (isCommit) toast.success(translateNow('gitView.history.actions.detachedHead', { hash: nameTarget({ target, isCommit }) }))
  } catch (error) {
    if (error instanceof ServerCallError && error.code === 'uncommitted-changes' && runtime.isCurrent()) {
      changeBranchSwitch(directory, { target, isCommit, isBlocked: true, inTheWay: listInTheWay(error.message) })
    } else toast.failure(translateNow('gitView.branch.switchFailed', { branch: nameTarget({ target, isCommit }) }), error)
  } finally {
    if (runtime.isCurrent() && !useBranchSwitchStore.getState().switches.get(directory)?.isBlocked) changeBranchSwitch(directory, null)
  }
}

/** Git lists them one a line, indented. Of thousands only the last ones arrive here, without the heading. */
function listInTheWay(message: string): string[] {
  return /^[^\t].*:\n\t/.test(message) ? [...message.matchAll(/^\t(.+)$/gm)].map(([, path]) => path!) : []
}

async function mayLeave(directory: string): Promise<boolean> {
  if (!(await askBesideSessions(directory))) return false
  const { count } = await callServer('/api/git/loose-commits', looseCommitsSchema, { directory })
  return (
    count === 0 ||
    confirmQuestion.ask({
      title: translateNow('gitView.branch.looseTitle'),
      message: translateNow(byCount(count, 'gitView.branch.looseMessageSingle', 'gitView.branch.looseMessage'), { count }),
      action: translateNow('gitView.branch.looseConfirm'),
      destructive: true,
    })
  )
}

/** Begins at the commit that is checked out, so no file changes. Answers whether it succeeded. */
export async function createAndSwitch(directory: string, name: string): Promise<boolean> {
  const runtime = captureRuntime()
  changeBranchSwitch(directory, { target: name, isBlocked: false })
  try {
    const { branch, status } = useGitStore.getState().directories.get(directory) ?? {}
    // Before the first commit there is nothing that a second branch could begin at.
    if (branch && status?.commit === null) await renameBranch(directory, branch, name)
    else await checkoutNewBranch(directory, name, branch)
    if (runtime.isCurrent()) noteRecentBranch(directory, name)
    await untilRefreshed(directory)
    return true
  } catch (error) {
    toast.failure(translateNow('gitView.branch.createFailed'), error)
    return false
  } finally {
    if (runtime.isCurrent()) changeBranchSwitch(directory, null)
  }
}
