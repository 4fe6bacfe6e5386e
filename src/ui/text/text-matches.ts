import { expressionOf } from '../../lib/word-expression'
import './text-matches.css'

/** The matches of a search are painted as ranges with these names. Nothing is added to the text. */
export const matchNames = { all: 'mv-search-match', current: 'mv-search-current' } as const

type Matches = { all: readonly Range[]; current: readonly Range[] }

/** By search: each part of the window can have one, and the names belong to all. */
const painted = new Map<object, Matches>()

/** Takes the place of what the search has painted before. Null takes it away. */
export function paintMatches(search: object, matches: Matches | null): void {
  if (typeof Highlight === 'undefined') return
  if (matches) painted.set(search, matches)
  else painted.delete(search)
  for (const key of ['all', 'current'] as const) {
    const highlight = new Highlight()
    for (const one of painted.values()) one[key].forEach((range) => highlight.add(range))
    // WebKit goes on painting one that was only replaced or deleted.
    CSS.highlights.get(matchNames[key])?.clear()
    if (painted.size > 0) CSS.highlights.set(matchNames[key], highlight)
    else CSS.highlights.delete(matchNames[key])
  }
}

/** Where the terms stand in the element. `isSearched` is asked about the parent of each text. */
export function findTextMatches(element: Element, terms: readonly string[], isSearched: (parent: Element) => boolean): Range[] {
  const expressions = terms.map((term) => new RegExp(expressionOf(term), 'giu'))
  const ranges: Range[] = []
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const written = node.nodeValue ?? ''
    if (!expressions.some((expression) => written.search(expression) >= 0) || !isSearched(node.parentElement!)) continue
    for (const { index, 0: found } of expressions.flatMap((expression) => [...written.matchAll(expression)])) {
      const range = new Range()
      range.setStart(node, index)
      range.setEnd(node, index + found.length)
      ranges.push(range)
    }
  }
  return ranges
}
