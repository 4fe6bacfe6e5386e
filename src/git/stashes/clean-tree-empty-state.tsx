import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'

/** In place of the changes when there are none. */
export function CleanTreeEmptyState({ stashCount, onOpenStashes }: { stashCount?: number; onOpenStashes?: () => void }) {
  const { t } = useI18n()
  return (
    <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-2 p-6 text-center text-muted-foreground">
      <Icon name="git-commit" className="size-5" />
      <h2 className="font-medium text-foreground">{t('gitView.empty.cleanTitle')}</h2>
      <p>{t('gitView.empty.cleanDescription')}</p>
      {onOpenStashes && (
        <Button size="sm" variant="outline" onClick={onOpenStashes}>
          <Icon name="archive-stack" />
          {t('gitView.stashes.title')}
          {stashCount !== undefined && <span className="tabular-nums text-muted-foreground">{stashCount}</span>}
        </Button>
      )}
    </div>
  )
}
