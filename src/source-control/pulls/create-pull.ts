import { peekBinding, reloadBinding } from '../../accounts/repository-bindings'
import { instanceKey, type HostRepository, type SourceControlContext } from '../../contract/source-control'
import { itemStatesSchema, type ItemStatesRequest } from '../../contract/trackers'
import { isTransferring, loadRemotes } from '../../git/network/run-transfer'
import { useGitStore } from '../../git/state/git-store'
import { askForTargets } from '../../git/sync/ask-for-targets'
import { pushBranch } from '../../git/sync/run-sync'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { branchKey, pullLabel, useBranchPulls } from '../../shell/branch-pulls'
import { openExternalLink } from '../../ui/external-link'
import { toast } from '../../ui/toast'
import { act } from '../data/act'
import { contextOf, isSameRepository, placeOfItem } from '../data/host-place'
import { findBranchPull, refreshBranchPulls } from './follow-branch-pulls'
import { forgetPullTexts } from './pull-texts'

export type NewPull = {
  /** Where its texts are kept. */
  key: string
  directory: string
  branch: string
  /** Where the branch lies, or will lie, and under which name. */
  remote: string
  context: SourceControlContext
  head: string
  target: HostRepository
  base: string
  title: string
  body: string
  isDraft: boolean
  /** The branch, or some of its commits, are only here. */
  needsPush: boolean
}

export type PullPlace = Pick<NewPull, 'remote' | 'head' | 'context'>

/** For a branch that could go to several remotes. Null: the user has changed their mind, or nothing there can be offered to `target`. */
export async function choosePullPlace(directory: string, target: SourceControlContext): Promise<PullPlace | null> {
  const chosen = (await askForTargets(directory, { action: 'push' }))?.to
  if (!chosen) return null
  // The remote may be new.
  await reloadBinding(normalizePath(directory))
  const hosted = peekBinding(directory)?.hosted.find(({ remote }) => remote === chosen.remote)
  const context = hosted && contextOf(hosted)
  if (context && instanceKey(context) === instanceKey(target)) return { remote: chosen.remote, head: chosen.branch, context }
  toast.error(translateNow('gitView.pr.toast.otherHost', { remote: chosen.remote, repository: `${target.owner}/${target.repo}` }))
  return null
}

/**
 * Publishes the branch where that is needed, and creates the pull request. All of it is what it was at the click, wherever the user looks
 * meanwhile, and how it ended is told there. Answers whether it is there.
 */
export async function createPull(pull: NewPull): Promise<boolean> {
  const { key, directory, branch, remote, context, target, head, base, title, body, isDraft, needsPush } = pull
  const runtime = captureRuntime()
  if (needsPush) {
    if (isTransferring(normalizePath(directory))) {
      toast.info(translateNow('gitView.pr.toast.gitBusy'))
      return false
    }
    await loadRemotes(normalizePath(directory))
    if (runtime.isCurrent() && useGitStore.getState().directories.get(normalizePath(directory))?.status?.current !== branch) {
      toast.info(translateNow('gitView.pr.toast.branchChanged', { branch }))
      return false
    }
    // A push that fails says so itself.
    if (!runtime.isCurrent() || !(await pushBranch(directory, { remote, branch: head })) || !runtime.isCurrent()) return false
  }
  const tell = ({ number, url }: { number: number; url?: string }) => {
    forgetPullTexts(key)
    const action = url ? { label: translateNow('common.open'), onClick: () => void openExternalLink(url) } : undefined
    toast.success(translateNow('gitView.pr.toast.prCreated', { reference: pullLabel({ provider: context.provider, number }) }), { action })
    return true
  }
  const former = useBranchPulls.getState().pulls[branchKey({ directory, branch })]?.pull
  try {
    const made = await act(placeOfItem(context, target), {
      type: 'create-pull',
      title: title.trim(),
      body,
      base,
      head,
      draft: isDraft,
      ...(!isSameRepository(target, context) && { headRepo: { owner: context.owner, repo: context.repo } }),
    })
    refreshBranchPulls(directory)
    if (made.replayed && (await hasEnded(placeOfItem(context, target), made.number))) {
      const reference = pullLabel({ provider: context.provider, number: made.number })
      toast.info(translateNow('gitView.pr.toast.ended', { reference }), { description: translateNow('gitView.pr.toast.endedHint') })
      return false
    }
    return tell(made)
  } catch (error) {
    if (!runtime.isCurrent()) return false
    const found = await findBranchPull({ directory: normalizePath(directory), branch })
    // Where the host has refused it, what is there by now is somebody else's. Else only the answer was lost.
    const isRefused = error instanceof ServerCallError && error.status >= 400 && error.status < 500
    if (!isRefused && found?.state === 'open' && found.url !== former?.url) return tell(found)
    const hasLooked = !useBranchPulls.getState().problems[branchKey({ directory, branch })]
    if (isRefused || hasLooked) toast.failure(translateNow('gitView.pr.toast.createPrFailed', { provider: context.provider }), error)
    else {
      toast.warning(translateNow('gitView.pr.toast.createUnknown', { provider: context.provider }), {
        description: translateNow('gitView.pr.toast.createUnknownHint'),
      })
    }
    return false
  }
}

/** Merged or closed. What can't be found out counts as open. */
async function hasEnded(context: SourceControlContext, number: number): Promise<boolean> {
  const body: ItemStatesRequest = { items: [{ ...context, kind: 'pull', number }], isFresh: true }
  const answer = await callServer('/api/source-control/item-states', itemStatesSchema, { method: 'POST', body }).catch(() => null)
  const state = answer?.states[0]?.state
  return state !== undefined && state !== 'open'
}
