import { useEffect, useLayoutEffect, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import { isLaidOut } from '../scroll/place-keeper'
import { findSelectedElement } from '../scroll/reader-intent'
import type { TranscriptScroller } from '../scroll/transcript-scroller'
import { firstMessageOfEntry } from '../turns/list-entries'
import type { TranscriptModel } from '../turns/transcript-model'
import { covers, extendRange, RowLayout, type RowRange } from './row-layout'

// The transcript's own virtualiser: its rows grow while they are read, and history arrives above them. Any other long list takes
// `@tanstack/react-virtual`, as ui/json-tree/json-tree.tsx does.

/** The rows that are drawn, by their first messages: history that arrives above changes every index. */
type Drawn = { firstId: string; lastId: string } | null

/** In heights of the view, beyond each of its edges. */
const drawnAhead = 1.5
const keptBehind = 3
/** Rows beyond the view are added a few in each frame. */
const rowsInOneGo = 2
/** Rows that are far lower than estimated take several rounds to fill the view. */
const mostRoundsBeforePaint = 12
const mostRowsAfterLoss = 20
const readingLine = 0.3

/** Decides which rows of the list are drawn. They stand in the normal flow, between two spacers that stand for all others. */
class RowDrawer {
  readonly layout = new RowLayout()
  #model: TranscriptModel | null = null
  #range: RowRange = { start: 0, end: 0 }
  #rounds = 0
  #surveyedAt = 0
  #frame = 0
  readonly #scroller: TranscriptScroller
  readonly #rows: RefObject<HTMLElement | null>
  readonly #setDrawn: (drawn: Drawn) => void

  constructor(scroller: TranscriptScroller, rows: RefObject<HTMLElement | null>, setDrawn: (drawn: Drawn) => void) {
    this.#scroller = scroller
    this.#rows = rows
    this.#setDrawn = setDrawn
  }

  /** These rows are in the page now, and not yet painted. */
  committed(model: TranscriptModel, range: RowRange): void {
    this.#model = model
    this.#range = range
    this.#scroller.sync()
    this.#rounds += 1
    this.update(this.#rounds <= mostRoundsBeforePaint ? 'soon' : 'later')
  }

  /** `urgency` is for rows that are missing in the view itself; "now" is not for React's own phases. */
  update(urgency: 'now' | 'soon' | 'later'): void {
    const survey = this.#survey()
    if (!survey) return
    const visible = survey.rowsWithin(0)
    if (!covers(this.#range, visible) && urgency !== 'later') {
      const draw = () => this.#draw(extendRange(this.#range, visible, survey.worthKeeping))
      return urgency === 'now' ? flushSync(draw) : draw()
    }
    this.#rounds = 0
    this.#scroller.reportActiveTurn(survey.findActiveTurn())
    if (!covers(this.#range, survey.rowsWithin(drawnAhead)) || !covers(survey.worthKeeping, this.#range)) this.#drawAhead()
  }

  scrolled(): void {
    const { node, isPinned } = this.#scroller.state.getState()
    // Following the end scrolls a little in every frame, among rows that are drawn.
    const isShortStep = node && isPinned && Math.abs(node.scrollTop - this.#surveyedAt) < node.clientHeight / 4
    if (!isShortStep) this.update('now')
  }

  /** Scrolls to where the row is thought to be, and draws it. */
  scrollToIndex(index: number): void {
    const { node } = this.#scroller.state.getState()
    if (!node || !this.#model || !this.#rows.current) return
    const offset = this.layout.heightOf(this.#model.entries, { start: 0, end: index })
    this.#scroller.scrollTo(node.scrollTop - viewTopIn(this.#rows.current, node) + offset + 1)
    this.update('now')
  }

  stop(): void {
    cancelAnimationFrame(this.#frame)
    this.#frame = 0
  }

  #drawAhead(): void {
    // A state that is set in a frame is drawn after its paint.
    this.#frame ||= requestAnimationFrame(() => {
      this.#frame = 0
      const survey = this.#survey()
      if (!survey) return
      const [visible, ahead] = [survey.rowsWithin(0), survey.rowsWithin(drawnAhead)]
      const { start, end } = extendRange(this.#range, visible, survey.worthKeeping)
      this.#draw({
        start: Math.min(start, Math.max(ahead.start, start - rowsInOneGo)),
        end: Math.max(end, Math.min(ahead.end, end + rowsInOneGo)),
      })
    })
  }

  #draw(range: RowRange): void {
    const isSame = range.start === this.#range.start && range.end === this.#range.end
    if (this.#model && !isSame) this.#setDrawn(nameRange(this.#model.entries, range))
  }

  #survey() {
    const { node, isPinned, isAtEnd } = this.#scroller.state.getState()
    const rows = this.#rows.current
    if (!node || !rows || !this.#model || !isLaidOut(node)) return null
    const { entries } = this.#model
    for (const row of rows.querySelectorAll<HTMLElement>(':scope > [data-row-key]')) {
      this.layout.measure(row.dataset.rowKey!, row.getBoundingClientRect().height)
    }
    this.#surveyedAt = node.scrollTop
    const height = node.clientHeight
    const top = viewTopIn(rows, node)
    const rowsWithin = (views: number) => this.layout.rowsIn(entries, { top: top - views * height, bottom: top + (1 + views) * height })
    const findActiveTurn = () => {
      const line = top + readingLine * height
      const index = isPinned || isAtEnd ? entries.length - 1 : this.layout.rowsIn(entries, { top: line, bottom: line + 1 }).start
      const entry = entries.findLast(({ kind }, at) => at <= index && kind === 'turn')
      return entry?.kind === 'turn' ? entry.turn.turnId : null
    }
    // A selection ends with the row it began in.
    const isSelecting = findSelectedElement(node) !== null
    return { rowsWithin, findActiveTurn, worthKeeping: rowsWithin(isSelecting ? keptBehind * 5 : keptBehind) }
  }
}

function viewTopIn(rows: HTMLElement, node: HTMLElement): number {
  return node.getBoundingClientRect().top - rows.getBoundingClientRect().top
}

function nameRange(entries: TranscriptModel['entries'], { start, end }: RowRange): Drawn {
  const [first, last] = [entries[start], entries[end - 1]]
  return first && last ? { firstId: firstMessageOfEntry(first).info.id, lastId: firstMessageOfEntry(last).info.id } : null
}

/** At first only the last row is drawn, however many there are. */
function resolveRange({ entries, entryIndexByMessageId }: TranscriptModel, drawn: Drawn): RowRange {
  const first = entryIndexByMessageId.get(drawn?.firstId ?? '')
  // Rows that are reverted go from the end.
  const last = entryIndexByMessageId.get(drawn?.lastId ?? '') ?? Math.min(entries.length - 1, (first ?? Infinity) + mostRowsAfterLoss)
  return { start: Math.max(0, Math.min(first ?? last, last)), end: last + 1 }
}

/** The scroller must have been given its elements in an earlier layout effect. `firstId`: the message to begin with, else the last. */
export function useDrawnRows(
  model: TranscriptModel,
  scroller: TranscriptScroller,
  rowsRef: RefObject<HTMLElement | null>,
  firstId: string | undefined,
) {
  const [drawn, setDrawn] = useState<Drawn>(firstId === undefined ? null : { firstId, lastId: firstId })
  const [drawer] = useState(() => new RowDrawer(scroller, rowsRef, setDrawn))
  const { entries } = model
  const range = resolveRange(model, drawn)
  // Rows that are drawn in place of lost ones must be named, or the next one to arrive would push them out.
  const named = nameRange(entries, range)
  if (named && (named.firstId !== drawn?.firstId || named.lastId !== drawn.lastId)) setDrawn(named)

  useLayoutEffect(() => drawer.committed(model, range))
  useEffect(() => {
    const stopped = new AbortController()
    scroller.state.getState().node?.addEventListener('scroll', () => drawer.scrolled(), { passive: true, signal: stopped.signal })
    const stopListening = scroller.on('moved', () => drawer.update('soon'))
    return () => {
      stopped.abort()
      stopListening()
      drawer.stop()
    }
  }, [scroller, drawer])

  return {
    rows: entries.slice(range.start, range.end),
    heightAbove: drawer.layout.heightOf(entries, { start: 0, end: range.start }),
    heightBelow: drawer.layout.heightOf(entries, { start: range.end, end: entries.length }),
    drawer,
  }
}
