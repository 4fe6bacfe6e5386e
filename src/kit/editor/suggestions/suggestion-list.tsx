import {
  type CSSProperties,
  Fragment,
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { useCloseOnBack } from '../../../ui/dialogs/use-close-on-back'
import { keepFocus } from '../../../ui/keep-focus'
import { menuItemClasses, menuSeparatorClasses } from '../../../ui/popups/menu-classes'
import { useAvailablePopoverHeight } from '../../../ui/popups/popover-sizing'
import '../../../ui/popups/popups.css'
import type { SuggestionListHandle } from './suggestion-keys'

/** What each list takes. Without a style it stands above the start of its parent. */
export type SuggestionListProps = {
  ref?: Ref<SuggestionListHandle>
  searchQuery: string
  style?: CSSProperties
  onClose(): void
  /** For this key, which chose before there was a row, none has come. */
  onNothingToChoose?(key: KeyboardEvent): void
}

export type Suggestion = {
  key: string
  /** A line goes between rows of different groups. */
  group?: string
  render(isSelected: boolean): ReactNode
  /** `completes`: by Tab, which only writes. */
  choose(completes: boolean): void
}

type Props = SuggestionListProps & {
  label: string
  rows: readonly Suggestion[]
  /** Rows for this query may still come. */
  isSearching?: boolean
  /** One was chosen before there was any. */
  onEarlyChoice?(): void
  /** The row that is selected whenever the query changes; -1 for none. */
  firstChoice?: number
  /** Below the rows: that there are none, or that more may come. */
  note?: ReactNode
  footer: string
  wantedHeight?: number
  className?: string
}

/** The rows under a text field's hand. Assistive technology follows the selection from that field, which keeps the focus. */
export function SuggestionList(props: Props) {
  const {
    ref,
    searchQuery,
    label,
    rows,
    isSearching = false,
    onEarlyChoice,
    firstChoice = 0,
    note,
    footer,
    wantedHeight = 256,
    className,
    style,
    onClose,
    onNothingToChoose,
  } = props
  const isMobile = useUIStore((state) => state.isMobile)
  const id = useId()
  const popupRef = useRef<HTMLDivElement>(null)
  const height = useAvailablePopoverHeight(popupRef, !style, wantedHeight)
  // By key: rows that arrive late must not take the selection away under the user's Enter.
  const [choice, setChoice] = useState<{ searchQuery: string; key?: string }>({ searchQuery })
  if (choice.searchQuery !== searchQuery) setChoice({ searchQuery })
  const chosen = rows.findIndex(({ key }) => key === choice.key)
  const selected = chosen < 0 ? firstChoice : chosen
  const select = (index: number) => index !== chosen && setChoice({ searchQuery, key: rows[index]?.key })
  const selectedId = rows[selected] && `${id}-${encodeURIComponent(rows[selected].key)}`

  /** Pressed before there was a row to choose. */
  const earlyKey = useRef<{ searchQuery: string; event: KeyboardEvent } | null>(null)

  useImperativeHandle(ref, () => ({
    handleKeyDown(key, event) {
      const chooses = key === 'Enter' || key === 'Tab'
      if (key === 'Escape') onClose()
      else if (rows.length === 0 && isSearching) {
        if (chooses) {
          earlyKey.current = { searchQuery, event }
          onEarlyChoice?.()
        }
      } else if (rows.length === 0 || (chooses && !rows[selected])) {
        // Words that only look like the beginning of a mention are sent as they are.
        return key === 'Tab'
      } else if (chooses) rows[selected]?.choose(key === 'Tab')
      else select((key === 'ArrowDown' ? selected + 1 : Math.max(selected, 0) - 1 + rows.length) % rows.length)
      return true
    },
    isChoosing: () => earlyKey.current?.searchQuery === searchQuery,
  }))

  const chooseEarly = useEffectEvent(() => {
    const early = earlyKey.current
    if (rows.length === 0 && isSearching) return
    earlyKey.current = null
    if (early?.searchQuery !== searchQuery) return
    if (rows[selected]) rows[selected].choose(early.event.key === 'Tab')
    else onNothingToChoose?.(early.event)
  })
  useEffect(() => chooseEarly(), [rows.length, isSearching])

  useCloseOnBack(popupRef, true, onClose)
  const closeOutside = useEffectEvent(({ target }: Event) => popupRef.current?.contains(target as Node) || onClose())
  useEffect(() => {
    const listener = (event: Event) => void closeOutside(event)
    const listening = new AbortController()
    // The focus moves without a press, too: to a picker that a shortcut opens, for instance.
    for (const type of ['pointerdown', 'focusin']) document.addEventListener(type, listener, { capture: true, signal: listening.signal })
    return () => listening.abort()
  }, [])

  useEffect(() => {
    const field = document.activeElement
    if (!selectedId || !field || field === document.body) return
    document.getElementById(selectedId)?.scrollIntoView({ block: 'nearest' })
    const attributes = { 'aria-autocomplete': 'list', 'aria-controls': id, 'aria-activedescendant': selectedId }
    for (const [name, value] of Object.entries(attributes)) field.setAttribute(name, value)
    return () => Object.keys(attributes).forEach((name) => field.removeAttribute(name))
  }, [id, selectedId])

  return (
    <div
      ref={popupRef}
      data-slot="suggestion-list"
      className={mergeClassNames(
        'mv-glass-popover absolute start-0 bottom-full z-50 mb-2 flex w-full max-w-[450px] cursor-default flex-col',
        'overflow-hidden rounded-lg text-ui text-foreground shadow-popup',
        className,
      )}
      style={{ maxHeight: height ?? wantedHeight, ...style }}
      onMouseDown={keepFocus}
    >
      <div
        id={id}
        role="listbox"
        aria-label={label}
        hidden={rows.length === 0}
        className="min-h-0 scroll-py-1 overflow-y-auto overscroll-contain p-1"
      >
        {rows.map((row, index) => (
          <Fragment key={row.key}>
            {index > 0 && row.group !== rows[index - 1]?.group && <div aria-hidden="true" className={menuSeparatorClasses} />}
            <div
              id={`${id}-${encodeURIComponent(row.key)}`}
              role="option"
              aria-selected={index === selected}
              data-highlighted={index === selected ? '' : undefined}
              className={menuItemClasses}
              onMouseMove={() => select(index)}
              onClick={() => row.choose(false)}
            >
              {row.render(index === selected)}
            </div>
          </Fragment>
        ))}
      </div>
      <div role="status" className="flex shrink-0 items-center gap-2 px-3 py-2 text-meta text-muted-foreground empty:hidden">
        {note}
      </div>
      {!isMobile && (
        <div aria-hidden="true" className="shrink-0 truncate border-t px-3 py-1.5 text-micro text-muted-foreground pointer-coarse:hidden">
          <bdi>{footer}</bdi>
        </div>
      )}
    </div>
  )
}
