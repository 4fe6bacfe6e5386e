import { useEffect, useEffectEvent, useRef } from 'react'
import type { RepositoryReference } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { Icon } from '../../ui/icons/icon'
import { FailureLine, LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { Spinner } from '../../ui/spinner'
import { referenceKey } from '../data/references'
import { itemLabel, lookOfItem } from '../items/item-looks'
import { ItemTime, LabelChips } from '../items/item-parts'
import type { Browser } from './use-browser'

type ItemListProps = {
  browser: Browser
  label: string
  /** Where several can be chosen. */
  ticked?: ReadonlySet<string>
  onToggle?: (item: RepositoryReference) => void
  onActivate?: (item: RepositoryReference) => void
  /** A row was pressed. */
  onShow?: () => void
}

export function ItemList({ browser, label, ticked, onToggle, onActivate, onShow }: ItemListProps) {
  const { t } = useI18n()
  const { items, highlighted, list, kind, query } = browser
  const { failure, isLoading, value, reload, loadMore } = list
  const end = useRef<HTMLDivElement>(null)
  const hasMore = value?.cursor != null
  const count = items.length
  const more = useEffectEvent(() => void loadMore())
  useEffect(() => {
    const marker = end.current
    if (!marker) return undefined
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && more(), { rootMargin: '200px' })
    observer.observe(marker)
    return () => observer.disconnect()
    // With each page there is another end.
  }, [hasMore, count, isLoading])

  if (!value && failure) return <LoadFailure title={t('references.picker.listFailed')} onTryAgain={reload}>{failure}</LoadFailure>
  if (!value) return <Placeholder isBusy title={t('references.picker.loading')} />
  const empty = query.trim() ? 'search' : kind === 'issue' ? 'issues' : 'pulls'
  return (
    <ScrollableOverlay outerClassName="h-full min-h-0" disableHorizontal preventOverscroll role="listbox" aria-label={label} aria-multiselectable={ticked !== undefined} tabIndex={-1}>
      {failure && <FailureLine className="border-b p-3" onTryAgain={reload}>{t('references.picker.error.refresh', { error: failure })}</FailureLine>}
      {items.length === 0 && <Placeholder title={t(`references.picker.empty.${empty}`)} className="h-40" />}
      {items.map((item) => {
        const key = referenceKey(item)
        return (
          <ItemRow
            key={key}
            item={item}
            isHighlighted={highlighted !== null && referenceKey(highlighted) === key}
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
      {hasMore && <div ref={end} className="flex h-12 items-center justify-center">{isLoading && <Spinner />}</div>}
    </ScrollableOverlay>
  )
}

/** For the search field, which has the focus while the keys go through the list. */
export const idOfRow = (item: RepositoryReference) => `item-${referenceKey(item).replace(/[^\w-]/g, '-')}`

type ItemRowProps = {
  item: RepositoryReference
  isHighlighted: boolean
  /** Undefined: nothing can be ticked. */
  isTicked: boolean | undefined
  onToggle(): void
  onPress(): void
  onActivate(): void
}

function ItemRow({ item, isHighlighted, isTicked, onToggle, onPress, onActivate }: ItemRowProps) {
  const { t } = useI18n()
  const ref = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isHighlighted) ref.current?.scrollIntoView({ block: 'nearest' })
  }, [isHighlighted])
  const { icon, color, labelKey } = lookOfItem(item)
  const { author, updatedAt, commentCount, labels, sourceRepo } = item
  const label = itemLabel(item)
  return (
    <div
      ref={ref}
      id={idOfRow(item)}
      role="option"
      aria-selected={isTicked ?? isHighlighted}
      className={`flex cursor-default items-start gap-2.5 border-b px-3 py-2 ${isHighlighted ? 'bg-selection' : 'hover:bg-hover'}`}
      onClick={onPress}
      onDoubleClick={onActivate}
    >
      {isTicked !== undefined && (
        // For the pointer. The keyboard has keys of its own.
        <span
          className="-my-2 -ms-3 flex self-stretch py-2 ps-3 pt-2.5"
          onClick={(event) => {
            event.stopPropagation()
            onToggle()
          }}
        >
          <Icon name={isTicked ? 'checkbox' : 'checkbox-blank'} className={isTicked ? 'text-primary' : 'text-faint-foreground'} />
        </span>
      )}
      <Icon name={icon} aria-label={t(labelKey)} className={`mt-0.5 ${color}`} />
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <bdi className="line-clamp-2 font-medium wrap-anywhere">{item.title}</bdi>
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1 text-meta text-muted-foreground">
          <span>{label}</span>
          {sourceRepo.source === 'upstream' && <span>{sourceRepo.owner}/{sourceRepo.repo}</span>}
          {author && <bdi>{author.login}</bdi>}
          <ItemTime time={updatedAt} />
          {commentCount > 0 && <span className="inline-flex items-center gap-1"><Icon name="chat-1" className="size-3" />{commentCount}</span>}
          <LabelChips labels={labels} max={2} />
        </div>
      </div>
    </div>
  )
}
