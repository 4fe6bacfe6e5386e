import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { isVSCodeWebView } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useUIStore } from '../../shell/ui-store'
import type { PullLinksProps } from '../../source-control/items/pull-links'
import { IconButton } from '../../ui/icon-button'
import { showWalkthroughOf } from '../walkthrough/walkthrough-choices-store'
import { comparePull } from './compared-pull-store'

/** Lead from a pull request to its changes in the review, where they can be commented on, and to a tour through them. */
export function PullLinks({ directory, ...pull }: PullLinksProps) {
  const { t } = useI18n()
  // As for its button at the edge of the window.
  const hasWalkthrough = !useUIStore((state) => state.isMobile) && !isVSCodeWebView()
  const open = (mode: 'diff' | 'walkthrough') => {
    const { openContextPanelTab, closeMainSurfaces } = useUIStore.getState()
    const panel = normalizePath(getChatDirectory()) || normalizePath(directory)
    closeMainSurfaces()
    openContextPanelTab(panel, {
      mode, targetPath: null, targetDirectory: normalizePath(directory) === panel ? null : directory, ...(mode === 'diff' && { diffScope: 'pr', stagedDiff: false }),
    })
  }
  const review = () => {
    comparePull(directory, pull)
    open('diff')
  }
  const explain = () => {
    const { context, number, headSha } = pull
    showWalkthroughOf(directory, { kind: 'pull', context, number, headSha })
    open('walkthrough')
  }
  return (
    <>
      <IconButton icon="arrow-left-right" label={t('diffView.pull.review')} className="size-6 pointer-coarse:size-touch" iconClassName="size-3.5" onClick={review} />
      {hasWalkthrough && <IconButton icon="route" label={t('walkthrough.action.open')} className="size-6 pointer-coarse:size-touch" iconClassName="size-3.5" onClick={explain} />}
    </>
  )
}
