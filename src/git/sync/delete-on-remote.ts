/*
 * Deletes a branch on a remote in two steps: a plan that holds the commit the branch is known to
 * have, and the transfer that carries it out. A plan that can't be made throws a translated
 * message, while a busy directory ends in a toast instead of a second transfer.
 */
import type { TransferTarget } from '../../contract/git-network'
import { translateNow } from '../../i18n/translate-now'
import { toast } from '../../ui/toast'
import { getGitBranches } from '../api/branches-api'
import { isTransferring, runTransfer } from '../network/run-transfer'
import { getGitRemotes } from '../../sessions/worktrees/read-remotes'
import { findTracked, withEndpoint } from './sync-plan'

type Deletion = Extract<TransferTarget, { operation: 'delete' }>

/** To be read before anybody decides: whatever is pushed there later is not meant. */
export async function planDeletionOnRemote(directory: string, tracking: string): Promise<Deletion> {
  const [remotes, { branches }] = await Promise.all([getGitRemotes(directory), getGitBranches(directory)])
  const tracked = findTracked(tracking, remotes)
  const to = tracked && withEndpoint(tracked, 'push', remotes)
  // For a tracking name of `origin/idea` the key is `remotes/origin/idea`. Without an entry there
  // is no commit to name, and the plan fails below.
  const commit = branches[`remotes/${tracking}`]?.commit
  // Checked before the general failure, so that a read-only remote gets its own message.
  if (remotes.some(({ name, isReadOnly }) => isReadOnly && name === to?.remote)) throw new Error(translateNow('gitView.publish.readOnly'))
  if (!to || !commit) throw new Error(translateNow('gitView.transfer.failed.delete', { to: tracking }))
  return { operation: 'delete', to, commit }
}

/** Tells by itself how it ends. */
export async function deleteOnRemote(directory: string, target: Deletion): Promise<void> {
  if (!isTransferring(directory)) {
    await runTransfer(directory, target)
    return
  }
  const to = `${target.to.remote}/${target.to.branch}`
  toast.error(translateNow('gitView.transfer.failed.delete', { to }), { description: translateNow('gitView.transfer.busy') })
}
