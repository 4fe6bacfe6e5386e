/*
 * Draws long lists of rows in blocks, each an empty box of the right height until it comes near
 * the view. Once made, a block stays made.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'

const rowsOfBlock = 150

/** Lines of code in any scrolling box. Of thousands, only those are made that have come near the view. */
export function GradualRows<Row>({ rows, drawRow }: { rows: readonly Row[]; drawRow(row: Row, index: number): ReactNode }) {
  // 400 rows give blocks of 150, 150 and 100; drawRow still gets the index within the whole list.
  return Array.from({ length: Math.ceil(rows.length / rowsOfBlock) }, (_, block) => {
    const start = block * rowsOfBlock
    const own = rows.slice(start, start + rowsOfBlock)
    return <Block key={block} isFirst={block === 0} count={own.length} draw={() => own.map((row, index) => drawRow(row, start + index))} />
  })
}

function Block({ isFirst, count, draw }: { isFirst: boolean; count: number; draw(): ReactNode }) {
  // The first block is made at once, so there is something to see before the observer reports.
  const [isMade, setMade] = useState(isFirst)
  const place = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isMade || !place.current) return undefined
    // rootMargin widens only the viewport; scrollMargin does the same for scrolling boxes in
    // between.
    const margins = { rootMargin: '600px', scrollMargin: '1500px' }
    const observer = new IntersectionObserver((entries) => entries.some(({ isIntersecting }) => isIntersecting) && setMade(true), margins)
    observer.observe(place.current)
    return () => observer.disconnect()
  }, [isMade])
  // The height counts one line per row, so rows that wrap make the block grow when it is drawn.
  return (
    <div ref={place} style={isMade ? undefined : { height: `${count}lh` }}>
      {isMade && draw()}
    </div>
  )
}
