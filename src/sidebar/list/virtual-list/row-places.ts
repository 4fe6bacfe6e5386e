import { useEffectEvent, useLayoutEffect, useMemo, useState, type RefCallback } from 'react'
import type { SidebarRow } from '../../model/sidebar-row'

/** Pixels between two sections, and below the last. */
const sectionGap = 8

export function gapBelow(rows: readonly SidebarRow[], index: number): number {
  const next = rows[index + 1]?.kind
  return next === undefined || next === 'project-header' || next === 'activity-header' ? sectionGap : 0
}

type HeightKey = string | number

/** Rows with the same one are equally high. Those that hold a sentence may wrap. */
function heightKeyOf(row: SidebarRow): HeightKey {
  if (row.kind === 'session') return row.estimateSize
  return row.kind === 'status' || row.kind === 'empty' ? row.key : row.kind
}

/** Where each row begins, and after those where the list ends. */
function placeRows(rows: readonly SidebarRow[], heights: ReadonlyMap<HeightKey, number>): Float64Array {
  const starts = new Float64Array(rows.length + 1)
  for (let index = 0; index < rows.length; index++) {
    const row = rows[index]!
    starts[index + 1] = starts[index]! + (heights.get(heightKeyOf(row)) ?? row.estimateSize) + gapBelow(rows, index)
  }
  return starts
}

/** The row that lies at an offset, else the nearest one. */
export function rowIndexAt(starts: Float64Array, offset: number): number {
  let [low, high] = [0, starts.length - 2]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (starts[middle]! <= offset) low = middle
    else high = middle - 1
  }
  return low
}

/** `measure` goes on the frames of the rows: the size of the text and a touch screen make rows other than their estimate. */
export function useRowPlaces(rows: readonly SidebarRow[]): { starts: Float64Array; measure: RefCallback<HTMLElement> } {
  const [heights, setHeights] = useState<ReadonlyMap<HeightKey, number>>(() => new Map())
  const [sizes] = useState(createFrameObserver)
  const takeSizes = useEffectEvent((entries: ResizeObserverEntry[]) => {
    const changed = entries.flatMap(({ target, contentRect: { height } }) => {
      const row = rows[Number((target as HTMLElement).dataset.index)]
      // In a hidden sidebar nothing has a height.
      const isNews = row && height > 0 && Math.abs(height - (heights.get(heightKeyOf(row)) ?? row.estimateSize)) > 0.1
      return isNews ? [[heightKeyOf(row), height] as const] : []
    })
    if (changed.length > 0) setHeights((held) => new Map([...held, ...changed]))
  })
  useLayoutEffect(() => sizes.listen(takeSizes), [sizes])
  return { starts: useMemo(() => placeRows(rows, heights), [rows, heights]), measure: sizes.measure }
}

function createFrameObserver() {
  let listener: ((entries: ResizeObserverEntry[]) => void) | undefined
  const observer = new ResizeObserver((entries) => listener?.(entries))
  return {
    listen: (next: typeof listener) => void (listener = next),
    measure(frame: HTMLElement) {
      observer.observe(frame)
      return () => observer.unobserve(frame)
    },
  }
}
