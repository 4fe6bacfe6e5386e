/*
 * Keeps the text being typed apart from the submitted query, which the parent owns and passes in
 * as `value`. Changes of the input go through `type`, which stores the text locally, and
 * `onKeyDown` decides when that text goes to `onSearch`. The parent is expected to answer by
 * passing the new query back, which resets the local state. While an input method composes a word,
 * neither keys nor an empty text trigger anything.
 */
import { useId, useRef, useState, type KeyboardEvent, type ReactNode, type Ref } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { mergeClassNames } from '../ui/class-names'
import { Icon } from '../ui/icons/icon'
import { IconButton } from '../ui/icon-button'
import { isImeComposing } from '../ui/ime-composing'
import { Input } from '../ui/input'
import { useSharedRef } from '../ui/shared-ref'

type SearchFieldProps = {
  /** The query that was submitted. */
  value: string
  onSearch: (text: string) => void
  /** Also the field's name. */
  placeholder: string
  clearLabel: string
  inputRef?: Ref<HTMLInputElement>
  /** Escape in the empty field. */
  onClose?: () => void
  /** False: keys do nothing. */
  active?: boolean
  mobile?: boolean
  leadingHint?: ReactNode
  trailingHint?: ReactNode
}

/** Searches on Enter. Emptying it takes effect at once. */
export function SearchField(props: SearchFieldProps) {
  const { value, onSearch, placeholder, clearLabel, inputRef, onClose, active = true, mobile = false, leadingHint, trailingHint } = props
  const { t } = useI18n()
  const hintId = useId()
  const fieldRef = useRef<HTMLInputElement>(null)
  const [typed, setTyped] = useState({ value, active, text: value, isComposing: false })
  // Setting state during render makes React render again before it shows anything, so text that
  // belongs to an old `value` or `active` never appears. Remembering both in the state is what
  // ends the loop: the next pass finds them equal.
  if (typed.value !== value || typed.active !== active) setTyped({ value, active, text: value, isComposing: false })
  const { text, isComposing } = typed
  const canClear = text !== '' || value !== ''

  // With `value` "foo", replacing the text by a single space trims to nothing and calls
  // `onSearch('')`. With `value` already empty, the same space is merely stored.
  const type = (next: string, composes: boolean) => {
    setTyped({ value, active, text: next, isComposing: composes })
    if (active && !composes && !next.trim() && value) onSearch('')
  }
  const clear = () => active && type('', false)

  // Escape works in two steps: it clears while there is something to clear, and the next press
  // closes. Keys that are acted on stop here, so that no handler further up reacts as well, while
  // an Escape without any use here travels on.
  const onKeyDown = (event: KeyboardEvent) => {
    // During composition Enter and Escape belong to the input method, so this returns before
    // `preventDefault`.
    if (!active || isComposing || isImeComposing(event)) return
    if (event.key === 'Enter') {
      if (!event.repeat && text.trim() !== value) onSearch(text.trim())
    } else if (event.key === 'Escape' && canClear) clear()
    else if (event.key === 'Escape' && onClose) onClose()
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div className="min-w-0">
      <div className="relative flex items-center">
        <Icon name="search" className={`pointer-events-none absolute z-1 text-muted-foreground ${mobile ? 'start-3' : 'start-2'}`} />
        <Input
          ref={useSharedRef(fieldRef, inputRef)}
          role="searchbox"
          value={text}
          placeholder={placeholder}
          aria-label={placeholder}
          aria-describedby={mobile ? undefined : hintId}
          enterKeyHint="search"
          className={mobile ? 'h-touch ps-10 pe-11' : 'px-8'}
          onChange={(event) => type(event.target.value, isComposing)}
          onCompositionStart={() => setTyped({ ...typed, isComposing: true })}
          onCompositionEnd={(event) => type(event.currentTarget.value, false)}
          onKeyDown={onKeyDown}
        />
        {canClear && (
          <IconButton
            icon="close"
            label={clearLabel}
            hasTooltip={false}
            className={mergeClassNames('absolute end-1', mobile ? 'size-9' : 'size-6')}
            onClick={() => {
              // The button disappears once nothing is left to clear, and the focus would go with
              // it. Hence the input takes it.
              clear()
              fieldRef.current?.focus()
            }}
          />
        )}
      </div>
      {!mobile && (
        <div id={hintId} aria-live="polite" className="flex gap-2 px-2 pt-1 text-micro text-muted-foreground">
          <span className="min-w-0 grow truncate">{leadingHint ?? t('sessions.search.submitHint')}</span>
          {trailingHint && <span className="shrink-0">{trailingHint}</span>}
        </div>
      )}
    </div>
  )
}
