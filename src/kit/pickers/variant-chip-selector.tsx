/*
 * Draws a dropdown whose trigger shows the current variant and whose content is VariantMenu. It
 * keeps no state: the value comes from the form, and a pick goes straight back through onChange.
 */
import { formatVariantLabel } from '../../config/agent-labels'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../../ui/class-names'
import { DropdownMenu, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Icon } from '../../ui/icons/icon'
import { fieldClasses } from './picker-parts'
import { VariantMenu } from './variant-menu'

type VariantChipSelectorProps = {
  /** Empty: the model's default. */
  value: string
  /**
   * Without an entry for the default, which VariantMenu adds by itself under the empty value.
   */
  options: readonly string[]
  disabled?: boolean
  onChange(variant: string): void
  className?: string
  'aria-label'?: string
}

/** A thinking variant for a form. */
export function VariantChipSelector({ value, options, disabled, onChange, className, 'aria-label': name }: VariantChipSelectorProps) {
  const { t } = useI18n()
  const label = value ? formatVariantLabel(value) : t('chat.modelControls.default')
  // With an accessible name given, the trigger's label combines it with the current value, since
  // an aria-label replaces the visible text for screen readers.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        aria-label={name && t('common.labelled', { label: name, value: label })}
        disabled={disabled}
        className={mergeClassNames(fieldClasses, className)}
      >
        <span className="truncate">{label}</span>
        <Icon name="arrow-down-s" className="ms-auto text-muted-foreground" />
      </DropdownMenuTrigger>
      <VariantMenu variants={options} {...{ value, onChange }} />
    </DropdownMenu>
  )
}
