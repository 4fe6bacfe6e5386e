import { defaultRangeExtractor, useVirtualizer, type Range } from '@tanstack/react-virtual'
import { memo, useCallback, useRef, useState, type FocusEvent, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { SidebarRow, SidebarRowModel, StickyHeader } from '../model/sidebar-row'
import { ListMotion } from './list-motion'
import { useListKeys } from './use-list-keys'

type VirtualListProps = {
  model: SidebarRowModel
  /** Null until it is there. */
  scrollElement: HTMLElement | null
  /** These rows stay mounted wherever the viewport is. */
  pinnedRowKeys: readonly (string | null | undefined)[]
  draggedKey: string | null
  renderRow(row: SidebarRow): ReactNode
}

/** Pixels between two sections, and below the last. */
const sectionGap = 8

function gapBelow(rows: readonly SidebarRow[], index: number): number {
  const next = rows[index + 1]?.kind
  return next === undefined || next === 'project-header' || next === 'activity-header' ? sectionGap : 0
}

/** Rows with the same key are equally high. */
const heightKeyOf = (row: SidebarRow) => `${row.kind}:${row.estimateSize}`

const headerAbove = (headers: readonly StickyHeader[], index: number) => headers.findLast(({ rowIndex }) => rowIndex <= index)?.rowIndex

/** Draws the rows near the viewport. The header of the section at the top sticks there. */
export function VirtualSidebarList({ model, scrollElement, pinnedRowKeys, draggedKey, renderRow }: VirtualListProps) {
  const { t } = useI18n()
  const { rows, rowIndexByKey, stickyHeaders } = model
  const containerRef = useRef<HTMLDivElement>(null)
  const [heights] = useState(() => new Map<string, number>())
  const { focusedKey, handlers, enter } = useListKeys(model, scrollElement)

  const pinned = [...pinnedRowKeys, draggedKey, focusedKey].flatMap((key) => rowIndexByKey.get(key ?? '') ?? [])
  // oxlint-disable-next-line react/incompatible-library -- what it answers is read anew in every drawing
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scrollElement,
    getItemKey: useCallback((index: number) => `${rows[index]?.key}:${rows[index]?.estimateSize}:${gapBelow(rows, index)}`, [rows]),
    estimateSize: (index) => (heights.get(heightKeyOf(rows[index]!)) ?? rows[index]!.estimateSize) + gapBelow(rows, index),
    measureElement: (element, entry, instance) => {
      const index = instance.indexFromElement(element)
      const row = rows[index]
      // Asking a row that has just come would lay out the page once for each. The observer tells its size before it is painted.
      const size = entry?.borderBoxSize[0]?.blockSize
      if (!row || !size) return instance.measurementsCache[index]?.size ?? 0
      heights.set(heightKeyOf(row), size - gapBelow(rows, index))
      return size
    },
    overscan: 8,
    rangeExtractor: (range: Range) => {
      const indexes = new Set([...defaultRangeExtractor(range), ...pinned, headerAbove(stickyHeaders, range.startIndex) ?? 0])
      return [...indexes].filter((index) => index < range.count).sort((one, other) => one - other)
    },
  })
  const items = virtualizer.getVirtualItems()
  const stuckIndex = draggedKey !== null ? undefined : headerAbove(stickyHeaders, virtualizer.range?.startIndex ?? 0)

  return (
    <ListMotion rows={rows} stuckKey={rows[stuckIndex ?? -1]?.key} containerRef={containerRef} scrollElement={scrollElement}>
      <ListEdge side="start" onEnter={enter} />
      <div
        ref={containerRef}
        role="navigation"
        aria-label={t('sessions.sidebar.listAria')}
        {...{ [scrollElement ? 'data-sidebar-virtual-ready' : 'data-sidebar-virtual-pending']: true }}
        className={`relative isolate mx-2 ${draggedKey === null ? '' : 'pointer-events-none'}`}
        style={{ height: virtualizer.getTotalSize() }}
        {...handlers}
      >
        {items.map(({ index, start }) => (
          <RowFrame
            key={rows[index]!.key}
            row={rows[index]!}
            {...{ index, start, renderRow }}
            gap={gapBelow(rows, index)}
            isStuck={index === stuckIndex}
            isDragged={rows[index]!.key === draggedKey}
            measure={virtualizer.measureElement}
          />
        ))}
      </div>
      <ListEdge side="end" onEnter={enter} />
    </ListMotion>
  )
}

/** Hands the focus that Tab brings on to a row. Fixed, so that getting it scrolls nothing. */
function ListEdge({ side, onEnter }: { side: 'start' | 'end'; onEnter(event: FocusEvent): void }) {
  return <span data-sidebar-list-edge={side} tabIndex={0} className="fixed top-0 outline-none" onFocus={onEnter} />
}

type RowFrameProps = Pick<VirtualListProps, 'renderRow'> & {
  row: SidebarRow
  index: number
  start: number
  gap: number
  isStuck: boolean
  isDragged: boolean
  measure(element: Element | null): void
}

/** The stuck header is the only row in the flow of the list, so the browser itself holds it at the top. */
const RowFrame = memo(function RowFrame({ row, index, start, gap, isStuck, isDragged, measure, renderRow }: RowFrameProps) {
  return (
    <div
      ref={measure}
      data-index={index}
      data-sidebar-row-key={row.key}
      data-sidebar-virtual-start={start}
      data-sidebar-stuck={isStuck || undefined}
      className={`top-0 w-full ${isStuck ? 'sticky z-1' : 'absolute'} ${isDragged ? 'z-2' : 'bg-sidebar'}`}
      style={{ paddingBottom: gap, transform: isStuck ? undefined : `translateY(${start}px)` }}
    >
      {renderRow(row)}
    </div>
  )
})
