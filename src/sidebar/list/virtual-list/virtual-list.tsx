import { memo, useDeferredValue, useRef, type FocusEvent, type ReactNode, type RefCallback } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { SidebarRow, SidebarRowModel } from '../../model/sidebar-row'
import { useSidebarViewStore } from '../../../shell/sidebar-view-store'
import { ListMotion } from './list-motion'
import { gapBelow, useRowPlaces } from './row-places'
import { useListDrag } from './use-list-drag'
import { useListKeys } from './use-list-keys'
import { useVisibleRange } from './viewport'

// The sidebar's own virtualiser: it belongs to the first screen, and keeps rows mounted that are in use. Any other long list takes
// `@tanstack/react-virtual`, as ui/json-tree/json-tree.tsx does.

type VirtualListProps = {
  model: SidebarRowModel
  /** Null until it is there. */
  scrollElement: HTMLElement | null
  /** These rows stay mounted wherever the viewport is. */
  pinnedRowKeys: readonly (string | null | undefined)[]
  renderRow(row: SidebarRow): ReactNode
}

/** Rows that are mounted beyond each edge of the viewport. */
const fullOverscan = 8

/** Draws the rows near the viewport. The header of the section at the top sticks there. */
export function VirtualSidebarList({ model, scrollElement, pinnedRowKeys, renderRow }: VirtualListProps) {
  const { t } = useI18n()
  const { rows, rowIndexByKey, stickyHeaders } = model
  const containerRef = useRef<HTMLDivElement>(null)
  const { focusedKey, handlers, enter } = useListKeys(model, scrollElement)
  const { draggedKey, targetKey } = useListDrag(model, scrollElement)
  const { starts, measure } = useRowPlaces(rows)
  const [first, last, leading] = useVisibleRange(starts, scrollElement)
  // A search replaces every row. Those out of sight come a moment later.
  const query = useSidebarViewStore((view) => view.searchQuery)
  const overscan = useDeferredValue(query) === query ? fullOverscan : 0

  const stuckIndex = stickyHeaders.findLast(({ rowIndex }) => rowIndex <= leading)?.rowIndex
  const mounted = new Set([...pinnedRowKeys, draggedKey, focusedKey].flatMap((key) => rowIndexByKey.get(key ?? '') ?? []))
  for (let index = Math.max(0, first - overscan); index <= last + overscan && index < rows.length; index++) mounted.add(index)
  if (stuckIndex !== undefined) mounted.add(stuckIndex)

  return (
    <ListMotion {...{ rows, starts, containerRef, scrollElement }} stuckKey={rows[stuckIndex ?? -1]?.key}>
      <ListEdge side="start" onEnter={enter} />
      <div
        ref={containerRef}
        role="navigation"
        aria-label={t('sessions.sidebar.listAria')}
        {...{ [scrollElement ? 'data-sidebar-virtual-ready' : 'data-sidebar-virtual-pending']: true }}
        className={`relative isolate mx-2 touch-pan-y ${draggedKey === null ? '' : 'pointer-events-none'}`}
        style={{ height: starts.at(-1) }}
        {...handlers}
      >
        {[...mounted]
          .sort((one, other) => one - other)
          .map((index) => {
            const row = rows[index]!
            return (
              <RowFrame
                key={row.key}
                row={row}
                index={index}
                start={starts[index]!}
                gap={gapBelow(rows, index)}
                isStuck={index === stuckIndex}
                dragPart={row.key === draggedKey ? 'dragged' : row.key === targetKey ? 'target' : undefined}
                measure={measure}
                renderRow={renderRow}
              />
            )
          })}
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
  dragPart: 'dragged' | 'target' | undefined
  measure: RefCallback<HTMLElement>
}

/** The stuck header is the only row in the flow of the list, so the browser itself holds it at the top. */
const RowFrame = memo(function RowFrame({ row, index, start, gap, isStuck, dragPart, measure, renderRow }: RowFrameProps) {
  return (
    <div
      ref={measure}
      data-index={index}
      data-sidebar-row-key={row.key}
      data-sidebar-virtual-start={start}
      data-sidebar-stuck={isStuck || undefined}
      data-drag={dragPart}
      className="mv-row-frame"
      style={{ paddingBottom: gap || undefined, transform: isStuck ? undefined : `translateY(${start}px)` }}
    >
      {renderRow(row)}
    </div>
  )
})
