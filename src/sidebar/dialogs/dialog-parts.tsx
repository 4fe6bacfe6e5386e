import { type ReactNode, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { useIsArmed } from '../../ui/deliberate-press'
import { DialogFooter } from '../../ui/dialogs/dialog'

export function Option({ label, ...checkbox }: { label: string; checked: boolean; disabled?: boolean; onChange(checked: boolean): void }) {
  return (
    <label className="flex min-h-7 items-center gap-2 text-muted-foreground select-none hover:text-foreground pointer-coarse:min-h-touch">
      <Checkbox ariaLabel={label} {...checkbox} />
      {label}
    </label>
  )
}

/** About archiving, which can be taken back. Counts at once, whatever is answered then. */
export function NeverAskOption() {
  const { t } = useI18n()
  const asks = useUIStore((state) => state.showDeletionDialog)
  const setAsks = useUIStore((state) => state.setShowDeletionDialog)
  return <Option label={t('sessions.sidebar.dialogs.neverAsk')} checked={!asks} onChange={(never) => setAsks(!never)} />
}

type AnswersProps = {
  action: string
  isDestructive: boolean
  /** It isn't known yet what would be lost. */
  isChecking?: boolean
  option?: ReactNode
  onConfirm(): void
  onCancel(): void
}

/**
 * Enter confirms what can be taken back. For what can't, the focus begins on the way out. The second press of a double click would answer
 * a question that came in the place of the first one.
 */
export function Answers({ action, isDestructive, isChecking = false, option, onConfirm, onCancel }: AnswersProps) {
  const { t } = useI18n()
  const confirmRef = useRef<HTMLButtonElement>(null)
  const isArmed = useIsArmed(confirmRef)
  return (
    <DialogFooter className="sm:items-center">
      {option && <div className="max-sm:order-last sm:me-auto">{option}</div>}
      <Button variant="outline" size="sm" data-first-focus={isDestructive || undefined} onClick={onCancel}>
        {t('sessions.sidebar.dialogs.cancel')}
      </Button>
      <Button
        ref={confirmRef}
        // Not disabled: that would drop the focus.
        aria-disabled={isChecking || !isArmed || undefined}
        className={isChecking ? undefined : 'enabled:aria-disabled:opacity-100'}
        variant={isDestructive ? 'destructive' : 'default'}
        size="sm"
        data-first-focus={!isDestructive || undefined}
        // A key has no place that another question could slip under.
        onClick={({ detail }) => (isArmed || detail === 0) && !isChecking && onConfirm()}
      >
        {action}
      </Button>
    </DialogFooter>
  )
}

export function findFirstAnswer(): HTMLElement | null {
  return document.querySelector('[role="dialog"][data-open] [data-first-focus]')
}
