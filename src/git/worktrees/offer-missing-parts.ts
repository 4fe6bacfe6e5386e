import { formatList } from '../../i18n/format-list'
import { byCount } from '../../i18n/plural-forms'
import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { toast } from '../../ui/toast'
import { findPrimaryRemote } from '../identities/choose-identity'
import { getCheckoutParts } from '../identities/identities-api'
import { runTransfer } from '../network/run-transfer'
import { getGitRemotes } from '../../sessions/worktrees/read-remotes'
import { waitForWorktreeBootstrap } from '../../sessions/worktrees/follow-bootstrap'

type Offer = { paths: string[]; hasLarge: boolean; fetch?: () => Promise<unknown> }

/** By worktree. Attempts begin in several at once, for which one notice speaks. */
const offers = new Map<string, Offer>()

registerRuntimeReset('caches', () => offers.clear())

/**
 * Git leaves the folders of submodules empty in a new worktree. They may come from anywhere, so nothing is fetched before the user
 * says so. The project's own setup commands may have brought them already. Large files are missing where nobody could sign in.
 */
export async function offerMissingParts(directory: string): Promise<void> {
  const runtime = captureRuntime()
  await waitForWorktreeBootstrap(directory, 'setup')
  const [{ parts, bringsLarge }, remotes] = await Promise.all([getCheckoutParts(directory), getGitRemotes(directory)])
  const missing = parts.filter((part) => part.missing > 0 && (part.kind === 'submodule' || bringsLarge))
  if (missing.length === 0 || !runtime.isCurrent()) return
  const remote = findPrimaryRemote(remotes, null)
  const from = remote && { remote: remote.name, endpoint: remote.fetch }
  const fetch = from ? () => runTransfer(directory, { operation: 'hydrate', from }) : undefined
  const paths = missing.map(({ path }) => path ?? translateNow('gitView.hydration.kind.lfs'))
  offers.set(directory, { paths, hasLarge: missing.some(({ kind }) => kind === 'lfs'), fetch })

  const offered = [...offers.values()]
  const fetchers = offered.flatMap((offer) => offer.fetch ?? [])
  const fetchThem = async () => {
    offers.clear()
    // One by one, as each may have a question.
    for (const fetchNext of fetchers) if (runtime.isCurrent()) await fetchNext()
  }
  const text = offered.some(({ hasLarge }) => hasLarge)
    ? byCount(offered.length, 'missingParts', 'missingPartsOfSeveral')
    : byCount(offered.length, 'emptySubmodules', 'emptySubmodulesOfSeveral')
  toast.info(translateNow(`session.newWorktree.toast.${text}`, { count: offered.length }), {
    id: 'missing-parts',
    description: formatList([...new Set(offered.flatMap(({ paths }) => paths))]),
    duration: 20_000,
    action:
      fetchers.length > 0
        ? { label: translateNow('session.newWorktree.toast.fetchSubmodules'), onClick: () => void fetchThem() }
        : undefined,
    onDismiss: () => offers.clear(),
  })
}
