import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { Placeholder } from '../../ui/placeholder'

type SplitListProps = {
  list: ReactNode
  /** Null: none is open. */ detail: ReactNode
  openId: string | null
  selectHint: string
  isSplit: boolean
}

/** A list with its open entry: beside it where there is room, else in its place. Who comes back finds the list as it was. */
export function SplitList({ list, detail, openId, selectHint, isSplit }: SplitListProps) {
  const listRef = useRef<HTMLDivElement>(null)
  const left = useRef<string | null>(null)
  const isListShown = isSplit || !detail
  useLayoutEffect(() => {
    if (openId !== null) left.current = openId
    else if (left.current !== null) {
      listRef.current?.querySelector<HTMLElement>(`[data-knowledge-entry-id="${CSS.escape(left.current)}"]`)?.focus({ preventScroll: true })
      left.current = null
    }
  }, [openId])
  return (
    <div className="flex min-h-0 grow">
      {/* Hidden it would lose its place. */}
      <div
        ref={listRef}
        inert={!isListShown}
        className={isSplit ? 'flex w-72 shrink-0 border-e' : isListShown ? 'flex min-w-0 grow' : 'invisible absolute'}
      >
        <ScrollableOverlay outerClassName="min-h-0 min-w-0 grow" disableHorizontal preventOverscroll>
          <div className="flex min-h-full flex-col gap-2 p-3">{list}</div>
        </ScrollableOverlay>
      </div>
      {detail ? <div className="flex min-w-0 grow flex-col">{detail}</div> : isSplit && <Placeholder>{selectHint}</Placeholder>}
    </div>
  )
}
