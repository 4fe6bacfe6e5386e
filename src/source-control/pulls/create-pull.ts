import type { HostRepository, SourceControlContext } from '../../contract/source-control'
import { loadRemotes } from '../../git/network/run-transfer'
import { pushBranch } from '../../git/sync/run-sync'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { openExternalLink } from '../../ui/external-link'
import { toast } from '../../ui/toast'
import { act } from '../data/act'
import { placeOfItem } from '../data/host-place'
import { refreshBranchPulls } from './follow-branch-pulls'
import { forgetPullTexts } from './pull-texts'

export type NewPull = {
  /** Where its texts are kept. */
  key: string
  directory: string
  remote: string
  context: SourceControlContext
  target: HostRepository
  head: string
  base: string
  title: string
  body: string
  isDraft: boolean
  /** The branch, or some of its commits, are only here. */
  needsPush: boolean
}

/**
 * Publishes the branch where that is needed, and creates the pull request. All of it is what it was at the click, wherever the user looks
 * meanwhile, and how it ended is told there.
 */
export async function createPull(pull: NewPull): Promise<void> {
  const { key, directory, remote, context, target, head, base, title, body, isDraft, needsPush } = pull
  const runtime = captureRuntime()
  if (needsPush) {
    await loadRemotes(normalizePath(directory))
    // A push that fails says so itself.
    if (!runtime.isCurrent() || !(await pushBranch(directory, { remote, branch: head })) || !runtime.isCurrent()) return
  }
  try {
    const isElsewhere = target.owner !== context.owner || target.repo !== context.repo
    const { number, url } = await act(placeOfItem(context, target), {
      type: 'create-pull', title: title.trim(), body, base, head, draft: isDraft,
      ...(isElsewhere && { headRepo: { owner: context.owner, repo: context.repo } }),
    })
    forgetPullTexts(key)
    const action = url ? { label: translateNow('common.open'), onClick: () => void openExternalLink(url) } : undefined
    toast.success(translateNow('gitView.pr.toast.prCreated', { reference: `${context.provider === 'gitlab' ? '!' : '#'}${number}` }), { action })
  } catch (error) {
    toast.failure(translateNow('gitView.pr.toast.createPrFailed', { provider: context.provider }), error)
  } finally {
    // Also after a failure: it may be there all the same.
    refreshBranchPulls(directory)
  }
}
