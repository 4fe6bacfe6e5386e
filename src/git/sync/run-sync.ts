/*
 * Starts the transfers of a directory. A place is first completed with the endpoint that the known
 * remotes have for it, and without one no transfer begins. Transfers that change files ask about
 * working sessions first, while pushes and fetches go straight to `runTransfer`. A push names its
 * commit, so what is sent is settled here and not left to whatever is checked out later. Replacing
 * a remote branch and removing a remote both need a confirmation.
 */
import type { GitRemote, Transfer, TransferTarget } from '../../contract/git-network'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { askBesideSessions } from '../ask-beside-sessions'
import { isTransferring, loadRemotes, runTransfer } from '../network/run-transfer'
import { placeOf } from '../network/transfer-texts'
import { removeGitRemote } from '../network/transfers-api'
import { useTransfersStore } from '../network/transfers-store'
import { untilRefreshed } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { askForTargets } from './ask-for-targets'
import { isToBeFollowed, withEndpoint, type Place, type SyncTargets } from './sync-plan'

/**
 * Both stores are read under the normalized path, so callers may pass a path as they have it.
 */
const remotesOf = (directory: string) => useTransfersStore.getState().remotes.get(normalizePath(directory)) ?? []
const statusOf = (directory: string) => useGitStore.getState().directories.get(normalizePath(directory))?.status

/** These transfers change files: an agent at work in the folder would lose its ground. */
async function runOverFiles(directory: string, target: TransferTarget): Promise<void> {
  // Taken before the question, which can stay open while the runtime is switched. An answer that
  // comes after that starts nothing.
  const runtime = captureRuntime()
  // A directory with a running transfer is left alone before the user is asked anything.
  if (isTransferring(normalizePath(directory))) return
  if ((await askBesideSessions(directory)) && runtime.isCurrent()) await runTransfer(directory, target)
}

export async function syncBranch(directory: string, branch: string, targets: SyncTargets): Promise<void> {
  // Without a `from` of its own, a sync pulls from the place it pushes to. A remote can have
  // different endpoints for fetching and pushing, so each side is looked up for its own direction.
  const from = withEndpoint(targets.from ?? targets.to, 'fetch', remotesOf(directory))
  const to = withEndpoint(targets.to, 'push', remotesOf(directory))
  if (from && to) await runOverFiles(directory, { operation: 'sync', branch, from, to })
}

export async function pullBranch(directory: string, branch: string, place: Place): Promise<void> {
  const from = withEndpoint(place, 'fetch', remotesOf(directory))
  if (from) await runOverFiles(directory, { operation: 'pull', branch, from })
}

/**
 * Up to the last commit that the window shows, or to one that was just made; `before` is the status without it. A branch that follows
 * nothing of its own yet follows what it is pushed to. Answers whether it is there.
 */
export async function pushBranch(directory: string, place: Place, made?: string, before = statusOf(directory)): Promise<boolean> {
  const to = withEndpoint(place, 'push', remotesOf(directory))
  // Used for the first target and, when no commit was handed in, again after the refresh. `made`
  // goes before the commit of the status, which may not know the new one yet.
  const describe = (status = before): TransferTarget | null => {
    const commit = made ?? status?.commit
    if (!status || !commit || !to) return null
    return { operation: 'push', branch: status.current, commit, to, ...(isToBeFollowed(status) && { configureUpstream: true }) }
  }
  const target = describe()
  if (!target) return false
  if (!made) {
    // The first target lets the transfer show as under way from the click on, and the callback
    // settles what is really sent.
    return runTransfer(directory, target, async () => {
      // Whoever has just committed or pulled means that, too: the window is about to show it.
      await untilRefreshed(directory)
      const now = statusOf(directory)
      // Asked on `idea` at commit `before`, a refresh that shows `idea` at `after` sends `after`.
      // If it shows another branch, the commit of that one must not go to this place, so the first
      // target stands.
      return (now?.current === before?.current && describe(now)) || target
    })
  }
  if (!isTransferring(normalizePath(directory))) return runTransfer(directory, target)
  // The commit exists by now although nothing was pushed. Without the warning the user could take
  // it for sent.
  toast.warning(translateNow('gitView.publish.commitKept'))
  return false
}

/** Asks first where the branch goes. */
export async function publishElsewhere(directory: string, refusedBy?: string): Promise<void> {
  const chosen = await askForTargets(directory, { action: 'push', refusedBy })
  if (chosen) await pushBranch(directory, chosen.to)
}

/**
 * A fetch leaves the files of the folder as they are, so it needs no question about working
 * sessions.
 */
export function fetchRemote(directory: string, { name, fetch }: GitRemote): Promise<boolean> {
  return runTransfer(directory, { operation: 'fetch', from: { remote: name, endpoint: fetch } })
}

/** After a rebase the remote has only what the branch was before. */
export async function replaceOnRemote(directory: string, { target, error }: Transfer): Promise<void> {
  const status = statusOf(directory)
  // Replacing needs the commit that the remote reported with the failure, and the branch of that
  // transfer must still be checked out. Otherwise the commit of some other branch would be sent
  // there.
  if (!('branch' in target) || !error?.remoteCommit || !status?.commit || status.current !== target.branch) return
  // A failed pull names only where it pulled from, so that is the place to replace. A push or a
  // sync has a `to`.
  const place = target.operation === 'pull' ? target.from : target.to
  const to = withEndpoint(place, 'push', remotesOf(directory))
  const names = { to: placeOf(place), branch: target.branch }
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.transfer.replaceTitle', names),
    message: translateNow('gitView.transfer.replaceMessage', names),
    action: translateNow('gitView.transfer.replaceConfirm'),
    destructive: true,
  })
  if (!isMeant || !to) return
  // The lease holds the commit that the remote had when the transfer failed. If somebody has
  // pushed there since, the push is refused instead of dropping their commits.
  await runTransfer(directory, { operation: 'push', branch: target.branch, commit: status.commit, to, forceWithLease: error.remoteCommit })
}

export async function removeRemote(directory: string, { name, fetch }: GitRemote): Promise<void> {
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.header.removeRemoteTitle', { name }),
    message: translateNow('gitView.header.removeRemoteMessage', { address: fetch.displayUrl }),
    action: translateNow('gitView.header.removeRemoteConfirm'),
    destructive: true,
  })
  if (!isMeant) return
  // A failure ends in a toast and goes no further, so the remotes are read again either way.
  await removeGitRemote(directory, name).catch((error: Error) => {
    toast.failure(translateNow('gitView.header.removeRemoteFailed'), error)
  })
  await loadRemotes(normalizePath(directory))
}
