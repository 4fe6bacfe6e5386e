import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { useCloseOnBack } from './dialogs/use-close-on-back'
import { IconButton } from './icon-button'
import { Icon } from './icons/icon'
import { isImeComposing } from './ime-composing'
import { keepFocusInside } from './field-box'
import { Spinner } from './spinner'

type FindBarProps = {
  query: string
  onQueryChange(query: string): void
  /** Also its name. */
  placeholder: string
  /** Each new value brings the focus here and selects the text. */
  focusRequest: unknown
  /** The match that is shown, counted from 0. */
  index: number
  count: number
  /** Stands in place of the count when there is no match. */
  emptyText: ReactNode
  isSearching?: boolean
  onStep(by: -1 | 1): void
  /** Enter goes to the match before, and Shift+Enter to the next. */
  isFromEnd?: boolean
  /** Something lies over what is searched. */
  isCovered?: boolean
  onClose(): void
}

/** A small search field that floats over what is searched, and steps through the matches. Around it is a `@container` as wide as there is room. */
export function FindBar(props: FindBarProps) {
  const {
    query,
    onQueryChange,
    placeholder,
    focusRequest,
    index,
    count,
    emptyText,
    isSearching,
    onStep,
    isFromEnd = false,
    isCovered = false,
    onClose,
  } = props
  const { t } = useI18n()
  const barRef = useRef<HTMLDivElement>(null)
  useCloseOnBack(barRef, !isCovered, onClose)
  const inputRef = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    inputRef.current?.focus()
    inputRef.current?.select()
  }, [focusRequest])

  const onKeyDown = (event: KeyboardEvent) => {
    if (isImeComposing(event)) return
    if (event.key === 'Escape') onClose()
    else if (event.key === 'Enter' && event.target === inputRef.current) onStep(event.shiftKey === isFromEnd ? 1 : -1)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      ref={barRef}
      role="search"
      // With large letters on a phone, or in a small panel, the field has a row of its own.
      className="mv-touch-buttons pointer-events-auto flex min-h-9 max-w-full items-center justify-end gap-0.5 rounded-lg bg-elevated ps-2.5 pe-1 shadow-popup @max-[20rem]:flex-wrap pointer-coarse:min-h-11"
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
        className="h-9 w-48 min-w-0 bg-transparent px-1.5 text-ui outline-none @max-[20rem]:w-auto @max-[20rem]:grow @max-[20rem]:basis-4/5 pointer-coarse:h-11"
        onChange={(event) => onQueryChange(event.target.value)}
      />
      {isSearching && <Spinner className="size-3.5" />}
      <span role="status" className="min-w-16 truncate pe-1 text-end text-meta text-muted-foreground tabular-nums">
        <bdi>{count > 0 ? t('chat.search.position', { current: index + 1, total: count }) : emptyText}</bdi>
      </span>
      <IconButton icon="arrow-up-s" label={t('chat.search.previous')} disabled={count === 0} onClick={() => onStep(-1)} />
      <IconButton icon="arrow-down-s" label={t('chat.search.next')} disabled={count === 0} onClick={() => onStep(1)} />
      <IconButton icon="close" label={t('chat.search.close')} onClick={onClose} />
    </div>
  )
}
