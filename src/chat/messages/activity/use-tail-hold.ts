import { type MouseEvent, useState } from 'react'

type TailHold = {
  /** No more rows than these may leave at the top. Null while nothing is held. */
  heldRows: number | null
  /** For the element around the rows. */
  noteClick(event: MouseEvent<HTMLElement>, hiddenRows: number): void
}

/** What the reader opens among the last rows of a running turn is not taken away under their eyes. `applies`: rows may leave. */
export function useTailHold(applies: boolean): TailHold {
  const [heldRows, setHeldRows] = useState<number | null>(null)
  if (!applies && heldRows !== null) setHeldRows(null)
  const noteClick = ({ currentTarget: rows }: MouseEvent<HTMLElement>, hiddenRows: number) => {
    if (!applies) return
    // By then the click has done its work.
    setTimeout(() => {
      const isReading = rows.querySelector('[aria-expanded="true"]') !== null
      setHeldRows((held) => (isReading ? (held ?? hiddenRows) : null))
    })
  }
  return { heldRows, noteClick }
}
