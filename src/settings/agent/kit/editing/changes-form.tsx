import type { ReactNode } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { mayInterrupt } from './interruption'
import { SaveBar } from './save-bar'
import { SaveNotice } from './save-notice'
import type { ItemEditing } from './use-item-edits'

type ChangesFormProps = {
  edits: Omit<ItemEditing<object>, 'edit' | 'choose'>
  /** Why it can't be saved as it is. */
  problem?: string | null
  className?: string
  children: ReactNode
}

/** The page of a stored item whose changes install or run something: only a button saves them. */
export function ChangesForm({ edits, problem, className, children }: ChangesFormProps) {
  const { t } = useI18n()
  const action = t('settings.common.actions.saveChanges')
  const save = async () => {
    if (!problem && (await mayInterrupt(t, action))) await edits.save()
  }
  return (
    <div data-unsaved={edits.isDirty && 'kept'} className={className}>
      <SaveNotice edits={edits} />
      {children}
      {edits.isDirty && (
        <SaveBar action={action} isSaving={edits.isSaving} problem={problem} onSave={() => void save()} onDiscard={edits.drop} />
      )}
    </div>
  )
}
