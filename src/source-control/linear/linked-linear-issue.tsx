/*
 * Shows the Linear issue behind a link, once the workspace in the link is matched to a connected
 * one. Until then it tells three cases apart: still loading, failed to load, and loaded without
 * that workspace. The view mounts only after a match, because it needs the workspace's id and the
 * link has just its URL key. Opening another issue from there goes through a link again, under the
 * same key.
 */
import { loadLinear, useLinearStore, useLinearWorkspaces } from '../../accounts/linear-workspaces'
import { useI18n } from '../../i18n/i18n-provider'
import { useProjectOfDirectory } from '../../sessions/projects/use-project-of-directory'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { openItemLink } from '../items/item-links'
import { LinearIssueView } from './linear-issue-view'

type LinkedLinearIssueProps = { urlKey: string; identifier: string; url: string; directory: string; isVisible: boolean }

/** An issue of Linear that a link led to. */
export function LinkedLinearIssue({ urlKey, identifier, url, directory, isVisible }: LinkedLinearIssueProps) {
  const { t } = useI18n()
  // Only the stored key is lowered here, so `urlKey` must arrive in lower case: "acme" finds
  // "Acme", but "ACME" would find nothing.
  const workspace = useLinearWorkspaces().find((each) => each.urlKey.toLowerCase() === urlKey)
  const { status, failure } = useLinearStore()
  const usualProject = useProjectOfDirectory(directory)
  if (!workspace) {
    // Without a status it isn't known yet which workspaces are connected, so this must come before
    // the offer to connect one.
    if (!status)
      return failure ? (
        <LoadFailure title={t('linear.unavailable')} onTryAgain={loadLinear}>
          {failure}
        </LoadFailure>
      ) : (
        <Placeholder isBusy title={t('references.picker.loading')} />
      )
    const connect = (
      <Button size="sm" onClick={() => useUIStore.getState().requestSettingsJump('integrations')}>
        {t('gitView.pr.connect')}
      </Button>
    )
    return (
      <Placeholder icon="linear" title={t('linear.unavailable')} action={connect}>
        {t('linear.unavailableHint', { workspace: urlKey })}
      </Placeholder>
    )
  }
  return (
    <ScrollableOverlay outerClassName="h-full min-h-0" preventOverscroll disableHorizontal>
      <LinearIssueView
        key={identifier}
        issue={{ identifier }}
        url={url}
        isVisible={isVisible}
        workspaceId={workspace.id}
        usualProject={usualProject}
        onChanged={() => {}}
        onOpen={(other) => openItemLink(`https://linear.app/${urlKey}/issue/${other}`)}
      />
    </ScrollableOverlay>
  )
}
