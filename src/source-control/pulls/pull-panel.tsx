import { useState, type ReactNode } from 'react'
import { useRepository } from '../../git/view/use-repository'
import { useProjectRepository } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { branchKey, useBranchPull, useBranchPulls } from '../../shell/branch-pulls'
import type { SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { HostObstacle } from '../data/host-obstacle'
import { placeOfItem, useHostPlace } from '../data/host-place'
import { readItemLink, readLinearLink } from '../items/item-links'
import { ItemView } from '../items/item-view'
import { LinkedLinearIssue } from '../linear/linked-linear-issue'
import { refreshBranchPulls } from './follow-branch-pulls'
import { NewPullForm } from './new-pull-form'

/** The pull request of the branch that the chat works on, or the way to one. In a tab of its own: what a link led to. */
export function PullPanel({ directory, tab, visible }: SurfacePlace) {
  const { t } = useI18n()
  const { repository, hasNone } = useProjectRepository(directory, visible)
  const issue = readLinearLink(tab.targetPath ?? '')
  if (issue) return <LinkedLinearIssue {...issue} />
  if (hasNone) return <Placeholder icon="git-pull-request" title={t('gitView.pr.noRepository')}>{t('gitView.pr.noRepositoryHint')}</Placeholder>
  if (tab.targetPath) return <LinkedItem directory={repository} url={tab.targetPath} />
  return <BranchPanel key={repository} directory={repository} visible={visible} />
}

function LinkedItem({ directory, url }: { directory: string; url: string }) {
  const place = useHostPlace(directory)
  const link = readItemLink(url)
  if (place.state !== 'ready' || !link) return <HostObstacle place={place} />
  const { kind, number } = link
  return (
    <ScrollableOverlay outerClassName="h-full min-h-0" preventOverscroll disableHorizontal>
      <ItemView item={{ kind, number, url }} context={placeOfItem(place.context, link)} directory={directory} />
    </ScrollableOverlay>
  )
}

function BranchPanel({ directory, visible }: { directory: string; visible: boolean }) {
  const { t } = useI18n()
  const { status, statusError } = useRepository(directory, visible)
  const place = useHostPlace(directory)
  const branch = status && status.current !== 'HEAD' ? status.current : null
  const pull = useBranchPull(place.state === 'ready' ? directory : null, branch)
  const problem = useBranchPulls(({ problems }) => (branch ? problems[branchKey({ directory, branch })] : undefined))
  const [isNewWanted, setNewWanted] = useState(false)

  if (place.state !== 'ready') return <HostObstacle place={place} />
  const { context, remote } = place
  const { provider } = context
  if (!status && statusError) return <Placeholder isFailure title={t('gitView.pr.statusUnavailable', { provider })}>{statusError}</Placeholder>
  if (!status) return <Placeholder isBusy title={t('references.picker.loading')} />
  if (!branch) return <Placeholder icon="git-pull-request" title={t('gitView.pr.noBranch')}>{t('gitView.pr.noBranchHint', { provider })}</Placeholder>
  if (pull === undefined) {
    if (problem) return <LoadFailure title={t('gitView.pr.statusUnavailable', { provider })} onTryAgain={() => refreshBranchPulls(directory)}>{problem}</LoadFailure>
    return <Placeholder isBusy title={t('references.picker.loading')} />
  }
  const form = <NewPullForm key={branch} {...{ directory, status, context, remote }} />
  const isEnded = pull !== null && pull.state !== 'open'
  let content: ReactNode = form
  if (pull) {
    content = (
      <>
        {isEnded && (
          <div className="border-b p-4">
            {isNewWanted ? form : <Button variant="outline" size="sm" onClick={() => setNewWanted(true)}><Icon name="add" />{t('gitView.pr.another')}</Button>}
          </div>
        )}
        <ItemView
          key={`${pull.owner}/${pull.repo}#${pull.number}`}
          item={{ kind: 'pull', number: pull.number }}
          context={placeOfItem(context, pull)}
          directory={directory}
        />
      </>
    )
  }
  return <ScrollableOverlay outerClassName="h-full min-h-0" preventOverscroll disableHorizontal>{content}</ScrollableOverlay>
}
