// The measures of the prompt navigator, in pixels, and what follows from them.

export const tickHeight = 12
const mostTicks = 30
export const previewRowHeight = 52
const mostPreviewRows = 7
/** The most that ticks or previews take. */
export const fullRoom = Math.max(mostTicks * tickHeight, mostPreviewRows * previewRowHeight)
/** Rows that are drawn beyond each edge, to be seen while the list slides. */
const overscan = 3
const previewMargin = 1

export function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(most, value))
}

/** How many prompts have a tick at a time. */
export function countTicks(count: number, room: number): number {
  return Math.min(count, mostTicks, Math.max(1, Math.floor(room / tickHeight)))
}

export function countPreviewRows(count: number, room: number): number {
  return Math.min(count, mostPreviewRows, Math.max(1, Math.floor(room / previewRowHeight)))
}

/** The first tick of a rail that has moved no more than it must to show this one. */
export function startShowing(index: number, start: number, ticks: number, count: number): number {
  return clamp(clamp(start, index - ticks + 1, index), 0, count - ticks)
}

/** `previous` is null when the list opens. */
export function previewOffset(selection: number, previous: number | null, rows: number, count: number): number {
  const viewHeight = rows * previewRowHeight
  const offset =
    previous === null
      ? selection * previewRowHeight - (viewHeight - previewRowHeight) / 2
      : clamp(previous, (selection + 1 + previewMargin) * previewRowHeight - viewHeight, (selection - previewMargin) * previewRowHeight)
  return clamp(offset, 0, count * previewRowHeight - viewHeight)
}

/** Ticks swell around the one that is pointed at. */
export function tickWidth(index: number, selection: number | null, isActive: boolean): number {
  const swell = selection === null ? 0 : Math.max(0, 3 - Math.abs(index - selection)) * 3
  return Math.max(isActive ? 14 : 8, 8 + swell)
}

/** A mask that lets a list fade at the edges beyond which it goes on. */
export function edgeMask(fadesTop: boolean, fadesBottom: boolean, percent: number): string | undefined {
  if (!fadesTop && !fadesBottom) return undefined
  const [top, bottom] = [fadesTop, fadesBottom].map((fades) => (fades ? 'transparent' : 'black'))
  return `linear-gradient(${top}, black ${percent}%, black ${100 - percent}%, ${bottom})`
}

/** The indexes from `first` on, with the overscan on both sides. */
export function drawnIndexes(first: number, visible: number, count: number): number[] {
  const from = Math.max(0, first - overscan)
  return Array.from({ length: Math.min(count, first + visible + overscan) - from }, (_, index) => from + index)
}
