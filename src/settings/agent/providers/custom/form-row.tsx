/*
 * Lays out one field of the form and ties its label, description and error to the control for
 * screen readers. The control itself is drawn by the caller, who has to spread the labels onto it.
 */
import { type ReactNode, useId } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../../i18n/translate'
import { fieldWidth } from '../../../../kit/settings/field-width'
import { SettingsCardRow } from '../../../../kit/settings/settings-card'

type FieldLabels = { 'aria-label': string; 'aria-describedby': string; 'aria-invalid': boolean }

type FormRowProps = {
  label: string
  description?: string
  /**
   * Its presence alone marks the control as invalid, and the page looks for that mark to set the
   * focus after a failed submit.
   */
  error?: TranslationKey
  /** Draws the control, which takes these for its own. */
  children: (labels: FieldLabels) => ReactNode
}

/** A field of the form beside its label, and what is wrong with it below. */
export function FormRow({ label, description, error, children }: FormRowProps) {
  const { t } = useI18n()
  // Keeps the ids of several rows apart. The control names both the error and the description at
  // all times; an id without an element is simply passed over.
  const id = useId()
  return (
    <SettingsCardRow
      label={label}
      description={description}
      descriptionId={`${id}-description`}
      footer={
        error && (
          <p id={`${id}-error`} role="alert" className="-mt-1.5 text-end text-meta text-error">
            {t(error)}
          </p>
        )
      }
    >
      <span className={fieldWidth}>
        {children({
          'aria-label': label,
          'aria-describedby': `${id}-error ${id}-description`,
          'aria-invalid': error !== undefined,
        })}
      </span>
    </SettingsCardRow>
  )
}
