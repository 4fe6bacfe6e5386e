import './quotes.css'

// Colours ranges of text without touching their elements. A name is one for the whole page, so its owners share it.

type HighlightName = 'mv-comment-mark' | 'mv-comment-focus'

const rangesByName: Record<HighlightName, Map<string, readonly Range[]>> = { 'mv-comment-mark': new Map(), 'mv-comment-focus': new Map() }

/** Replaces what this owner has highlighted under the name. */
export function setHighlight(name: HighlightName, owner: string, ranges: readonly Range[]): void {
  const byOwner = rangesByName[name]
  if (ranges.length > 0) byOwner.set(owner, ranges)
  else if (!byOwner.delete(owner)) return
  if (typeof Highlight !== 'undefined') CSS.highlights.set(name, new Highlight(...[...byOwner.values()].flat()))
}
