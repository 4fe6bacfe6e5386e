/*
 * Turns branch requests into git commands, after names and commits have gone through
 * `requireBranchName` and `requireCommit`. A checkout takes one of three ways: to a detached
 * commit, to a local branch, or to a local branch that follows a remote one.
 */
import type { CheckoutRequest } from '../../src/contract/git-changes'
import { runChange } from './change-checkout'
import type { Checkout } from './checkout'
import { requireBranchName } from './branches'
import { requireCommit } from './log'
import { askGit } from './run-git'

export async function createBranch({ root }: Checkout, name: string, startPoint = 'HEAD'): Promise<void> {
  await requireCommit(root, startPoint)
  // Without `--no-track`, a start such as `origin/main` could become the upstream of the new
  // branch.
  await runChange(root, ['branch', '--no-track', '--', await requireBranchName(root, name), startPoint])
}

export async function renameBranch({ root }: Checkout, oldName: string, newName: string): Promise<void> {
  await runChange(root, ['branch', '--move', '--', await requireBranchName(root, oldName), await requireBranchName(root, newName)])
}

export async function deleteBranch({ root }: Checkout, branch: string, isForced: boolean): Promise<void> {
  await runChange(root, ['branch', '--delete', ...(isForced ? ['--force'] : []), '--', await requireBranchName(root, branch)])
}

export async function checkOut({ root }: Checkout, request: CheckoutRequest, signal: AbortSignal): Promise<void> {
  if ('hash' in request) {
    await runChange(root, ['switch', '--detach', await requireCommit(root, request.hash)], { signal })
    return
  }
  const branch = await requireBranchName(root, request.branch)
  const remoteBranch = /^remotes\/([^/]+\/.+)$/.exec(branch)?.[1]
  if (!remoteBranch) {
    // `--no-guess` stops git from making a new branch out of a remote one with the same name.
    await runChange(root, ['switch', '--no-guess', branch], { signal })
    return
  }
  // For `remotes/origin/topic` this looks for a local branch whose upstream is
  // `refs/remotes/origin/topic`. If there is one, it is switched to, whatever its name; otherwise
  // `--track` makes one.
  const follower = (await askGit(root, ['for-each-ref', '--format=%(refname)%00%(upstream)', 'refs/heads']))
    .split('\n').find((line) => line.endsWith(`\0refs/remotes/${remoteBranch}`))?.split('\0')[0]?.replace('refs/heads/', '')
  await runChange(root, ['switch', ...(follower ? ['--no-guess', follower] : ['--track', remoteBranch])], { signal })
}
