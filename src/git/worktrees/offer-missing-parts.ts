import { formatList } from '../../i18n/format-list'
import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { toast } from '../../ui/toast'
import { findPrimaryRemote } from '../identities/choose-identity'
import { getCheckoutParts } from '../identities/identities-api'
import { runTransfer } from '../network/run-transfer'
import { getGitRemotes } from '../../sessions/worktrees/read-remotes'
import { waitForWorktreeSetup } from './worktree-setup'

/**
 * Git leaves the folders of submodules empty in a new worktree. They may come from anywhere, so nothing is fetched before the user
 * says so. The project's own setup commands may have brought them already.
 */
export async function offerMissingParts(directory: string): Promise<void> {
  const runtime = captureRuntime()
  await waitForWorktreeSetup(directory)
  const [{ parts }, remotes] = await Promise.all([getCheckoutParts(directory), getGitRemotes(directory)])
  const missing = parts.filter((part) => part.kind === 'submodule' && part.missing > 0)
  if (missing.length === 0 || !runtime.isCurrent()) return
  const remote = findPrimaryRemote(remotes, null)
  const fetchThem = () => {
    if (remote && runtime.isCurrent())
      void runTransfer(directory, { operation: 'hydrate', from: { remote: remote.name, endpoint: remote.fetch } })
  }
  toast.info(translateNow('session.newWorktree.toast.emptySubmodules'), {
    description: formatList(missing.flatMap(({ path }) => path ?? [])),
    duration: 20_000,
    action: remote ? { label: translateNow('session.newWorktree.toast.fetchSubmodules'), onClick: fetchThem } : undefined,
  })
}
