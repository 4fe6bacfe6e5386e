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

/** Where the terms, in lower case, stand in the element. `isSearched` is asked about the parent of each text. */
export function findTextMatches(element: Element, terms: readonly string[], isSearched: (parent: Element) => boolean): Range[] {
  const ranges: Range[] = []
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const written = node.nodeValue ?? ''
    const text = written.toLowerCase()
    // Some letters are longer in lower case, and the places would be wrong.
    if (text.length !== written.length || !terms.some((term) => text.includes(term)) || !isSearched(node.parentElement!)) continue
    for (const term of terms) {
      for (let at = text.indexOf(term); at >= 0; at = text.indexOf(term, at + term.length)) {
        const range = new Range()
        range.setStart(node, at)
        range.setEnd(node, at + term.length)
        ranges.push(range)
      }
    }
  }
  return ranges
}
