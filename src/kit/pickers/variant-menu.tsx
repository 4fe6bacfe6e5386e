/*
 * Draws the content of a dropdown as one radio group, with the model's default first and the given
 * variants after it. The caller owns the value and supplies the surrounding menu.
 */
import type { ComponentProps } from 'react'
import { formatVariantLabel } from '../../config/agent-labels'
import { useI18n } from '../../i18n/i18n-provider'
import {
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
} from '../../ui/popups/dropdown-menu'

type VariantMenuProps = Omit<ComponentProps<typeof DropdownMenuContent>, 'onChange'> & {
  /**
   * Each serves as React key and radio value, so they must be distinct and not empty: the empty
   * string already stands for the default.
   */
  variants: readonly string[]
  /** Empty: the model's default. */
  value: string
  onChange(variant: string): void
}

export function VariantMenu({ variants, value, onChange, ...props }: VariantMenuProps) {
  const { t } = useI18n()
  // The other props come after the width class, so a className from the caller replaces it.
  return (
    <DropdownMenuContent className="w-45" {...props}>
      <DropdownMenuLabel>{t('chat.modelControls.thinking')}</DropdownMenuLabel>
      <DropdownMenuRadioGroup value={value} onValueChange={onChange}>
        <DropdownMenuRadioItem value="" closeOnClick>
          {t('chat.modelControls.default')}
        </DropdownMenuRadioItem>
        <DropdownMenuSeparator />
        {variants.map((variant) => (
          <DropdownMenuRadioItem key={variant} value={variant} closeOnClick>
            {formatVariantLabel(variant)}
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
    </DropdownMenuContent>
  )
}
