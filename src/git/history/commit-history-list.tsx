import { type Range, useVirtualizer } from '@tanstack/react-virtual'
import { type Dispatch, type SetStateAction, useCallback, useLayoutEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { toggleSetMember } from '../../lib/collections'
import { useDeviceInfo } from '../../runtime/platform'
import { LoadFailure, TryAgainButton } from '../../ui/load-failure'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { moveThroughRows } from '../../ui/row-keys'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { useMinuteClock } from '../../ui/use-ticker'
import { CommitRow } from './commit-row'
import type { ForkPoint } from './use-fork-point'
import type { History } from './use-history'

/** Rows beyond what is seen, in steps: nobody scrolls into rows that aren't there yet. */
const readAhead = 1_000

/** This many rows are drawn above and below those on screen. */
const leastAhead = 12
const mostAhead = 100

type CommitHistoryListProps = {
  directory: string
  history: History
  hasGraph: boolean
  forkPoint?: ForkPoint | null
  /** Commits whose files show, by their hashes, as `useState` answers them. */
  openedState: [ReadonlySet<string>, Dispatch<SetStateAction<ReadonlySet<string>>>]
  onNeed: (count: number) => void
}

/** The whole history as one list: any place of it can be scrolled to. */
export function CommitHistoryList({ directory, history, hasGraph, forkPoint, openedState, onNeed }: CommitHistoryListProps) {
  const { t } = useI18n()
  const now = useMinuteClock()
  const { rows, total, failure, refresh } = history
  const { hasCoarsePointer } = useDeviceInfo()
  const height = hasCoarsePointer ? 44 : 30
  const [opened, setOpened] = openedState
  const isOpen = useCallback((index: number) => opened.has(rows?.[index]?.commit.hash ?? ''), [opened, rows])
  const scroller = useRef<HTMLDivElement>(null)
  // Every new function makes it lay out all rows again, with each step of scrolling.
  const getItemKey = useCallback((index: number) => rows?.[index]?.commit.hash ?? index, [rows])
  const [rangeExtractor] = useState(createRowsAhead)
  // oxlint-disable-next-line react/incompatible-library -- its answers are only read while drawing
  const list = useVirtualizer({
    count: total,
    getScrollElement: () => scroller.current,
    estimateSize: () => height,
    getItemKey,
    rangeExtractor,
    onChange: ({ range }) => range && onNeed((Math.floor(range.endIndex / readAhead) + 2) * readAhead),
  })
  const toggle = useCallback((hash: string) => setOpened((hashes) => toggleSetMember(hashes, hash)), [setOpened])
  const items = list.getVirtualItems()
  // One commit is in the tab order, or nobody would ever get past a long history.
  const [chosen, setChosen] = useState(0)
  const active = items.some(({ index }) => index === chosen) ? chosen : items.find(({ start }) => start >= (list.scrollOffset ?? 0))?.index
  // Only open rows are measured: the others are all alike.
  useLayoutEffect(() => {
    for (const { index, size } of items) {
      if (size !== height && !isOpen(index)) list.resizeItem(index, height)
    }
  }, [list, items, isOpen, height])
  const top = useRef<{ hash: string | undefined; start: number } | null>(null)
  useLayoutEffect(() => {
    const [area, known] = [scroller.current, top.current]
    if (!area || !known?.hash || area.scrollTop === 0) return
    // Somebody has committed: who reads further down stays at the same commit.
    const place = list.measurementsCache[rows?.findIndex(({ commit }) => commit.hash === known.hash) ?? -1]
    if (place) area.scrollTop += place.start - known.start
  }, [list, rows])
  useLayoutEffect(() => {
    const first = items.find(({ end }) => end > (list.scrollOffset ?? 0))
    top.current = first ? { hash: rows?.[first.index]?.commit.hash, start: first.start } : null
  }, [list, items, rows])
  if (!rows) {
    if (failure === null) return <Placeholder isBusy />
    return (
      <LoadFailure title={t('gitView.history.failed')} onTryAgain={refresh}>
        {failure}
      </LoadFailure>
    )
  }
  if (total === 0)
    return (
      <Placeholder icon="git-commit" title={t('gitView.history.noCommits')}>
        {t('gitView.history.noCommitsDescription')}
      </Placeholder>
    )
  const isStuck = failure !== null && items.some(({ index }) => !rows[index])
  return (
    <>
      {isStuck && (
        <PanelNotice role="alert" tone="failure" actions={<TryAgainButton size="xs" onClick={refresh} />}>
          {t('gitView.history.failed')}: {failure}
        </PanelNotice>
      )}
      {/* With a layer of its own, on an opaque ground, the browser scrolls it without waiting for the page. */}
      <ScrollableOverlay
        ref={scroller}
        outerClassName="min-h-0 flex-1"
        className="@container bg-[var(--panel-ground,var(--surface-elevated))] px-2 will-change-scroll"
        preventOverscroll
        disableHorizontal
        observeMutations={false}
        onKeyDown={moveThroughRows}
        onFocus={({ target }) => target.dataset.commit !== undefined && setChosen(Number(target.dataset.commit))}
      >
        <ol aria-label={t('gitView.history.listAria')} className="relative" style={{ height: list.getTotalSize() }}>
          {items.map(({ key, index, start }) => {
            const row = rows[index]
            const isExpanded = row !== undefined && isOpen(index)
            return (
              <li
                key={key}
                ref={isExpanded ? list.measureElement : undefined}
                data-index={index}
                aria-posinset={index + 1}
                aria-setsize={total}
                className="absolute inset-x-0 top-0"
                style={{ transform: `translateY(${start}px)` }}
              >
                {index === forkPoint?.index && (
                  <div className="absolute inset-x-0 -top-px z-1 flex items-center justify-center border-t border-primary">
                    <span className="absolute rounded-sm bg-elevated px-1.5 text-meta text-primary">
                      {t('gitView.history.fork', { branch: forkPoint.branch })}
                    </span>
                  </div>
                )}
                {row && (
                  <CommitRow
                    {...{ directory, row, index, height, hasGraph, isExpanded, now }}
                    isInTabOrder={index === active}
                    onToggle={toggle}
                  />
                )}
              </li>
            )
          })}
        </ol>
      </ScrollableOverlay>
    </>
  )
}

/** The browser scrolls on while rows are drawn: by the next time about as far as since the last one. */
function createRowsAhead(): (range: Range) => number[] {
  let last = 0
  return ({ startIndex, endIndex, count }) => {
    const moved = startIndex - last
    last = startIndex
    const ahead = (way: number) => leastAhead + Math.max(0, Math.min(mostAhead, 2 * way))
    const first = Math.max(0, startIndex - ahead(-moved))
    const end = Math.min(count, endIndex + 1 + ahead(moved))
    return Array.from({ length: end - first }, (_, index) => first + index)
  }
}
