import type { CheckoutRequest } from '../../../src/contract/git-changes'
import { HttpFailure } from '../../http/failure'
import { gitFailure, runChange, tryChange } from '../changes/change-checkout'
import type { Checkout } from '../checkout'
import { requireCommit } from '../history/log'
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
  if ('hash' in request) {
    await switchTo(root, ['--detach', await requireCommit(root, request.hash)], signal)
    return
  }
  const branch = await requireBranchName(root, request.branch)
  const remoteBranch = /^remotes\/([^/]+\/.+)$/.exec(branch)?.[1]
  if (!remoteBranch) {
    await switchTo(root, ['--no-guess', branch], signal)
    return
  }
  const follower = (await askGit(root, ['for-each-ref', '--format=%(refname)%00%(upstream)', 'refs/heads']))
    .split('\n').find((line) => line.endsWith(`\0refs/remotes/${remoteBranch}`))?.split('\0')[0]?.replace('refs/heads/', '')
  await switchTo(root, follower ? ['--no-guess', follower] : ['--track', remoteBranch], signal)
}

/** Unless it is told not to, git writes over files that it ignores, such as local settings. */
async function switchTo(root: string, args: string[], signal: AbortSignal): Promise<void> {
  const result = await tryChange(root, ['switch', '--no-overwrite-ignore', ...args], { signal })
  if (result.isFine) return
  const failure = gitFailure(result, signal)
  const inTheWay = [...result.messages.matchAll(/^\t(.+)$/gm)].map(([, path = '']) => path)
  const hasIgnored = inTheWay.length > 0 && (await askGit(root, ['ls-files', '--others', '--ignored', '--exclude-standard', '--', ...inTheWay]))
  // Those are no changes, which could be committed or taken back. Only their owner can move them.
  throw hasIgnored ? new HttpFailure(409, failure.message) : failure
}
