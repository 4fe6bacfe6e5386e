/*
 * Two controlled multi-line text inputs for settings pages: a short one inside a labelled card row
 * and a long one that stands by itself. Neither keeps the text; each keystroke goes to `onChange`,
 * and the caller has to pass it back as `value`.
 */
import { useId } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { mergeClassNames } from '../../../../ui/class-names'
import { Textarea } from '../../../../ui/textarea'
import { SettingsCardRow } from '../../../../kit/settings/settings-card'

type DescriptionRowProps = { value: string; onChange(value: string): void; placeholder: string; hint?: string; settingsItem?: string }

export function DescriptionRow({ value, onChange, placeholder, hint, settingsItem }: DescriptionRowProps) {
  const { t } = useI18n()
  // The textarea sits in the row's footer, apart from the label, so this id is what ties the two
  // together for screen readers.
  const labelId = useId()
  return (
    <SettingsCardRow
      label={t('settings.common.field.description')}
      labelId={labelId}
      description={hint}
      settingsItem={settingsItem}
      footer={
        <Textarea
          value={value}
          rows={2}
          className="min-h-12"
          aria-labelledby={labelId}
          placeholder={placeholder}
          onChange={(event) => onChange(event.target.value)}
        />
      }
    />
  )
}

type LongTextProps = { label: string; value: string; onChange(value: string): void; placeholder?: string; className?: string }

/** A text that fills a card, and grows with what is written. */
export function LongText({ label, value, onChange, placeholder, className }: LongTextProps) {
  // The height follows the content up to 60% of the window's height; beyond that the text scrolls.
  // No label is drawn, so `label` is given to assistive technology only.
  return (
    <Textarea
      value={value}
      rows={12}
      outerClassName="rounded-lg border-transparent dark:border-transparent"
      className={mergeClassNames('max-h-[60vh] px-3.5 pt-2.5 field-sizing-content', className)}
      aria-label={label}
      placeholder={placeholder}
      onChange={(event) => onChange(event.target.value)}
    />
  )
}
