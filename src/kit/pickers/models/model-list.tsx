/*
 * Shows a searchable list of models as one flat run of rows, of which only those near the visible
 * part are drawn. The query and the collapsed sections decide which rows there are; the highlight
 * is kept as a key and looked up again at each draw. Keys arrive in the search field, go to the
 * caller first and then move the highlight, choose, reorder or mark a favourite. The mouse sets
 * the same highlight, and dragging ends in the same move as Alt with an arrow key.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react'
import type { SelectedModel } from '../../../config/directory-config'
import type { ProviderRecord } from '../../../config/models/provider-records'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { isFingerAtWork } from '../../../ui/finger-at-work'
import { Icon } from '../../../ui/icons/icon'
import { isImeComposing } from '../../../ui/ime-composing'
import { listNavigationKeyFor } from '../../../ui/list-keys'
import { menuItemClasses } from '../../../ui/popups/menu-classes'
import { ModelListRowContent } from './model-list-row'
import { flattenSections, type LeadingRow, type ListRow, moveRow, reorderGroupOf, toggleSection } from './model-list-rows'
import { matchesModelQuery, modelKey, type ModelListEntry } from './model-sections'
import { useModelSections } from './use-model-sections'

type ModelListProps = {
  providers: readonly ProviderRecord[]
  selectedModel: SelectedModel | null
  onSelect(entry: ModelListEntry): void
  leadingRows?: readonly LeadingRow[]
  /** Favourites and providers can be dragged, or moved with Alt and the arrow keys. */
  isReorderable?: boolean
  /** Asked before the list; true: the key is taken. */
  onActiveKeyDown?(event: KeyboardEvent, entry: ModelListEntry | null): boolean
  /**
   * Drawn between a model's context size and its check mark.
   */
  renderRowEnd?(entry: ModelListEntry, state: { isHighlighted: boolean; isSelected: boolean }): ReactNode
  /** More hints for the footer. */
  renderHints?(entry: ModelListEntry | null): ReactNode
}

/**
 * In pixels, at a font size of 100 and with a mouse.
 */
const rowHeight = 28
const rowsOfPage = 10
/**
 * How far a key moves. A key that is not in here gives undefined, which the key handler takes as
 * no move.
 */
const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: rowsOfPage, PageUp: -rowsOfPage }

/** A search field over all models. The focus stays in the field, whose keys move the highlight. */
export function ModelList({
  providers,
  selectedModel,
  onSelect,
  leadingRows = [],
  isReorderable = false,
  onActiveKeyDown,
  renderRowEnd,
  renderHints,
}: ModelListProps) {
  const { t } = useI18n()
  const id = useId()
  const isMobile = useUIStore((state) => state.isMobile)
  const [query, setQuery] = useState('')
  // Blanks alone are no search, so sections then stay collapsed and can be reordered.
  const isSearching = query.trim() !== ''
  const sections = useModelSections(providers, query)
  const collapsed = useUIStore((state) => state.collapsedModelProviders)
  // A search opens all sections, or a hit in a collapsed one would stay out of sight.
  const sectionRows = useMemo(() => flattenSections(sections, isSearching ? [] : collapsed), [sections, isSearching, collapsed])
  const rows: ListRow[] = [
    ...leadingRows.filter(({ label }) => matchesModelQuery([label], query)).map((row) => ({ kind: 'leading' as const, ...row })),
    ...sectionRows,
  ]

  // Headers have no model, and neither have leading rows that only do something. Such rows are
  // never shown as selected.
  const modelOf = (row: ListRow) => (row.kind === 'model' ? row.entry : row.kind === 'leading' ? row.model : undefined)
  const isSelected = (row: ListRow) => Boolean(selectedModel && modelOf(row) && modelKey(modelOf(row)!) === modelKey(selectedModel))
  // By key: a row keeps the highlight while others come and go around it.
  const [activeKey, setActiveKey] = useState(() => rows.find(isSelected)?.key)
  // Without a key, or when its row is gone, the highlight falls on the first row that stands for a
  // model, so that Enter after a search picks a model and not a header. Only if there is none does
  // it take the very first row.
  const active = rows.find(({ key }) => key === activeKey) ?? rows.find(modelOf) ?? rows[0]
  const activeIndex = active ? rows.indexOf(active) : -1
  const activeEntry = active?.kind === 'model' ? active.entry : null
  // Kept as it was when the drag began. The rows can be built anew before the drop, so it is
  // compared and found again by its key.
  const [dragged, setDragged] = useState<ListRow | null>(null)

  const fieldRef = useRef<HTMLInputElement>(null)
  const scrollerRef = useRef<HTMLDivElement>(null)
  // Read once when the list opens. With a font size of 125 a row is 28 * 1.25 = 35 pixels high, or
  // 44 * 1.25 = 55 on a touch screen. The virtualizer gets the same number as the rows' style; if
  // the two differed, rows would overlap or leave gaps.
  const [height] = useState(() => (matchMedia('(pointer: coarse)').matches ? 44 : rowHeight) * (useUIStore.getState().fontSize / 100))
  // oxlint-disable-next-line react/incompatible-library -- its answers are only read while drawing
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scrollerRef.current,
    estimateSize: () => height,
    overscan: 10,
    paddingStart: 4,
    paddingEnd: 4,
    scrollPaddingStart: height,
    scrollPaddingEnd: 4,
  })
  // Held from the first draw, so the effect below brings the selected model to the middle once and
  // doesn't scroll again whenever the highlight moves. It is -1 for an empty list, which the
  // effect raises to 0.
  const [firstIndex] = useState(activeIndex)
  useEffect(() => virtualizer.scrollToIndex(Math.max(0, firstIndex), { align: 'center' }), [virtualizer, firstIndex])

  // A header does nothing during a search, as collapsing has no effect then.
  const choose = (row: ListRow) => {
    if (row.kind === 'model') onSelect(row.entry)
    else if (row.kind === 'leading') row.onSelect()
    else if (!isSearching) toggleSection(row.section)
  }
  // No reordering during a search: the rows shown are only part of the order.
  const groupOf = (row: ListRow) => (isReorderable && !isSearching ? reorderGroupOf(row) : null)

  // Moves the highlight, or with `reorders` the row itself, by a number of places.
  const step = (from: ListRow, by: number, reorders: boolean) => {
    if (reorders && !groupOf(from)) return
    // The rows that count as places. A row being moved stops only at rows of its own group, so a
    // provider skips the models in between; the highlight passes over headers only during a
    // search.
    const stops = rows.filter((row) => (reorders ? groupOf(row) === groupOf(from) : !isSearching || row.kind !== 'header'))
    const place = stops.indexOf(from) + by
    // Single steps go round: with 10 stops, down from the last is 10 % 10 = 0, the first, and up
    // from the first is -1, which `at` reads as the last. Pages and moves halt at the ends: from
    // place 5 of 12, PageDown gives 15 and lands on 11.
    const target = Math.abs(by) === 1 && !reorders ? stops.at(place % stops.length) : stops[Math.max(0, Math.min(place, stops.length - 1))]
    if (!target) return
    if (reorders) moveRow(rows, from, target)
    // A moved row keeps its key, so the highlight travels with it and the next press moves it
    // further.
    setActiveKey((reorders ? from : target).key)
    virtualizer.scrollToIndex(rows.indexOf(target))
  }

  // Not at the press: a drag would never begin.
  const returnToField = () => isMobile || isFingerAtWork() || fieldRef.current?.focus()

  const handleKeyDown = (event: KeyboardEvent) => {
    // While a word is being composed, Enter and the arrows belong to the input method.
    if (isImeComposing(event)) return
    // Other keys that mean the same as an arrow are translated first.
    const by = steps[listNavigationKeyFor(event) ?? event.key]
    // If the caller takes the key, the list does nothing with it but still stops it below.
    if (!onActiveKeyDown?.(event, activeEntry)) {
      // Leaves without stopping the event, so letters and other keys go on to edit the query.
      if (!active || (!by && event.key !== 'Enter')) return
      // Alt on a row that can't be moved does nothing, but the key is still used up.
      if (by) step(active, by, event.altKey)
      else if (!event.shiftKey) choose(active)
      else if (activeEntry) useUIStore.getState().toggleFavoriteModel(activeEntry.providerId, activeEntry.modelId)
    }
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div className="flex min-h-0 flex-col">
      <div className="flex h-9 shrink-0 items-center gap-2 border-b px-3">
        <Icon name="search" className="size-3.5 text-muted-foreground" />
        <input
          ref={fieldRef}
          role="combobox"
          aria-label={t('chat.modelControls.searchModels')}
          aria-expanded="true"
          aria-controls={id}
          aria-autocomplete="list"
          aria-activedescendant={active && `${id}-${encodeURIComponent(active.key)}`}
          placeholder={t('chat.modelControls.searchModels')}
          autoComplete="off"
          spellCheck={false}
          className="h-full min-w-0 flex-1 outline-none"
          value={query}
          onChange={({ target }) => {
            setQuery(target.value)
            // Forgets the highlight, so the first model among the new results gets it.
            setActiveKey(undefined)
            virtualizer.scrollToOffset(0)
          }}
          onKeyDown={handleKeyDown}
        />
      </div>
      <div
        ref={scrollerRef}
        tabIndex={-1}
        className="max-h-90 min-h-0 overflow-y-auto overscroll-contain px-1 outline-none"
        onMouseUp={returnToField}
        onDragEnd={returnToField}
      >
        <div
          id={id}
          role="listbox"
          aria-label={t('chat.modelControls.models')}
          className="relative"
          style={{ height: rows.length && virtualizer.getTotalSize() }}
        >
          {virtualizer.getVirtualItems().map(({ index, start }) => {
            const row = rows[index]!
            const state = { isHighlighted: index === activeIndex, isSelected: isSelected(row) }
            // Favourites take only favourites and providers only providers.
            const takesDrop = dragged !== null && groupOf(dragged) === groupOf(row)
            return (
              <div
                key={row.key}
                id={`${id}-${encodeURIComponent(row.key)}`}
                role="option"
                aria-selected={state.isSelected}
                aria-posinset={index + 1}
                aria-setsize={rows.length}
                data-highlighted={state.isHighlighted ? '' : undefined}
                draggable={groupOf(row) !== null}
                className={mergeClassNames(menuItemClasses, 'absolute inset-x-0 min-h-0 py-0', dragged?.key === row.key && 'opacity-60')}
                style={{ height, top: start }}
                onMouseMove={() => setActiveKey(row.key)}
                onClick={() => choose(row)}
                onDragStart={({ dataTransfer }) => {
                  // Safari on tablets and on Linux drags nothing that brings no data.
                  dataTransfer.setData('application/x-morvalen-model-row', row.key)
                  setDragged(row)
                }}
                onDragEnd={() => setDragged(null)}
                onDragOver={(event) => {
                  // Without preventDefault the browser would refuse the drop; rows of another
                  // group leave it at that.
                  if (!takesDrop) return
                  event.preventDefault()
                  // The browser sends no mouse moves during a drag, so the highlight has to be set
                  // here to mark the target.
                  setActiveKey(row.key)
                }}
                onDrop={() => takesDrop && moveRow(rows, rows.find(({ key }) => key === dragged.key) ?? row, row)}
              >
                <ModelListRowContent
                  {...{ row, ...state }}
                  isMovable={groupOf(row) !== null}
                  hasTooltip={!isMobile && !dragged}
                  end={row.kind === 'model' && renderRowEnd?.(row.entry, state)}
                />
              </div>
            )
          })}
        </div>
      </div>
      <p role="status" className="px-3 py-6 text-center text-muted-foreground empty:hidden">
        {rows.length === 0 && t('chat.modelControls.noModelsFound')}
      </p>
      {!isMobile && (
        <div className="flex shrink-0 gap-3 overflow-hidden border-t px-3 py-1.5 text-micro whitespace-nowrap text-muted-foreground pointer-coarse:hidden">
          <bdi>{t('chat.modelControls.keyboardHintNavigate')}</bdi>
          <bdi>{t('chat.modelControls.keyboardHintFavorite')}</bdi>
          {renderHints?.(activeEntry)}
        </div>
      )}
    </div>
  )
}
