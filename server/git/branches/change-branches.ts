import type { CheckoutRequest } from '../../../src/contract/git-changes'
import type { Checkout } from '../checkout'
import { requireCommit } from '../history/log'
import { requireBranch } from '../history/merging'
import { followRemote } from '../network/remotes'
import { findCommit, readCurrentBranch } from '../repository'
import { gitFailure, runChange, tryReplacingFiles } from '../run/change-checkout'
import { refuseOverwriting } from '../run/overwriting'
import { requireSeen } from '../worktrees/unseen-programs'
import { findRemoteBranch } from '../worktrees/worktree-source'
import { freeBranchName, requireBranchName } from './branches'
import { readLocalBranches, wasBegunFrom, type RemoteBranchName } from './push-place'
import { findStrangeWork, noteBegunFrom, noteStrangeWork } from './strange-work'

export async function createBranch({ root }: Checkout, name: string, startPoint = 'HEAD'): Promise<void> {
  await requireCommit(root, startPoint)
  const strangeWork = await findStrangeWork(root, startPoint)
  await runChange(root, ['branch', '--no-track', '--', await requireBranchName(root, name), startPoint])
  if (strangeWork) await noteBegunFrom(root, name, strangeWork)
}

export async function renameBranch(checkout: Checkout, oldName: string, newName: string): Promise<void> {
  const { root } = checkout
  const followed = (await readLocalBranches(checkout)).get(oldName)?.followed
  await runChange(root, ['branch', '--move', '--', await requireBranchName(root, oldName), await requireBranchName(root, newName)])
  // That of a new worktree follows one of its own name before it is pushed. Nobody has to learn the name that it had until then.
  const isPushed = followed?.branch !== oldName || (await findCommit(root, `refs/remotes/${followed.remote}/${oldName}`))
  if (!isPushed) await followRemote(root, newName, { remote: followed.remote, branch: newName })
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
    await runSwitch(checkout, args, signal)
    const branch = strangeWork && (await readCurrentBranch(root))
    if (branch && branch !== 'HEAD') await noteStrangeWork(root, branch, strangeWork)
  }
  if ('hash' in request) {
    const hash = await requireCommit(root, request.hash)
    return switchTo(hash, '--detach', hash)
  }
  if ('newBranch' in request) {
    const name = await requireBranchName(root, request.newBranch)
    await requireBranch(checkout, request.current)
    const strangeWork = await findStrangeWork(root, 'HEAD')
    await runSwitch(checkout, ['--no-track', '--create', name], signal)
    if (strangeWork) await noteBegunFrom(root, name, strangeWork)
    return
  }
  const branch = await requireBranchName(root, request.branch)
  const remoteBranch = await findRemoteBranch(root, branch)
  if (!remoteBranch) return switchTo(`refs/heads/${branch}`, '--no-guess', branch)
  const place = `refs/${branch}`
  const { name, isNew } = await findOwnBranch(checkout, remoteBranch)
  if (!isNew) return switchTo(`refs/heads/${name}`, '--no-guess', name)
  if (name === remoteBranch.branch) return switchTo(place, '--create', name, '--track', place)
  // Begun at the mere commit, it stands for the branch there in spite of its name.
  await switchTo(place, '--no-track', '--create', name, await requireCommit(root, place))
  await followRemote(root, name, remoteBranch)
}

/** Git fails with a hook that runs after the switch, as that of Git LFS where this is missing. The branch is checked out all the same. */
async function runSwitch(checkout: Checkout, args: readonly string[], signal: AbortSignal): Promise<void> {
  const result = await tryReplacingFiles(checkout, ['switch', ...args], signal)
  if (!result.isFine && !/^(Switched to|Already on|HEAD is now at) /m.test(result.messages)) throw gitFailure(result, signal)
}

/** The branch here that stands for one of a remote. What was merely begun from that, and so follows it, is other work. */
async function findOwnBranch(checkout: Checkout, place: RemoteBranchName): Promise<{ name: string; isNew: boolean }> {
  const branches = await readLocalBranches(checkout)
  const wanted = place.branch
  const followers = [...branches].flatMap(([name, { followed }]) =>
    followed?.remote === place.remote && followed.branch === place.branch ? name : [],
  )
  if (followers.includes(wanted)) return { name: wanted, isNew: false }
  const wereBegun = await Promise.all(followers.map((name) => wasBegunFrom(checkout, name, place)))
  const meant = followers.filter((_name, index) => !wereBegun[index])
  if (meant.length === 1) return { name: meant[0]!, isNew: false }
  const isFree = branches.has(wanted) && !branches.get(wanted)!.followed
  return isFree ? { name: wanted, isNew: false } : { name: freeBranchName(wanted, [...branches.keys()]), isNew: true }
}
