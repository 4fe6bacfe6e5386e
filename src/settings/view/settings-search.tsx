/*
 * Shows a search field above the navigation and swaps the navigation for results while the query
 * isn't blank. The focus stays in the field during a search: `active` is an index into the
 * results, moved by arrow keys or the pointer, and `aria-activedescendant` tells assistive
 * technology which option it means. Enter or a click hands the item to `onOpen`. The items load on
 * demand, and until they are there neither results nor a notice of none appear.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../../ui/class-names'
import { isImeComposing } from '../../ui/ime-composing'
import { SearchInput } from '../../ui/search-input'
import type { SettingsPageEntry } from '../page-registry'
import { type FoundItem, searchSettingsItems, useSettingsItems } from '../search-items'

type SettingsSearchProps = {
  pages: readonly SettingsPageEntry[]
  onOpen: (item: FoundItem) => void
  /** What shows while nothing is searched. */
  children: ReactNode
}

/** The field that finds single settings. Its arrow keys go through the results, which take the place of the navigation. */
export function SettingsSearch({ pages, onOpen, children }: SettingsSearchProps) {
  const { t } = useI18n()
  // The options derive their ids from this one, so that the field and the list agree on them.
  const listId = useId()
  const [query, setQuery] = useState('')
  const [activeIndex, setActiveIndex] = useState(0)
  const isSearching = query.trim() !== ''
  // Most who search begin a moment after the settings have opened, which nothing should hold up.
  const [isWanted, setWanted] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setWanted(true), 500)
    return () => clearTimeout(timer)
  }, [])
  // Typing before the timer has fired asks for the items at once.
  const items = useSettingsItems(pages, isWanted || isSearching)
  const found = useMemo(() => (items ? searchSettingsItems(query, items, t) : []), [items, query, t])
  // Fits the index to what was found, as the results can shrink without a new query. An index of 7
  // with three results becomes 2; with none it is -1, which the users of `active` have to allow
  // for.
  const active = Math.min(activeIndex, found.length - 1)
  const optionId = (index: number) => `${listId}-${index}`

  const search = (next: string) => {
    setQuery(next)
    // A new query begins at its first result.
    setActiveIndex(0)
  }
  // Takes undefined as well, so Enter does nothing when there are no results.
  const open = (item: FoundItem | undefined) => item && onOpen(item)
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it.
    if (isImeComposing(event)) return
    // The navigation is mounted only while nothing is searched, so only then can ArrowDown move
    // into it.
    if (!isSearching) return void (event.key === 'ArrowDown' && focusNavigation(event))
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    // Wraps at both ends. With five results, ArrowUp on the first gives (0 - 1 + 5) % 5 = 4, and
    // ArrowDown on the last gives 0. Adding the length keeps the remainder from being negative.
    if (step && found.length > 0) setActiveIndex((active + step + found.length) % found.length)
    else if (event.key === 'Enter') open(found[Math.max(0, active)])
    else return
    // Reached only by keys handled above: the caret doesn't move, and handlers further out don't
    // see the key. Others, such as Home or Escape, returned earlier and keep their usual effect.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      {/* It has the focus when the settings open, also at a page for which the list is scrolled. */}
      <div className="sticky top-0 z-1 bg-background px-2 pt-1 pb-3 in-[.bg-sidebar]:bg-sidebar">
        <SearchInput
          data-settings-search=""
          role="combobox"
          aria-expanded={isSearching}
          aria-controls={isSearching ? listId : undefined}
          aria-activedescendant={isSearching && found.length > 0 ? optionId(active) : undefined}
          aria-label={t('settings.view.search.aria')}
          label={t('settings.view.search.placeholder')}
          value={query}
          onValueChange={search}
          onKeyDown={onKeyDown}
        />
      </div>
      {isSearching
        ? items && <Results id={listId} found={found} active={active} optionId={optionId} onPoint={setActiveIndex} onOpen={open} />
        : children}
    </>
  )
}

/** From the field down to the page that is shown, or to the first. */
function focusNavigation(event: KeyboardEvent): void {
  // The field and the navigation are separate branches, so the way leads up to their shared view
  // and down again.
  const view = event.currentTarget.closest('[data-settings-view]')
  const entry = view?.querySelector<HTMLElement>('nav [aria-current]') ?? view?.querySelector<HTMLElement>('nav button')
  event.preventDefault()
  entry?.focus()
}

type ResultsProps = {
  id: string
  found: readonly FoundItem[]
  active: number
  optionId: (index: number) => string
  /**
   * Reports the row under the pointer, so that pointer and arrow keys move the same index.
   */
  onPoint: (index: number) => void
  onOpen: (item: FoundItem) => void
}

/**
 * A heading appears wherever an item's page differs from that of the item before it, so the items
 * of a page have to be adjacent to share one. The first item has none before it and always gets a
 * heading.
 */
function Results({ id, found, active, optionId, onPoint, onOpen }: ResultsProps) {
  const { t } = useI18n()
  const list = useRef<HTMLDivElement>(null)
  // Stands before the early return because hooks must run in every render. Without results the ref
  // is null and nothing scrolls. `found` is a dependency since a new query can keep index 0 while
  // the row there is another.
  useEffect(() => {
    list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [active, found])
  if (found.length === 0) {
    return (
      <p role="status" className="px-4 text-ui text-muted-foreground">
        {t('settings.view.search.noResults')}
      </p>
    )
  }
  return (
    <div ref={list} id={id} role="listbox" aria-label={t('settings.view.search.results')} className="flex flex-col px-2 pb-4">
      {found.map((item, index) => (
        <div key={item.id} role="presentation">
          {found[index - 1]?.page !== item.page && (
            <div role="presentation" className="px-2 pt-3 pb-1 text-meta font-medium text-faint-foreground">
              {t(item.page.titleKey)}
            </div>
          )}
          <div
            id={optionId(index)}
            role="option"
            aria-selected={index === active}
            className={mergeClassNames(
              'cursor-pointer scroll-mt-16 rounded-md px-2 py-1.5 active:bg-active',
              index === active && 'bg-hover',
            )}
            onMouseMove={() => index !== active && onPoint(index)}
            // The setting that the first half of a double click has led to keeps the focus.
            onMouseDown={(event) => event.detail > 1 && event.preventDefault()}
            onClick={() => onOpen(item)}
          >
            <div className="text-ui font-medium">{item.title}</div>
            {item.description && <div className="line-clamp-2 text-meta text-muted-foreground">{item.description}</div>}
          </div>
        </div>
      ))}
    </div>
  )
}
