import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { Spinner } from '../../../../ui/spinner'

type SaveBarProps = {
  /** What the button says. */
  action: string
  isSaving: boolean
  /** Left out: the button sends the form that the bar stands in. */
  onSave?: () => void
  onDiscard: () => void
  /** Nothing is stored yet that one could go back to. */
  isDraft?: boolean
  /** Why it can't be saved as it is. */
  problem?: string | null
}

/** For new items, and for changes that install or run something: they are saved by this button only. It stays in view while the form is long. */
export function SaveBar({ action, isSaving, onSave, onDiscard, isDraft = false, problem }: SaveBarProps) {
  const { t } = useI18n()
  return (
    <div
      data-save-bar=""
      className="sticky bottom-4 z-1 mt-7 flex flex-wrap items-center justify-end gap-2 rounded-lg bg-elevated px-3.5 py-2.5 shadow-popup"
    >
      <p role="status" className={`min-w-0 flex-[1_1_10rem] text-ui ${problem ? 'text-error' : 'text-muted-foreground'}`}>
        {problem ?? t('settings.agent.unsaved')}
      </p>
      <span className="flex gap-2">
        <Button variant="ghost" size="sm" disabled={isSaving} onClick={onDiscard}>
          {t(isDraft ? 'settings.item.discardDraft' : 'settings.item.discard')}
        </Button>
        <Button type={onSave ? 'button' : 'submit'} size="sm" disabled={isSaving} onClick={onSave}>
          {isSaving && <Spinner className="size-3.5" />}
          {action}
        </Button>
      </span>
    </div>
  )
}
