import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { Icon } from '../../../../ui/icons/icon'
import type { ItemEditing } from './use-item-edits'

type SaveNoticeProps = { edits: Pick<ItemEditing<object>, 'failure' | 'isSaving' | 'save' | 'replace' | 'drop'> }

/** Why the page's changes aren't saved, and what can be done. It stays until they are. */
export function SaveNotice({ edits: { failure, isSaving, save, replace, drop } }: SaveNoticeProps) {
  const { t } = useI18n()
  if (!failure) return null
  const isChanged = failure.kind === 'changed'
  return (
    // The notice stays in sight, and its tint lets through what lies behind it.
    <div className="sticky top-2 z-10 rounded-lg bg-background">
      <div
        role="alert"
        className="flex flex-wrap items-center gap-x-3 gap-y-2 rounded-lg border border-error-border bg-error-background px-3.5 py-2.5 text-ui"
      >
        <Icon name="error-warning" className="size-4 text-error" />
        <p className="min-w-0 flex-[1_1_14rem] break-words">
          {isChanged ? t('settings.item.changedElsewhere') : t('settings.common.status.saveFailedReason', { reason: failure.reason })}
        </p>
        <Button variant="outline" size="sm" disabled={isSaving} onClick={drop}>
          {t(isChanged ? 'settings.item.takeTheirs' : 'settings.item.discard')}
        </Button>
        <Button variant="outline" size="sm" disabled={isSaving} onClick={() => void (isChanged ? replace() : save())}>
          {t(isChanged ? 'settings.item.keepMine' : 'settings.item.saveAgain')}
        </Button>
      </div>
    </div>
  )
}
