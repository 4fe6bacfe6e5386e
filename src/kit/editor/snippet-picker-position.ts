/*
 * Works out a fixed position for the snippet picker from the rectangle of its field and the size
 * of the window.
 */
import type { CSSProperties } from 'react'

const gap = 6
const margin = 8
const wantedHeight = 240
const leastHeight = 80
const widest = 450

type Anchor = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>

/** Above its field where there is room, and inside the window in any case. */
export function snippetPickerPosition(anchor: Anchor, viewport = { width: innerWidth, height: innerHeight }): CSSProperties {
  const roomAbove = anchor.top - gap - margin
  const roomBelow = viewport.height - anchor.bottom - gap - margin
  // In a window 800 high, a field from 200 to 240 leaves 186 above and 546 below, so the list
  // opens below at 246, up to 240 high.
  const isAbove = roomAbove >= wantedHeight || roomAbove >= roomBelow
  const width = Math.min(anchor.width, widest, viewport.width - 2 * margin)
  return {
    position: 'fixed',
    left: Math.max(margin, Math.min(anchor.left, viewport.width - width - margin)),
    right: 'auto',
    width,
    maxWidth: width,
    marginBottom: 0,
    maxHeight: Math.max(leastHeight, Math.min(wantedHeight, isAbove ? roomAbove : roomBelow)),
    ...(isAbove ? { top: 'auto', bottom: viewport.height - anchor.top + gap } : { top: anchor.bottom + gap, bottom: 'auto' }),
  }
}
