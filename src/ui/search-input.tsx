/*
 * Joins a text input, a search icon and a clear button into one search field. The text lives with
 * the caller: typing, Escape and the clear button all go through `onValueChange`, and the field
 * shows the new text once `value` comes back changed.
 */
import { useRef, type ComponentProps } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { mergeClassNames } from './class-names'
import { IconButton } from './icon-button'
import { Icon } from './icons/icon'
import { Input } from './input'
import { isPlainEscape } from './list-keys'
import { useSharedRef } from './shared-ref'

type SearchInputProps = Omit<ComponentProps<typeof Input>, 'value' | 'onChange'> & {
  value: string
  /** The placeholder of the field, and what it is called. */
  label: string
  onValueChange(text: string): void
}

/** Narrows down what stands below it. Escape empties it first; only the next one is for whatever it stands in. */
export function SearchInput({ value, label, onValueChange, onKeyDown, className, ref, ...props }: SearchInputProps) {
  const { t } = useI18n()
  // Shared with the caller's `ref`, so that the clear button can reach the input as well.
  const field = useRef<HTMLInputElement>(null)
  return (
    <div className={mergeClassNames('relative flex min-w-0 items-center', className)}>
      <Icon name="search" className="pointer-events-none absolute start-2.5 z-1 size-3.5 text-muted-foreground" />
      <Input
        ref={useSharedRef(field, ref)}
        role="searchbox"
        enterKeyHint="search"
        aria-label={label}
        placeholder={label}
        value={value}
        className="px-8"
        onChange={(event) => onValueChange(event.target.value)}
        onKeyDown={(event) => {
          // The caller's handler goes first and can keep the key for itself with `preventDefault`.
          onKeyDown?.(event)
          // With an empty field Escape passes on untouched, so a surrounding dialog or menu can
          // still act on it.
          if (event.defaultPrevented || !isPlainEscape(event) || value === '') return
          event.preventDefault()
          event.stopPropagation()
          onValueChange('')
        }}
        {...props}
      />
      {value && (
        <IconButton
          icon="close"
          label={t('searchInput.clear')}
          hasTooltip={false}
          className="absolute end-1 size-6 pointer-coarse:end-0 pointer-coarse:size-10"
          onClick={() => {
            onValueChange('')
            // The clear button goes away with the text, and the focus would be lost with it.
            field.current?.focus()
          }}
        />
      )}
    </div>
  )
}
