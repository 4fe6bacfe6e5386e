/*
 * Leads from a pull request into the review panel or the walkthrough panel. For a review the pull
 * request is stored as the compared one of its folder and marked as awaited before the diff panel
 * is opened; a file link sets the file to go to before that. The walkthrough button takes another
 * path and leaves the compared pull request as it was. The panels take their data from these
 * stores, so the writes have to come before the opening.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { isVSCodeWebView } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useUIStore } from '../../shell/ui-store'
import type { PullFileLinkProps, PullLinksProps } from '../../source-control/items/pull-links'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { LinkButton } from '../../ui/link-button'
import { goToFile, readingListOf } from '../reading-store'
import { showWalkthroughOf } from '../walkthrough/walkthrough-choices-store'
import { awaitPull, comparePull } from './compared-pull-store'

/** Lead from a pull request to its changes in the review, where they can be commented on, and to a tour through them. */
export function PullLinks({ directory, ...pull }: PullLinksProps) {
  const { t } = useI18n()
  // As for its button at the edge of the window.
  const hasWalkthrough = !useUIStore((state) => state.isMobile) && !isVSCodeWebView()
  const explain = () => {
    // `pull` holds all remaining props, so the three fields that name the pull request are picked
    // out of it.
    const { context, number, headSha } = pull
    showWalkthroughOf(directory, { kind: 'pull', context, number, headSha })
    openPanel(directory, 'walkthrough')
  }
  return (
    <>
      <Button variant="outline" size="xs" className="pointer-coarse:h-touch" onClick={() => review(directory, pull)}>
        {t('diffView.pull.review')}
      </Button>
      {hasWalkthrough && (
        <IconButton
          icon="route"
          label={t('walkthrough.action.open')}
          className="size-6 pointer-coarse:size-touch"
          iconClassName="size-3.5"
          onClick={explain}
        />
      )}
    </>
  )
}

export function PullFileLink({ directory, path, children, context, number, headSha }: PullFileLinkProps) {
  // Built from the three fields alone, as the other props belong to the link and not to the pull
  // request.
  const pull = { context, number, headSha }
  const open = () => {
    // The reading list is found by folder and pull request, including `headSha`, so the file is
    // set for just this state of the changes.
    goToFile(readingListOf(directory, 'pr', { kind: 'pull', ...pull }), path)
    review(directory, pull)
  }
  return (
    <LinkButton isAlone className="max-w-full font-normal text-muted-foreground hover:text-foreground" onClick={open}>
      {children}
    </LinkButton>
  )
}

/**
 * The choice is stored first, then the wait for it, and the panel comes last, so a diff view that
 * mounts on opening finds both in place. Extra fields in `pull` do no harm: comparePull keeps only
 * `context`, `number` and `headSha`.
 */
function review(directory: string, pull: Omit<PullLinksProps, 'directory'>): void {
  comparePull(directory, pull)
  awaitPull(directory)
  openPanel(directory, 'diff')
}

function openPanel(directory: string, mode: 'diff' | 'walkthrough'): void {
  const { openContextPanelTab, closeMainSurfaces } = useUIStore.getState()
  // The panel belongs to the folder of the chat, and to that of the pull request if there is no
  // chat folder. With the chat in `/a` and the pull request in `/b`, the tab opens for `/a` with
  // `/b` as `targetDirectory`. If both are `/a`, the target is null.
  const panel = normalizePath(getChatDirectory()) || normalizePath(directory)
  closeMainSurfaces()
  openContextPanelTab(panel, {
    mode,
    targetPath: null,
    targetDirectory: normalizePath(directory) === panel ? null : directory,
  })
}
