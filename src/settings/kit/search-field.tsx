/*
 * Draws a search input whose text is held by the parent, with a button for clearing it while there
 * is any. Typing, Escape and the button all report through `onChange`, so the list and the field
 * can't drift apart.
 */
import { type RefObject, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { isPlainEscape } from '../../ui/list-keys'

type SettingsSearchFieldProps = { value: string; label: string; onChange: (text: string) => void; fieldRef?: RefObject<HTMLInputElement | null> }

/** Narrows down what a page lists. Escape clears it first, and only then closes the settings. */
export function SettingsSearchField({ value, label, onChange, fieldRef }: SettingsSearchFieldProps) {
  const { t } = useI18n()
  const ownRef = useRef<HTMLInputElement>(null)
  // A parent that wants to move the focus itself passes a ref; otherwise the field uses its own,
  // which the clear button needs.
  const field = fieldRef ?? ownRef
  return (
    <div className="relative flex items-center">
      <Icon name="search" className="pointer-events-none absolute start-2.5 z-1 size-3.5 text-muted-foreground" />
      <Input
        ref={field}
        aria-label={label}
        placeholder={label}
        value={value}
        className="px-8"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          // With nothing to clear, Escape passes on untouched to whatever handles it further up.
          if (!isPlainEscape(event) || value === '') return
          event.preventDefault()
          // Without this the same key press would also reach the handlers above, and could close
          // the settings along with clearing the text.
          event.stopPropagation()
          onChange('')
        }}
      />
      {value && (
        <IconButton
          icon="close"
          label={t('settings.view.search.clear')}
          hasTooltip={false}
          className="absolute end-1 size-6"
          onClick={() => {
            onChange('')
            // The clear button disappears once the text is empty, and the focus would be lost with
            // it.
            field.current?.focus()
          }}
        />
      )}
    </div>
  )
}
