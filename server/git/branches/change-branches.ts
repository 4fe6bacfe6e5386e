import type { CheckoutRequest } from '../../../src/contract/git-changes'
import type { Checkout } from '../checkout'
import { requireCommit } from '../history/log'
import { readCurrentBranch } from '../repository'
import { runChange } from '../run/change-checkout'
import { refuseOverwriting } from '../run/overwriting'
import { askGit } from '../run/run-git'
import { requireSeen } from '../worktrees/unseen-programs'
import { requireBranchName } from './branches'
import { findStrangeWork, noteBegunFrom, noteStrangeWork } from './strange-work'

export async function createBranch({ root }: Checkout, name: string, startPoint = 'HEAD'): Promise<void> {
  await requireCommit(root, startPoint)
  const strangeWork = await findStrangeWork(root, startPoint)
  await runChange(root, ['branch', '--no-track', '--', await requireBranchName(root, name), startPoint])
  if (strangeWork) await noteBegunFrom(root, name, strangeWork)
}

export async function renameBranch({ root }: Checkout, oldName: string, newName: string): Promise<void> {
  await runChange(root, ['branch', '--move', '--', await requireBranchName(root, oldName), await requireBranchName(root, newName)])
}

export async function deleteBranch({ root }: Checkout, branch: string, isForced: boolean): Promise<void> {
  await runChange(root, ['branch', '--delete', ...(isForced ? ['--force'] : []), '--', await requireBranchName(root, branch)])
}

/** `readVariables`: the names of those that the sessions in this checkout get. */
export async function checkOut(
  { root }: Checkout,
  request: CheckoutRequest,
  signal: AbortSignal,
  readVariables: () => Promise<string[]>,
): Promise<void> {
  const switchTo = async (tree: string, ...args: string[]) => {
    const strangeWork = await requireSeen(root, tree, request.digest, readVariables)
    await refuseOverwriting(root, { tree, changes: `HEAD..${tree}` })
    await runChange(root, ['switch', ...args], { signal })
    const branch = strangeWork && (await readCurrentBranch(root))
    if (branch && branch !== 'HEAD') await noteStrangeWork(root, branch, strangeWork)
  }
  if ('hash' in request) {
    const hash = await requireCommit(root, request.hash)
    return switchTo(hash, '--detach', hash)
  }
  const branch = await requireBranchName(root, request.branch)
  const remoteBranch = /^remotes\/([^/]+\/.+)$/.exec(branch)?.[1]
  const follower =
    remoteBranch &&
    (await askGit(root, ['for-each-ref', '--format=%(refname)%00%(upstream)', 'refs/heads']))
      .split('\n')
      .find((line) => line.endsWith(`\0refs/remotes/${remoteBranch}`))
      ?.split('\0')[0]
      ?.replace('refs/heads/', '')
  if (remoteBranch && !follower) return switchTo(`refs/remotes/${remoteBranch}`, '--track', remoteBranch)
  const name = follower ?? branch
  return switchTo(`refs/heads/${name}`, '--no-guess', name)
}
