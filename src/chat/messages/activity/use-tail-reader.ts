import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { findViewEnd } from '../../transcript/scroll/hold-position'
import type { TranscriptScroller } from '../../transcript/scroll/transcript-scroller'

/** In pixels: about a row. */
const leastSight = 24

/** So many have left at the top. `plans`: how many the agent had written. */
type HeldRows = { hidden: number; plans: number }

/** By turn: after a look at another session the reader finds the same rows. */
const heldRowsOfTurns = new Map<string, HeldRows>()

export const hasHeldRows = (turnId: string) => heldRowsOfTurns.has(turnId)

export function useHeldRows(turnId: string): [held: HeldRows | null, hold: (rows: HeldRows | null) => void] {
  const [held, setHeld] = useState(() => heldRowsOfTurns.get(turnId) ?? null)
  const hold = (rows: HeldRows | null) => {
    if (rows === null) heldRowsOfTurns.delete(turnId)
    else heldRowsOfTurns.set(turnId, rows)
    setHeld(rows)
  }
  return [held, hold]
}

/**
 * Tells whether somebody reads among the last rows of a running turn: has opened one of them, or sees them while the view does not
 * follow the end. `mayLeave`: the rows may. Answers what to call after a click among the rows.
 */
export function useTailReader(
  { state }: TranscriptScroller,
  rowsRef: RefObject<HTMLElement | null>,
  mayLeave: boolean,
  onLook: (isRead: boolean) => void,
): () => void {
  /** Some rows open by themselves, and nobody need be reading those. */
  const hasOpened = useRef(false)
  const look = useEffectEvent(() => {
    const { node, isPinned } = state.getState()
    const rows = rowsRef.current
    if (!node || !rows) return
    const { top, bottom } = rows.getBoundingClientRect()
    const { top: viewTop } = node.getBoundingClientRect()
    // Whoever follows the end again has done with it.
    if (isPinned && top < viewTop) hasOpened.current = false
    // Above a page that the agent draws the view stops by itself, with no more of them than their lower edge.
    const isInSight = bottom > viewTop + leastSight && top < findViewEnd(node)
    onLook(hasOpened.current || (!isPinned && isInSight))
  })
  useEffect(() => {
    if (!mayLeave) return undefined
    look()
    // A scroll is told when it ends, and a click that opens or closes something pauses the following for a moment.
    return state.subscribe(() => look())
  }, [state, mayLeave])
  // By then the click has done its work.
  return () => void setTimeout(() => (hasOpened.current = rowsRef.current?.querySelector('[aria-expanded="true"]') != null))
}
