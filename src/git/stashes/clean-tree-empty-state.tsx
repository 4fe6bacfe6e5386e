import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { Placeholder } from '../../ui/placeholder'

/** In place of the changes when there are none. */
export function CleanTreeEmptyState({ stashCount, onOpenStashes }: { stashCount?: number; onOpenStashes?: () => void }) {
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
      {t('gitView.empty.cleanDescription')}
    </Placeholder>
  )
}
