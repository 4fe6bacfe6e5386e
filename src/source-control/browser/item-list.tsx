import { type FocusEvent, type ReactNode, type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { focusForKeys } from '../../ui/finger-at-work'
import { Icon, type IconName } from '../../ui/icons/icon'
import { FailureLine, LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { Spinner } from '../../ui/spinner'
import type { ListBrowser } from './use-list-browser'

export type RowContent = {
  icon: IconName
  color: string
  /** What the icon says. */
  state: string
  title: string
  /** Below the title, side by side. */
  facts: ReactNode
}

export type ItemListProps<Item extends object> = {
  browser: ListBrowser<Item>
  label: string
  describe(item: Item, t: Translate): RowContent
  /** Where there is nothing at all. */
  emptyText: string
  /** Where several can be chosen. */
  ticked?: ReadonlySet<string>
  onToggle?: (item: Item) => void
  onActivate?: (item: Item) => void
  /** A row was pressed. */
  onShow?: () => void
  /** Where its search field is: all keys are for that one, also after a click in the list. */
  head: RefObject<HTMLElement | null>
}

export function ItemList<Item extends object>({
  browser,
  label,
  describe,
  emptyText,
  ticked,
  onToggle,
  onActivate,
  onShow,
  head,
}: ItemListProps<Item>) {
  const { t } = useI18n()
  const { items, highlighted, list, keyOf, query } = browser
  const { failure, isLoading, value, reload, loadMore } = list
  const end = useRef<HTMLDivElement>(null)
  const hasMore = value?.cursor != null
  const count = items.length
  // A page that fails is asked for again when somebody says so.
  const more = useEffectEvent(() => void (!failure && loadMore()))
  useEffect(() => {
    const marker = end.current
    if (!marker) return undefined
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && more(), { rootMargin: '200px' })
    observer.observe(marker)
    return () => observer.disconnect()
    // With each page there is another end.
  }, [hasMore, count, isLoading])

  if (!value && failure)
    return (
      <LoadFailure title={t('references.picker.listFailed')} onTryAgain={reload}>
        {failure}
      </LoadFailure>
    )
  if (!value) return <Placeholder isBusy title={t('references.picker.loading')} />
  const passKeysOn = ({ target, currentTarget }: FocusEvent) => {
    const field = head.current?.querySelector('input')
    if (field && target === currentTarget) focusForKeys(field)
  }
  // Without options it would be no list to a screen reader.
  const role = count > 0 ? { role: 'listbox', 'aria-label': label, 'aria-multiselectable': ticked !== undefined } : undefined
  return (
    <ScrollableOverlay outerClassName="h-full min-h-0" disableHorizontal preventOverscroll tabIndex={-1} onFocus={passKeysOn} {...role}>
      {failure && (
        <FailureLine className="border-b p-3" onTryAgain={reload}>
          {t('references.picker.error.refresh', { error: failure })}
        </FailureLine>
      )}
      {!failure && value.problem && (
        <p className="border-b p-3 text-warning wrap-anywhere">
          <bdi>{value.problem}</bdi>
        </p>
      )}
      {count === 0 && <Placeholder title={query.trim() ? t('references.picker.empty.search') : emptyText} className="h-40" />}
      {items.map((item) => {
        const key = keyOf(item)
        return (
          <ItemRow
            key={key}
            id={idOfRow(key)}
            content={describe(item, t)}
            isHighlighted={highlighted !== null && keyOf(highlighted) === key}
            isTicked={ticked?.has(key)}
            onToggle={() => onToggle?.(item)}
            onPress={() => {
              browser.highlight(item)
              onShow?.()
            }}
            onActivate={() => onActivate?.(item)}
          />
        )
      })}
      {hasMore && (
        <div ref={end} className="flex h-12 items-center justify-center">
          {isLoading && <Spinner />}
        </div>
      )}
    </ScrollableOverlay>
  )
}

/** For the search field, which has the focus while the keys go through the list. */
const idOfRow = (key: string) => `item-${key.replace(/[^\w-]/g, '-')}`
export const idOfHighlighted = <Item extends object>({ highlighted, keyOf }: ListBrowser<Item>) =>
  highlighted ? idOfRow(keyOf(highlighted)) : undefined

type ItemRowProps = {
  id: string
  content: RowContent
  isHighlighted: boolean
  /** Undefined: nothing can be ticked. */
  isTicked: boolean | undefined
  onToggle(): void
  onPress(): void
  onActivate(): void
}

function ItemRow({ id, content, isHighlighted, isTicked, onToggle, onPress, onActivate }: ItemRowProps) {
  const ref = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isHighlighted) ref.current?.scrollIntoView({ block: 'nearest' })
  }, [isHighlighted])
  const { icon, color, state, title, facts } = content
  return (
    <div
      ref={ref}
      id={id}
      role="option"
      aria-selected={isTicked ?? isHighlighted}
      className={`flex cursor-default items-start gap-2.5 border-b px-4 py-2 ${isHighlighted ? 'bg-selection' : 'hover:bg-hover'}`}
      onClick={onPress}
      onDoubleClick={onActivate}
    >
      {isTicked !== undefined && (
        // For the pointer. The keyboard has keys of its own.
        <span
          className="-my-2 -ms-4 flex self-stretch py-2 ps-4 pt-2.5"
          onClick={(event) => {
            event.stopPropagation()
            onToggle()
          }}
        >
          <Icon name={isTicked ? 'checkbox' : 'checkbox-blank'} className={isTicked ? 'text-primary' : 'text-faint-foreground'} />
        </span>
      )}
      <Icon name={icon} aria-label={state} className={`mt-0.5 ${color}`} />
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <bdi className="line-clamp-2 font-medium wrap-anywhere">{title}</bdi>
        {/* All rows are equally high: names are cut, and nothing stands alone in a second line. */}
        <div className="flex min-h-5 items-center gap-x-2 overflow-hidden text-meta whitespace-nowrap text-muted-foreground">{facts}</div>
      </div>
    </div>
  )
}
