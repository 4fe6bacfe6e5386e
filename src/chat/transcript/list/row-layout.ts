import type { MessageListEntry } from '../turns/turn-types'

/** Entries from `start` up to, but without, `end`. */
export type RowRange = { start: number; end: number }

/** A stretch of the list, in pixels from its first row. */
export type Stretch = { top: number; bottom: number }

const estimatedHeights = { turn: 280, ungrouped: 40 }

/** Where the rows of a list lie: by their heights as they were last measured, and an estimate for those never drawn. */
export class RowLayout {
  readonly #heights = new Map<string, number>()

  measure(key: string, height: number): void {
    this.#heights.set(key, height)
  }

  heightOf(entries: readonly MessageListEntry[], { start, end }: RowRange): number {
    let height = 0
    for (let index = start; index < end; index++) height += this.#heightOfRow(entries[index]!)
    return height
  }

  /** The rows that reach into the stretch; the nearest one when none does. */
  rowsIn(entries: readonly MessageListEntry[], { top, bottom }: Stretch): RowRange {
    let [start, end, offset] = [0, 0, 0]
    while (end < entries.length && (end === 0 || offset < bottom)) {
      if (offset <= top) start = end
      offset += this.#heightOfRow(entries[end]!)
      end += 1
    }
    return { start, end }
  }

  #heightOfRow({ key, kind }: MessageListEntry): number {
    return this.#heights.get(key) ?? estimatedHeights[kind]
  }
}

export function covers(outer: RowRange, inner: RowRange): boolean {
  return outer.start <= inner.start && outer.end >= inner.end
}

/** All that is `wanted`, and of what is drawn already whatever is worth keeping and adjoins it. */
export function extendRange(drawn: RowRange, wanted: RowRange, worthKeeping: RowRange): RowRange {
  const kept = { start: Math.max(drawn.start, worthKeeping.start), end: Math.min(drawn.end, worthKeeping.end) }
  if (kept.start >= kept.end) return wanted
  return { start: Math.min(kept.start, wanted.start), end: Math.max(kept.end, wanted.end) }
}
