import type { CSSProperties } from 'react'
import type { AutocompleteKind } from './triggers'

const widths: Record<AutocompleteKind, number> = { mention: 520, skill: 360, command: 450, snippet: 450 }
const margin = 8
const wantedHeight = 260

/** In a tall editor a list opens at the caret, on the side with room. Positions count from the container's corner. */
export function placeAtCaret(kind: AutocompleteKind, caret: { top: number; left: number }, container: DOMRect): CSSProperties {
  const top = caret.top - container.top
  const [roomAbove, roomBelow] = [top - margin, container.height - top - margin]
  const isBelow = roomBelow >= wantedHeight || roomBelow >= roomAbove
  const width = Math.min(widths[kind], container.width - 2 * margin)
  return {
    width,
    left: Math.max(margin, Math.min(caret.left - container.left - 24, container.width - width - margin)),
    right: 'auto',
    marginBottom: 0,
    maxHeight: Math.max(120, Math.min(wantedHeight, isBelow ? roomBelow : roomAbove)),
    ...(isBelow ? { top: top + 22, bottom: 'auto' } : { bottom: container.height - top + 6 }),
  }
}
