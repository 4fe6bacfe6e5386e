/*
 * Draws the counts of added and removed lines, left to right in every language.
 */
import type { DiffCounts } from './tool-changes'

/** A count of 0 is left out. */
export function DiffCountsText({ added, removed }: DiffCounts) {
  // Otherwise two zeros would leave an empty span that still takes part in its parent's layout.
  if (added === 0 && removed === 0) return null
  return (
    <span dir="ltr" className="flex shrink-0 gap-1.5 text-meta tabular-nums">
      {added > 0 && <span className="text-success">+{added}</span>}
      {removed > 0 && <span className="text-error">−{removed}</span>}
    </span>
  )
}
