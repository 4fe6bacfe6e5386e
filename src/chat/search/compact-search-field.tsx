/*
 * Draws a controlled search field with room for extra controls and a close button. The text lives
 * with the caller, while the field handles focus and the keys: Escape closes, and Enter is passed
 * on with its direction. The key handler sits on the wrapper, so Escape also works from the
 * buttons inside.
 */
import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { keepFocusInside } from '../../ui/keep-focus'

type CompactSearchFieldProps = {
  query: string
  onQueryChange(query: string): void
  /** Also its name. */
  placeholder: string
  /** Each new value brings the focus here and selects the text. */
  focusRequest: unknown
  onEnter?(isBackwards: boolean): void
  onClose(): void
  /** Stands between the text and the close button. */
  children?: ReactNode
}

/** A small search field that floats over what is searched. */
export function CompactSearchField(props: CompactSearchFieldProps) {
  const { query, onQueryChange, placeholder, focusRequest, onEnter, onClose, children } = props
  const { t } = useI18n()
  const inputRef = useRef<HTMLInputElement>(null)
  // Runs on mounting too, so the field has the focus as soon as it appears.
  useLayoutEffect(() => {
    inputRef.current?.focus()
    inputRef.current?.select()
  }, [focusRequest])

  const onKeyDown = (event: KeyboardEvent) => {
    // Enter and Escape belong to the input method while it composes a word.
    if (isImeComposing(event)) return
    // Enter counts only in the input, since on a button it has to press that button.
    if (event.key === 'Escape') onClose()
    else if (event.key === 'Enter' && event.target === inputRef.current) onEnter?.(event.shiftKey)
    else return
    // Reached only by handled keys; others keep their default action and go on to outer handlers.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      role="search"
      className="mv-touch-buttons pointer-events-auto flex h-9 max-w-full items-center gap-0.5 rounded-lg bg-elevated ps-2.5 pe-1 shadow-popup pointer-coarse:h-11"
      onMouseDown={keepFocusInside}
      onKeyDown={onKeyDown}
    >
      <Icon name="search" className="size-3.5 text-muted-foreground" />
      <input
        ref={inputRef}
        dir="auto"
        value={query}
        placeholder={placeholder}
        aria-label={placeholder}
        spellCheck={false}
        className="h-full w-48 min-w-0 bg-transparent px-1.5 text-ui outline-none"
        onChange={(event) => onQueryChange(event.target.value)}
      />
      {children}
      <IconButton icon="close" label={t('chat.search.close')} onClick={onClose} />
    </div>
  )
}
