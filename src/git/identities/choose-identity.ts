import { globalIdentityId, type GitIdentity, type SeenRemote } from '../../contract/git-identities'
import type { GitRemote } from '../../contract/git-network'
import { formatList } from '../../i18n/format-list'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { reloadBinding, showBinding } from '../../accounts/repository-bindings'
import { toast } from '../../ui/toast'
import { loadRemotes } from '../network/run-transfer'
import { getGitRemotes } from '../../sessions/worktrees/read-remotes'
import { useTransfersStore } from '../network/transfers-store'
import { findTracked } from '../sync/sync-plan'
import { putRepositoryIdentity } from './identities-api'

export function seenRemote({ name, fetch, push }: GitRemote): SeenRemote {
  return { name, fetch: fetch.fingerprint, push: push.fingerprint }
}

/** The remote that an identity is chosen for. Others at the same host go with it. */
export function findPrimaryRemote(remotes: readonly GitRemote[], tracking: string | null): GitRemote | null {
  const name = findTracked(tracking, remotes)?.remote ?? 'origin'
  return remotes.find((remote) => remote.name === name) ?? remotes[0] ?? null
}

/** Null: the machine's own name and sign-in. Never rejects: the user is told. */
export async function chooseIdentity(directory: string, identity: GitIdentity | null, tracking: string | null): Promise<void> {
  const runtime = captureRuntime()
  try {
    // Without them only the author would change, and the next push would go out as somebody else.
    const remotes = useTransfersStore.getState().remotes.get(directory) ?? (await getGitRemotes(directory))
    runtime.assertCurrent()
    const remote = findPrimaryRemote(remotes, tracking)
    const { binding, released } = await putRepositoryIdentity(directory, identity?.id ?? globalIdentityId, remote && seenRemote(remote))
    if (!runtime.isCurrent()) return
    showBinding(binding)
    // The button shows the rest.
    if (released.length > 0) toast.warning(translateNow('gitView.toast.releasedRemotes', { remotes: formatList(released) }))
  } catch (error) {
    if (runtime.isCurrent()) toast.failure(translateNow('gitView.toast.applyIdentityFailed'), error)
  }
  if (runtime.isCurrent()) await readRemotesAgain(directory)
}

/** After another choice of who signs in, or one that was refused because a remote leads elsewhere by now. */
export async function readRemotesAgain(directory: string): Promise<void> {
  await Promise.all([loadRemotes(normalizePath(directory)), reloadBinding(normalizePath(directory))])
}
