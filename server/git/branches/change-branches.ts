import type { CheckoutRequest } from '../../../src/contract/git-changes'
import type { Checkout } from '../checkout'
import { requireCommit } from '../history/log'
import { runChange } from '../run/change-checkout'
import { refuseOverwriting } from '../run/overwriting'
import { askGit } from '../run/run-git'
import { requireBranchName } from './branches'

export async function createBranch({ root }: Checkout, name: string, startPoint = 'HEAD'): Promise<void> {
  await requireCommit(root, startPoint)
  await runChange(root, ['branch', '--no-track', '--', await requireBranchName(root, name), startPoint])
}

export async function renameBranch({ root }: Checkout, oldName: string, newName: string): Promise<void> {
  await runChange(root, ['branch', '--move', '--', await requireBranchName(root, oldName), await requireBranchName(root, newName)])
}

export async function deleteBranch({ root }: Checkout, branch: string, isForced: boolean): Promise<void> {
  await runChange(root, ['branch', '--delete', ...(isForced ? ['--force'] : []), '--', await requireBranchName(root, branch)])
}

export async function checkOut({ root }: Checkout, request: CheckoutRequest, signal: AbortSignal): Promise<void> {
  const switchTo = async (tree: string, ...args: string[]) => {
    await refuseOverwriting(root, { tree, changes: `HEAD..${tree}` })
    await runChange(root, ['switch', ...args], { signal })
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
