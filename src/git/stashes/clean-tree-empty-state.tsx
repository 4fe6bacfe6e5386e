/*
 * Draws the placeholder for a folder without changes, with a description only if there are
 * commits. The stashes button appears only when a handler for it is passed. Its count is left out
 * while undefined, but a count of 0 is still shown.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { Placeholder } from '../../ui/placeholder'

type CleanTreeEmptyStateProps = { hasCommits: boolean; stashCount?: number; onOpenStashes?: () => void }

/** In place of the changes when there are none. */
export function CleanTreeEmptyState({ hasCommits, stashCount, onOpenStashes }: CleanTreeEmptyStateProps) {
  const { t } = useI18n()
  return (
    <Placeholder
      icon="git-commit"
      title={t('gitView.empty.cleanTitle')}
      action={
        onOpenStashes && (
          <Button size="sm" variant="outline" onClick={onOpenStashes}>
            <Icon name="archive-stack" />
            {t('gitView.stashes.title')}
            {stashCount !== undefined && <span className="tabular-nums text-muted-foreground">{stashCount}</span>}
          </Button>
        )
      }
    >
      {hasCommits && t('gitView.empty.cleanDescription')}
    </Placeholder>
  )
}
