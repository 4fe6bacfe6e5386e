import type { CheckoutRequest } from '../../../src/contract/git-changes'
import type { Checkout } from '../checkout'
import { readBranchBase } from '../history/comparisons'
import { requireCommit } from '../history/log'
import { readCurrentBranch } from '../repository'
import { runChange } from '../run/change-checkout'
import { refuseOverwriting } from '../run/overwriting'
import { askGit } from '../run/run-git'
import { requireSeen } from '../worktrees/unseen-programs'
import { findRemoteBranch } from '../worktrees/worktree-source'
import { freeBranchName, requireBranchName } from './branches'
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
  checkout: Checkout,
  request: CheckoutRequest,
  signal: AbortSignal,
  readVariables: () => Promise<string[]>,
): Promise<void> {
  const { root } = checkout
  const digest = 'digest' in request ? request.digest : undefined
  const switchTo = async (tree: string, ...args: string[]) => {
    const strangeWork = await requireSeen(root, tree, digest, readVariables)
    await refuseOverwriting(root, { tree, changes: `HEAD..${tree}` })
    await runChange(root, ['switch', ...args], { signal })
    const branch = strangeWork && (await readCurrentBranch(root))
    if (branch && branch !== 'HEAD') await noteStrangeWork(root, branch, strangeWork)
  }
  if ('hash' in request) {
    const hash = await requireCommit(root, request.hash)
    return switchTo(hash, '--detach', hash)
  }
  if ('newBranch' in request) {
    const name = await requireBranchName(root, request.newBranch)
    const strangeWork = await findStrangeWork(root, 'HEAD')
    await runChange(root, ['switch', '--no-track', '--create', name], { signal })
    if (strangeWork) await noteBegunFrom(root, name, strangeWork)
    return
  }
  const branch = await requireBranchName(root, request.branch)
  const remoteBranch = await findRemoteBranch(root, branch)
  if (!remoteBranch) return switchTo(`refs/heads/${branch}`, '--no-guess', branch)
  const place = `refs/${branch}`
  const { name, isNew } = await findOwnBranch(checkout, place, remoteBranch.branch)
  return isNew ? switchTo(place, '--create', name, '--track', place) : switchTo(`refs/heads/${name}`, '--no-guess', name)
}

/** The branch here that stands for one of a remote. What was merely begun from that, and so follows it, is other work. */
async function findOwnBranch(checkout: Checkout, place: string, wanted: string): Promise<{ name: string; isNew: boolean }> {
  const format = '--format=%(refname:lstrip=2)%00%(upstream)'
  const lines = (await askGit(checkout.root, ['for-each-ref', format, 'refs/heads'])).split('\n').filter(Boolean)
  const followed = new Map(lines.map((line) => line.split('\0') as [string, string]))
  const followers = [...followed.keys()].filter((name) => followed.get(name) === place)
  if (followers.includes(wanted)) return { name: wanted, isNew: false }
  const bases = await Promise.all(followers.map(async (name) => (await readBranchBase(checkout, name)).base ?? ''))
  const meant = followers.filter((_name, index) => {
    const base = bases[index]!
    return place !== `refs/remotes/${base.replace(/^(refs\/)?remotes\//, '')}` && followed.get(base) !== place
  })
  if (meant.length === 1) return { name: meant[0]!, isNew: false }
  const isFree = followed.get(wanted) === ''
  return isFree ? { name: wanted, isNew: false } : { name: freeBranchName(wanted, [...followed.keys()]), isNew: true }
}
